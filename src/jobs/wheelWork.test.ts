/*
 * Checks how `GetWheelWork` reduces the work items of a job to one state and one reading for each
 * wheel. The rows of `stored` are inserted from top to bottom and read back by id, so their order
 * here decides which item of a wheel is the first.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { GetWheelWork } from './wheelWork'

/**
 * B2 has null as its completion and counts as done. The empty text of A2 becomes 0, and the date
 * of B3 lies before 1970 and is negative, so neither does.
 */
const stored = [
  // position, type, parent, completed, depths, pressure
  ['A1', 1, null, 1, 14, 14, 13, 125],
  ['A1', 3, null, '', 1, 1, 1, 1],
  ['A2', 3, null, '', null, null, null, null],
  ['B1', 27, null, 0, null, 7.5, null, 105.7],
  ['B2', 3, null, null, null, null, null, null],
  ['B3', 3, null, Date.parse('0001-01-01T00:00:00Z'), null, null, null, null],
  // A removed tyre, a service and goods, all with a parent.
  ['C1', 2, 1, 1, 2, 2, 2, 90],
  ['C1', 9, 1, 1, 3, 3, 3, 91],
  // Its removal is stored first.
  ['C2', 2, null, 1, 2, 2, 2, 90],
  ['C2', 1, null, 1, 16, 16, 16, 120],
]

test('the first work stored at a wheel gives its state, the first on the fitted tyre its readings', async () => {
  await rows('insert into cache_workitemtypes (id, classificationid) values (1, 1), (2, 1), (3, 1), (27, 1), (9, 3)')
  for (const values of stored) {
    await rows(
      `insert into workitems (jobid, wheelposition, workitemtypeid, parentworkitemid, completeddate,
      treaddepthouter, treaddepthmiddle, treaddepthinner, pressure) values ('7', ?, ?, ?, ?, ?, ?, ?, ?)`,
      ...values,
    )
  }
  // Work of another job at a wheel of its own, which must appear in neither map.
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid) values ('8', 'D1', 1)`)
  const { states, readings } = await GetWheelWork('7', 'job-main')
  expect(Object.fromEntries(states)).toEqual({
    A1: { kind: 'work', completed: true },
    A2: { kind: 'inspection', completed: false },
    B1: { kind: 'quickinspection', completed: false },
    B2: { kind: 'inspection', completed: true },
    B3: { kind: 'inspection', completed: false },
    C2: { kind: 'work', completed: true },
  })
  // C1 has no reading, since one item is a removal and the other is not of class 1. C2 takes 16
  // from its second row, as the removal before it is passed over.
  expect([...readings.keys()]).toEqual(['A1', 'A2', 'B1', 'B2', 'B3', 'C2'])
  expect([readings.get('A1'), readings.get('B1'), readings.get('C2')]).toEqual([
    { depths: [14, 14, 13], pressure: 125 },
    { depths: [null, 7.5, null], pressure: 105.7 },
    { depths: [16, 16, 16], pressure: 120 },
  ])
})
