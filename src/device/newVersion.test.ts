import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { takeNewVersion } from './newVersion'

const reload = vi.fn()
const mayGoOn = vi.fn()

/** A browser that holds a new version back, or none. */
function browser(waiting: { postMessage: () => void } | null) {
  const workers = Object.assign(new EventTarget(), {
    getRegistration: async () => ({ active: {}, waiting, update: async () => {} }),
  })
  vi.stubGlobal('navigator', { serviceWorker: workers })
  return workers
}

beforeEach(() => {
  vi.stubGlobal('location', { reload })
  vi.useFakeTimers()
  vi.clearAllMocks()
})
afterEach(() => void vi.useRealTimers())

const start = async () => {
  void takeNewVersion().then(mayGoOn)
  await vi.advanceTimersByTimeAsync(10_000)
  return [reload.mock.calls.length, mayGoOn.mock.calls.length]
}

test('a version that waits takes the place of the page, once it has begun; else the start goes on', async () => {
  const workers = browser({ postMessage: () => void workers.dispatchEvent(new Event('controllerchange')) })
  expect(await start()).toEqual([1, 0])
  browser({ postMessage: () => {} })
  expect(await start()).toEqual([1, 1])
  browser(null)
  expect(await start()).toEqual([1, 2])
  vi.stubGlobal('navigator', {})
  expect(await start()).toEqual([1, 3])
})
