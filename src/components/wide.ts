import { onScopeDispose, ref } from 'vue'

/** Tells whether the screen has at least this width. From the default on, lists are tables. */
export function useWide(from = 768) {
  const width = matchMedia(`(min-width: ${from}px)`)
  const isWide = ref(width.matches)
  const change = () => void (isWide.value = width.matches)
  width.addEventListener('change', change)
  onScopeDispose(() => width.removeEventListener('change', change))
  return isWide
}
