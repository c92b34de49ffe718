/*
 * Builds completed jobs whose queue item is missing, runs the repair and compares the queue, the
 * snapshots and the log. A repair takes two steps, listing the jobs and handling the list, and the
 * last test changes a job between them.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { GetJobIdsByStatus, MissingUploadQueueJobHandler } from './repair'
import { AddJobToUploadQueue } from './snapshots'

const repair = async () => MissingUploadQueueJobHandler(await GetJobIdsByStatus(11))
const queued = () =>
  rows(
    'select uploadqueue.jobid, type, itemid, mileage from uploadqueue left join queue_jobs on queue_jobs.id = itemid',
  )
const told = async () => (await rows(`select description from log where location like '%MissingUploadQueue%'`)).flat()

test('completed jobs without a queue item are queued again as they now stand', async () => {
  await rows(
    `insert into jobs (id, status, mileage) values ('7', 11, 70), ('8', 11, 80), ('9', 9, 90), ('10', 12, 100)`,
  )
  // Job 8 has two old snapshots. The repair looks up one of them, here 3, and deletes it with its
  // work item, while 4 stays. The new snapshots get the ids 5 and 6, with the mileage from `jobs`.
  await rows(`insert into queue_jobs (id, jobid, mileage) values (3, '8', 1), (4, '8', 2)`)
  await rows(`insert into queue_workitems (jobqueueid) values (3), (4)`)
  await repair()
  expect(await queued()).toEqual([
    ['7', 'complete', 5, 70],
    ['8', 'complete', 6, 80],
  ])
  expect([await rows('select id from queue_jobs'), await rows('select jobqueueid from queue_workitems')]).toEqual([
    [[4], [5], [6]],
    [[4]],
  ])
  // The first entry counts both jobs; the second comes from job 8 alone, as job 7 had no snapshot.
  expect(await told()).toEqual([
    'Upload queue record missing for 2 job(s)',
    'queue_job record found. Uploadqueue item missing',
  ])
})

test('a job that can not be queued again keeps its old snapshot, and holds up no other', async () => {
  await rows(`insert into jobs (id, status) values ('7', 11), ('8', 11)`)
  await rows(`insert into queue_jobs (id, jobid) values (3, '7')`)
  // Refuses job 7 only after its old snapshot has been deleted in the same transaction, so
  // snapshot 3 is back only if that is rolled back.
  await rows(
    `create trigger refuse before insert on uploadqueue when new.jobid = '7' begin select raise(abort, 'no'); end`,
  )
  await repair()
  expect(await rows('select id, jobid from queue_jobs')).toEqual([
    [3, '7'],
    [4, '8'],
  ])
  expect(await queued()).toHaveLength(1)
})

test('a job that was queued since it was listed is not missing', async () => {
  await rows(`insert into jobs (id, status) values ('7', 11)`)
  const listed = await GetJobIdsByStatus(11)
  await AddJobToUploadQueue('7', true)
  // The list still names job 7, but the handler looks for a waiting item before it counts a job as
  // missing.
  await MissingUploadQueueJobHandler(listed)
  expect(await queued()).toHaveLength(1)
})
