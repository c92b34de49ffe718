import { inject, provide, shallowRef, type InjectionKey, type ShallowRef } from 'vue'
import { alert } from '@/device/prompts'
import { CreateLogEntry, Reported } from '@/database/log'
import { SignedOut } from '@/server/failures'
import { shellTexts } from './shellTexts'
import { useTexts } from './texts'

/** A step of a screen that is no longer shown. */
export class ScreenLeft extends Error {}

/** The session or the screen is: nobody is to be told, and nothing goes on. */
export const isOver = (error: unknown) => error instanceof ScreenLeft || error instanceof SignedOut

/** Nobody is to be told, or the fitter was told already. */
export const isSettled = (error: unknown) => isOver(error) || (error instanceof Reported && error.shown)

type Work<Values extends unknown[]> = (...values: Values) => unknown
type Tapped = <Values extends unknown[]>(work: Work<Values>) => (...values: Values) => Promise<void>

/**
 * What the fitter sets off in a screen, or in a dialog over it. All of it settles, and he is told once of what failed.
 */
export interface Actions {
  /** An action runs; no other starts meanwhile. */
  readonly busy: ShallowRef<boolean>
  /**
   * What a tap runs; an `AppButton` does it by itself. It waits for the saves before it, and is given up if one of them
   * fails.
   */
  readonly action: Tapped
  /** What a field runs when its value has changed: one after the other, and never dropped. */
  readonly save: Tapped
  /** Resolves when no save is left, and rejects if one failed meanwhile. */
  readonly saved: () => Promise<void>
}

/** Logs what nobody has told yet. */
export function logFault(file: string, location: string, error: unknown) {
  if (error instanceof Reported || isOver(error)) return
  const { message, stack } = error as Error
  void CreateLogEntry({ file, location, description: message, details: stack, code: 100 })
}

const key: InjectionKey<Actions> = Symbol('actions')

/** Those of the dialog or screen around the component. */
export const currentActions = () => inject(key)!

/** Of work that goes on beside the screen's: neither waits for the other. */
export function actionsBeside(file: string, isLeft: () => boolean): Actions {
  const texts = useTexts(shellTexts)
  const busy = shallowRef(false)
  let lastSave = Promise.resolve()
  let waiting = 0
  let failed = false
  /** While a save is begun. */
  let isBegun = false

  async function tell(location: string, error: unknown) {
    logFault(file, location, error)
    if (!isLeft() && !isSettled(error)) await alert(texts.value.failed)
  }

  const actions: Actions = {
    busy,

    action:
      work =>
      async (...values) => {
        if (isLeft() || busy.value) return
        busy.value = true
        try {
          await actions.saved()
          await work(...values)
        } catch (error) {
          await tell('action', error)
        } finally {
          busy.value = false
        }
      },

    save:
      work =>
      async (...values) => {
        if (!waiting++) failed = false
        lastSave = lastSave
          .then(() => {
            isBegun = true
            try {
              return work(...values)
            } finally {
              isBegun = false
            }
          })
          .then(
            () => {},
            (error: unknown) => {
              failed = true
              void tell('save', error)
            },
          )
          .finally(() => waiting--)
        await lastSave
      },

    async saved() {
      if (isBegun) throw new Error('A save would wait for itself: what leaves the screen is an action')
      if (!waiting) return
      while (waiting) await lastSave
      if (failed) throw new Reported('A field was not saved', true)
    },
  }
  return actions
}

export function provideActions(file: string, isLeft: () => boolean): Actions {
  const actions = actionsBeside(file, isLeft)
  provide(key, actions)
  return actions
}
