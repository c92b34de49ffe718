/*
 * Checks the job lookups against stored rows: lists of ids by status and type, and what each
 * lookup gives for an id the device knows, knew before or has yet to send.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import * as lookups from './lookups'
import { GetJobDetails_ForListOfJobIds, GetJobFleetId } from './uncalled'

test('jobs by status and type; what is rejected and not yet told comes twice', async () => {
  await rows(`insert into jobs (id, status, jobtypeid) values
    ('1', 9, 1), ('4', 9, 4), ('5', 9, 5), ('6', 9, 6), ('untyped', 9, null), ('new', null, 1), ('no', 6, 1), ('off', 15, 2), ('done', 11, 3)`)
  await rows(`insert into queue_statusupdates (jobid, statusid) values ('no', 6), ('1', 9)`)
  expect(await lookups.GetListOfJobIds_ForListOfStatusIds([9, 11])).toEqual(['1', '4', '5', '6', 'untyped', 'done'])
  // Types 4, 5 and 6 are left out, and so is the job without a type, since null matches no list in
  // SQL.
  expect(await lookups.GetNonAuditJobIds_ByStatusAndType([9, 11])).toEqual(['1', 'done'])
  // The first 'no' comes from the queue and the second from the jobs. Job 1 waits in the queue
  // with another status.
  expect(await lookups.GetListOfCancelledAndRejectedJobs()).toEqual(['no', 'no', 'off'])
  expect(await lookups.GetListOfUnsyncedCompletedJobs()).toEqual(['done'])
  expect((await GetJobDetails_ForListOfJobIds(['1', '1', '4'])).map(({ id }) => id)).toEqual(['1', '4'])
})

test('a job by its id, its old id, or none', async () => {
  await rows(`insert into jobs (id, batchnumber, status, jobtypeid, fleetid) values ('50', 'D_1_x', null, 2, 101)`)
  await rows(`insert into pending_newjobs (id) values ('D_1_y')`)
  const about = async (id: string) => [
    await lookups.CheckIfJobExists(id),
    await lookups.GetCurrentJobStatus_ForJobId(id),
    await lookups.GetJobTypeByJobId(id),
    (await GetJobFleetId(id))?.fleetid,
    (await lookups.GetTabletJobById(id))?.id,
    (await lookups.GetJobByBatchNumber(id)).length,
    (await lookups.GetPendingJob(id))?.id,
  ]
  // A null status means that the job is here without one, while -1 below means that it is not
  // here.
  expect(await about('50')).toEqual([true, null, 2, 101, '50', 0, undefined])
  // The old id is found by batch number alone.
  expect(await about('D_1_x')).toEqual([false, -1, null, undefined, undefined, 1, undefined])
  expect(await about('D_1_y')).toEqual([false, -1, null, undefined, undefined, 0, 'D_1_y'])
})
