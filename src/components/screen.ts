import { inject, onMounted, onScopeDispose, provide, reactive, shallowRef, type InjectionKey, type ShallowRef } from 'vue'
import { onBackButton } from '@/device/backButton'
import { openPage, type ScreenName } from '@/device/page'
import { alert as tell, ask, leavePrompt } from '@/device/prompts'
import { session, type SessionKey } from '@/device/stores'
import { CreateLogEntry, Reported } from '@/database/log'
import { SignedOut } from '@/server/failures'
import { WaitForDatabaseUpdateToFinish } from '@/upload/databaseUpdate'
import { shellTexts } from './shellTexts'
import { UpdateLanguage, useTexts } from './texts'

/** A step of a screen that is no longer shown. */
export class ScreenLeft extends Error {}

export const fade = 500

export interface Screen {
  /** The content shows only while the state is `shown`. */
  readonly state: ShallowRef<'starting' | 'shown' | 'failed' | 'leaving'>
  readonly failure: ShallowRef<unknown>
  /** An action runs; no other starts meanwhile. */
  readonly busy: ShallowRef<boolean>
  /** The buttons that a rule of the screen has disabled, by id. */
  readonly disabled: Set<string>
  /** Where the screen can be left by Back, how. */
  readonly back: ShallowRef<(() => Promise<unknown>) | null>
  readonly begin: () => Promise<void>
  /**
   * What a tap runs; buttons do it by themselves. It settles: the person is told once of what failed, and a second tap
   * meanwhile does nothing.
   */
  readonly action: <Values extends unknown[]>(work: (...values: Values) => Promise<unknown>) => (...values: Values) => Promise<void>
  /** Runs until the screen is left; a run that takes longer is not overtaken by the next. */
  readonly every: (milliseconds: number, work: () => Promise<unknown>) => void
  readonly relocate: (to: ScreenName) => Promise<void>
  readonly alert: (text: string, icon?: string) => Promise<void>
  readonly confirm: (text: string, answers: { yes: string; no: string }) => Promise<boolean>
  readonly remember: (key: SessionKey, value: string) => void
  readonly EnableOnScreenButtons: () => void
  readonly DisableOnScreenButtons: () => void
  /** Every button of the screen registers here. */
  readonly buttons: Set<string>
}

const key: InjectionKey<Screen> = Symbol('screen')

export const currentScreen = () => inject(key)!

/** The session or the screen is: nobody is to be told, and nothing goes on. */
export const isOver = (error: unknown) => error instanceof ScreenLeft || error instanceof SignedOut

/**
 * The start runs when the screen opens, in the chosen language; until it is done the content is hidden. Log entries know
 * the screen by its page name.
 */
export function useScreen(name: ScreenName, start: () => Promise<unknown>, pageName: string = name): Screen {
  const texts = useTexts(shellTexts)
  let timers: ReturnType<typeof setInterval>[] = []
  let left = false

  function here() {
    if (left) throw new ScreenLeft()
  }

  function stopTimers() {
    timers.forEach(clearInterval)
    timers = []
  }

  /** Logs what nobody has told yet. */
  function log(location: string, error: unknown) {
    if (error instanceof Reported || isOver(error)) return
    const { message, stack } = error as Error
    void CreateLogEntry({ file: name, location, description: message, details: stack, code: 100 })
  }

  const screen: Screen = {
    state: shallowRef('starting'),
    failure: shallowRef(null),
    busy: shallowRef(false),
    disabled: reactive(new Set<string>()),
    buttons: new Set(),
    back: shallowRef(null),

    async begin() {
      stopTimers()
      screen.state.value = 'starting'
      try {
        session.set('currentPage', pageName)
        // The sign-in screen has to make the database ready first.
        if (name !== 'index') await UpdateLanguage()
        await start()
        here()
        screen.state.value = 'shown'
      } catch (error) {
        log('start', error)
        if (left || isOver(error)) return
        screen.failure.value = error
        screen.state.value = 'failed'
      }
    },

    action: work => async (...values) => {
      if (left || screen.busy.value) return
      screen.busy.value = true
      try {
        await work(...values)
      } catch (error) {
        log('action', error)
        if (!left && !isOver(error) && !(error instanceof Reported && error.shown)) await tell(texts.value.failed)
      } finally {
        screen.busy.value = false
      }
    },

    every(milliseconds, work) {
      here()
      let running = false
      const tick = async () => {
        if (running) return
        running = true
        try {
          await work()
        } catch (error) {
          log('timer', error)
        } finally {
          running = false
        }
      }
      timers.push(setInterval(() => void tick(), milliseconds))
    },

    async relocate(to) {
      here()
      await WaitForDatabaseUpdateToFinish()
      here()
      screen.state.value = 'leaving'
      await new Promise(faded => setTimeout(faded, fade))
      here()
      openPage(to)
    },

    async alert(text, icon) {
      here()
      await tell(text, icon)
      here()
    },

    async confirm(text, answers) {
      here()
      const answer = await ask('question', { text, ...answers })
      here()
      return answer
    },

    remember(key, value) {
      here()
      session.set(key, value)
    },

    // Also frees what a rule had disabled.
    EnableOnScreenButtons: () => screen.disabled.clear(),
    DisableOnScreenButtons: () => screen.buttons.forEach(id => screen.disabled.add(id)),
  }

  onBackButton(() => {
    if (!leavePrompt() && screen.back.value) void screen.action(screen.back.value)()
  })
  onMounted(screen.begin)
  onScopeDispose(() => {
    left = true
    stopTimers()
  })
  provide(key, screen)
  return screen
}
