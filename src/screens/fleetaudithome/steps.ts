import type { ScreenName } from '@/device/page'
import { cancelAudit } from '@/audits/closing'
import { CheckForChildJobs } from '@/audits/inspections'
import { UpdateChildJobType } from '@/audits/jobs'
import { transaction } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { openAudit } from '@/jobs/currentJob'
import {
  downloadFleetAndVehicle,
  downloadJob,
  hindranceOfAllocation,
  isHindrance,
  type Hindrance,
} from '@/jobs/download'
import { hasEnded } from '@/jobs/lists'
import { CheckIfJobExists, GetTabletJobById } from '@/jobs/lookups'
import { storeJob } from '@/jobs/saveLocally'
import { changeJob } from '@/jobs/updates'
import { IsFleetOnStop } from '@/reference/fleets'
import { GetKorvelPausedFleetAuditJobs } from '@/server/audits'
import { CheckConnectionToServer, isServerThere } from '@/server/connection'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { PushCancelJobUpdate, type ServerJobRecord } from '@/server/jobs'
import { AddQueuedStatusUpdate } from '@/upload/statusUpdates'
import { hideAudit, type AuditToDo } from './list'

const logStep = (location: string, description: string, details = 'Fleet Audit') =>
  void logInfo({ file: 'fleetaudithome', location, description, details })

export interface Begun {
  opens: ScreenName
  /** Inspections whose vehicle the server does not know. */
  withoutVehicle: string[]
}

type JobToFetch = Pick<ServerJobRecord, 'fleetId' | 'vehicleId' | 'jobTypeId'> & { jobId: string | number }

/**
 * Fetches the vehicles and fleets of the jobs. If an older copy is fine, it fetches only what the device lacks. Gives
 * the jobs whose vehicle the server does not know. It stops when the server no longer answers.
 */
async function fetchVehicles(jobs: readonly JobToFetch[], isOlderCopyFine: boolean): Promise<string[]> {
  const withoutVehicle: string[] = []
  for (const job of jobs) {
    const hindrance = await downloadFleetAndVehicle(job, isOlderCopyFine)
    if (hindrance === 'noVehicle') withoutVehicle.push(String(job.jobId))
    if (hindrance && !(await isServerThere())) break
  }
  return withoutVehicle
}

/**
 * Stores the missing jobs of an audit, and tells the server that the fitter works on it. Its own status stays. Gives
 * the audit's id, or null if the office has ended the audit, which an upload can have learnt meanwhile.
 */
const beginAudit = (auditId: string, missing: readonly ServerJobRecord[]) =>
  transaction(async tx => {
    for (const job of missing) await storeJob(job, tx)
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    if (!audit || hasEnded(audit.status)) return null
    await changeJob(
      audit.id,
      { isFleetAuditParent: 'true', begun: 'true' },
      failure('UpdateIsFleetAuditParent', 'Failed to mark the audit', 202, 'fleetaudithome'),
      tx,
    )
    for (const { id } of inspections) await UpdateChildJobType({ jobId: id }, tx)
    await AddQueuedStatusUpdate(audit.id, JobStatus.Resumed, {}, tx)
    return audit.id
  })

/** Accepts an audit. For a fleet that is on stop the fitter is asked first. */
export async function AcceptAudit(
  { jobId, record, planned }: AuditToDo,
  confirmFleetOnStop: () => Promise<boolean>,
): Promise<Begun | Hindrance | 'declined'> {
  const hindrance = await hindranceOfAllocation(jobId)
  if (hindrance) return hindrance === 'gone' ? 'notAllocated' : hindrance
  if ((await IsFleetOnStop(record.fleetId)) && !(await confirmFleetOnStop())) return 'declined'
  // An audit lists the vehicles at its location, and an older copy can still have a vehicle elsewhere. So all are
  // fetched anew first. An older copy is fine where that fails.
  if (await isServerThere()) await fetchVehicles(planned, false)
  const withoutVehicle = await fetchVehicles(planned, true)
  const auditId = await beginAudit(jobId, [{ ...record, startedDate: new Date() }])
  if (!auditId) return 'notAllocated'
  logStep('button_todo_accept on click', `Accepted audit ${auditId}`)
  return { opens: openAudit(auditId), withoutVehicle }
}

/** Rejects an audit together with the inspections that are planned for it. */
export async function RejectAudit({ jobId, planned }: AuditToDo, comments: string) {
  await transaction(async tx => {
    for (const id of [...planned.map(job => String(job.jobId)), jobId])
      await AddQueuedStatusUpdate(id, JobStatus.Rejected, { comments }, tx)
  })
  logStep('button_areyousure_rejectjob_reject on click', `Rejected audit ${jobId}`)
}

/** Fetches a paused audit and its paused inspections, and stores nothing. */
async function downloadAudit(auditId: string): Promise<ServerJobRecord[] | Hindrance> {
  if ((await CheckConnectionToServer()).quality === 'none') return 'notDownloaded'
  const onServer = await nullIfFailed(GetKorvelPausedFleetAuditJobs())
  if (!onServer) return 'notDownloaded'
  const inspections = onServer.paused.all.filter(({ referralParentJobId }) => String(referralParentJobId) === auditId)
  const jobs: ServerJobRecord[] = []
  for (const id of [auditId, ...inspections.map(({ jobId }) => String(jobId))]) {
    const job = await downloadJob(id)
    if (!isHindrance(job)) jobs.push(job)
    // Without an inspection that is now somebody else's the audit can go on.
    else if (job !== 'notAllocated' || id === auditId) return job
  }
  return jobs
}

/** Resumes an audit. One that the device has needs no connection. */
export async function ResumeFleetAudit(rowId: string): Promise<Begun | Hindrance> {
  const auditOfDevice = await GetTabletJobById(rowId)
  const missing = auditOfDevice ? [] : await downloadAudit(rowId)
  if (typeof missing === 'string') return missing
  const inspections = (await CheckForChildJobs(auditOfDevice?.id ?? rowId)).inspections.map(
    ({ id, fleetid, vehicleid, jobtypeid }) => ({
      jobId: id,
      fleetId: fleetid as number,
      vehicleId: vehicleid as number,
      jobTypeId: jobtypeid!,
    }),
  )
  const withoutVehicle = await fetchVehicles([...missing, ...inspections], true)
  const auditId = await beginAudit(rowId, missing)
  if (!auditId) return 'notAllocated'
  logStep('button_start on click', `Resumed job ${auditId}`)
  return { opens: openAudit(auditId), withoutVehicle }
}

async function cancelOnServer(auditId: string): Promise<boolean> {
  if ((await CheckConnectionToServer()).quality === 'none') return false
  try {
    await PushCancelJobUpdate(auditId)
  } catch (error) {
    if (error instanceof CallFailed) return false
    throw error
  }
  logStep('modal_areyousure_cancel confirm', `Cancelled job ${auditId} (DIRECT PUSH TO SERVER)`, 'Fleet Inspection')
  return true
}

/**
 * Tells whether the audit was deleted. If the device does not have it, the server has to cancel it. If the server does
 * not, nothing changes.
 */
export async function deleteAudit(auditId: string): Promise<boolean> {
  if (!(await CheckIfJobExists(auditId)) && !(await cancelOnServer(auditId))) return false
  await cancelAudit(auditId)
  hideAudit(auditId)
  return true
}
