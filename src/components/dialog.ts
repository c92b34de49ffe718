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
  let settle: PromiseWithResolvers<Answer> | null = null
  onScopeDispose(() => settle?.reject(new ScreenLeft()))
  return {
    asked,
    ask(question) {
      settle = Promise.withResolvers<Answer>()
      asked.value = question
      return settle.promise
    },
    answer(given) {
      asked.value = null
      settle?.resolve(given)
    },
  }
}
