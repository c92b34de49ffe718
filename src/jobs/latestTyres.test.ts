/*
 * Checks how the stored tyre values are refreshed from the work of the current job. Each test
 * starts with old values at three wheels and with work that has gaps, so that a result must be put
 * together from several items.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { session } from '@/device/stores'
import { UpdateCurrentTyreDetails_All } from './latestTyres'

const values =
  'wheelposition, sizeid, brandid, patternid, pressure, treaddepthouter, treaddepthmiddle, treaddepthinner, serialnumber'
const kept = () => rows(`select ${values} from currentjob_latesttyrevalues order by wheelposition`)

const before = [
  ['A1', 9, 9, 9, 9, 9, 9, 9, 'old'],
  ['A2', 9, 9, 9, 9, 9, 9, 9, 'old'],
  ['B1', 9, 9, 9, 9, 9, 9, 9, 'old'],
]

beforeEach(async () => {
  session.set('currentjobid', '7')
  for (const row of before)
    await rows(`insert into currentjob_latesttyrevalues (${values}) values (?, ?, ?, ?, ?, ?, ?, ?, ?)`, ...row)
  // The work of job 8 at A2 is the newest of all, but it must not be used, because job 7 is the
  // current one.
  await rows(`insert into workitems (jobid, wheelposition, completeddate, tyresizeid, tyrebrandid, tyrepatternid, pressure,
    treaddepthouter, treaddepthmiddle, treaddepthinner, serialnumber) values
    ('7', 'A1', null, 11, 12, 13, 90, 1, 1, 4, 'undated'), ('7', 'A1', 1, 21, 22, null, 100, 7, 6, -1, 'S%271'),
    ('7', 'A1', 5000, -1, 32, null, 0, 8, null, 0, ''), ('7', 'C1', 1, null, null, null, null, null, null, null, null),
    ('8', 'A2', 9000, 5, 5, 5, 5, 5, 5, 5, 'other')`)
})

test('each value is the latest that was read at the wheel', async () => {
  await UpdateCurrentTyreDetails_All(['A1', 'A2', 'C1'])
  // At A1 the size skips -1 and takes 21, while the pattern is found only in the undated item. A2
  // has no work in job 7 and loses its row, and B1 was not asked for and stays.
  expect(await kept()).toEqual([
    ['A1', 21, 32, 13, 100, 8, 6, 4, 'S%271'],
    before[2],
    ['C1', -1, -1, -1, -1, -1, -1, -1, ''],
  ])
  await UpdateCurrentTyreDetails_All([])
  expect(await kept()).toHaveLength(3)
})

test('a refresh that fails leaves all wheels as they were', async () => {
  // The old rows are already deleted when this refuses the insert, so only a rollback can bring
  // them back.
  await rows(`create trigger refuse before insert on currentjob_latesttyrevalues when new.wheelposition = 'C1'
    begin select raise(abort, 'no'); end`)
  await expect(UpdateCurrentTyreDetails_All(['A1', 'A2', 'C1'])).rejects.toThrow('no')
  expect(await kept()).toEqual(before)
})
