import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { currentJob } from '@/jobs/currentJob'
import { isCurrentJobRejected, markJobRejected, type Rejection } from '@/jobs/rejection'
import { UpdateJobLocalCopy, UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { ProcessLiveStockAdded_JobMain, WHOLE_JOB } from '@/stock/jobStock'
import { CompleteRequestByJobId } from '@/stock/requests'
import { CancelLiveStock, returnToVan } from '@/stock/returns'
import { AddCancelledJobToUploadQueue } from '@/upload/cancellations'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { SaveForm, type SupplyForm } from './job'
import { isBooked, SaveWorkItems } from './lines'
import { offered, readStock } from './stock'

/** What is stored is one transaction, which the draft of the form goes with. */
type Store = (write: (tx: Queries) => Promise<unknown>) => Promise<unknown>

const closed = (what: 'Completed' | 'Paused' | 'Rejected' | 'Cancelled', location: string, jobId = currentJob().id) =>
  logInfo({
    file: 'supplyonly',
    location,
    description: `${what} job ${jobId} (awaiting upload)`,
    details: what === 'Rejected' ? 'Supply Only' : 'Supply only',
  })

/** Tyres that were taken for the job and stand on no line. */
const readRest = async (form: SupplyForm, on?: Queries) =>
  offered(form, await readStock(currentJob().id, on), 'requested')

interface Close {
  isComplete: boolean
  /** Of the tyres that were taken for the job. */
  returnsRest?: boolean
}

async function close(form: SupplyForm, settings: CompanySettings, { isComplete, returnsRest }: Close, tx: Queries) {
  const jobId = currentJob().id
  const chosen = form.lines.flatMap(({ tyres }) => tyres).filter(tyre => !isBooked(tyre))
  await SaveWorkItems(form.lines, tx)
  await ProcessLiveStockAdded_JobMain(jobId, chosen, settings, tx)
  if (returnsRest) await returnToVan(jobId, await readRest(form, tx), tx)
  if (isComplete) await CompleteRequestByJobId(jobId, tx)
  await SaveForm(form, isComplete, tx)
  await UpdateJobLocalCopy(jobId, isComplete, settings, tx)
  await AddJobToUploadQueue(jobId, isComplete, tx)
  whenCommitted(() => chosen.forEach(tyre => Object.assign(tyre, { jobId, wheelPosition: WHOLE_JOB })))
}

/**
 * Asks where tyres were taken for the job and stand on no line. False where the fitter keeps the job open: nothing is
 * written then.
 */
export async function completeJob(
  form: SupplyForm,
  settings: CompanySettings,
  isStockRight: () => Promise<boolean>,
  store: Store,
): Promise<boolean> {
  if (await isCurrentJobRejected()) return true
  let returnsRest = false
  if (usesLiveStock(settings)) {
    returnsRest = (await readRest(form)).length > 0
    if (returnsRest && !(await isStockRight())) return false
  }
  await store(tx => close(form, settings, { isComplete: true, returnsRest }, tx))
  await closed('Completed', 'button_send')
  return true
}

export async function pauseJob(form: SupplyForm, settings: CompanySettings, store: Store, logs = true) {
  if (await isCurrentJobRejected()) return
  await store(tx => close(form, settings, { isComplete: false }, tx))
  if (logs) await closed('Paused', 'button_pause')
}

/** For jobs of the office. */
export async function rejectJob(rejection: Rejection, settings: CompanySettings) {
  if (await isCurrentJobRejected()) return
  const jobId = currentJob().id
  await markJobRejected(jobId, rejection, settings)
  await closed('Rejected', 'modal_areyousure_reject confirm', jobId)
}

/** For jobs that were made on the device. What was entered since it was opened is not stored. */
export async function cancelJob() {
  if (await isCurrentJobRejected()) return
  await transaction(async tx => {
    const jobId = currentJob().id
    await CancelLiveStock(jobId, tx)
    await AddCancelledJobToUploadQueue(jobId, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Cancelled, tx)
  })
  await closed('Cancelled', 'modal_areyousure_cancel confirm')
}
