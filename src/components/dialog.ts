import { onScopeDispose, shallowRef } from 'vue'
import { ScreenLeft } from './screen'

/** A dialog of a screen's own: who asks waits for the answer, or until the screen is left. */
export function useDialog<Asked, Answer>() {
  /** Shows while it is set. */
  const asked = shallowRef<Asked | null>(null)
  let left = false
  let resolve = (_: Answer) => {}
  let reject = (_: Error) => {}
  onScopeDispose(() => {
    left = true
    reject(new ScreenLeft())
  })
  return {
    asked,
    ask: (question: Asked) => new Promise<Answer>((answered, failed) => {
      if (left) throw new ScreenLeft()
      resolve = answered
      reject = failed
      asked.value = question
    }),
    answer(given: Answer) {
      asked.value = null
      resolve(given)
    },
  }
}
