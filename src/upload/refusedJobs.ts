import { sql, type SqlBool } from 'kysely'
import type { Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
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

/** An inspection that is on hold again can be put right only in its audit: that is on hold too, and both are completed anew. */
async function reopenAudit(inspectionId: string, tx: Queries) {
  const notReopened = failure('FailedToPushJobHandler', `Failed to reopen the audit of inspection ${inspectionId}`, 202, 'backgroundupload')
  const isOfAudit = sql<SqlBool>`exists (select 1 from jobs as inspection where inspection.id = ${inspectionId}
    and inspection.jobtypeid = ${JobType.FleetInspection} and inspection.parentjobid in (jobs.id, jobs.batchnumber))`
  const audit = await one(tx.updateTable('jobs').set({ status: JobStatus.Paused, paused: 'true', synced: 'false' })
    .where('jobtypeid', '=', JobType.FleetAudit).where('status', 'in', [JobStatus.Completed, JobStatus.Sent]).where(isOfAudit).returning('id'),
  notReopened)
  if (audit) await dropCopies(audit.id, 'complete', notReopened, tx)
}

/**
 * The server will not have a job as the fitter has completed it. A completed job can't be opened: he finds it on hold, and can choose
 * another vehicle, complete it again or cancel it.
 */
export async function giveWorkBack(jobId: string, tx: Queries) {
  await SetJobStatusToPaused_ForJobId(jobId, tx)
  await UpdateJobSyncedStatus_ForJobId(jobId, false, tx)
  await callOffCompletion(jobId, tx)
  await reopenAudit(jobId, tx)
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
  if (isRefusedAgain && items.some(({ type }) => type === 'complete')) {
    await dropCopies(jobId, 'complete', failed, tx)
    await giveWorkBack(jobId, tx)
  }
  return true
}
