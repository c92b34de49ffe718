/*
 * Checks how two lists are compared, and whether the given list itself is changed.
 */
import { expect, test } from 'vitest'
import { CompareArrays_CheckIfEqual, CompareArrays_FindDifferences, CompareArrays_FindMatches } from './listComparison'

// `toBe` proves that the same array comes back. The text '2' stays because only the number 2 is
// taken out.
test('differences are taken out of the list itself, by exact value', () => {
  const list: unknown[] = [1, 2, 3, 2, '2']
  expect(CompareArrays_FindDifferences(list, [2])).toBe(list)
  expect(list).toEqual([1, 3, '2'])
  expect(CompareArrays_FindDifferences(list, [])).toEqual([1, 3, '2'])
})

test('matches keep order and repetitions', () => {
  expect(CompareArrays_FindMatches([1, 2, 2, 4], [2, 4])).toEqual([2, 2, 4])
})

// Items are compared as text, but order and length count.
test.each([
  [[1, 2], ['1', '2'], true],
  [[1, 2], [2, 1], false],
  [[1], [1, 2], false],
  [[], [], true],
])('%j equals %j: %s', (first, second, equal) => expect(CompareArrays_CheckIfEqual(first, second)).toBe(equal))
