import { inject, provide, shallowRef, type InjectionKey, type ShallowRef } from 'vue'
import { alert } from '@/device/prompts'
import { CreateLogEntry, Reported } from '@/database/log'
import { SignedOut } from '@/server/failures'
import { shellTexts } from './shellTexts'
import { useTexts } from './texts'

/** Ends work that goes on after its screen was left. */
export class ScreenLeft extends Error {}

/**
 * Tells whether the work ended because the fitter signed out or left the screen. That is no fault: it is neither logged
 * nor shown.
 */
export const isOver = (error: unknown) => error instanceof ScreenLeft || error instanceof SignedOut

/** Tells whether the fitter needs no message: he has had one, or has left. */
export const isSettled = (error: unknown) => isOver(error) || (error instanceof Reported && error.shown)

type Work<Values extends unknown[]> = (...values: Values) => unknown
type Tapped = <Values extends unknown[]>(work: Work<Values>) => (...values: Values) => Promise<void>

/**
 * Runs what the fitter sets off in a screen, or in a dialog over it. He is told once of each failure.
 */
export interface Actions {
  /** True while an action runs. No other one starts meanwhile. */
  readonly busy: ShallowRef<boolean>
  /**
   * Makes what a tap runs. An `AppButton` does so by itself. The action first waits for the saves that were begun, and
   * does not run if one of them fails.
   */
  readonly action: Tapped
  /** Makes what a field runs when its value has changed. Saves run one after the other, and none is dropped. */
  readonly save: Tapped
  /** Waits until no save is left, and rejects if one of them failed. */
  readonly saved: () => Promise<void>
}

/** Logs the error, unless that was done where it arose or the fitter has only left. */
export function logFault(file: string, location: string, error: unknown) {
  if (error instanceof Reported || isOver(error)) return
  const { message, stack } = error as Error
  void CreateLogEntry({ file, location, description: message, details: stack, code: 100 })
}

const key: InjectionKey<Actions> = Symbol('actions')

/** Gives the actions of the dialog or screen around the component. */
export const currentActions = () => inject(key)!

/** Makes actions for work that goes on beside the screen's: neither waits for the other. */
export function actionsBeside(file: string, isLeft: () => boolean): Actions {
  const texts = useTexts(shellTexts)
  const busy = shallowRef(false)
  let lastSave = Promise.resolve()
  let savesLeft = 0
  let hasFailed = false
  /** True while a save runs up to its first wait. If it asks for `saved` by then, it would wait for itself. */
  let isStartingSave = false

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
        if (!savesLeft++) hasFailed = false
        lastSave = lastSave
          .then(() => {
            isStartingSave = true
            try {
              return work(...values)
            } finally {
              isStartingSave = false
            }
          })
          .then(
            () => {},
            (error: unknown) => {
              hasFailed = true
              void tell('save', error)
            },
          )
          .finally(() => savesLeft--)
        await lastSave
      },

    async saved() {
      if (isStartingSave) throw new Error('A save would wait for itself: what leaves the screen is an action')
      if (!savesLeft) return
      while (savesLeft) await lastSave
      if (hasFailed) throw new Reported('A field was not saved', true)
    },
  }
  return actions
}

export function provideActions(file: string, isLeft: () => boolean): Actions {
  const actions = actionsBeside(file, isLeft)
  provide(key, actions)
  return actions
}
