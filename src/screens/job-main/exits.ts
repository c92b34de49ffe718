import type { ScreenName } from '@/device/page'
import { recordInspection } from '@/audits/jobs'
import { transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { closeJob, currentJob, returnToAudit } from '@/jobs/currentJob'
import { InspectionCheck } from '@/jobs/inspections'
import type { Inspection } from '@/jobs/kind'
import { isCurrentJobRejected, rejectOpenJob, type Rejection } from '@/jobs/rejection'
import { SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId, SetWheelRemovedOnJob_ForJobId } from '@/jobs/rollUps'
import { UpdateJobLocalCopy, UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { ProcessCasingsToSend, ProcessLiveStockAdded_JobMain } from '@/stock/jobStock'
import { CompleteRequestByJobId } from '@/stock/requests'
import { CancelLiveStock, returnUnfittedTyres } from '@/stock/returns'
import { CheckUnallocatedVehicleStockByJobId, type VanStockItem } from '@/stock/vanStockReads'
import { AddCancelledJobToUploadQueue } from '@/upload/cancellations'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { AllRequiredDataEntered, firstRefusal, ValidateFittedStock, type Refusal } from './checks'
import { AddMileagePhotoToJob, SaveAdditionalPhotos_JobMain, saveNewPhotos, type NewPhotos } from './photos'

/** The ways to leave the job, each with the screen that opens next. 'audit' stands for the screen of its audit. */
const exits = {
  /** The job was rejected or cancelled in the meantime, or the screen can't open it. */
  foundRejected: 'home',
  completed: 'home',
  paused: 'home',
  rejected: 'home',
  cancelled: 'home',
  individualCancelled: 'fleetaudithome',
  auditCancelled: 'audit',
  auditPaused: 'audit',
} satisfies Record<string, ScreenName | 'audit'>

export type Exit = keyof typeof exits

/** Closes the current job, and gives the screen that opens next. */
export function leaveJob(exit: Exit): ScreenName {
  const nextScreen = exits[exit]
  if (nextScreen === 'audit') return returnToAudit()
  closeJob()
  return nextScreen
}

/** What the exits need to know from the screen. */
export interface Visit {
  settings: CompanySettings
  inspection: Inspection | null
  photos: NewPhotos
  mileageComment: string
  /** Stock for the job as a whole that is not stored with it yet. */
  pickedStock: readonly VanStockItem[]
}

/** Either the job can be left, or a refusal says what keeps it open. Null means that the fitter decided so himself. */
export type Outcome = { exit: Exit } | { refusal: Refusal | null }

const dialogs = { Completed: 'complete', Paused: 'pause', Cancelled: 'cancel', Rejected: 'reject' }

const logExit = (outcome: keyof typeof dialogs, jobId: string) =>
  logInfo({
    file: 'job-main',
    location: `modal_areyousure_${dialogs[outcome]} confirm`,
    description: `${outcome} job ${jobId} (awaiting upload)`,
    details: 'Scheduled work / breakdown',
  })

async function UpdateJobLocalCopy_JobMain(jobId: string, isComplete: boolean, settings: CompanySettings, tx: Queries) {
  await UpdateJobLocalCopy(jobId, isComplete, settings, tx)
  await SetTorqueTargetTagAndWrenchNumberOnJob_ForJobId(jobId, tx)
  await SetWheelRemovedOnJob_ForJobId(jobId, tx)
}

async function queuePausedCopy(jobId: string, settings: CompanySettings, tx: Queries) {
  await UpdateJobLocalCopy_JobMain(jobId, false, settings, tx)
  await AddJobToUploadQueue(jobId, false, tx)
}

/** `isStockRight` asks the fitter about tyres that were taken for the job and not fitted. */
export async function completeJob(
  { settings, photos, mileageComment, pickedStock }: Visit,
  isStockRight: () => Promise<boolean>,
): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  const jobId = currentJob().id
  await AddMileagePhotoToJob(jobId, photos, mileageComment)
  const refusal = await firstRefusal({ jobId, settings, hasRegistrationPhoto: photos.registration !== null })
  if (refusal) return { refusal }

  const storeInspectionAndPhotos = async (tx: Queries) => {
    const { id, vehicle } = currentJob()
    await InspectionCheck(id, vehicle?.wheelPositions, tx)
    await SaveAdditionalPhotos_JobMain(id, photos, tx)
  }
  const isLive = usesLiveStock(settings)
  let hasUnfittedTyres = false
  if (isLive) {
    await transaction(storeInspectionAndPhotos)
    const unmatched = await ValidateFittedStock(currentJob().id)
    if (unmatched) return { refusal: unmatched }
    hasUnfittedTyres = await CheckUnallocatedVehicleStockByJobId(currentJob().id)
    if (hasUnfittedTyres && !(await isStockRight())) return { refusal: null }
  }

  await transaction(async tx => {
    const id = currentJob().id
    if (isLive) {
      await ProcessCasingsToSend(id, settings, tx)
      await ProcessLiveStockAdded_JobMain(id, pickedStock, settings, tx)
      if (hasUnfittedTyres) await returnUnfittedTyres(id, tx)
      await CompleteRequestByJobId(id, tx)
    } else {
      await storeInspectionAndPhotos(tx)
    }
    await UpdateJobLocalCopy_JobMain(id, true, settings, tx)
    await AddJobToUploadQueue(id, true, tx)
  })
  await logExit('Completed', currentJob().id)
  return { exit: 'completed' }
}

export async function pauseJob(visit: Visit): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  const { settings, inspection, pickedStock, photos, mileageComment } = visit
  await saveNewPhotos(currentJob().id, photos, mileageComment)
  await transaction(async tx => {
    const jobId = currentJob().id
    await queuePausedCopy(jobId, settings, tx)
    if (inspection === 'audit') await recordInspection('full', 'paused', tx)
    else await ProcessLiveStockAdded_JobMain(jobId, pickedStock, settings, tx)
  })
  await logExit('Paused', currentJob().id)
  return { exit: inspection === 'audit' ? 'auditPaused' : 'paused' }
}

/** Pauses an inspection of an audit in any case, and marks it as complete in the audit if nothing is missing. */
export async function completeInspection(visit: Visit): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  const { settings, photos, mileageComment } = visit
  await saveNewPhotos(currentJob().id, photos, mileageComment)
  await transaction(tx => queuePausedCopy(currentJob().id, settings, tx))
  await logExit('Paused', currentJob().id)
  const refusal = await AllRequiredDataEntered({ jobId: currentJob().id, settings, hasRegistrationPhoto: false })
  if (refusal) return { refusal }
  await transaction(tx => recordInspection('full', 'complete', tx))
  return { exit: 'auditPaused' }
}

const cancelExits = { audit: 'auditCancelled', individual: 'individualCancelled' } as const

/** Cancels a job that was made on the device. What was recorded before still goes to the server first. */
export async function cancelJob({ settings, inspection }: Visit): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  await transaction(async tx => {
    const jobId = currentJob().id
    await CancelLiveStock(jobId, tx)
    await queuePausedCopy(jobId, settings, tx)
    await AddCancelledJobToUploadQueue(jobId, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Cancelled, tx)
  })
  await logExit('Cancelled', currentJob().id)
  return { exit: inspection ? cancelExits[inspection] : 'cancelled' }
}

/** Rejects a job that came from the server. */
export async function rejectJob(rejection: Rejection, { settings }: Visit): Promise<Outcome> {
  const jobId = currentJob().id
  await rejectOpenJob(jobId, rejection, settings)
  await logExit('Rejected', jobId)
  return { exit: 'rejected' }
}
