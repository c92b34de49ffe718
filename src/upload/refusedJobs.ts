import { hasLostAudit, readInspectionIds, reopenAudits } from '@/audits/together'
import type { Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { SetJobStatusToPaused_ForJobId, UpdateJobSyncedStatus_ForJobId } from '@/jobs/updates'
import { nullIfFailed } from '@/server/failures'
import { DeleteAncillaryItemsByJobId } from '@/stock/addOnItems'
import { DeleteJobStockDepotsByJobId, DeleteRequestByJobId } from '@/stock/requests'
import { callOffCompletion } from '@/stock/transactions'
import { hasQueueItem } from './queue'
import { dropCopies } from './snapshots'

const failed = failure('holdNewJob', 'Failed to hold a new job', 202, 'backgroundupload')

/** Tells whether the fitter has cancelled or completed the job, and that still waits. */
const isEndQueued = (type: 'cancel' | 'complete', jobId: string, tx: Queries) =>
  hasQueueItem({ jobId, types: [type] }, failed, tx)

export async function deleteCancelledJob(jobId: string, tx: Queries) {
  await nullIfFailed(DeleteJobStockDepotsByJobId(jobId, tx))
  await nullIfFailed(DeleteRequestByJobId(jobId, tx))
  await DeleteJob_ForJobId(jobId, tx)
}

/** Deletes a job with all that waits for upload, also for the warehouse. */
async function forgetJob(jobId: string, tx: Queries) {
  await deleteCancelledJob(jobId, tx)
  for (const table of [
    'queue_statusupdates',
    'queue_jobs',
    'queue_workitems',
    'queue_photos',
    'queue_cancellations',
    'uploadqueue',
  ] as const) {
    await run(tx.deleteFrom(table).where('jobid', '=', jobId), failed)
  }
  await run(tx.deleteFrom('livestock_transactions').where('jobId', '=', jobId), failed)
  await DeleteAncillaryItemsByJobId(jobId, tx)
  await run(tx.deleteFrom('pending_newjobs').where('id', '=', jobId), failed)
}

/** Deletes the inspections of an audit that the server has cancelled. */
export async function forgetInspections(auditId: string, tx: Queries) {
  for (const id of await readInspectionIds([auditId], tx)) await forgetJob(id, tx)
}

/**
 * Puts a job that the server has refused back on hold. The fitter can't open a job that has ended, so this is how he
 * gets to it, and to an inspection through its audit.
 */
export async function giveWorkBack(jobId: string, tx: Queries) {
  await SetJobStatusToPaused_ForJobId(jobId, tx)
  await UpdateJobSyncedStatus_ForJobId(jobId, false, tx)
  await callOffCompletion(jobId, tx)
  await reopenAudits(tx)
}

/**
 * Holds everything of a job that can't be made on the server now, until all held items are released. A job that the
 * fitter has cancelled is deleted instead, and so is an inspection whose audit is gone. Gives whether the job is still
 * there.
 */
export async function holdNewJob(jobId: string, tx: Queries): Promise<boolean> {
  if ((await isEndQueued('cancel', jobId, tx)) || (await hasLostAudit(jobId, tx))) {
    await forgetJob(jobId, tx)
    return false
  }
  await run(tx.updateTable('uploadqueue').set({ holdinqueue: 'true' }).where('jobid', '=', jobId), failed)
  return true
}

/** Counts that the server has refused to make the job. After the second time the fitter gets a completed job back. */
export async function countRefusal(jobId: string, tx: Queries) {
  const job = await one(
    tx
      .updateTable('pending_newjobs')
      .set(job => ({ refusals: job('refusals', '+', 1) }))
      .where('id', '=', jobId)
      .returning('refusals'),
    failed,
  )
  if (!job || job.refusals! < 2 || !(await isEndQueued('complete', jobId, tx))) return
  await dropCopies(jobId, 'complete', failed, tx)
  await giveWorkBack(jobId, tx)
}
