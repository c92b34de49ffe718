/*
 * Checks what a van reload gives back: an empty string after an ordinary error, and null when the
 * fetch itself ends in null.
 */
import { effectScope } from 'vue'
import { expect, test } from 'vitest'
import { useVanList } from './vanList'

test.each([
  ['the device can not store it', () => Promise.reject(new Error('full')), ''],
  ['it has come', async () => null, null],
])('after a reload it is known why nothing came: %s', async (_, bring, why) => {
  const van = effectScope().run(() => useVanList({ name: 'stockmanagement' }, async () => [], bring))!
  expect(await van.reload()).toBe(why)
})
