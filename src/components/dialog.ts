import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { ScreenLeft } from './actions'

/**
 * Shows a dialog of the screen's own and waits for its answer. The wait ends with `ScreenLeft` when the screen is left,
 * or when somebody else asks.
 */
export function useDialog<Asked, Answer>() {
  const asked = shallowRef(null) as ShallowRef<Asked | null>
  let isLeft = false
  let resolve = (_: Answer) => {}
  let reject = (_: Error) => {}
  onScopeDispose(() => {
    isLeft = true
    reject(new ScreenLeft())
  })
  return {
    /** What the dialog is about. The screen shows the dialog while this is set. */
    get asked(): Asked | null {
      return asked.value
    },
    ask: (question: Asked) =>
      new Promise<Answer>((answered, failed) => {
        reject(new ScreenLeft())
        if (isLeft) throw new ScreenLeft()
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
