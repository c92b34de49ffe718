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
import { dropCopies } from './snapshots'

const failed = failure('holdNewJob', 'Failed to hold a new job', 202, 'backgroundupload')

/** Whether the fitter has ended the job in this way. */
const isEndQueued = async (type: 'cancel' | 'complete', jobId: string, tx: Queries) =>
  (await one(
    tx.selectFrom('uploadqueue').select('id').where('jobid', '=', jobId).where('type', '=', type).limit(1),
    failed,
  )) !== null

export async function deleteCancelledJob(jobId: string, tx: Queries) {
  await nullIfFailed(DeleteJobStockDepotsByJobId(jobId, tx))
  await nullIfFailed(DeleteRequestByJobId(jobId, tx))
  await DeleteJob_ForJobId(jobId, tx)
}

/** With all that was to be told of it, to the warehouse too. */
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

/** An audit is cancelled on the server: what is left of its inspections goes with it. */
export async function forgetInspections(auditId: string, tx: Queries) {
  for (const id of await readInspectionIds([auditId], tx)) await forgetJob(id, tx)
}

/**
 * The server will not have a job as the fitter has ended it. A job that has ended can't be opened: he finds it on hold, an
 * inspection in its audit, and can choose another vehicle, complete it again or cancel it.
 */
export async function giveWorkBack(jobId: string, tx: Queries) {
  await SetJobStatusToPaused_ForJobId(jobId, tx)
  await UpdateJobSyncedStatus_ForJobId(jobId, false, tx)
  await callOffCompletion(jobId, tx)
  await reopenAudits(tx)
}

/**
 * A job that was made on the device can't go now: whatever belongs to it waits until all is released. One that the fitter has cancelled
 * leaves the device, and so does an inspection whose audit has. Gives whether it is still there.
 */
export async function holdNewJob(jobId: string, tx: Queries): Promise<boolean> {
  if ((await isEndQueued('cancel', jobId, tx)) || (await hasLostAudit(jobId, tx))) {
    await forgetJob(jobId, tx)
    return false
  }
  await run(tx.updateTable('uploadqueue').set({ holdinqueue: 'true' }).where('jobid', '=', jobId), failed)
  return true
}

/** The server refuses to make the job. If it does so again after the release, the fitter gets a completed one back. */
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
