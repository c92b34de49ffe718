import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { ScreenLeft } from './screen'

export interface Dialog<Asked, Answer> {
  /** What is asked while the dialog shows. */
  readonly asked: ShallowRef<Asked | null>
  readonly ask: (asked: Asked) => Promise<Answer>
  readonly answer: (answer: Answer) => void
}

/** A dialog of a screen's own: who asks waits for the answer, or until the screen is left. */
export function useDialog<Asked, Answer>(): Dialog<Asked, Answer> {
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
    ask: question => new Promise((answered, failed) => {
      if (left) throw new ScreenLeft()
      resolve = answered
      reject = failed
      asked.value = question
    }),
    answer(given) {
      asked.value = null
      resolve(given)
    },
  }
}
