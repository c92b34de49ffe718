import { database, transaction, whenAnotherOpens, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, one } from '@/database/query'
import { nullIfSlow } from '@/server/connection'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { isJobAllocated, LoadJobDetails } from '@/server/jobs'
import { noteMadeCasings } from '@/stock/queuedCasings'
import { callOffCompletion } from '@/stock/transactions'
import { endAsOnServer } from '@/upload/endedJobs'
import { GetIdsOfJobsOnHold, hasEnded, isClosed, isToDo } from './lists'
import { CheckIfJobExists, GetListOfJobIds_ForListOfStatusIds } from './lookups'
import { hasUnsentPhotos } from './photos'
import { deleteForeignJob } from './rejection'
import { hasServerAll } from './news'
import { claimJob } from './updates'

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
 * list of the device, and the clean-up would delete them. If the warehouse has yet to hear of the completion, it never
 * does: it would sell the job's tyres. All tyres that were removed have become casings, or still wait for it.
 */
export const reopenJobs = (listed: readonly ListedJob[], sentBefore: readonly string[]) =>
  transaction(async tx => {
    const reopened = listed.filter(
      ({ jobId, jobStatusId }) => sentBefore.includes(String(jobId)) && !hasEnded(jobStatusId),
    )
    for (const { jobId, jobStatusId } of reopened) {
      const id = String(jobId)
      const held = await one(
        tx
          .updateTable('jobs')
          .set({ status: jobStatusId, begun: begunStatuses.includes(jobStatusId) ? 'true' : null })
          .where('id', '=', id)
          .where('status', '=', JobStatus.Sent)
          .returning('id'),
        failure('reopenJobs', `Failed to reopen job ${jobId}`, 202),
      )
      if (!held) continue
      await claimJob(id, tx)
      await callOffCompletion(id, tx)
      await noteMadeCasings(id, [], tx)
    }
  })

/**
 * When the server was last asked for a job on hold that its list lacks. The home screen has the list every 5 seconds,
 * and a job that the office has set back to "to do" can stay so for days.
 */
const askedAt = new Map<string, number>()
whenAnotherOpens(() => askedAt.clear())
const shortestWait = 300_000

async function followUnlisted(jobId: string) {
  if (!(await hasServerAll(jobId, database))) return
  if (performance.now() - (askedAt.get(jobId) ?? -Infinity) < shortestWait) return
  askedAt.set(jobId, performance.now())
  try {
    const job = await LoadJobDetails(jobId)
    if (!isClosed(job)) return
    await transaction(async tx => {
      // The fitter can have resumed it meanwhile.
      if (await hasServerAll(jobId, tx)) await endAsOnServer(jobId, job, tx)
    })
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    if (error.status === 403) await forgetGivenAway(jobId)
  }
}

/** Finds out what others have done with jobs on hold that the server's list lacks: ended them, or given them away. */
export async function followJobsOnHold(listedIds: readonly string[]) {
  for (const id of listedIds) askedAt.delete(id)
  const unlisted = (await GetIdsOfJobsOnHold()).filter(id => !listedIds.includes(id))
  await nullIfSlow(Promise.all(unlisted.map(followUnlisted)))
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
    // The home screen can have found it out meanwhile.
    if (!(await CheckIfJobExists(jobId, tx))) return true
    if (!(await hasServerAll(jobId, tx)) || (await hasUnsentPhotos(jobId, tx))) return false
    await deleteForeignJob(jobId, tx)
    return true
  })
}
