import { onScopeDispose, ref } from 'vue'

/** Whether a list has the width of a table. */
export function useWide() {
  const width = matchMedia('(min-width: 768px)')
  const isWide = ref(width.matches)
  const change = () => void (isWide.value = width.matches)
  width.addEventListener('change', change)
  onScopeDispose(() => width.removeEventListener('change', change))
  return isWide
}
