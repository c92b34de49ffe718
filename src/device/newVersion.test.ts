/*
 * Drives the change to a new version with a simulated service worker container, a stubbed reload
 * and fake timers. Each start lets ten seconds pass and then gives how often the page was reloaded
 * and how often the caller could go on. These counts add up within a test and are cleared before
 * the next.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { takeNewVersion, watchVersion } from './newVersion'

const reload = vi.fn()
const mayGoOn = vi.fn()

/** A browser that holds a new version back, or none. `update` looks for the next. */
function browser(waiting: { postMessage: () => void } | null, update = async (_: object) => {}) {
  const registration = { active: {}, waiting, update: () => update(registration) }
  const workers = Object.assign(new EventTarget(), { getRegistration: async () => registration })
  vi.stubGlobal('navigator', { serviceWorker: workers })
  return workers
}

beforeEach(() => {
  vi.stubGlobal('location', { reload })
  vi.useFakeTimers()
  vi.clearAllMocks()
})
afterEach(() => void vi.useRealTimers())

/**
 * The promise is not awaited, since it never resolves once the page reloads. Ten seconds are more
 * than the five that a waiting version has to begin.
 */
const start = async (longestDownload?: number) => {
  void takeNewVersion(longestDownload).then(mayGoOn)
  await vi.advanceTimersByTimeAsync(10_000)
  return [reload.mock.calls.length, mayGoOn.mock.calls.length]
}

test('a version that waits takes the place of the page, once it has begun; else the start goes on', async () => {
  const workers = browser({ postMessage: () => void workers.dispatchEvent(new Event('controllerchange')) })
  expect(await start()).toEqual([1, 0])
  // This version never takes control, so the start goes on after five seconds.
  browser({ postMessage: () => {} })
  expect(await start()).toEqual([1, 1])
  browser(null)
  expect(await start()).toEqual([1, 2])
  vi.stubGlobal('navigator', {})
  expect(await start()).toEqual([1, 3])
})

test('the next version is waited for while it is downloaded, but not for ever', async () => {
  const installing = new EventTarget()
  const workers = browser(null, async registration => void Object.assign(registration, { installing }))
  expect(await start(60_000)).toEqual([0, 0])
  const waiting = { postMessage: () => void workers.dispatchEvent(new Event('controllerchange')) }
  // It has to wait before the event is sent, because the download counts as ended with the first
  // state change and the registration is read right after.
  Object.assign(await workers.getRegistration(), { waiting })
  installing.dispatchEvent(new Event('statechange'))
  await vi.advanceTimersByTimeAsync(0)
  expect(reload).toHaveBeenCalledTimes(1)

  browser(null, () => Promise.reject(new TypeError('Failed to fetch')))
  expect(await start(60_000)).toEqual([1, 1])
  // This search never ends, so only the limit of 60 seconds lets the start go on.
  browser(null, () => new Promise(() => {}))
  expect(await start(60_000)).toEqual([1, 1])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(mayGoOn).toHaveBeenCalledTimes(2)
})

// This test stays last: the page's own version is kept in the module and never reset, so later
// starts would find the page outdated.
test('a page whose version another window has replaced is loaded anew', async () => {
  const workers = Object.assign(browser(null), { controller: null as object | null })
  const control = (version: object) => {
    workers.controller = version
    workers.dispatchEvent(new Event('controllerchange'))
  }
  watchVersion()
  // The page had no version yet, so this first one becomes its own and causes no reload. The
  // second differs from it.
  control({})
  expect(await start()).toEqual([0, 1])
  control({})
  expect(await start()).toEqual([1, 1])
})
