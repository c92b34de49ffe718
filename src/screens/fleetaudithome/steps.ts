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

const log = (location: string, description: string, details = 'Fleet Audit') =>
  void logInfo({ file: 'fleetaudithome', location, description, details })

export interface Begun {
  opens: ScreenName
  /** The inspections whose vehicle the server does not know. */
  withoutVehicle: string[]
}

type Needs = Pick<ServerJobRecord, 'fleetId' | 'vehicleId' | 'jobTypeId'> & { jobId: string | number }

/**
 * Fetches the vehicles and fleets of the jobs, or only what the device lacks of them. Gives the jobs whose vehicle did
 * not come. A server that has gone is asked for no more.
 */
async function fetchVehicles(jobs: readonly Needs[], isOlderCopyFine: boolean): Promise<string[]> {
  const withoutVehicle: string[] = []
  for (const job of jobs) {
    const hindrance = await downloadFleetAndVehicle(job, isOlderCopyFine)
    if (hindrance === 'noVehicle') withoutVehicle.push(String(job.jobId))
    if (hindrance && !(await isServerThere())) break
  }
  return withoutVehicle
}

/**
 * With what the device lacks of it. The server hears that the fitter is at it; its status stays. Null where an upload
 * has heard meanwhile that the office has ended it.
 */
const begin = (auditId: string, missing: readonly ServerJobRecord[]) =>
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

/** Asks before it takes an audit of a fleet that is on stop. */
export async function AcceptAudit(
  { jobId, record, planned }: AuditToDo,
  isFleetWanted: () => Promise<boolean>,
): Promise<Begun | Hindrance | 'declined'> {
  const taken = await hindranceOfAllocation(jobId)
  if (taken) return taken === 'gone' ? 'notAllocated' : taken
  if ((await IsFleetOnStop(record.fleetId)) && !(await isFleetWanted())) return 'declined'
  // An audit lists what stands at its location, and an older copy can still have the vehicle elsewhere.
  if (await isServerThere()) await fetchVehicles(planned, false)
  const withoutVehicle = await fetchVehicles(planned, true)
  const auditId = await begin(jobId, [{ ...record, startedDate: new Date() }])
  if (!auditId) return 'notAllocated'
  log('button_todo_accept on click', `Accepted audit ${auditId}`)
  return { opens: openAudit(auditId), withoutVehicle }
}

/** The inspections that are planned go with it. */
export async function RejectAudit({ jobId, planned }: AuditToDo, comments: string) {
  await transaction(async tx => {
    for (const id of [...planned.map(job => String(job.jobId)), jobId])
      await AddQueuedStatusUpdate(id, JobStatus.Rejected, { comments }, tx)
  })
  log('button_areyousure_rejectjob_reject on click', `Rejected audit ${jobId}`)
}

/** The audit and its inspections that are paused. Stores nothing. */
async function download(auditId: string): Promise<ServerJobRecord[] | Hindrance> {
  if ((await CheckConnectionToServer()).quality === 'none') return 'notDownloaded'
  const onServer = await nullIfFailed(GetKorvelPausedFleetAuditJobs())
  if (!onServer) return 'notDownloaded'
  const inspections = onServer.paused.all.filter(({ referralParentJobId }) => String(referralParentJobId) === auditId)
  const jobs: ServerJobRecord[] = []
  for (const id of [auditId, ...inspections.map(({ jobId }) => String(jobId))]) {
    const job = await downloadJob(id)
    if (!isHindrance(job)) jobs.push(job)
    // An inspection can be somebody else's by now.
    else if (job !== 'notAllocated' || id === auditId) return job
  }
  return jobs
}

/** What the device holds needs no connection. */
export async function ResumeFleetAudit(rowId: string): Promise<Begun | Hindrance> {
  const held = await GetTabletJobById(rowId)
  const missing = held ? [] : await download(rowId)
  if (typeof missing === 'string') return missing
  const inspections = (await CheckForChildJobs(held?.id ?? rowId)).inspections.map(
    ({ id, fleetid, vehicleid, jobtypeid }) => ({
      jobId: id,
      fleetId: fleetid as number,
      vehicleId: vehicleid as number,
      jobTypeId: jobtypeid!,
    }),
  )
  const withoutVehicle = await fetchVehicles([...missing, ...inspections], true)
  const auditId = await begin(rowId, missing)
  if (!auditId) return 'notAllocated'
  log('button_start on click', `Resumed job ${auditId}`)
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
  log('modal_areyousure_cancel confirm', `Cancelled job ${auditId} (DIRECT PUSH TO SERVER)`, 'Fleet Inspection')
  return true
}

/**
 * Whether it is deleted: one that the device does not hold is the server's to cancel, and nothing changes where it does
 * not.
 */
export async function deleteAudit(auditId: string): Promise<boolean> {
  if (!(await CheckIfJobExists(auditId)) && !(await cancelOnServer(auditId))) return false
  await cancelAudit(auditId)
  hideAudit(auditId)
  return true
}
