import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, run } from '@/database/query'
import { nullIfSlow } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { isJobAllocated, LoadJobDetails } from '@/server/jobs'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { GetIdsOfJobsOnHold, hasEnded, isClosed, isToDo } from './lists'
import { GetListOfJobIds_ForListOfStatusIds } from './lookups'
import { hasUnsentPhotos } from './photos'
import { deleteForeignJob } from './rejection'
import { hasServerAll } from './news'

// What the server's lists tell about jobs that the device has: others can have opened them again, ended them, or taken
// them back.

/**
 * Call it before the server makes a list of jobs. It knows by then that these are completed: if it still lists one, the
 * office has opened it again.
 */
export const readSentJobs = () => GetListOfJobIds_ForListOfStatusIds([JobStatus.Sent])

interface ListedJob {
  jobId: number
  jobStatusId: number
}

const begunStatuses: readonly number[] = [JobStatus.Started, JobStatus.Paused, JobStatus.Resumed]

/**
 * Gives jobs that the office has opened again, for a correction, the server's status. Without it they would stand in no
 * list of the device, and the clean-up would delete them.
 */
export const reopenJobs = (listed: readonly ListedJob[], sentBefore: readonly string[]) =>
  transaction(async tx => {
    const reopened = listed.filter(
      ({ jobId, jobStatusId }) => sentBefore.includes(String(jobId)) && !hasEnded(jobStatusId),
    )
    for (const { jobId, jobStatusId } of reopened) {
      await run(
        tx
          .updateTable('jobs')
          .set({ status: jobStatusId, begun: begunStatuses.includes(jobStatusId) ? 'true' : null })
          .where('id', '=', String(jobId))
          .where('status', '=', JobStatus.Sent),
        failure('reopenJobs', `Failed to reopen job ${jobId}`, 202),
      )
    }
  })

async function endIfClosed(jobId: string) {
  if (!(await hasServerAll(jobId, database))) return
  const job = await nullIfFailed(LoadJobDetails(jobId))
  if (!job || !isClosed(job)) return
  await transaction(async tx => {
    // The fitter can have resumed it meanwhile.
    if (await hasServerAll(jobId, tx)) await AddJobToUploadQueue(jobId, false, tx)
  })
}

/**
 * Ends the jobs on hold that somebody else has completed or cancelled. The server's list lacks them, but that alone says
 * nothing: the office can have set a job back to "to do". The next upload finds that they have ended.
 */
export async function endClosedJobs(listedIds: readonly string[]) {
  const unlisted = (await GetIdsOfJobsOnHold()).filter(id => !listedIds.includes(id))
  await nullIfSlow(Promise.all(unlisted.map(endIfClosed)))
}

/** Gives the accepted jobs, without audits, of which nothing waits for upload. */
async function readAcceptedJobs(on: Queries = database): Promise<string[]> {
  const waiting = on.selectFrom('uploadqueue').select('jobid').where('jobid', 'is not', null)
  const accepted = await all(
    on
      .selectFrom('jobs')
      .select('id')
      .where(isToDo)
      .where('jobtypeid', 'not in', [JobType.FleetAudit, JobType.FleetInspection])
      .where('id', 'not in', waiting),
    failure('forgetRecalledJobs', 'Failed to read the accepted jobs', 203),
  )
  return accepted.map(({ id }) => id)
}

async function forgetIfRecalled(jobId: string) {
  if ((await nullIfFailed(isJobAllocated(jobId))) !== false) return
  await transaction(async tx => {
    if ((await readAcceptedJobs(tx)).includes(jobId)) await deleteForeignJob(jobId, tx)
  })
}

/** Deletes accepted jobs that the office has taken back: the server's list lacks them, and it says so when asked. */
export async function forgetRecalledJobs(listedIds: readonly string[]) {
  const unlisted = (await readAcceptedJobs()).filter(id => !listedIds.includes(id))
  await nullIfSlow(Promise.all(unlisted.map(forgetIfRecalled)))
}

/**
 * Deletes a job on hold that the office has given to somebody else, and tells whether it did. A job of which the server
 * lacks something stays.
 */
export async function forgetGivenAway(jobId: string): Promise<boolean> {
  if ((await nullIfFailed(isJobAllocated(jobId))) !== false) return false
  return transaction(async tx => {
    if (!(await hasServerAll(jobId, tx)) || (await hasUnsentPhotos(jobId, tx))) return false
    await deleteForeignJob(jobId, tx)
    return true
  })
}
