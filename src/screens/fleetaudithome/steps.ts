import type { ScreenName } from '@/device/page'
import { cancelAudit } from '@/audits/closing'
import { CheckForChildJobs, isSent } from '@/audits/inspections'
import { UpdateChildJobType } from '@/audits/jobs'
import { transaction } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { isServerId } from '@/database/text'
import { openAudit } from '@/jobs/currentJob'
import {
  downloadFleetAndVehicle,
  downloadJob,
  hindranceOfAllocation,
  isHindrance,
  type Hindrance,
} from '@/jobs/download'
import { hasEnded, isClosed } from '@/jobs/lists'
import { CheckIfJobExists, GetTabletJobById } from '@/jobs/lookups'
import { takeServersCopy } from '@/jobs/serversCopy'
import { changeJob, claimJob } from '@/jobs/updates'
import { IsFleetOnStop } from '@/reference/fleets'
import { GetKorvelPausedFleetAuditJobs } from '@/server/audits'
import { CheckConnectionToServer, isServerThere, nullIfSlow } from '@/server/connection'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { PushCancelJobUpdate, type ServerJobRecord } from '@/server/jobs'
import { AddJobToUploadQueue } from '@/upload/snapshots'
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
 * Takes over what counts of the server's jobs, and tells the server that the fitter works on the audit. Its own status
 * stays. Gives the audit's id, or null if the office has ended the audit, which an upload can have learnt meanwhile.
 */
const beginAudit = (auditId: string, onServer: readonly ServerJobRecord[]) =>
  transaction(async tx => {
    for (const job of onServer) await takeServersCopy(job, tx)
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    if (!audit || hasEnded(audit.status)) return null
    await changeJob(
      audit.id,
      { isFleetAuditParent: 'true', begun: 'true', resting: 'false' },
      failure('UpdateIsFleetAuditParent', 'Failed to mark the audit', 202, 'fleetaudithome'),
      tx,
    )
    for (const { id } of [audit, ...inspections]) await claimJob(id, tx)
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
  const [audit, ...others] = await Promise.all(
    [auditId, ...inspections.map(({ jobId }) => String(jobId))].map(downloadJob),
  )
  // Without an inspection that is now somebody else's the audit can go on.
  const jobs = [audit!, ...others.filter(job => job !== 'notAllocated')]
  return jobs.find(isHindrance) ?? (jobs as ServerJobRecord[])
}

/** So long the fitter waits for what others have done at an audit that the device has. */
const longestDownload = 3000

/** Fetches what the server has of an audit that the device has too. Gives nothing where that takes long. */
async function downloadHeldAudit(auditId: string): Promise<ServerJobRecord[]> {
  if (!isServerId(auditId)) return []
  const download = async () => ((await isServerThere()) ? downloadAudit(auditId) : [])
  const jobs = await nullIfSlow(nullIfFailed(download()), longestDownload)
  return jobs && !isHindrance(jobs) ? jobs : []
}

/** The upload finds that the audit has ended on the server, and ends it here with its inspections. */
const endHeldAudit = (auditId: string) =>
  transaction(async tx => {
    const { inspections } = await CheckForChildJobs(auditId, tx)
    const unsent = inspections.filter(inspection => !isSent(inspection))
    for (const id of [...unsent.map(({ id }) => id), auditId]) await AddJobToUploadQueue(id, false, tx)
  })

/** Resumes an audit. One that the device has needs no connection. */
export async function ResumeFleetAudit(rowId: string): Promise<Begun | Hindrance> {
  const auditOfDevice = await GetTabletJobById(rowId)
  const onServer = auditOfDevice ? await downloadHeldAudit(auditOfDevice.id) : await downloadAudit(rowId)
  if (isHindrance(onServer)) return onServer
  if (auditOfDevice && onServer[0] && isClosed(onServer[0])) {
    await endHeldAudit(auditOfDevice.id)
    return 'notAllocated'
  }
  const inspections = (await CheckForChildJobs(auditOfDevice?.id ?? rowId)).inspections.map(
    ({ id, fleetid, vehicleid, jobtypeid }) => ({
      jobId: id,
      fleetId: fleetid as number,
      vehicleId: vehicleid as number,
      jobTypeId: jobtypeid!,
    }),
  )
  const withoutVehicle = await fetchVehicles([...onServer, ...inspections], true)
  const auditId = await beginAudit(rowId, onServer)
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
