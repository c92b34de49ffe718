import { expect, test } from 'vitest'
import { CalculateWheelPositions } from './wheelPositions'

test.each([
  [[], ''],
  [[4], 'A1 A2 A4 A3'],
  [[2, 4], 'A1 B1 B2 B4 B3 A2'],
  [[3, 2], 'A1 B1 B2 A3 A2'],
])('axles of %j wheels', (wheels, positions) =>
  expect(CalculateWheelPositions(wheels.map(numWheels => ({ numWheels }))).join(' ')).toBe(positions))
