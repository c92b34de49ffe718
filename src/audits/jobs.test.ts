/*
 * These tests run the audit functions of './jobs' against database rows and compare what is stored
 * afterwards. A test inserts only the columns it needs, calls one function or a sequence of them,
 * and reads the result back with plain SQL, log entries included. Where several calls follow one
 * another, the later ones build on the rows that the earlier ones left, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import type { FleetAuditJobRecord } from '@/server/audits'
import * as audits from './jobs'

const record = (jobId: number, jobTypeId: number, jobStatusId: number) =>
  ({ jobId, jobTypeId, jobStatusId }) as FleetAuditJobRecord

// Jobs 2 and 3 are stored, so 5 and 1 remain in the order given, and of these only 1 has type 4
// and counts as a parent. Stored job 4 has type 1 and appears in neither list.
test('the audits of the device, and those of the server that it lacks', async () => {
  await rows(`insert into jobs (id, jobtypeid) values ('2', 5), ('3', 4), ('4', 1)`)
  const lacking = await audits.CheckForAcceptedAudits([
    record(5, 5, 1),
    record(3, 4, 1),
    record(1, 4, 1),
    record(2, 5, 1),
  ])
  expect([lacking.all, lacking.parents].map(list => list.map(({ jobId }) => jobId))).toEqual([[5, 1], [1]])
  expect(await audits.CheckForAcceptedAudits([])).toEqual({ all: [], parents: [] })
  expect(await audits.GetAllAuditJobs()).toMatchObject({ parents: [{ id: '3' }], children: [{ id: '2' }] })
})

test('audits are paused together or not at all, but for one that has gone on', async () => {
  const list = [
    { id: '1', status: 4 },
    { id: '2', status: 11 },
    { id: '3', status: null },
  ]
  const state = () => rows('select status, paused from jobs')
  await rows(`insert into jobs (id, status) values ('1', 4), ('2', 11), ('3', null)`)
  // The trigger fails the third update, after two have succeeded, so the unchanged rows below
  // prove the rollback.
  await rows(`create trigger refuse before update on jobs when new.id = '3' begin select raise(abort, 'no'); end`)
  await expect(audits.SetMultipleAuditsToPaused(list)).rejects.toThrow()
  expect(await state()).toEqual([
    [4, null],
    [11, null],
    [null, null],
  ])
  // The failure entry outlives the rollback that undid the updates.
  expect(await rows('select description from log')).toEqual([['Failed to set job status to paused for jobid 3']])
  await rows('drop trigger refuse')
  await rows('delete from log')
  await rows(`insert into jobs (id, status) values ('4', 11)`)
  // Job 4 is passed with status 9 but stored with 11, so it is neither changed nor logged. The
  // null status of job 3 does match, because the update compares with "is".
  await audits.SetMultipleAuditsToPaused([...list, { id: '4', status: 9 }])
  expect(await state()).toEqual([
    [9, 'true'],
    [9, 'true'],
    [9, 'true'],
    [11, null],
  ])
  expect(await rows('select description, iserror, errorcode from log')).toEqual(
    list.map(({ id }) => [`Set job status to paused for jobid ${id}`, 'true', 202]),
  )
})

test.each([
  ['a quick inspection first', [27, 1], ['true', 'false']],
  ['a quick inspection later', [3, 27], ['false', 'true']],
  ['no work', [], ['before', 'before']],
])('the kind of an inspection: %s', async (_, types, kind) => {
  await rows(`insert into jobs (id, isQuickInspect, isFullInspect) values ('7', 'before', 'before')`)
  for (const type of types) await rows(`insert into workitems (jobid, workitemtypeid) values ('7', ?)`, type)
  await audits.UpdateChildJobType({ jobId: 7 })
  expect(await rows('select isQuickInspect, isFullInspect from jobs')).toEqual([kind])
})

const ten = Date.UTC(2026, 6, 1, 10)
// 2730 seconds are 45.5 minutes and round to 46, while 2729 give 45. With the end before the
// start, -45.5 rounds up to -45 and its sign is dropped. A start of null or 0 leaves the stored 5.
test.each([
  [ten, 45 * 60 + 30, 46],
  [ten, 45 * 60 + 29, 45],
  [ten, -(45 * 60 + 30), 45],
  [null, 60, 5],
  [0, 60, 5],
])('an inspection started at %s and ended %s seconds later took %s minutes', async (started, seconds, minutes) => {
  await rows(`insert into jobs (id, starteddate, totalminutesworked) values ('7', ?, 5)`, started)
  // Only Date is faked, so real timers still serve the awaited database calls.
  vi.useFakeTimers({ now: ten + seconds * 1000, toFake: ['Date'] })
  await audits.SetEndDateForAuditChild('7')
  vi.useRealTimers()
  await audits.SetTotalMinutesWorkedForAuditChild('7')
  expect(await rows('select completeddate, totalminutesworked from jobs')).toEqual([[ten + seconds * 1000, minutes]])
})

test('a completed quick inspection is on hold until its audit ends', async () => {
  await rows(`insert into jobs (id) values ('7')`)
  await audits.UpdateVehicleAuditInspectType('7', false, true)
  // Here the quick flag comes first, whereas the call above takes the full flag first.
  await audits.CompleteVehicleAudit('7', true, false)
  await audits.PauseQuickInspectAudit('7')
  expect(
    await rows(
      'select isFullInspect, isQuickInspect, quickinspectcomplete, fullinspectcomplete, status, paused from jobs',
    ),
  ).toEqual([['false', 'true', 'true', 'false', 9, 'false']])
})

test('the vehicle is where it was seen; only an inspection that ended dates it', async () => {
  const vehicle = () => rows('select locationid, lastinspected from cache_vehicledata')
  await rows(`insert into cache_vehicledata (id) values ('31')`)
  await audits.UpdateAuditVehicleData('31', '12', '2026-07-01T10:00:00.000Z')
  expect(await vehicle()).toEqual([[12, '2026-07-01T10:00:00.000Z']])
  // The text "NULL" keeps the earlier date, though the location still moves to 13.
  await audits.UpdateAuditVehicleData(31, '13', 'NULL')
  expect(await vehicle()).toEqual([[13, '2026-07-01T10:00:00.000Z']])
})
