/*
 * Runs the roll-ups from work items to their job against real tables, and the half-hour check
 * against a fixed clock.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import {
  SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId,
  SetWheelRemovedOnJob_ForJobId,
  Validate30MinRetorque,
} from './rollUps'

afterEach(() => void vi.useRealTimers())

test('the job takes the greatest torque, tag and wrench of its work, and whether a wheel was off', async () => {
  await rows(`insert into jobs (id) values ('7'), ('8'), ('9')`)
  // The greatest values come from different rows, and the empty torque must not beat 450. Job 9
  // has no work at all, yet gets the same defaults as job 8.
  await rows(`insert into workitems (jobid, torque, torquetag, torquewrenchnumber, wheelremoved) values
    ('7', 90, '10', null, 'false'), ('7', 450, '9', 'W2', 'true'), ('7', '', null, 'W1', null), ('8', null, null, null, 'false')`)
  for (const id of ['7', '8', '9']) {
    await SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId(id)
    await SetWheelRemovedOnJob_ForJobId(id)
  }
  expect(
    await rows('select torquetarget, torquetagnumber, torquewrenchnumber, wheelremoved from jobs order by id'),
  ).toEqual([
    [450, '9', 'W2', 'true'],
    [0, '', '', 'false'],
    [0, '', '', 'false'],
  ])
})

test.each([
  [1800, true],
  [1799.5, false],
  [-60, false],
  [NaN, false],
])('wheels torqued %s seconds ago: %s', (ago, ready) => {
  // The clock stands at half a second past a whole one, so 1799.5 seconds fall just short of 1800.
  vi.useFakeTimers({ now: 1_800_000_000_500, toFake: ['Date'] })
  expect(Validate30MinRetorque(1_800_000_000.5 - ago)).toBe(ready)
})
