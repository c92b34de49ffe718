import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus, JobType, WorkItemType } from '@/database/kinds'
import { CreateLogEntry, failure, timedFailure } from '@/database/log'
import { all, one, run } from '@/database/query'
import { flagOf, wholeNumber, type Id } from '@/database/text'
import { localDateTimeText } from '@/device/clock'
import { currentJob } from '@/jobs/currentJob'
import { isHis } from '@/jobs/lists'
import { changeJob } from '@/jobs/updates'
import { GetWorkitemsByJobId } from '@/jobs/workItems'
import { withParents, type Audits, type FleetAuditJobRecord } from '@/server/audits'
import { timeOrNull } from '@/server/jobs'

/** Leaves out the audits that the fitter has on the device already. */
export async function CheckForAcceptedAudits(
  audits: readonly FleetAuditJobRecord[],
  on: Queries = database,
): Promise<Audits> {
  const ids = audits.map(({ jobId }) => String(jobId))
  const stored = await all(
    on.selectFrom('jobs').select('id').where('id', 'in', ids).where(isHis),
    failure('CheckForAcceptedAudits', `Failed to Check For Accepted Audits for job ID: ${ids.join(', ')}`, 203),
  )
  const accepted = new Set(stored.map(({ id }) => id))
  return withParents(audits.filter(({ jobId }) => !accepted.has(String(jobId))))
}

/** Gives the fitter's own audits and inspections on this device. */
export async function GetAllAuditJobs(on: Queries = database) {
  const jobs = await all(
    on
      .selectFrom('jobs')
      .selectAll()
      .where('jobtypeid', 'in', [JobType.FleetAudit, JobType.FleetInspection])
      .where(isHis),
    timedFailure('GetAllAuditJobs', 'Failed to get fleet audit jobs'),
  )
  const ofType = (type: number) => jobs.filter(({ jobtypeid }) => jobtypeid === type)
  return { parents: ofType(JobType.FleetAudit), children: ofType(JobType.FleetInspection) }
}

/**
 * Changes only those whose status is still the one given: the fitter can have gone on with the others in the meantime.
 */
export const SetMultipleAuditsToPaused = (
  audits: readonly { id: string; status: number | null }[],
  on: Queries = database,
) =>
  transaction(async tx => {
    const entry = { file: 'datacommon', location: 'SetMultipleAuditsToPaused', code: 202 }
    for (const { id, status } of audits) {
      const update = tx
        .updateTable('jobs')
        .set({ paused: 'true', status: JobStatus.Paused })
        .where('id', '=', id)
        .where('status', 'is', status)
        .returning('id')
      const paused = await one(update, { ...entry, description: `Failed to set job status to paused for jobid ${id}` })
      if (!paused) continue
      const { sql, parameters } = update.compile()
      await CreateLogEntry(
        {
          ...entry,
          description: `Set job status to paused for jobid ${id}`,
          details: `${sql} ${JSON.stringify(parameters)}`,
        },
        tx,
      )
    }
  }, on)

/**
 * The first work item of an inspection tells whether it is a quick or a full one. Without work it stays as it is
 * marked.
 */
export async function UpdateChildJobType({ jobId }: { jobId: string | number }, on: Queries = database) {
  const work = await GetWorkitemsByJobId(String(jobId), on)
  if (!work) return
  const isQuick = work[0]!.workitemtypeid === WorkItemType.QuickInspection
  await changeJob(
    String(jobId),
    { isQuickInspect: flagOf(isQuick), isFullInspect: flagOf(!isQuick) },
    failure('UpdateChildJobType', 'Failed to update Child Job Type', 205),
    on,
  )
}

export const UpdateVehicleAuditInspectType = (
  jobId: string,
  isFull: boolean,
  isQuick: boolean,
  on: Queries = database,
) =>
  changeJob(
    jobId,
    { isFullInspect: flagOf(isFull), isQuickInspect: flagOf(isQuick) },
    failure('PauseVehicleAudit', 'Failed to update job', 203, 'jobcommon'),
    on,
  )

/** It also takes back the mark of an inspection that the server had refused: the fitter has put it right. */
export const CompleteVehicleAudit = (jobId: string, isQuick: boolean, isFull: boolean, on: Queries = database) =>
  changeJob(
    jobId,
    { quickinspectcomplete: flagOf(isQuick), fullinspectcomplete: flagOf(isFull), paused: 'false' },
    failure('CompleteVehicleAudit', 'Failed to update job', 203, 'jobcommon'),
    on,
  )

/**
 * Stores where and when the vehicle was inspected. Without a location it keeps its own. A paused inspection has the
 * date "NULL", and does not change the date of the last one.
 */
export const UpdateAuditVehicleData = (
  vehicleId: string | number,
  locationId: Id,
  lastInspected: string,
  on: Queries = database,
) =>
  run(
    on
      .updateTable('cache_vehicledata')
      .set(vehicle => ({
        locationid: wholeNumber(locationId) ?? vehicle.ref('locationid'),
        lastinspected: lastInspected === 'NULL' ? vehicle.ref('lastinspected') : lastInspected,
      }))
      .where('id', '=', String(vehicleId)),
    failure('UpdateAuditVehicleData', 'Failed to update vehicle', 203, 'jobcommon'),
  )

export const SetEndDateForAuditChild = (jobId: string, on: Queries = database) =>
  changeJob(
    jobId,
    { completeddate: Date.now() },
    failure('SetEndDateForAuditChild', 'Failed to update job', 203, 'jobcommon'),
    on,
  )

/** The inspection is sent with its audit, when that is saved or ends. */
export const PauseQuickInspectAudit = (jobId: string, on: Queries = database) =>
  changeJob(
    jobId,
    { status: JobStatus.Paused, lastmodifieddate: Date.now(), synced: 'false' },
    failure('PauseQuickInspectAudit', 'Failed to update job', 203, 'jobcommon'),
    on,
  )

/** Stores the minutes from start to end, if the inspection has both. */
export async function SetTotalMinutesWorkedForAuditChild(jobId: string, on: Queries = database) {
  const failed = failure('SetTotalMinutesWorkedForAuditChild', 'Failed to update job', 203, 'jobcommon')
  const job = await one(on.selectFrom('jobs').select(['starteddate', 'completeddate']).where('id', '=', jobId), failed)
  const started = timeOrNull(job?.starteddate ?? null)
  if (!started || !job?.completeddate) return
  await changeJob(
    jobId,
    { totalminutesworked: Math.abs(Math.round((job.completeddate - started) / 60_000)) },
    failed,
    on,
  )
}

/** Stores the state of the current inspection and of its vehicle when the fitter leaves it. */
export async function recordInspection(kind: 'full' | 'quick', state: 'paused' | 'complete', tx: Queries) {
  const { id, vehicle } = currentJob()
  const isQuick = kind === 'quick'
  const isComplete = state === 'complete'
  await UpdateAuditVehicleData(vehicle!.vehicleId, vehicle!.locationid, isComplete ? localDateTimeText() : 'NULL', tx)
  await UpdateVehicleAuditInspectType(id, !isQuick, isQuick, tx)
  if (!isComplete) return
  await SetEndDateForAuditChild(id, tx)
  await SetTotalMinutesWorkedForAuditChild(id, tx)
  await CompleteVehicleAudit(id, isQuick, !isQuick, tx)
}
