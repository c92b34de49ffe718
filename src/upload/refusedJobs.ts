import type { Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all, one, run } from '@/database/query'
import { SetJobStatusToPaused_ForJobId, UpdateJobSyncedStatus_ForJobId } from '@/jobs/updates'
import { DeleteAncillaryItemsByJobId } from '@/stock/addOnItems'
import { callOffCompletion } from '@/stock/transactions'
import { deleteCancelledJob } from './cancellations'
import { dropCopies } from './snapshots'

const failed = failure('holdNewJob', 'Failed to hold a new job', 202, 'backgroundupload')

const isCancelled = async (jobId: string, tx: Queries) =>
  (await one(tx.selectFrom('uploadqueue').select('id').where('jobid', '=', jobId).where('type', '=', 'cancel').limit(1), failed)) !== null

/** With all that was to be told of it, to the warehouse too. */
async function forgetNewJob(jobId: string, tx: Queries) {
  await deleteCancelledJob(jobId, tx)
  for (const table of ['queue_statusupdates', 'queue_jobs', 'queue_workitems', 'queue_photos', 'queue_cancellations', 'uploadqueue'] as const) {
    await run(tx.deleteFrom(table).where('jobid', '=', jobId), failed)
  }
  await run(tx.deleteFrom('livestock_transactions').where('jobId', '=', jobId), failed)
  await DeleteAncillaryItemsByJobId(jobId, tx)
  await run(tx.deleteFrom('pending_newjobs').where('id', '=', jobId), failed)
}

/** A completed job can't be opened: the fitter finds it on hold, and can choose another vehicle, complete it again or cancel it. */
async function giveBack(jobId: string, tx: Queries) {
  await dropCopies(jobId, 'complete', failed, tx)
  await callOffCompletion(jobId, tx)
  await SetJobStatusToPaused_ForJobId(jobId, tx)
  await UpdateJobSyncedStatus_ForJobId(jobId, false, tx)
}

/**
 * The server refuses a job that was made on the device, or its vehicle. Whatever belongs to the job waits until all is released; if it
 * is refused again then, the fitter gets the job back. One that he has cancelled leaves the device. Gives whether it is still there.
 */
export async function holdNewJob(jobId: string, tx: Queries): Promise<boolean> {
  if (await isCancelled(jobId, tx)) {
    await forgetNewJob(jobId, tx)
    return false
  }
  const items = await all(tx.updateTable('uploadqueue').set(item => ({ holdinqueue: 'true', waited: item('waited', '+', 1) }))
    .where('jobid', '=', jobId).returning(['type', 'waited']), failed)
  const isRefusedAgain = items.some(({ type, waited }) => type === 'PendingNewJob' && waited! > 1)
  if (isRefusedAgain && items.some(({ type }) => type === 'complete')) await giveBack(jobId, tx)
  return true
}
