import { onUnmounted } from 'vue'

/** What was pressed or had the focus last: a button loses the focus while its deed runs. */
let last: HTMLElement | null = null

function follow({ target }: Event) {
  last = (target as Element).closest('button, a, input, textarea, [tabindex]')
}
addEventListener('focusin', follow)
addEventListener('click', follow, { capture: true })

/** For a dialog: once it is closed the focus is back on what opened it, as soon as that can be pressed again. */
export function useFocusReturn() {
  const opener = last
  if (!opener) return

  const changes = new MutationObserver(comeBack)
  function comeBack() {
    if (opener!.inert || opener!.matches(':disabled')) return
    changes.disconnect()
    // Whoever has moved the focus on knew better.
    if (document.activeElement === document.body) opener!.focus({ preventScroll: true })
  }

  onUnmounted(() => {
    changes.observe(opener, { attributeFilter: ['disabled', 'inert'] })
    comeBack()
  })
}
