import type { ScreenName } from '@/device/page'
import { recordInspection } from '@/audits/jobs'
import { transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { closeJob, currentJob, returnToAudit } from '@/jobs/currentJob'
import { InspectionCheck } from '@/jobs/inspections'
import type { Inspection } from '@/jobs/kind'
import { isCurrentJobRejected, markJobRejected, type Rejection } from '@/jobs/rejection'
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
import { AddMileagePhotoToJob, SaveAdditionalPhotos_JobMain, saveHeldPhotos, type HeldPhotos } from './photos'

/** How the screen is left, and where to. */
const exits = {
  /** The server or the fitter has rejected it meanwhile; a start that fails leaves the same way. */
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

/** The job is no longer the current one. Gives the screen that is opened next. */
export function leaveJob(exit: Exit): ScreenName {
  const to = exits[exit]
  if (to === 'audit') return returnToAudit()
  closeJob()
  return to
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

const closed = (what: 'Completed' | 'Paused' | 'Cancelled' | 'Rejected', jobId: string) => {
  const dialog = { Completed: 'complete', Paused: 'pause', Cancelled: 'cancel', Rejected: 'reject' }[what]
  return logInfo({
    file: 'job-main',
    location: `modal_areyousure_${dialog} confirm`,
    description: `${what} job ${jobId} (awaiting upload)`,
    details: 'Scheduled work / breakdown',
  })
}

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
export async function completeJob(
  { settings, photos, mileageComment, picked }: Visit,
  isStockRight: () => Promise<boolean>,
): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  const jobId = currentJob().id
  await AddMileagePhotoToJob(jobId, photos, mileageComment)
  const refusal = await firstRefusal({ jobId, settings, hasRegistrationPhoto: photos.registration !== null })
  if (refusal) return { refusal }

  const settle = async (tx: Queries) => {
    const { id, vehicle } = currentJob()
    await InspectionCheck(id, vehicle?.wheelPositions, tx)
    await SaveAdditionalPhotos_JobMain(id, photos, tx)
  }
  const isLive = usesLiveStock(settings)
  let hasUnfittedTyres = false
  if (isLive) {
    await transaction(settle)
    const unmatched = await ValidateFittedStock(currentJob().id)
    if (unmatched) return { refusal: unmatched }
    hasUnfittedTyres = await CheckUnallocatedVehicleStockByJobId(currentJob().id)
    if (hasUnfittedTyres && !(await isStockRight())) return { refusal: null }
  }

  await transaction(async tx => {
    const id = currentJob().id
    if (isLive) {
      await ProcessCasingsToSend(id, settings, tx)
      await ProcessLiveStockAdded_JobMain(id, picked, settings, tx)
      if (hasUnfittedTyres) await returnUnfittedTyres(id, tx)
      await CompleteRequestByJobId(id, tx)
    } else await settle(tx)
    await UpdateJobLocalCopy_JobMain(id, true, settings, tx)
    await AddJobToUploadQueue(id, true, tx)
  })
  await closed('Completed', currentJob().id)
  return { exit: 'completed' }
}

export async function pauseJob(visit: Visit): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  const { settings, inspection, picked, photos, mileageComment } = visit
  await saveHeldPhotos(currentJob().id, photos, mileageComment)
  await transaction(async tx => {
    const jobId = currentJob().id
    await pauseWith(jobId, settings, tx)
    if (inspection !== 'audit') return ProcessLiveStockAdded_JobMain(jobId, picked, settings, tx)
    await recordInspection('full', 'paused', tx)
  })
  await closed('Paused', currentJob().id)
  return { exit: inspection === 'audit' ? 'auditPaused' : 'paused' }
}

/** An inspection of an audit is paused in any case, and counts as done once nothing is missing. */
export async function completeInspection(visit: Visit): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  const { settings, photos, mileageComment } = visit
  await saveHeldPhotos(currentJob().id, photos, mileageComment)
  await transaction(tx => pauseWith(currentJob().id, settings, tx))
  await closed('Paused', currentJob().id)
  const refusal = await AllRequiredDataEntered({ jobId: currentJob().id, settings, hasRegistrationPhoto: false })
  if (refusal) return { refusal }
  await transaction(tx => recordInspection('full', 'complete', tx))
  return { exit: 'auditPaused' }
}

/** For jobs that were made on the device. What was recorded before goes to the server first. */
export async function cancelJob({ settings, inspection }: Visit): Promise<Outcome> {
  if (await isCurrentJobRejected()) return { exit: 'foundRejected' }
  await transaction(async tx => {
    const jobId = currentJob().id
    await CancelLiveStock(jobId, tx)
    await pauseWith(jobId, settings, tx)
    await AddCancelledJobToUploadQueue(jobId, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Cancelled, tx)
  })
  await closed('Cancelled', currentJob().id)
  return {
    exit: inspection === 'audit' ? 'auditCancelled' : inspection === 'individual' ? 'individualCancelled' : 'cancelled',
  }
}

/** For jobs of the server. */
export async function rejectJob(rejection: Rejection, { settings }: Visit): Promise<Outcome> {
  const jobId = currentJob().id
  await markJobRejected(jobId, rejection, settings)
  await closed('Rejected', jobId)
  return { exit: 'rejected' }
}
