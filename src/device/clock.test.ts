/*
 * Checks the texts shown for dates and times, and that input without a usable time gives -1.
 */
import { expect, test } from 'vitest'
import { GenerateDisplayDate, GenerateDisplayTime } from './clock'

/**
 * Months count from 0, so this is 5 March. It is local time, as the displayed text is.
 */
const morning = new Date(2021, 2, 5, 9, 7).getTime()

test.each([
  [morning, '2021/03/05 09:07'],
  [String(morning), '2021/03/05 09:07'],
  [0, -1],
  ['', -1],
  [null, -1],
  ['soon', -1],
  [Date.parse('0001-01-01T00:00:00Z'), -1],
  ['637503736200000000', -1],
])('%s is displayed as date %s', (input, shown) => expect(GenerateDisplayDate(input)).toBe(shown))

test.each([
  ['2026-12-19T14:30', '14:30'],
  [morning, '09:07'],
  ['', -1],
  [undefined, -1],
  ['soon', -1],
  ['0001-01-01T00:00:00', -1],
])('%s is displayed as time %s', (input, shown) => expect(GenerateDisplayTime(input)).toBe(shown))
