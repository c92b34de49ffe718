import { ref } from 'vue'

/**
 * Keeps the screen from being used while something is under way. The screen shows a `WaitDialog` as long as `waiting`
 * is set.
 */
export function useWait() {
  const waiting = ref<string | null>(null)
  const during = <Outcome>(text: string, work: () => Promise<Outcome>): Promise<Outcome> => {
    waiting.value = text
    return work().finally(() => (waiting.value = null))
  }
  return { waiting, during }
}
