/*
 * Checks the order of wheel positions under each of the three settings, stored before each
 * calculation.
 */
import { expect, test } from 'vitest'
import { UpdateTabletSetting } from '@/database/settings'
import { CalculateWheelPositions } from './wheelPositions'

// Three wheels put A1 on the left and A3, A2 on the right. An axle without wheels still uses up
// its letter, so [0, 2] begins at B.
test.each([
  [[], '', '', ''],
  [[1], 'A1', 'A1', 'A1'],
  [[3], 'A1 A3 A2', 'A2 A3 A1', 'A1 A2 A3'],
  [[0, 2], 'B1 B2', 'B2 B1', 'B1 B2'],
  [[2, 4, 1], 'A1 B1 B2 C1 B4 B3 A2', 'A2 B3 B4 C1 B2 B1 A1', 'A1 A2 B1 B2 B3 B4 C1'],
])('axles of %j wheels', async (wheels, ...lists) => {
  const axles = wheels.map(numWheels => ({ numWheels }))
  for (const [place, order] of ['anticlock', 'clock', 'alpha'].entries()) {
    await UpdateTabletSetting('wheelpositionorder', order)
    expect((await CalculateWheelPositions(axles)).join(' ')).toBe(lists[place])
  }
})
