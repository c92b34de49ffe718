import type { ScreenName } from '@/device/page'
import { session } from '@/device/stores'
import { JobType } from '@/database/kinds'
import { latestId } from '@/database/presentIds'
import { currentVehicle, type CurrentVehicle } from '@/vehicles/current'
import { inspectionOf, type Inspection } from './kind'

/** The job or the audit that the fitter is working on. */
interface CurrentJob {
  /** An empty text while there is none. */
  id: string
  type: number
  inspection: Inspection | null
  /** The audit that is open, or to which the inspection belongs. */
  audit: string | null
  vehicle: CurrentVehicle | null
}

/** An upload can change the ids at any moment, so read it where you need it and keep no copy. */
export function currentJob(): CurrentJob {
  const type = Number(session.get('job_current_type'))
  return {
    id: session.get('currentjobid') ?? '',
    type,
    inspection: inspectionOf({ jobtypeid: type, isIndividualAudit: session.get('individualAudit') }),
    audit: session.get('parentjobid'),
    vehicle: currentVehicle(),
  }
}

/** Makes a job the current one, and gives the screen that opens it. */
export function openJob(jobId: string, jobTypeId: number): ScreenName {
  const id = latestId(jobId)
  // If the page ended in the middle of another job, these still belong to that.
  if (currentJob().id !== id) {
    session.remove('vehicledata')
    session.remove('policiesShown')
  }
  session.set('currentjobid', id)
  session.set('job_current_type', String(jobTypeId))
  return jobTypeId === JobType.SupplyOnly ? 'supplyonly' : 'job-main'
}

/** Says whether the fitter inspects wheel by wheel or on one sheet. */
export function inspectOn(screen: 'job-main' | 'quickinspect', inspection: Inspection | null) {
  if (inspection === 'individual') session.set('individualAudit', 'true')
  else session.remove('individualAudit')
  if (inspection) session.set('auditType', screen === 'quickinspect' ? 'quickInspect' : 'fullInspect')
}

/** The main screen of the current job. Its other screens lead back there. */
export const jobScreen = (): ScreenName =>
  currentJob().inspection === 'audit' && session.get('auditType') === 'quickInspect' ? 'quickinspect' : 'job-main'

export function closeJob() {
  for (const key of ['currentjobid', 'vehicledata', 'policiesShown', 'individualAudit', 'auditType'] as const)
    session.remove(key)
}

/**
 * Makes an audit the current one, and gives the screen that opens it. Without an id the fitter is about to start a new
 * audit.
 */
export function openAudit(auditId: string | null): ScreenName {
  if (auditId !== currentJob().audit) session.remove('auditList')
  closeJob()
  for (const key of ['currentjobid', 'parentjobid'] as const) {
    if (auditId) session.set(key, latestId(auditId))
    else session.remove(key)
  }
  session.set('job_current_type', String(JobType.FleetAudit))
  return 'fleetauditmain'
}

/** Opens the same screen for the inspection of a single vehicle. */
export function openIndividualInspection(): ScreenName {
  const screen = openAudit(null)
  session.set('individualAudit', 'true')
  session.set('job_current_type', String(JobType.ScheduledWork))
  return screen
}

/** Leads from an inspection back to its audit. */
export const returnToAudit = () => openAudit(currentJob().audit)
