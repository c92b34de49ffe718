import { inject, onMounted, onScopeDispose, provide, shallowRef, type InjectionKey, type ShallowRef } from 'vue'
import { onBackButton } from '@/device/backButton'
import { leavesOpen, openPage, type ScreenName } from '@/device/page'
import { alert as tell, ask, type Look } from '@/device/prompts'
import { session, type SessionKey } from '@/device/stores'
import { WaitForDatabaseUpdateToFinish } from '@/upload/databaseUpdate'
import { screenIsOpen, screenOpens, StartBackgroundUploadTimer } from '@/upload/timer'
import { isOver, logFault, provideActions, ScreenLeft, type Actions } from './actions'
import { commonTexts } from './commonTexts'
import { topmost } from './layers'
import { UpdateLanguage, useTexts } from './texts'

export const fade = 500

export interface Screen extends Actions {
  readonly name: string
  /** The content shows only while the state is `shown`. */
  readonly state: ShallowRef<'starting' | 'shown' | 'failed' | 'leaving'>
  readonly failure: ShallowRef<unknown>
  /** Where the screen can be left by Back, how. */
  readonly back: ShallowRef<(() => unknown) | null>
  /** Done when the screen is left, before the next one opens. */
  readonly partings: ((to: ScreenName) => Promise<unknown>)[]
  readonly begin: () => Promise<void>
  readonly isLeft: () => boolean
  /**
   * Runs until the screen is left, the first time at once if told so; a run that takes longer is not overtaken by the
   * next.
   */
  readonly every: (milliseconds: number, work: () => Promise<unknown>, atOnce?: boolean) => void
  /** Leaves once everything typed is saved. */
  readonly relocate: (to: ScreenName) => Promise<void>
  readonly alert: (text: string, icon?: string) => Promise<void>
  /** Answered by "Yes" and "No" where the screen has no words of its own. Back says no. */
  readonly confirm: (text: string, own?: Look) => Promise<boolean>
  readonly remember: (key: SessionKey, value: string) => void
}

interface Habits {
  /**
   * What log entries and the next screen know it by, where that is not its name. A tool has none: it stands for the
   * screen that opened it.
   */
  pageName?: string | null
  /** Uploads run under every screen but those that say no. */
  uploads?: false | { after: () => Promise<void> }
}

const key: InjectionKey<Screen> = Symbol('screen')

/** None around a question, which outlives the screen. */
export const currentScreen = () => inject(key, undefined)!

/** The start runs when the screen opens, in the chosen language; until it is done the content is hidden. */
export function useScreen(name: ScreenName, start: () => unknown, { pageName = name, uploads }: Habits = {}): Screen {
  const common = useTexts(commonTexts)
  const state: Screen['state'] = shallowRef('starting')
  let timers: ReturnType<typeof setInterval>[] = []
  let left = false
  const actions = provideActions(name, () => left)

  function here() {
    if (left) throw new ScreenLeft()
  }

  function stopTimers() {
    timers.forEach(clearInterval)
    timers = []
  }

  async function settle() {
    await actions.saved()
    await WaitForDatabaseUpdateToFinish()
    here()
  }

  async function fadeOut(to: ScreenName) {
    await settle()
    const before = state.value
    state.value = 'leaving'
    await new Promise(faded => setTimeout(faded, fade))
    try {
      // The touch that leaves a field also saves it, and an upload can have begun.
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
      screenOpens()
      state.value = 'starting'
      // Back may have been pressed meanwhile.
      const show = (outcome: 'shown' | 'failed') => {
        if (state.value === 'starting') state.value = outcome
      }
      try {
        if (pageName) session.set('currentPage', pageName)
        // The sign-in screen has to make the database ready first.
        if (name !== 'index') await UpdateLanguage()
        await start()
        here()
        if (uploads !== false) await StartBackgroundUploadTimer(screen.every, name, uploads?.after)
        show('shown')
      } catch (error) {
        logFault(name, 'start', error)
        if (left || isOver(error)) return
        screen.failure.value = error
        show('failed')
      } finally {
        if (!left) screenIsOpen()
      }
    },

    every(milliseconds, work, atOnce = false) {
      here()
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
      here()
      // The session may have forgotten already what this screen needs.
      leavesOpen(to)
      try {
        await fadeOut(to)
      } catch (error) {
        if (!left) leavesOpen(name)
        throw error
      }
      openPage(to)
    },

    async alert(text, icon) {
      here()
      await tell(text, icon)
      here()
    },

    async confirm(text, own) {
      here()
      const { yes, no } = common.value
      const answer = await ask('question', { text, yes, no, ...own })
      here()
      return answer
    },

    remember(key, value) {
      here()
      session.set(key, value)
    },
  }

  onBackButton(() => {
    const closeTopmost = topmost()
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
