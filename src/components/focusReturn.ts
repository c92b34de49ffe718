import { onUnmounted } from 'vue'

/**
 * The element that was pressed or had the focus last. The page can't tell, as a button loses the focus while its action
 * runs.
 */
let lastUsed: HTMLElement | null = null

function follow({ target }: Event) {
  lastUsed = (target as Element).closest('button, a, input, textarea, [tabindex]')
}
addEventListener('focusin', follow)
addEventListener('click', follow, { capture: true })

/** Gives the focus back to what opened a dialog, once the dialog is closed and the opener can be pressed again. */
export function useFocusReturn() {
  const opener = lastUsed
  if (!opener) return

  const changes = new MutationObserver(comeBack)
  function comeBack() {
    if (opener!.inert || opener!.matches(':disabled')) return
    changes.disconnect()
    // If something else has the focus by now, it keeps it.
    if (document.activeElement === document.body) opener!.focus({ preventScroll: true })
  }

  onUnmounted(() => {
    changes.observe(opener, { attributeFilter: ['disabled', 'inert'] })
    comeBack()
  })
}
