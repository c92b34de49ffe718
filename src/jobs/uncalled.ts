// Nothing calls these today. They stay because the company's people know them by name; each works and is tested.
// One that gets a caller moves to the file that has its like.

import { database, transaction, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { all, allDecoded, one, run } from '@/database/query'

/**
 * Replaces the id of an audit in its inspections. The old id is not remembered, since the audit looks for inspections
 * that still have it.
 */
export const UpdateParentJobId_All = (newParentJobId: string, oldParentId: string, on: Queries = database) =>
  transaction(async tx => {
    for (const [table, subject] of [
      ['jobs', 'jobs cache'],
      ['pending_newjobs', 'pending jobs'],
    ] as const) {
      await run(
        tx.updateTable(table).set({ parentjobid: newParentJobId }).where('parentjobid', '=', oldParentId),
        failure('UpdateParentJobId_All', `Failed to update job Id in ${subject}`, 202),
      )
    }
  }, on)

export const GetJobDetails_ForListOfJobIds = (jobIds: readonly string[], on: Queries = database) =>
  allDecoded(
    on.selectFrom('jobs').selectAll().where('id', 'in', jobIds),
    failure('GetJobDetails_ForListOfJobIds', 'Failed to read job details for list of Job Ids', 203),
  )

export const GetJobFleetId = (jobId: string, on: Queries = database) =>
  one(
    on.selectFrom('jobs').select('fleetid').where('id', '=', jobId),
    timedFailure('GetJobFleetId', `Failed to get Fleet Id for job ${jobId}.`),
  )

export async function CheckJobIndividualInspection(jobId: string, on: Queries = database): Promise<boolean> {
  const job = await one(
    on.selectFrom('jobs').select('isIndividualAudit').where('id', '=', jobId),
    timedFailure('CheckJobIndividualInspection', `Failed to get isIndividualAudit for job ${jobId}.`),
  )
  return job?.isIndividualAudit === 'true'
}

export const GetJobWorkitemsByWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  all(
    on.selectFrom('workitems').selectAll().where('jobid', '=', jobId).where('wheelposition', '=', wheelPosition),
    timedFailure(
      'GetJobWorkitemsByWheelPosition',
      `Failed to get workitems for job ${jobId} against position ${wheelPosition}`,
    ),
  )

export async function GetWorkItemWheelPosition(id: number, on: Queries = database): Promise<string | null> {
  const item = await one(
    on.selectFrom('workitems').select('wheelposition').where('id', '=', id),
    timedFailure('GetWorkItemWheelPosition', 'Failed to get wheel position from workitem'),
  )
  return item?.wheelposition ?? null
}

export const GetVehicleBeforePhotoDetailsByJob = (jobId: string, on: Queries = database) =>
  one(
    on
      .selectFrom('photos')
      .selectAll()
      .where('jobid', '=', jobId)
      .where('type', '=', 'VehicleBefore')
      .orderBy('id')
      .limit(1),
    timedFailure('GetVehicleBeforePhotoDetailsByJob', `Failed to get vehicle photo for job id ${jobId}`),
  )

/** Gives all reports, also those that were sent. */
export const GetTabletStatusUpdatesByJobId = (jobId: string, on: Queries = database) =>
  all(
    on.selectFrom('cache_statusupdates').selectAll().where('jobId', '=', jobId),
    timedFailure('GetTabletStatusUpdatesByJobId', `Failed to get status updates for job ${jobId}`),
  )
