import { database, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, one, oneDecoded } from '@/database/query'
import { isServerId, isSet } from '@/database/text'
import { isHis } from './lists'

const selectJobs = (on: Queries) => on.selectFrom('jobs')
const selectJob = (jobId: string, on: Queries) => selectJobs(on).where('id', '=', jobId)

const idsOf = async (rows: Promise<{ id: string | null }[]>) => (await rows).map(({ id }) => String(id))

/**
 * Gives -1 where the device does not have the job. A job made here has null until it is paused, completed or cancelled.
 */
export async function GetCurrentJobStatus_ForJobId(jobId: string, on: Queries = database): Promise<number | null> {
  const stored = await one(
    selectJob(jobId, on).select('status'),
    failure('GetCurrentJobStatus_ForJobId', `Failed to get status for Job ${jobId}`, 203),
  )
  return stored ? stored.status : -1
}

/** Does the same for a job of the fitter who is signed in. A job that another one has here gives -1 too. */
export async function readOwnStatus(jobId: string): Promise<number | null> {
  const stored = await one(
    selectJob(jobId, database).select('status').where(isHis),
    failure('GetCurrentJobStatus_ForJobId', `Failed to get status for Job ${jobId}`, 203),
  )
  return stored ? stored.status : -1
}

export const CheckIfJobExists = async (jobId: string, on: Queries = database): Promise<boolean> =>
  (await one(
    selectJob(jobId, on).select('id'),
    failure('CheckIfJobExists', 'Failed to check if job exists in local cache', 203),
  )) !== null

export const GetTabletJobById = (jobId: string, on: Queries = database) =>
  oneDecoded(
    selectJob(jobId, on).selectAll(),
    failure('GetTabletJobById', `Failed to find record with jobId: ${jobId}`, 205),
  )

export async function GetJobTypeByJobId(jobId: string, on: Queries = database): Promise<number | null> {
  const stored = await one(
    selectJob(jobId, on).select('jobtypeid'),
    failure('GetJobTypeByJobId', `Unable to get jobtype of Job ${jobId}`, 201),
  )
  return stored?.jobtypeid ?? null
}

/** Gives the jobs that had this temporary id before. */
export const GetJobByBatchNumber = (temporaryId: string, on: Queries = database) =>
  all(
    selectJobs(on).selectAll().where('batchnumber', '=', temporaryId),
    failure('GetJobByBatchNumber', `Failed to get job by batch number ${temporaryId}`, 202),
  )

/** Gives the server's id of a job, also for its temporary id. Null while the server does not know the job. */
export async function GetServerJobId(jobId: string | null, on: Queries = database): Promise<string | null> {
  if (isServerId(jobId)) return jobId
  // Jobs of the server have "null" for their temporary id, so it must not be looked up.
  if (!isSet(jobId)) return null
  return (await GetJobByBatchNumber(jobId!, on)).find(({ id }) => isServerId(id))?.id ?? null
}

/** Gives a job that still waits to be made on the server. */
export const GetPendingJob = (temporaryId: string, on: Queries = database) =>
  one(
    on.selectFrom('pending_newjobs').selectAll().where('id', '=', temporaryId),
    failure('GetPendingJob', `Failed to get pending job for id ${temporaryId}`, 203),
  )

export const GetListOfUnsyncedCompletedJobs = (on: Queries = database) =>
  idsOf(
    all(
      selectJobs(on).select('id').where('status', '=', JobStatus.Completed),
      failure('GetListOfUnsyncedCompletedJobs', 'Failed to get list on completed jobs that are not synced', 203),
    ),
  )

/** A job is listed once for each update that waits. */
export const GetListOfJobIdsForPendingStatusUpdate_ForStatusId = (statusId: number, on: Queries = database) =>
  idsOf(
    all(
      on.selectFrom('queue_statusupdates').select('jobid as id').where('statusid', '=', statusId),
      failure(
        'GetListOfJobIdsForPendingStatusUpdate_ForStatusId',
        `Failed to generate list of job Ids with a pending status with status Id ${statusId}`,
        203,
      ),
    ),
  )

/** Rejections that wait for upload come first. A job can be listed twice. */
export async function GetListOfCancelledAndRejectedJobs(on: Queries = database): Promise<string[]> {
  const closed = await idsOf(
    all(
      selectJobs(on).select('id').where('status', 'in', [JobStatus.Cancelled, JobStatus.Rejected]),
      failure('GetListOfCancelledAndRejectedJobs', 'Failed to get list of Ids for cancelled / rejected jobs', 203),
    ),
  )
  return [...(await GetListOfJobIdsForPendingStatusUpdate_ForStatusId(JobStatus.Rejected, on)), ...closed]
}

/** Gives the jobs that have ended here while the server's lists still have them. */
export const GetIdsOfJobsEndedHere = async (on: Queries = database) =>
  new Set([...(await GetListOfUnsyncedCompletedJobs(on)), ...(await GetListOfCancelledAndRejectedJobs(on))])

export const GetListOfJobIds_ForListOfStatusIds = (statusIds: readonly number[], on: Queries = database) =>
  idsOf(
    all(
      selectJobs(on).select('id').where('status', 'in', statusIds),
      failure('GetListOfJobIds_ForListOfStatusIds', 'Failed to get list of job Ids with matching status Id', 203),
    ),
  )

/** Gives only jobs of the fitter who is signed in. */
export const readOwnJobIds = (statusIds: readonly number[]) =>
  idsOf(
    all(
      selectJobs(database).select('id').where('status', 'in', statusIds).where(isHis),
      failure('GetListOfJobIds_ForListOfStatusIds', 'Failed to get list of job Ids with matching status Id', 203),
    ),
  )

export const GetNonAuditJobIds_ByStatusAndType = (statusIds: readonly number[], on: Queries = database) =>
  idsOf(
    all(
      selectJobs(on)
        .select('id')
        .where('status', 'in', statusIds)
        .where('jobtypeid', 'in', [JobType.Breakdown, JobType.ScheduledWork, JobType.SupplyOnly]),
      failure('GetNonAuditJobIds_ByStatusAndType', 'Failed to get list of job Ids with matching status and type', 203),
    ),
  )
