import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { ScreenLeft } from './actions'

/** A dialog of a screen's own: who asks waits for the answer, until somebody else asks or the screen is left. */
export function useDialog<Asked, Answer>() {
  const asked = shallowRef(null) as ShallowRef<Asked | null>
  let left = false
  let resolve = (_: Answer) => {}
  let reject = (_: Error) => {}
  onScopeDispose(() => {
    left = true
    reject(new ScreenLeft())
  })
  return {
    /** Shows while it is set. */
    get asked(): Asked | null {
      return asked.value
    },
    ask: (question: Asked) =>
      new Promise<Answer>((answered, failed) => {
        reject(new ScreenLeft())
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
