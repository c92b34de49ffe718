import { sql, type UpdateObject } from 'kysely'
import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, Reported, timedFailure, alertFailure, type Failure } from '@/database/log'
import { one, run } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { encodeText, flagOf } from '@/database/text'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { InsertLiveStockTransaction } from '@/stock/transactions'

/** Changes nothing where the device does not have the job. */
export const changeJob = (jobId: string, fields: UpdateObject<Schema, 'jobs'>, failed: Failure, on: Queries) =>
  run(on.updateTable('jobs').set(fields).where('id', '=', jobId), failed)

export const UpdateJobStatus_ForJobId = (jobId: string, statusId: number, on: Queries = database) =>
  changeJob(
    jobId,
    { status: statusId, lastmodifieddate: Date.now() },
    failure('UpdateJobStatus_ForJobId', 'Failed to update job status', 202),
    on,
  )

/**
 * Notes that the job is of the fitter who is signed in. Call it wherever he takes a job on: another one can have had it
 * on this device.
 */
export const claimJob = (jobId: string, on: Queries) =>
  changeJob(jobId, { userid: device.get('userid') }, failure('claimJob', 'Failed to note whose job it is', 202), on)

/** Puts the job on hold, where the fitter can complete or cancel it again. */
export const SetJobStatusToPaused_ForJobId = (jobId: string, on: Queries = database) =>
  changeJob(
    jobId,
    { paused: 'true', status: JobStatus.Paused },
    failure(
      'PushJob/FailedToPushJobHandler/SetJobStatusToPaused_ForJobId',
      'Failed to set job status to paused',
      202,
      'backgroundupload',
    ),
    on,
  )

export const UpdateJobSyncedStatus_ForJobId = (jobId: string, synced: boolean, on: Queries = database) =>
  changeJob(
    jobId,
    { synced: flagOf(synced) },
    failure('UpdateJobSyncedStatus_ForJobId', 'Failed to update job synced status', 202),
    on,
  )

/** From now on the job counts as begun, whatever its status, until it is paused or ended. */
export const UpdateJobStartedDate_ForJobId = (jobId: string, started: number, on: Queries = database) =>
  changeJob(
    jobId,
    { starteddate: started, begun: 'true', resting: 'false' },
    failure('UpdateJobStartedDate_ForJobId', 'Failed to update job started date', 202),
    on,
  )

/**
 * Notes that the server has the job now. Call it with each change to the status `Sent`: without the date the clean-up
 * never deletes the job.
 */
export const SetJobCompletionDate = (jobId: string, on: Queries = database) =>
  changeJob(jobId, { sentdate: Date.now() }, failure('SetJobCompletionDate', 'Unable to set sent date', 201), on)

/** The job is over for this device: nothing more of it is sent, and the clean-up deletes it in time. */
export async function markEnded(jobId: string, tx: Queries) {
  await UpdateJobSyncedStatus_ForJobId(jobId, true, tx)
  await UpdateJobStatus_ForJobId(jobId, JobStatus.Sent, tx)
  await SetJobCompletionDate(jobId, tx)
}

export const SetInspectionType = (jobId: string, quick: boolean, full: boolean, on: Queries = database) =>
  changeJob(
    jobId,
    { quickinspectcomplete: flagOf(quick), fullinspectcomplete: flagOf(full) },
    failure(
      'SetInspectionType',
      `Failed to update quickinspectcomplete/fullinspectcomplete flags for JobId: ${jobId}`,
      205,
    ),
    on,
  )

export const SetJobIsLabour = (jobId: string, labour: boolean, on: Queries = database) =>
  changeJob(
    jobId,
    { rates_LabourCharge: flagOf(labour) },
    timedFailure('SetJobIsLabour', `Failed to set rates_LabourCharge flag for job ${jobId}`),
    on,
  )

export const UpdateJobVehicleType = (jobId: string, vehicleTypeId: number, on: Queries = database) =>
  changeJob(
    jobId,
    { vehicleTypeId },
    timedFailure('UpdateJobVehicleType', `Failed to update vehicle type id for job ${jobId}`),
    on,
  )

export const UpdateJobSiteCondition = (jobId: string, siteCondition: string, on: Queries = database) =>
  changeJob(
    jobId,
    { sitecondition: encodeText(siteCondition) },
    failure('SetSiteConditionForJob', `Unable to set sitecondition for job ${jobId}`, 201),
    on,
  )

/** Marks a job as completed or paused. With live stock a completion is queued for the warehouse too. */
export async function UpdateJobLocalCopy(
  jobId: string,
  isComplete: boolean,
  settings: CompanySettings,
  on: Queries = database,
) {
  const closed = { lastmodifieddate: Date.now(), synced: 'false', resting: 'true' } as const
  try {
    await transaction(async tx => {
      const job = tx
        .updateTable('jobs')
        .where('id', '=', jobId)
        .returning('id')
        .set(
          isComplete
            ? { ...closed, status: JobStatus.Completed }
            : { ...closed, status: JobStatus.Paused, VersionNumOnPause: device.get('app_version') },
        )
      const held = await one(job, failure('UpdateJobLocalCopy', 'Failed to update job details', 202))
      if (!held) throw new Reported(`The device holds no job ${jobId}`)
      if (isComplete && usesLiveStock(settings))
        await InsertLiveStockTransaction({ type: 'CompleteInvoice', jobId }, tx)
    }, on)
  } catch (error) {
    throw alertFailure('Failed to update job details', error)
  }
}

/**
 * Notes that the server has the job as it was at `lastModified`. If the fitter has paused or completed it again since
 * then, that is still to be sent, and the job does not count as synced.
 */
export function UpdateLocalJobDetails_PostSend(
  jobId: string,
  newStatusId: number,
  lastModified: number | null,
  on: Queries = database,
) {
  const isUnchanged = sql`lastmodifieddate is ${lastModified}`
  const isNeitherPausedNorCompleted = sql`status not in (${JobStatus.Paused}, ${JobStatus.Completed})`
  return changeJob(
    jobId,
    {
      synced: sql`iif(${isUnchanged} or ${isNeitherPausedNorCompleted}, 'true', synced)`,
      sentdate: Date.now(),
      ...(newStatusId === JobStatus.Sent ? { status: JobStatus.Sent } : {}),
    },
    failure('UpdateLocalJobDetails_PostSend', 'Failed to update job details', 202),
    on,
  )
}
