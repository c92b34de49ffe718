import { ref } from 'vue'

/** The screen can't be used while something is under way: a `WaitDialog` says what, as long as `waiting` is set. */
export function useWait() {
  const waiting = ref<string | null>(null)
  const during = <Outcome>(text: string, work: () => Promise<Outcome>): Promise<Outcome> => {
    waiting.value = text
    return work().finally(() => (waiting.value = null))
  }
  return { waiting, during }
}
