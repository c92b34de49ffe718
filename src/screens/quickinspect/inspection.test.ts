/*
 * Runs the loading, saving, pausing, completing and cancelling of a quick inspection against a
 * database. Before each test the session, the vehicle and the job are set up again, with A1 and C1
 * as the vehicle's wheels. The tests then build a sheet from loadRows, pass it to the function
 * under test and read the tables back. Triggers that abort a write stand in for a failing
 * database, to show that a broken save leaves nothing behind.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { setVehicle } from '~test/fitter'
import { workedJob } from '~test/workedJob'
import { device, session } from '@/device/stores'
import { loadInspectionPhotos, type InspectionPhoto } from '@/jobs/inspectionPhotos'
import {
  cancelAuditInspection,
  completeAuditInspection,
  hasTreadDepth,
  loadRows,
  pauseAuditInspection,
  SaveDetails,
} from './inspection'

const jobId = '845001'

beforeEach(async () => {
  session.set('currentjobid', jobId)
  setVehicle({ vrm: 'AB12 CDE', wheelPositions: ['A1', 'C1'], locationid: '17' })
  await workedJob()
  // Clearing the completion date lets the later tests tell whether it was the inspection that set
  // it.
  await rows(`update jobs set status = 4, jobtypeid = 5, completeddate = null`)
  // The cached location 9 differs from the vehicle's 17 on purpose, so that a test can see it
  // being brought up to date.
  await rows(`insert into cache_vehicledata (id, locationid, lastinspected) values ('3001', 9, 'before')`)
})

const items = () =>
  rows(
    `select id, workitemtypeid, wheelposition, treaddepthouter, pressure, hasbeenregrooved, comments, workPriority, completeddate, isparent,
  tabletinitiated from workitems where jobid = ? order by id`,
    jobId,
  )
const job = async (columns: string) => (await rows(`select ${columns} from jobs where id = ?`, jobId))[0]
const photo = (position: string): InspectionPhoto => ({
  id: null,
  position,
  image: `data:${position}`,
  imageSource: 'Camera',
})

test('a wheel shows and keeps its first work, another gets an item of its own', async () => {
  // This second work at A1 has a higher id than item 6, which is there already. The sheet must go
  // on showing item 6, and the tread depth of 1 here must survive the saves.
  await rows(`insert into workitems (id, jobid, wheelposition, treaddepthouter) values (20, ?, 'A1', 1)`, jobId)
  const sheet = { rows: await loadRows(), photos: [] }
  const [worked, empty] = sheet.rows
  expect(worked).toMatchObject({
    treadDepthOuter: '14.5',
    treadDepthMiddle: '14.0',
    pressure: '120.00',
    isRegrooved: true,
    comments: `it's new`,
    workPriority: 3,
  })
  expect(empty).toMatchObject({ treadDepthOuter: '', isRegrooved: false, comments: '', workPriority: null })
  // The empty texts of C1 count as zero, so that wheel has no tread depth.
  expect([worked!, empty!].map(hasTreadDepth)).toEqual([true, false])

  Object.assign(worked!, { treadDepthOuter: '12.3', comments: `the "kerb"`, isRegrooved: false })
  Object.assign(empty!, { treadDepthOuter: '0.1' })
  await SaveDetails(sheet)
  const saved = await items()
  // The same sheet is saved twice, since the item made for C1 by the first save must be found and
  // not made again by the second.
  await SaveDetails(sheet)
  expect(await items()).toEqual(saved)
  // B1 is not among the vehicle's wheels here, so its work is left out of the comparison. Item 6
  // takes the new values and keeps its completion date, items 7 and 20 stay untouched, and C1 gets
  // the new item 21.
  expect(saved.filter(([, , wheel]) => wheel !== 'B1')).toEqual([
    [6, 1, 'A1', 12.3, 120, 'false', 'the %22kerb%22', 3, 1_790_000_300_000, 'true', 'false'],
    [7, 2, 'A1', null, null, null, null, null, '', null, null],
    [20, null, 'A1', 1, null, null, null, null, null, null, null],
    [21, 27, 'C1', 0.1, null, 'false', '', null, 1, 'true', 'true'],
  ])
})

test('photos are stored with the work or not at all, and only once', async () => {
  // Two equal photos at A1 must both be kept; being stored only once concerns repeated saves, not
  // photos that look alike.
  const sheet = { rows: await loadRows(), photos: [photo('A1'), photo('A1'), photo('C1')] }
  const before = await items()
  // SaveDetails writes the photos before the work, so with the insert of the item for C1 refused,
  // an empty photo list proves that the photos were rolled back.
  await rows(`create trigger refuse before insert on workitems begin select raise(abort, 'no'); end`)
  await expect(SaveDetails(sheet)).rejects.toThrow('Failed to create quick inspect work item')
  expect([await items(), await loadInspectionPhotos(jobId)]).toEqual([before, []])
  await rows('drop trigger refuse')

  await SaveDetails(sheet)
  // The mark shows whether the second save touches the stored photos: if it made them anew,
  // 'synced' would no longer be 'true' on all three.
  await rows(`update photos set synced = 'true'`)
  await SaveDetails(sheet)
  expect(await loadInspectionPhotos(jobId)).toEqual(sheet.photos)
  expect(await rows(`select position, comment, synced from photos where type = 'QuickInspectImage'`)).toEqual([
    ['A1', 'Image - Quick Inspect A1', 'true'],
    ['A1', 'Image - Quick Inspect A1', 'true'],
    ['C1', 'Image - Quick Inspect C1', 'true'],
  ])
})

test('an inspection of an audit is paused, then completed, all or nothing', async () => {
  const sheet = { rows: await loadRows(), photos: [] }
  await pauseAuditInspection(sheet)
  expect(await job('status, isQuickInspect, isFullInspect, quickinspectcomplete')).toEqual([
    9,
    'true',
    'false',
    'false',
  ])
  // Pausing brings the location from 9 to 17 but does not count as an inspection, so
  // 'lastinspected' keeps its old value.
  expect(await rows('select locationid, lastinspected from cache_vehicledata')).toEqual([[17, 'before']])

  // The trigger refuses just the update that marks the inspection as complete. Neither the
  // completion date nor the date of the last inspection may then remain.
  await rows(`create trigger refuse before update of quickinspectcomplete on jobs begin select raise(abort, 'no'); end`)
  await expect(completeAuditInspection(sheet)).rejects.toThrow()
  expect([await job('completeddate'), await rows('select lastinspected from cache_vehicledata')]).toEqual([
    [null],
    [['before']],
  ])
  await rows('drop trigger refuse')

  expect(await completeAuditInspection(sheet)).toBe(true)
  // The status is 9 as after the pause; the flag and the completion date are what tell a completed
  // inspection from a paused one.
  expect(await job('status, quickinspectcomplete, fullinspectcomplete, completeddate > 0')).toEqual([
    9,
    'true',
    'false',
    1,
  ])
  // Neither pausing nor completing queues an upload of its own.
  expect(await rows('select count(*) from uploadqueue')).toEqual([[0]])

  // With no work left and an empty sheet there is nothing to complete, so the answer is false
  // instead of an error.
  await rows('delete from workitems')
  expect(await completeAuditInspection({ rows: [], photos: [] })).toBe(false)
})

test('a cancelled one goes to the server as it was, then its cancellation', async () => {
  device.set('app_version', '3.5')
  await cancelAuditInspection()
  expect(await job('status, VersionNumOnPause')).toEqual([15, '3.5'])
  // Ordering by id shows the order of sending: the state of the job has to be queued before its
  // cancellation.
  expect((await rows('select type from uploadqueue order by id')).flat()).toEqual(['pause', 'cancel'])
})
