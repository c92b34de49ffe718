import { localDateTimeText } from '@/device/clock'
import { stands, type ScreenName } from '@/device/page'
import { session, type SessionKey } from '@/device/stores'
import {
  CompleteVehicleAudit, SetEndDateForAuditChild, SetTotalMinutesWorkedForAuditChild, UpdateAuditVehicleData, UpdateVehicleAuditInspectType,
} from '@/audits/jobs'
import { transaction, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { InspectionCheck } from '@/jobs/inspections'
import type { Inspection } from '@/jobs/kind'
import { GetCurrentJobStatus_ForJobId } from '@/jobs/lookups'
import { markJobRejected, type Rejection } from '@/jobs/rejection'
import { SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId, SetWheelRemovedOnJob_ForJobId } from '@/jobs/rollUps'
import { UpdateJobLocalCopy, UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import {
  CancelLiveStock, GetUnassignedAllocatedTyreStockByJobId, ProcessCasingsToSend, ProcessLiveStockAdded_JobMain, returnUnfittedTyres,
  type VanStockItem,
} from '@/stock/jobStock'
import { CompleteRequestByJobId } from '@/stock/requests'
import { AddCancelledJobToUploadQueue } from '@/upload/cancellations'
import { duringCompletion } from '@/upload/repair'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { currentVehicle } from '@/vehicles/current'
import { VehicleDiscrepancyCheck_PauseOrComplete } from '@/vehicles/discrepancy'
import { AllRequiredDataEntered, firstRefusal, ValidateFittedStock, type Refusal } from './checks'
import { AddMileagePhotoToJob, SaveAdditionalPhotos_JobMain, saveHeldPhotos, type HeldPhotos } from './photos'

interface Leaving {
  removes: readonly SessionKey[]
  /** The audit that the inspection belongs to becomes the current job again. */
  toAudit?: true
  sets?: Partial<Record<SessionKey, string>>
  to: string
}

const job = ['vehicledata', 'currentjobid', 'policiesShown'] as const
const fleetAudit = { job_current_type: String(JobType.FleetAudit) }

/** How the screen is left, and what the session forgets of the job. */
const exits = {
  /** The server or the fitter has rejected it meanwhile; a start that fails leaves the same way. */
  foundRejected: { removes: [...job, 'individualAudit', 'auditType'], to: 'home' },
  completed: { removes: [...job, 'individualAudit', 'auditType'], to: 'home' },
  paused: { removes: [...job, 'individualAudit'], to: 'home' },
  rejected: { removes: job, to: 'home' },
  cancelled: { removes: job, to: 'home' },
  individualCancelled: { removes: [...job, 'individualAudit', 'auditType'], to: 'fleetaudithome' },
  auditCancelled: { removes: job, toAudit: true, to: 'fleetauditmain' },
  auditPaused: { removes: [...job, 'individualAudit'], toAudit: true, sets: fleetAudit, to: 'fleetauditmain' },
} satisfies Record<string, Leaving>

export type Exit = keyof typeof exits

/** Gives the screen that is opened next. */
export function leaveJob(exit: Exit): ScreenName {
  const { removes, toAudit, sets = {}, to }: Leaving = exits[exit]
  for (const key of removes) session.remove(key)
  const audit = session.get('parentjobid')
  if (toAudit && audit) session.set('currentjobid', audit)
  for (const [key, value] of Object.entries(sets)) session.set(key as SessionKey, value)
  return stands(to) ? to : 'home'
}

/** What the exits need of the screen. */
export interface Visit {
  settings: CompanySettings
  inspection: Inspection | null
  photos: HeldPhotos
  mileageComment: string
  /** Stock for the whole job. */
  picked: readonly VanStockItem[]
}

/** Either the job has been left, or something keeps it open; null where the fitter himself does. */
export type Outcome = { exit: Exit } | { refusal: Refusal | null }

/** Its id may change while the server is asked. */
const currentJobId = () => session.get('currentjobid')!

const closed = (what: 'Completed' | 'Paused' | 'Cancelled' | 'Rejected', jobId: string) => {
  const dialog = { Completed: 'complete', Paused: 'pause', Cancelled: 'cancel', Rejected: 'reject' }[what]
  return logInfo({
    file: 'job-main', location: `modal_areyousure_${dialog} confirm`, description: `${what} job ${jobId} (awaiting upload)`,
    details: 'Scheduled work / breakdown',
  })
}

export const isRejected = async () => (await GetCurrentJobStatus_ForJobId(currentJobId())) === JobStatus.Rejected

async function UpdateJobLocalCopy_JobMain(jobId: string, isComplete: boolean, settings: CompanySettings, tx: Queries) {
  await UpdateJobLocalCopy(jobId, isComplete, settings, tx)
  await SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId(jobId, tx)
  await SetWheelRemovedOnJob_ForJobId(jobId, tx)
}

async function pauseWith(jobId: string, settings: CompanySettings, tx: Queries) {
  await UpdateJobLocalCopy_JobMain(jobId, false, settings, tx)
  await AddJobToUploadQueue(jobId, false, tx)
}

/** Asks where tyres were taken for the job and not fitted. */
export async function completeJob({ settings, photos, mileageComment, picked }: Visit, isStockRight: () => Promise<boolean>): Promise<Outcome> {
  if (await isRejected()) return { exit: 'foundRejected' }
  return duringCompletion(currentJobId(), async () => {
    const jobId = currentJobId()
    await AddMileagePhotoToJob(jobId, photos, mileageComment)
    const refusal = await firstRefusal({ jobId, settings, hasRegistrationPhoto: photos.registration !== null })
    if (refusal) return { refusal }

    const settle = async (tx: Queries) => {
      await InspectionCheck(currentJobId(), tx)
      await SaveAdditionalPhotos_JobMain(currentJobId(), photos, tx)
    }
    const isLive = usesLiveStock(settings)
    let hasUnfittedTyres = false
    if (isLive) {
      await transaction(settle)
      const unmatched = await ValidateFittedStock(currentJobId())
      if (unmatched) return { refusal: unmatched }
      hasUnfittedTyres = (await GetUnassignedAllocatedTyreStockByJobId(currentJobId())).length > 0
      if (hasUnfittedTyres && !(await isStockRight())) return { refusal: null }
    }

    await VehicleDiscrepancyCheck_PauseOrComplete(currentJobId())
    await transaction(async tx => {
      const id = currentJobId()
      if (isLive) {
        await ProcessCasingsToSend(id, settings, tx)
        await ProcessLiveStockAdded_JobMain(id, picked, settings, tx)
        if (hasUnfittedTyres) await returnUnfittedTyres(id, tx)
        await CompleteRequestByJobId(id, tx)
      } else await settle(tx)
      await UpdateJobLocalCopy_JobMain(id, true, settings, tx)
      await AddJobToUploadQueue(id, true, tx)
    })
    await closed('Completed', currentJobId())
    return { exit: 'completed' }
  })
}

/** Where the audit has found the vehicle. */
const seen = (lastInspected: string, tx: Queries) => {
  const { vehicleId, locationid } = currentVehicle()!
  return UpdateAuditVehicleData(vehicleId, locationid, lastInspected, tx)
}

async function beginPause({ photos, mileageComment }: Visit) {
  await saveHeldPhotos(currentJobId(), photos, mileageComment)
  await VehicleDiscrepancyCheck_PauseOrComplete(currentJobId())
}

export async function pauseJob(visit: Visit): Promise<Outcome> {
  if (await isRejected()) return { exit: 'foundRejected' }
  const { settings, inspection, picked } = visit
  await beginPause(visit)
  await transaction(async tx => {
    const jobId = currentJobId()
    await pauseWith(jobId, settings, tx)
    if (inspection !== 'audit') return ProcessLiveStockAdded_JobMain(jobId, picked, settings, tx)
    await seen('NULL', tx)
    await UpdateVehicleAuditInspectType(jobId, true, false, tx)
  })
  await closed('Paused', currentJobId())
  return { exit: inspection === 'audit' ? 'auditPaused' : 'paused' }
}

/** An inspection of an audit is paused in any case, and counts as done once nothing is missing. */
export async function completeInspection(visit: Visit): Promise<Outcome> {
  if (await isRejected()) return { exit: 'foundRejected' }
  const { settings } = visit
  await beginPause(visit)
  await transaction(tx => pauseWith(currentJobId(), settings, tx))
  await closed('Paused', currentJobId())
  const refusal = await AllRequiredDataEntered({ jobId: currentJobId(), settings, hasRegistrationPhoto: false })
  if (refusal) return { refusal }
  await transaction(async tx => {
    const jobId = currentJobId()
    await SetEndDateForAuditChild(jobId, tx)
    await SetTotalMinutesWorkedForAuditChild(jobId, tx)
    await seen(localDateTimeText(), tx)
    await UpdateVehicleAuditInspectType(jobId, true, false, tx)
    await CompleteVehicleAudit(jobId, false, true, tx)
  })
  return { exit: 'auditPaused' }
}

/** For jobs that were made on the device. What was recorded before goes to the server first. */
export async function cancelJob({ settings, inspection }: Visit): Promise<Outcome> {
  if (await isRejected()) return { exit: 'foundRejected' }
  await VehicleDiscrepancyCheck_PauseOrComplete(currentJobId())
  await transaction(async tx => {
    const jobId = currentJobId()
    await CancelLiveStock(jobId, tx)
    await pauseWith(jobId, settings, tx)
    await AddCancelledJobToUploadQueue(jobId, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Cancelled, tx)
  })
  await closed('Cancelled', currentJobId())
  return { exit: inspection === 'audit' ? 'auditCancelled' : inspection === 'individual' ? 'individualCancelled' : 'cancelled' }
}

/** For jobs of the server. */
export async function rejectJob(rejection: Rejection, { settings }: Visit): Promise<Outcome> {
  const jobId = currentJobId()
  await markJobRejected(jobId, rejection, settings)
  await closed('Rejected', jobId)
  return { exit: 'rejected' }
}
