import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { currentJob } from '@/jobs/currentJob'
import { isCurrentJobRejected, rejectOpenJob, type Rejection } from '@/jobs/rejection'
import { UpdateJobLocalCopy, UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { noteStockOfLines } from '@/stock/earlierWork'
import { ProcessLiveStockAdded_JobMain, WHOLE_JOB } from '@/stock/jobStock'
import { CompleteRequestByJobId } from '@/stock/requests'
import { CancelLiveStock, returnToVan } from '@/stock/returns'
import { AddCancelledJobToUploadQueue } from '@/upload/cancellations'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { SaveForm, type SupplyForm } from './job'
import { isBooked, SaveWorkItems } from './lines'
import { listOffered, readStock } from './stock'

/** Runs all that an exit writes in one transaction, which also deletes the draft of the form. */
type Store = (write: (tx: Queries) => Promise<unknown>) => Promise<unknown>

const logExit = (what: 'Completed' | 'Paused' | 'Rejected' | 'Cancelled', location: string, jobId = currentJob().id) =>
  logInfo({
    file: 'supplyonly',
    location,
    description: `${what} job ${jobId} (awaiting upload)`,
    details: what === 'Rejected' ? 'Supply Only' : 'Supply only',
  })

/** Gives the tyres that were set aside for the job and stand on no line. */
const readUnfittedStock = async (form: SupplyForm, on?: Queries) =>
  listOffered(form, await readStock(currentJob().id, on), 'requested')

interface Exit {
  isComplete: boolean
  /** Whether tyres that were set aside for the job and stand on no line go back to the van. */
  returnsUnfittedStock?: boolean
}

async function saveExit(
  form: SupplyForm,
  settings: CompanySettings,
  { isComplete, returnsUnfittedStock }: Exit,
  tx: Queries,
) {
  const jobId = currentJob().id
  const chosen = form.lines.flatMap(({ tyres }) => tyres).filter(tyre => !isBooked(tyre))
  await SaveWorkItems(form.lines, tx)
  if (usesLiveStock(settings)) await noteStockOfLines(jobId, tx)
  await ProcessLiveStockAdded_JobMain(jobId, chosen, settings, tx)
  if (returnsUnfittedStock) await returnToVan(jobId, await readUnfittedStock(form, tx), tx)
  if (isComplete) await CompleteRequestByJobId(jobId, tx)
  await SaveForm(form, isComplete, tx)
  await UpdateJobLocalCopy(jobId, isComplete, settings, tx)
  await AddJobToUploadQueue(jobId, isComplete, tx)
  whenCommitted(() => chosen.forEach(tyre => Object.assign(tyre, { jobId, wheelPosition: WHOLE_JOB })))
}

/**
 * Asks first if tyres that were set aside for the job stand on no line. Gives false if the fitter then keeps the job
 * open, and writes nothing.
 */
export async function completeJob(
  form: SupplyForm,
  settings: CompanySettings,
  confirmUnfittedStock: () => Promise<boolean>,
  store: Store,
): Promise<boolean> {
  if (await isCurrentJobRejected()) return true
  let returnsUnfittedStock = false
  if (usesLiveStock(settings)) {
    returnsUnfittedStock = (await readUnfittedStock(form)).length > 0
    if (returnsUnfittedStock && !(await confirmUnfittedStock())) return false
  }
  await store(tx => saveExit(form, settings, { isComplete: true, returnsUnfittedStock }, tx))
  await logExit('Completed', 'button_send')
  return true
}

export async function pauseJob(form: SupplyForm, settings: CompanySettings, store: Store, isLogged = true) {
  if (await isCurrentJobRejected()) return
  await store(tx => saveExit(form, settings, { isComplete: false }, tx))
  if (isLogged) await logExit('Paused', 'button_pause')
}

/** Ends a job that came from the office. */
export async function rejectJob(rejection: Rejection, settings: CompanySettings) {
  if (await isCurrentJobRejected()) return
  const jobId = currentJob().id
  await rejectOpenJob(jobId, rejection, settings)
  await logExit('Rejected', 'modal_areyousure_reject confirm', jobId)
}

/** Ends a job that was made on the device. What was entered since it was opened is not stored. */
export async function cancelJob() {
  if (await isCurrentJobRejected()) return
  await transaction(async tx => {
    const jobId = currentJob().id
    await CancelLiveStock(jobId, tx)
    await AddCancelledJobToUploadQueue(jobId, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Cancelled, tx)
  })
  await logExit('Cancelled', 'modal_areyousure_cancel confirm')
}
