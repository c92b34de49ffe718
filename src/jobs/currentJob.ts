import type { ScreenName } from '@/device/page'
import { session } from '@/device/stores'
import { JobType } from '@/database/kinds'
import { currentVehicle, type CurrentVehicle } from '@/vehicles/current'
import { inspectionOf, type Inspection } from './kind'

/** The job that the fitter has in hand, or the audit. */
interface CurrentJob {
  /** Empty while there is none. */
  id: string
  type: number
  /** Null for a job that is no inspection. */
  inspection: Inspection | null
  /** The fleet's audit that an inspection belongs to. */
  audit: string | null
  vehicle: CurrentVehicle | null
}

/** Where it is worked on. */
export const jobScreens: readonly ScreenName[] = [
  'job-main',
  'job-photos',
  'job-signatures',
  'quickinspect',
  'reassignpositions',
  'schema',
  'supplyonly',
  'tyrereport',
  'wheelposition',
]

/** The ids may change at any moment: read it where it is used, and keep no copy. */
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

/** Makes a job the current one. Gives the screen on which it is worked on. */
export function openJob(jobId: string, jobTypeId: number): ScreenName {
  // The page can have ended in the middle of another.
  if (currentJob().id !== jobId) for (const key of ['vehicledata', 'policiesShown'] as const) session.remove(key)
  session.set('currentjobid', jobId)
  session.set('job_current_type', String(jobTypeId))
  return jobTypeId === JobType.SupplyOnly ? 'supplyonly' : 'job-main'
}

/** An inspection is worked on wheel by wheel, or on one sheet. */
export function inspectOn(screen: 'job-main' | 'quickinspect', inspection: Inspection | null) {
  if (inspection === 'individual') session.set('individualAudit', 'true')
  else session.remove('individualAudit')
  if (inspection) session.set('auditType', screen === 'quickinspect' ? 'quickInspect' : 'fullInspect')
}

/** Where the current job is worked on: its other screens lead back there. */
export const jobScreen = (): ScreenName =>
  currentJob().inspection === 'audit' && session.get('auditType') === 'quickInspect' ? 'quickinspect' : 'job-main'

/** Nothing of it stays for the next. */
export function closeJob() {
  for (const key of ['currentjobid', 'vehicledata', 'policiesShown', 'individualAudit', 'auditType'] as const)
    session.remove(key)
}

/** Whatever was in hand before, this audit is now; without an id the fitter is about to start one. Gives the screen that opens next. */
export function openAudit(auditId: string | null): ScreenName {
  if (auditId !== currentJob().audit) session.remove('auditList')
  closeJob()
  for (const key of ['currentjobid', 'parentjobid'] as const) {
    if (auditId) session.set(key, auditId)
    else session.remove(key)
  }
  session.set('job_current_type', String(JobType.FleetAudit))
  return 'fleetauditmain'
}

/** The same screen, to choose a single vehicle. */
export function openIndividualInspection(): ScreenName {
  const screen = openAudit(null)
  session.set('individualAudit', 'true')
  session.set('job_current_type', String(JobType.ScheduledWork))
  return screen
}

/** From an inspection. */
export const returnToAudit = () => openAudit(currentJob().audit)
