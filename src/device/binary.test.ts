/*
 * Checks that each hexadecimal digit gives four bits, in either case.
 */
import { expect, test } from 'vitest'
import { Convert_HexToBinary } from './binary'

test('hexadecimal digits as bits', () => {
  expect(Convert_HexToBinary('09aF')).toBe('0000100110101111')
  expect(Convert_HexToBinary('')).toBe('')
})
