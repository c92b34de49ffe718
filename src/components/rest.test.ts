/*
 * Steps a fake clock through `useRest` to show that a second rest starts the wait anew.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { useRest } from './rest'

afterEach(() => void vi.useRealTimers())

test('what changes again while it rests has its full rest after that', () => {
  vi.useFakeTimers()
  const { resting, rest } = useRest()
  rest()
  vi.advanceTimersByTime(300)
  rest()
  vi.advanceTimersByTime(300)
  // At 600 ms the first rest would have been over since 400, but the second lasts until 700.
  expect(resting.value).toBe(true)
  vi.advanceTimersByTime(100)
  expect(resting.value).toBe(false)
})
