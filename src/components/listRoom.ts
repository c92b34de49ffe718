import { ref, watchEffect } from 'vue'

/**
 * Browsers lay the keyboard over the page, and Quasar would place a list beneath it. While much of the page is covered
 * and the list is open, this tells on which side of its field there is more room, and how high the list can be there.
 */
export function useListRoom(field: () => Element) {
  const isOpen = ref(false)
  const isAbove = ref(false)
  const maxHeight = ref<string>()

  function measure() {
    const page = document.documentElement
    const sight = window.visualViewport
    // Where nothing can be typed, the keyboard of the field before is just leaving.
    const takesText = field().querySelector('input:not([readonly])') !== null
    if (!takesText || !sight || sight.height > page.clientHeight * 0.8) {
      isAbove.value = false
      maxHeight.value = undefined
      return
    }
    // Safari measures elements from the top of what is in sight, other browsers from the top of the page behind it.
    const top = sight.pageTop + page.getBoundingClientRect().top
    const cell = field().getBoundingClientRect()
    const above = cell.top - top
    const below = top + sight.height - cell.bottom
    isAbove.value = above > below
    // Quasar turns a list over that is higher by a fraction.
    maxHeight.value = `${Math.floor(Math.max(above, below))}px`
  }

  watchEffect(onCleanup => {
    if (!isOpen.value) return
    const listening = new AbortController()
    const { signal } = listening
    onCleanup(() => listening.abort())
    measure()
    for (const change of ['resize', 'scroll']) window.visualViewport?.addEventListener(change, measure, { signal })
    // Dialogs scroll too, and only a capturing listener hears of it.
    addEventListener('scroll', measure, { signal, capture: true, passive: true })
  })

  return { isOpen, isAbove, maxHeight }
}
