/*
 * Checks how the list of jobs on hold is put together and what becomes of a job that the fitter
 * resumes, against a simulated back office and a database that the tests fill. PopulateJobsTable
 * merges the server's answer with the device's own rows; resumeJob either reports an end or a
 * hindrance, or opens the job. The tests set answers and rows first, then compare the returned
 * value and, for a resume, the tables it may have changed.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { session } from '@/device/stores'
import { LoadJobDetails } from '@/server/jobs'
import { PopulateJobsTable } from './list'
import { resumeJob } from './resume'

const list = '/TabletAPI/GetAllJobsOnHold_NoTyres_ForFitterId'
const heartbeat = '/TabletAPI/SignalHeartbeat'
const details = '/TabletAPI/GetJobDetails_ForJobId'
const photos = '/KorvelAPI/GetAllPhotos_ForJobId'

beforeEach(() => useBackOffice())

const entry = (jobId: number, over: object = {}) => ({
  jobId,
  jobTypeId: 1,
  jobStatusId: 9,
  fleetName: 'Marlow',
  vehicleVRM: "O'N 1",
  lastModifiedDate: '2026-12-20T07:45:00',
  ...over,
})

test("the server's jobs come first, then what only the device has on hold; what has ended is not shown", async () => {
  await rows(`insert into cache_jobtypes (id, description) values (1, 'Breakdown'), (2, 'Scheduled Work')`)
  await rows(`insert into cache_fleetdata (id, fullname) values (7, 'O%27Hara [OH]')`)
  // Job 2 has type 4 and does not come out at the end. The server still has 4 and 5 on hold, but
  // they ended on the device (status 11 and 15 below), so the merged list drops them.
  await answers(list, [
    entry(1),
    entry(2, { jobTypeId: 4 }),
    entry(3, { companyJobId: 33 }),
    entry(4),
    entry(5),
    entry(6, { jobTypeId: 2 }),
  ])
  // Job 1 is on both sides, so the server's row wins and the device's fleet and time 0 are not
  // shown. Job 9 is listed because it was begun; job 11 has the same status 4 without that and
  // stays out, as does job 10 with type 5. The only parameter is the time of job 8.
  await rows(
    `insert into jobs (id, companyjobid, status, jobtypeid, fleetid, vehiclevrm, lastmodifieddate, isIndividualAudit, begun) values
    ('1', 1, 9, 1, 7, '', 0, 'false', null), ('4', 4, 11, 1, 7, '', 0, 'false', null), ('5', 5, 15, 1, 7, '', 0, 'false', null),
    ('6', 6, 9, 2, 7, '', 0, 'true', null), ('8', null, 9, 1, 7, 'X%271', ?, 'false', null), ('9', 9, 4, 1, null, null, null, 'false', 'true'),
    ('D_1_x_2', null, null, 2, 8, 'NEW', null, 'false', null), ('10', 10, 9, 5, 7, '', 0, 'false', null), ('11', 11, 4, 1, 7, '', 0, 'false', null)`,
    new Date(2026, 11, 21, 9, 5).getTime(),
  )
  const known = (await PopulateJobsTable()).map(
    ({ jobId, companyJobId, type, isIndividualInspection, fleetName, registration, lastSynced }) =>
      [jobId, companyJobId, type, isIndividualInspection, fleetName, registration, lastSynced].join('|'),
  )
  // Job 3 shows the company's number 33, while job 8 has none and falls back to its id. Job 9 has
  // no fleet and gets 'Unknown', but fleet 8 is missing from the cache and gives an empty name.
  expect(known).toEqual([
    "1|1|Breakdown|false|Marlow|O'N 1|2026/12/20 07:45",
    "3|33|Breakdown|false|Marlow|O'N 1|2026/12/20 07:45",
    "6|6|Scheduled Work|true|Marlow|O'N 1|2026/12/20 07:45",
    "8|8|Breakdown|false|O'Hara [OH]|X'1|2026/12/21 09:05",
    '9|9|Breakdown|false|Unknown||',
    'D_1_x_2|D_1_x_2|Scheduled Work|false||NEW|',
  ])
  // A refused list makes fetchServersJobs give null, so only the device's rows remain: 3 goes,
  // while 1 and 6 stay because they are in status 9 here too.
  await control('answers', { path: list, status: 500 })
  expect((await PopulateJobsTable()).map(({ jobId }) => jobId)).toEqual(['1', '6', '8', '9', 'D_1_x_2'])
})

test.each([
  [6, 'Rejection'],
  [12, 'Completion'],
  [15, 'Cancellation'],
])('a job in status %i is marked for %s', async (status, end) => {
  await rows(`insert into jobs (id, status) values ('50013', ?)`, status)
  // The device's own status decides before the server is asked and before markResumed, so nothing
  // may be queued.
  expect(await resumeJob('50013', 1)).toBe(end)
  expect(await rows('select id from uploadqueue')).toEqual([])
})

test.each<[string, unknown[][], () => Promise<unknown>]>([
  ['at the next resume', [['VehicleBefore'], ['Mileage']], async () => {}],
  [
    'not once some were sent from here, which would come back among them',
    [['SignOut']],
    () => rows(`insert into photos (jobid, type, synced) values ('50013', 'SignOut', 'true')`),
  ],
  ['not while some are on their way', [], () => rows(`insert into queue_photos (jobid) values ('50013')`)],
])('photos that could not be fetched are asked for %s', async (_, held, work) => {
  // Only the first request for photos fails. Whether the second resume asks again depends on what
  // the step in between left in the tables.
  await control('answers', { path: photos, status: 500, times: 1 })
  await resumeJob('50013', 1)
  await work()
  await resumeJob('50013', 1)
  expect(await rows('select type from photos')).toEqual(held)
  // Reading the requests also clears them. Otherwise the earlier ones for photos would fail the
  // check on the third resume.
  await asked()
  await resumeJob('50013', 1)
  expect((await asked()).map(({ path }) => path)).not.toContain(photos)
})

test.each([
  [13, 'Completion', [['12']]],
  [15, 'Cancellation', []],
])('a job that has ended on the server (%i) is not worked at in vain: %s', async (status, end, left) => {
  await answers(details, { ...(await LoadJobDetails('50013')), jobStatusId: status })
  // The array is evaluated in order, so the rows are read after the resume. A job that has ended
  // is not stored on a device that did not have it.
  expect([await resumeJob('50013', 1), await rows('select id from jobs')]).toEqual([end, []])
  await rows(`insert into jobs (id, status, begun, resting, synced) values ('50013', 9, 'true', 'true', 'true')`)
  expect(await resumeJob('50013', 1)).toBe(end)
  // A copy that the device holds follows the server: completion leaves the row with status 12,
  // cancellation removes it.
  expect([await rows('select cast(status as text) from jobs'), await rows('select id from uploadqueue')]).toEqual([
    left,
    [],
  ])
})

test('a job of the device is resumed without a connection, one of the server is fetched, with or without its photos', async () => {
  await rows(`insert into jobs (id, status) values ('7', 9)`)
  // Status 0 stands for a lost connection. Job 50013 is not on the device yet, so this attempt
  // ends before markResumed and queues no status.
  await control('answers', { path: heartbeat, status: 0, times: 2 })
  expect(await resumeJob('50013', 1)).toBe('notDownloaded')
  // The page ended in the middle of another job and left these values.
  for (const [key, value] of [
    ['currentjobid', '6'],
    ['vehicledata', '{}'],
    ['policiesShown', 'true'],
  ] as const)
    session.set(key, value)
  expect(await resumeJob('7', 1)).toEqual({ opens: 'job-main' })
  // What the other job left must not leak into this one: the vehicle and the policies mark are
  // cleared, and the type is kept as text.
  expect(
    (['currentjobid', 'job_current_type', 'vehicledata', 'policiesShown'] as const).map(key => session.get(key)),
  ).toEqual(['7', '1', null, null])
  useBackOffice()
  await control('answers', { path: photos, status: 500, times: 1 })
  for (const [jobId, type] of [
    ['50013', 1],
    ['50015', 3],
  ] as const)
    expect(await resumeJob(jobId, type)).toHaveProperty('opens')
  // The failed request leaves 50013 without photo rows, yet the job was opened all the same.
  expect((await rows('select distinct jobid from photos')).flat()).toEqual(['50015'])
  expect(await rows('select jobid, statusid from queue_statusupdates')).toEqual([
    ['7', 10],
    ['50013', 10],
    ['50015', 10],
  ])
})
