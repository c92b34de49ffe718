import { onScopeDispose, ref } from 'vue'

/** Whether the screen has this width; a list has that of a table. */
export function useWide(from = 768) {
  const width = matchMedia(`(min-width: ${from}px)`)
  const isWide = ref(width.matches)
  const change = () => void (isWide.value = width.matches)
  width.addEventListener('change', change)
  onScopeDispose(() => width.removeEventListener('change', change))
  return isWide
}
