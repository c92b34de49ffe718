/*
 * Pins how typed numbers are rounded or refused, with three whole digits allowed throughout.
 */
import { expect, test } from 'vitest'
import { roundStringNumber } from './rounding'

test.each([
  ['', 1, '0.0'],
  ['', 2, '0.00'],
  ['12', 1, '12.0'],
  ['7', 2, '7.00'],
  ['1234', 1, '999.9'],
  ['0012', 2, '999.99'],
  ['1234.5', 1, '999.9'],
  ['12.35', 1, '12.4'],
  ['1.249', 1, '1.2'],
  ['12.04', 1, '12'],
  ['100.04', 1, '100'],
  ['100.', 1, '100'],
  ['5.00', 2, '5'],
  ['12.30', 2, '12.3'],
  ['1.895', 2, '1.9'],
  ['1.005', 2, '1.01'],
  ['12.345', 2, '12.35'],
  ['12.96', 1, '13.0'],
  ['9.999', 2, '10.00'],
  ['.5', 1, '.5'],
  ['.96', 1, '1.0'],
  ['12,5', 1, '12.5'],
  ['999.96', 1, '1000.0'],
  ['1e+3', 1, null],
  ['1e3', 1, null],
  ['-2', 1, null],
])('"%s" with %i decimals is %s', (typed, places, rounded) => {
  expect(roundStringNumber(typed, places, 3)).toBe(rounded)
})

test('capped, a number that rounds up keeps to its digits', () => {
  // Rounding 999.96 up would give 1000.0, which has four whole digits, so the cap yields the
  // highest number instead. 99.96 becomes 100.0, which still fits.
  expect(roundStringNumber('999.96', 1, 3, true)).toBe('999.9')
  expect(roundStringNumber('99.96', 1, 3, true)).toBe('100.0')
})
