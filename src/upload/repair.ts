import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo, type Failure } from '@/database/log'
import { all, one } from '@/database/query'
import { nullIfFailed } from '@/server/failures'
import { AddJobToUploadQueue, DeleteJobDetailsFromUploadQueue } from './snapshots'

const log = (location: string, description: string, details?: unknown) =>
  void logInfo({ file: 'datacommon', location, description, details })

const notRead = (statusId: number): Failure =>
  failure('GetJobsByStatus', `Unable to get jobs for status ${statusId}`, 201)

export async function GetJobIdsByStatus(statusId: number, on: Queries = database): Promise<string[]> {
  const jobs = await all(on.selectFrom('jobs').select('id').where('status', '=', statusId), notRead(statusId))
  return jobs.map(({ id }) => String(id))
}

export const GetQueueJobByJobId = (jobId: string, on: Queries = database) =>
  one(
    on.selectFrom('queue_jobs').select('id').where('jobid', '=', jobId),
    failure('GetQueueJobByJobId', `Unable to get queue_jobs record for job ID ${jobId}`, 201),
  )

/**
 * Tells whether a completed job has no item in the queue. This is asked again just before the repair: the fitter or an
 * upload can have changed the job since.
 */
async function isUnqueued(jobId: string, on: Queries): Promise<boolean> {
  const items = on
    .selectFrom('uploadqueue')
    .select('id')
    .where('jobid', '=', jobId)
    .where('type', 'in', ['complete', 'pause'])
  const unqueued = await one(
    on
      .selectFrom('jobs')
      .select('id')
      .where('id', '=', jobId)
      .where('status', '=', JobStatus.Completed)
      .where(job => job.not(job.exists(items))),
    notRead(JobStatus.Completed),
  )
  return unqueued !== null
}

async function ProcessMissingUploadQueueJobs(jobIds: readonly string[]) {
  for (const jobId of jobIds) {
    // If one job can't be queued, the others and the upload go on.
    await nullIfFailed(
      transaction(async tx => {
        if (!(await isUnqueued(jobId, tx))) return
        const oldCopy = await GetQueueJobByJobId(jobId, tx)
        if (oldCopy) {
          log('ProcessMissingUploadQueueJobs', 'queue_job record found. Uploadqueue item missing')
          await DeleteJobDetailsFromUploadQueue(oldCopy.id, jobId, tx)
        }
        await AddJobToUploadQueue(jobId, true, tx)
      }),
    )
  }
}

/** Queues completed jobs again that have lost their item in the queue. */
export async function MissingUploadQueueJobHandler(jobIds: readonly string[]) {
  const missing: string[] = []
  for (const jobId of jobIds) if (await isUnqueued(jobId, database)) missing.push(jobId)
  if (!missing.length) return
  log(
    'MissingUploadQueueJobHandler',
    `Upload queue record missing for ${missing.length} job(s)`,
    missing.map(id => ({ id })),
  )
  await ProcessMissingUploadQueueJobs(missing)
}
