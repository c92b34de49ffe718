/*
 * Fills the local tables with small sets of rows and checks the numbers that the count functions
 * read from them. The later tests build on the simpler counts: what can be sent is the sum of
 * three tables, and being synced also needs no unsynced job and no job in hand. The expected
 * arrays follow the order of the calls, so a new call needs its number at the same place. The last
 * test breaks one table to see how a failure travels up through the sum.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import * as counts from './counts'

test('jobs count by status, type and what the server has of them', async () => {
  await rows(`insert into jobs (id, status, jobtypeid, synced) values
    ('a', 12, 1, 'true'), ('b', 11, 4, 'false'), ('c', 9, 1, null), ('d', 9, 4, 'false'), ('e', 9, 5, null), ('f', 9, 6, ''), ('g', 4, 5, null),
    ('new', null, 1, null), ('untyped', 9, null, null), ('site', 24, 1, null)`)
  // Started here, and neither paused nor ended since; ended.
  await rows(`insert into jobs (id, status, jobtypeid, begun) values ('cut', 4, 1, 'true'), ('done', 15, 1, 'true'),
    ('audit', null, 4, null), ('accepted audit', 1, 4, null)`)
  const results = await Promise.all([
    counts.GetCountOfLocalCompletedJobs(),
    counts.GetCountOfLocalCompletedUnprocessedJobs(),
    counts.GetCountOfLocalJobsOnHold(),
    counts.GetCountOfLocalFleetAuditsOnHold(),
    counts.GetCountOfLocalAcceptedJobs(),
    counts.GetCountOfUnsyncedJobs(),
  ])
  // The last 3 stands for `b`, `d` and `f`: their `synced` is 'false' or empty, and both differ
  // from 'true'. A null in `synced` makes the comparison null, so those jobs drop out.
  expect(results).toEqual([1, 1, 4, 3, 2, 3])
})

test('what waits for the server: held items too, a new job twice', async () => {
  await rows(`insert into pending_newjobs (id, holdinqueue) values ('t', 'true')`)
  await rows(`insert into uploadqueue (jobid, holdinqueue) values ('t', 'true'), ('1', 'false')`)
  await rows(`insert into pending_newvehicles (id, holdinqueue) values ('T1', 'false')`)
  // The sum is 1 new job + 1 vehicle + 2 queue items = 4, with `t` in it twice. Held are `t` in
  // both of its tables, and not the vehicle, which gives 2.
  expect([
    await counts.GetCountOfAllItemsAwaitingUpload(),
    await counts.GetCountOfItemsInUploadQueue(),
    await counts.GetCountOfHeldItemsInUploadQueue(),
  ]).toEqual([4, 2, 2])
})

// One refusal is below `mostRefusals`, so the vehicle still waits; with the second it leaves both
// answers. The jobs show the opposite case: nothing can be sent, yet a `synced` of 'false' or work
// in hand keeps `isAllSynced` false.
test.each([
  ['a new vehicle', `insert into pending_newvehicles (id, refusals) values ('T1', 1)`, 1, false],
  ['one that the server has refused again', `insert into pending_newvehicles (id, refusals) values ('T1', 2)`, 0, true],
  ['an item of the queue', `insert into uploadqueue (jobid) values ('7')`, 1, false],
  ['a job that the server has refused', `insert into jobs (id, status, synced) values ('7', 9, 'false')`, 0, false],
  ['a job in hand', `insert into jobs (id, status, begun) values ('7', 4, 'true')`, 0, false],
  ['a job in hand that was made here', `insert into jobs (id) values ('7')`, 0, false],
  ['an accepted job', `insert into jobs (id, status) values ('7', 4)`, 0, true],
  [
    'a job on hold that was sent',
    `insert into jobs (id, status, begun, resting, synced) values ('7', 9, 'true', 'true', 'true')`,
    0,
    true,
  ],
])('%s: what can be sent, and whether all is synced', async (_, waits, sendable, isSynced) => {
  await rows(waits)
  expect([await counts.GetCountOfAllItemsAwaitingUpload(), await counts.isAllSynced()]).toEqual([sendable, isSynced])
})

test('work without a wheel is primary work at a wheel position', async () => {
  await rows(`insert into cache_workitemtypes (id, classificationid) values (1, 1), (16, 2)`)
  await rows(`insert into workitems (jobid, workitemtypeid, parentworkitemid, wheelposition) values
    ('7', 1, null, 'A1'), ('7', 1, null, 'UNKNOWN'), ('7', 1, null, ''), ('7', 1, null, null), ('7', 1, 2, 'UNASSIGNED'),
    ('7', 16, null, 'UNASSIGNED'), ('7', 99, null, 'UNASSIGNED'), ('8', 1, null, 'UNASSIGNED')`)
  // Of the seven items of job 7, those at UNKNOWN, at an empty position and at null count. A1 is a
  // wheel, one item has a parent, type 16 has another class, and type 99 is not in the cache.
  expect([await counts.GetCountOfUnassignedWorkItems('7'), await counts.GetCountOfWorkItems_ForJobId('7')]).toEqual([
    3, 7,
  ])
})

test('a count that fails is no zero', async () => {
  await rows('drop table uploadqueue')
  // The queue is counted last, after new jobs and vehicles. Its error must reach the caller, since
  // a 0 in its place would pass for an empty queue.
  await expect(counts.GetCountOfAllItemsAwaitingUpload()).rejects.toThrow()
  expect(await rows('select location, errorcode from log')).toEqual([['GetCountOfItemsInUploadQueue', 203]])
})
