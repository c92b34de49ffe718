/*
 * Runs InspectionCheck and the wheel discrepancy count against a database and reads the outcome
 * back from its tables. The helper `job` stores job 7 with its work, the function under test runs,
 * and `marks` or the log shows what it wrote. Work is given as short tuples that default to a
 * primary item without a tread depth.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy, InspectionCheck } from './inspections'

const wheels = ['A1', 'B1', 'B2', 'B3', 'B4', 'A2']
const full = 3,
  quick = 27,
  fit = 1,
  goods = 16
type Work = [type: number, position: string | null, depth?: number | null, isparent?: 'true' | 'false']

/**
 * Puts the types on the wheels in their order, so six types cover the vehicle and five leave A2
 * without work.
 */
const each = (...types: number[]): Work[] => types.map((type, place) => [type, wheels[place]!])
/**
 * This item is not primary, so it cannot fill a wheel's place, yet its type still counts when all
 * work must be full inspections.
 */
const child = (type: number): Work => [type, 'A1', null, 'false']

/**
 * Both marks start as 'before', which is neither 'true' nor 'false', so a mark set to false
 * differs from one left alone.
 */
async function job(work: Work[]) {
  await rows(`insert into jobs (id, quickinspectcomplete, fullinspectcomplete) values ('7', 'before', 'before')`)
  for (const [type, position, depth = null, isparent = 'true'] of work) {
    await rows(
      `insert into workitems (jobid, workitemtypeid, wheelposition, treaddepthouter, isparent) values ('7', ?, ?, ?, ?)`,
      type,
      position,
      depth,
      isparent,
    )
  }
}
const marks = async () => (await rows(`select quickinspectcomplete, fullinspectcomplete from jobs`))[0]

// Two items at A1 and none at A2 still make 6 primary items for 6 wheels, so that case stays a
// full inspection.
test.each<[string, Work[], quick: boolean, full: boolean]>([
  ['quick inspections', each(quick, quick, quick, quick, quick, quick), true, false],
  ['full inspections', each(full, full, full, full, full, full), false, true],
  ['both kinds', each(full, full, full, quick, quick, quick), true, false],
  ['full inspections with goods', [...each(full, full, full, full, full, full), child(goods)], true, false],
  ['a fit with one depth', [...each(quick, quick, quick, quick, quick), [fit, 'A2', 8]], true, false],
  ['a fit without depths', each(quick, quick, quick, quick, quick, fit), false, false],
  ['a wheel without work', each(quick, quick, quick, quick, quick), false, false],
  [
    'a wheel without work, made up for by goods',
    [...each(quick, quick, quick, quick, quick), child(goods)],
    false,
    false,
  ],
  ['two at one wheel and none at another', [...each(full, full, full, full, full), [full, 'A1']], false, true],
  ['a wheel more than the vehicle has', [...each(full, full, full, full, full, full), [full, 'C1']], false, false],
  ['a wheel that the vehicle does not have', [...each(full, full, full, full, full), [full, 'C1']], false, false],
])('%s', async (_, work, isQuick, isFull) => {
  await job(work)
  await InspectionCheck('7', wheels)
  expect(await marks()).toEqual([String(isQuick), String(isFull)])
})

// Both cases return before a mark is written. The missing vehicle is logged as an error, the
// missing work is not.
test.each<[string, Work[], wheelPositions: string[] | undefined, description: string, isError: string]>([
  ['no work', [], ['A1'], 'No workitems found for job 7', 'false'],
  [
    'no vehicle',
    each(full),
    undefined,
    'Error occured when attempting to check workitems for setting inspection type.',
    'true',
  ],
])('with %s the marks stay and the log knows', async (_, work, wheelPositions, description, isError) => {
  await job(work)
  await InspectionCheck('7', wheelPositions)
  expect(await marks()).toEqual(['before', 'before'])
  expect(await rows('select location, description, iserror, errorcode from log')).toEqual([
    ['InspectionCheck', description, isError, 0],
  ])
})

test('work at wheels that the vehicle does not have adds to the count of that without a wheel', async () => {
  const count = (positions: string[], jobId = '7') =>
    GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy(positions, jobId, 2)
  await job([
    [fit, 'A1'],
    [fit, 'a1'],
    [fit, 'UNASSIGNED'],
    [fit, null],
    [goods, 'C1', null, 'false'],
  ])
  // A1 and a1 are primary and name a wheel, but a1 is not in the list because case matters: 2 + 2
  // - 1 = 3. With no wheels it is 2 + 2 - 0 = 4. Job 8 has no work, so 2 stays.
  expect([await count(wheels), await count([]), await count(wheels, '8')]).toEqual([3, 4, 2])
})
