// @vitest-environment jsdom
import { createApp, h, type App } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { asked, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import { Reported } from '@/database/log'
import { SignedOut } from '@/server/failures'
import { duringDatabaseUpdate } from '@/upload/databaseUpdate'
import { ScreenLeft } from './actions'
import { useScreen, type Screen } from './screen'

/**
 * Holds only the app opened last, which is unmounted after the test. A test that opened two would
 * leave the first one mounted.
 */
let app: App

function open(start: () => Promise<unknown> = async () => {}, habits?: Parameters<typeof useScreen>[2]): Screen {
  let screen!: Screen
  app = createApp({
    setup() {
      screen = useScreen('index', start, habits)
      return () => h('div')
    },
  })
  app.mount(document.createElement('div'))
  return screen
}

/**
 * The texts of the prompts that are open now. A prompt that has no text gives false.
 */
const shown = () => prompts.map(prompt => 'text' in prompt && prompt.text)
afterEach(() => app.unmount())

test('the content shows when the start is done, and a failed start can be tried again', async () => {
  let works = false
  const screen = open(async () => {
    if (!works) throw new Error('Not yet')
  })
  expect(screen.state.value).toBe('starting')
  await vi.waitFor(() => expect(screen.state.value).toBe('failed'))
  // The page is remembered although the start has failed.
  expect(session.get('currentPage')).toBe('index')
  expect(await rows('select file, description, errorcode from log')).toEqual([['index', 'Not yet', 100]])
  works = true
  // Runs the same start function again, which now passes.
  await screen.begin()
  expect(screen.state.value).toBe('shown')
})

test.each([
  ['unless the screen says no', { uploads: false }, false],
  ['under any other', {}, true],
] as const)('uploads run %s', async (_, habits, run) => {
  useBackOffice()
  const screen = open(async () => {}, habits)
  // Passes once the back office has been asked for a heartbeat, which is the sign that uploads
  // run.
  const begin = async () => expect((await asked()).some(({ path }) => path.endsWith('SignalHeartbeat'))).toBe(true)
  await vi.waitFor(() => expect(screen.state.value).toBe('shown'))
  if (run) return vi.waitFor(begin)
  // That something does not happen can't be waited for, so uploads get 100 ms in which to show
  // themselves.
  await new Promise(settled => setTimeout(settled, 100))
  await expect(begin()).rejects.toThrow()
})

test('an action runs once, whatever is tapped meanwhile', async () => {
  const screen = open()
  const ran = vi.fn(() => new Promise(passed => setTimeout(passed, 10)))
  const save = screen.action(ran)
  // The third call is an action of its own, yet it is dropped too: one running action blocks all
  // others of the screen, not just itself.
  await Promise.all([save(), save(), screen.action(ran)()])
  expect(ran).toHaveBeenCalledTimes(1)
  await save()
  expect(ran).toHaveBeenCalledTimes(2)
})

test.each([
  ['a fault', new Error('Oh'), ['That did not work. Please try again.']],
  ['what only the log knows', new Reported('Logged'), ['That did not work. Please try again.']],
  ['what has been shown', new Reported('Shown', true), []],
  ['a sign-out', new SignedOut(), []],
])('an action that fails by %s gives the screen back', async (_, error, told) => {
  const screen = open()
  // Not awaited yet, because the action may end only when its alert is answered, which happens
  // below.
  const done = screen.action(() => Promise.reject(error))()
  await vi.waitFor(() => expect(shown()).toEqual(told))
  // Goes through a copy, so that the loop misses none if an answer takes its prompt out of the
  // list.
  for (const prompt of [...prompts]) if (prompt.kind === 'alert') prompt.answer()
  await done
  expect(screen.busy.value).toBe(false)
})

test('a left screen neither tells nor remembers nor navigates, and its timers end', async () => {
  vi.useFakeTimers()
  const screen = open()
  const tick = vi.fn(async () => {})
  screen.every(1000, tick)
  // Ticks at 1000 and 2000 ms. The 5000 ms after the unmounting must add none.
  await vi.advanceTimersByTimeAsync(2000)
  app.unmount()
  await vi.advanceTimersByTimeAsync(5000)
  vi.useRealTimers()
  expect(tick).toHaveBeenCalledTimes(2)
  // Functions, so that each step begins only when its turn comes. The async one turns an error
  // that `remember` throws directly into a rejection, which `rejects` needs.
  const steps = [
    () => screen.alert('Late'),
    () => screen.relocate('index'),
    async () => screen.remember('username', 'x'),
  ]
  for (const step of steps) await expect(step()).rejects.toThrow(ScreenLeft)
  expect(shown()).toEqual([])
  expect(session.get('username')).toBeNull()
})

test('a screen is left when the database update is over, after its fade', async () => {
  vi.useFakeTimers()
  const screen = open()
  // The screen goes to one of the same name, so the count of visits is what shows that the page
  // has changed.
  const { visit } = page.value
  void duringDatabaseUpdate(() => new Promise(passed => setTimeout(passed, 3000)))
  const gone = screen.relocate('index')
  // The update lasts 3000 ms. At 2990 the fade must not have begun, at 3050 it has, and by 3550
  // the page has changed.
  await vi.advanceTimersByTimeAsync(2990)
  expect(screen.state.value).not.toBe('leaving')
  await vi.advanceTimersByTimeAsync(60)
  expect(screen.state.value).toBe('leaving')
  await vi.advanceTimersByTimeAsync(500)
  vi.useRealTimers()
  await gone
  expect(page.value.visit).toBe(visit + 1)
})

test('an update that begins during the fade still holds the screen, and so does what a field saves', async () => {
  vi.useFakeTimers()
  const screen = open()
  const { visit } = page.value
  const passing = (milliseconds: number) => new Promise(passed => setTimeout(passed, milliseconds))
  void screen.action(() => screen.relocate('index'))()
  await vi.advanceTimersByTimeAsync(300)
  void duringDatabaseUpdate(() => passing(1000))
  void screen.save(() => passing(2000))()
  // This is 2200 ms after the start. The update ended at 1300, but the save begun at 300 lasts
  // until 2300, so the page changes only in the next step, which ends at 2400.
  await vi.advanceTimersByTimeAsync(1900)
  expect(page.value.visit).toBe(visit)
  await vi.advanceTimersByTimeAsync(200)
  vi.useRealTimers()
  expect(page.value.visit).toBe(visit + 1)
})

test('a field that could not be saved during the fade keeps the screen', async () => {
  const screen = open()
  await vi.waitFor(() => expect(screen.state.value).toBe('shown'))
  const { visit } = page.value
  const left = screen.action(() => screen.relocate('index'))()
  await vi.waitFor(() => expect(screen.state.value).toBe('leaving'))
  // Fails after 600 ms, which is longer than the fade, so the page change has to wait for the
  // outcome.
  void screen.save(() => new Promise((_, fail) => setTimeout(() => fail(new Error('Full')), 600)))()
  await left
  // The screen has come back from its fade, the page is the same, and the fitter is told once, not
  // for the save and the action separately.
  expect([screen.state.value, page.value.visit, shown()]).toEqual([
    'shown',
    visit,
    ['That did not work. Please try again.'],
  ])
})

test('Back during a slow start leaves for good', async () => {
  let ready = () => {}
  const screen = open(() => new Promise<void>(done => (ready = done)))
  const gone = screen.relocate('index')
  await vi.waitFor(() => expect(screen.state.value).toBe('leaving'))
  // The start ends while the screen fades. It must not set the state to "shown" any more.
  ready()
  await new Promise(settled => setTimeout(settled, 20))
  expect(screen.state.value).toBe('leaving')
  await gone
})

test('saves run in order and none is dropped; an action waits for them, and is given up if one fails', async () => {
  const screen = open()
  const ran: string[] = []
  const slow = (name: string, milliseconds: number) => async () => {
    await new Promise(passed => setTimeout(passed, milliseconds))
    ran.push(name)
  }
  // The first save is much slower than the second. The order in `ran` therefore shows that the
  // second waited for it.
  void screen.save(slow('first', 30))()
  void screen.save(slow('second', 1))()
  await screen.action(slow('action', 1))()
  expect(ran).toEqual(['first', 'second', 'action'])
  void screen.save(() => Promise.reject(new Reported('Logged')))()
  // A failed save does not stop those behind it. Only the action that waits for them is given up.
  void screen.save(slow('third', 1))()
  await screen.action(slow('given up', 1))()
  expect(ran.slice(3)).toEqual(['third'])
  expect(shown()).toEqual(['That did not work. Please try again.'])
  // The failure counts for one action only, so the next one runs again.
  await screen.action(slow('again', 1))()
  expect(ran.slice(4)).toEqual(['again'])
})

test('a save that leaves the screen fails instead of waiting for itself', async () => {
  const screen = open()
  // Leaving waits for the saves that run, and this save would be one of them. Without the failure
  // neither could ever end.
  await screen.save(() => screen.relocate('index'))()
  expect(shown()).toEqual(['That did not work. Please try again.'])
})
