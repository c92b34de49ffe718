import { inject, onMounted, onScopeDispose, provide, shallowRef, type InjectionKey, type ShallowRef } from 'vue'
import { onBackButton } from '@/device/backButton'
import { rememberOpenScreen, openPage, type ScreenName } from '@/device/page'
import { alert as tell, ask, type Look } from '@/device/prompts'
import { session, type SessionKey } from '@/device/stores'
import { WaitForDatabaseUpdateToFinish } from '@/upload/databaseUpdate'
import { stopUploadsWithoutTimer, awaitNextScreen, StartBackgroundUploadTimer } from '@/upload/timer'
import { isOver, logFault, provideActions, ScreenLeft, type Actions } from './actions'
import { commonTexts } from './commonTexts'
import { topmostLayer } from './layers'
import { UpdateLanguage, useTexts } from './texts'

export const fade = 500

export interface Screen extends Actions {
  readonly name: string
  /** The content shows only while the state is `shown`. */
  readonly state: ShallowRef<'starting' | 'shown' | 'failed' | 'leaving'>
  readonly failure: ShallowRef<unknown>
  /** What Back does. Null where the screen can't be left by it. */
  readonly back: ShallowRef<(() => unknown) | null>
  /** Run when the screen is left, before the next one opens. */
  readonly partings: ((to: ScreenName) => Promise<unknown>)[]
  readonly begin: () => Promise<void>
  readonly isLeft: () => boolean
  /**
   * Repeats the work until the screen is left. With `atOnce` the first run does not wait. A run that takes longer than
   * the interval is not overtaken by the next.
   */
  readonly every: (milliseconds: number, work: () => Promise<unknown>, atOnce?: boolean) => void
  /** Leaves the screen once everything typed is saved. */
  readonly relocate: (to: ScreenName) => Promise<void>
  readonly alert: (text: string, icon?: string) => Promise<void>
  /** Asks a question. The buttons say "Yes" and "No" unless `own` has other words, and Back means no. */
  readonly confirm: (text: string, own?: Look) => Promise<boolean>
  readonly remember: (key: SessionKey, value: string) => void
}

interface Habits {
  /**
   * The name by which log entries and the next screen know this one, if not its own. With null they know the screen
   * that opened it instead.
   */
  pageName?: string | null
  /** With false no uploads run under the screen. `after` runs after each upload. */
  uploads?: false | { after: () => Promise<void> }
}

const key: InjectionKey<Screen> = Symbol('screen')

/** Gives the screen around the component. A question of the app has none, as it outlives the screen. */
export const currentScreen = () => inject(key, undefined)!

/**
 * Runs `start` when the screen opens, once the texts are in the chosen language. The content is hidden until it is
 * done.
 */
export function useScreen(name: ScreenName, start: () => unknown, { pageName = name, uploads }: Habits = {}): Screen {
  const common = useTexts(commonTexts)
  const state: Screen['state'] = shallowRef('starting')
  let timers: ReturnType<typeof setInterval>[] = []
  let left = false
  const actions = provideActions(name, () => left)

  function stopIfLeft() {
    if (left) throw new ScreenLeft()
  }

  function stopTimers() {
    timers.forEach(clearInterval)
    timers = []
  }

  async function settle() {
    await actions.saved()
    await WaitForDatabaseUpdateToFinish()
    stopIfLeft()
  }

  async function fadeOut(to: ScreenName) {
    await settle()
    const before = state.value
    state.value = 'leaving'
    await new Promise(faded => setTimeout(faded, fade))
    try {
      // Meanwhile a field can have begun to save, as the tap that leaves the screen also leaves the field, and an
      // upload too.
      await settle()
      for (const part of screen.partings) await part(to)
    } catch (error) {
      state.value = before
      throw error
    }
  }

  const screen: Screen = {
    ...actions,
    name,
    state,
    failure: shallowRef(null),
    back: shallowRef(null),
    partings: [],
    isLeft: () => left,

    async begin() {
      stopTimers()
      awaitNextScreen()
      state.value = 'starting'
      // If Back was pressed meanwhile, the screen is leaving and must not come back.
      const show = (outcome: 'shown' | 'failed') => {
        if (state.value === 'starting') state.value = outcome
      }
      try {
        if (pageName) session.set('currentPage', pageName)
        // The sign-in screen calls this itself, as it has to make the database ready first.
        if (name !== 'index') await UpdateLanguage()
        await start()
        stopIfLeft()
        if (uploads !== false) await StartBackgroundUploadTimer(screen.every, name, uploads?.after)
        show('shown')
      } catch (error) {
        logFault(name, 'start', error)
        if (left || isOver(error)) return
        screen.failure.value = error
        show('failed')
      } finally {
        if (!left) stopUploadsWithoutTimer()
      }
    },

    every(milliseconds, work, atOnce = false) {
      stopIfLeft()
      let running = false
      const tick = async () => {
        if (running) return
        running = true
        try {
          await work()
        } catch (error) {
          logFault(name, 'timer', error)
        } finally {
          running = false
        }
      }
      timers.push(setInterval(() => void tick(), milliseconds))
      if (atOnce) void tick()
    },

    async relocate(to) {
      stopIfLeft()
      // From now on a reload opens the next screen: the session may already lack what this one needs.
      rememberOpenScreen(to)
      try {
        await fadeOut(to)
      } catch (error) {
        if (!left) rememberOpenScreen(name)
        throw error
      }
      openPage(to)
    },

    async alert(text, icon) {
      stopIfLeft()
      await tell(text, icon)
      stopIfLeft()
    },

    async confirm(text, own) {
      stopIfLeft()
      const { yes, no } = common.value
      const answer = await ask('question', { text, yes, no, ...own })
      stopIfLeft()
      return answer
    },

    remember(key, value) {
      stopIfLeft()
      session.set(key, value)
    },
  }

  onBackButton(() => {
    const closeTopmost = topmostLayer()
    if (closeTopmost) closeTopmost()
    else if (screen.back.value) void screen.action(screen.back.value)()
  })
  onMounted(screen.begin)
  onScopeDispose(() => {
    left = true
    stopTimers()
  })
  provide(key, screen)
  return screen
}
