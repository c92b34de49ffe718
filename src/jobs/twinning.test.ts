/*
 * Checks that a tyre is compared only with measured neighbours on its side of the same axle.
 */
import { expect, test } from 'vitest'
import { CheckForTwinningRequired } from './twinning'

const wheels = ['A1', 'B1', 'B2', 'B4', 'B3', 'A2']

test.each([
  ['a twin within the tolerance', 1, [8, 8, 10, 8, 8, 8], false],
  ['the twin after it', 1, [8, 8, 10.5, 8, 8, 8], true],
  ['the twin before it', 4, [8, 8, 8, 5, 8, 8], true],
  ['a wheel across the axle', 2, [8, 8, 8, 1, 8, 8], false],
  ['a wheel of another axle', 0, [8, 1, 8, 8, 8, 8], false],
  ['a twin that was not measured', 1, [8, 8, 0, 8, 8, 8], false],
])('%s', (_, index, middle, differs) => {
  // Only the middle depths vary. With a tolerance of 2, 8 against 10 passes and 8 against 10.5
  // differs.
  const even = wheels.map(() => 8)
  expect(CheckForTwinningRequired(index, wheels, even, middle, even, 2)).toBe(differs)
})
