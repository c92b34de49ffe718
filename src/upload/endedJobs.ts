import { alert } from '@/device/prompts'
import { readAuditId, reopenAudits } from '@/audits/together'
import { whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import { wholeNumber } from '@/database/text'
import { readSeen } from '@/jobs/seen'
import { hasUnsentEntries } from '@/jobs/serversCopy'
import { SetJobCompletionDate, UpdateJobStatus_ForJobId, UpdateJobSyncedStatus_ForJobId } from '@/jobs/updates'
import { serverTime, type ServerJobRecord } from '@/server/jobs'
import { completeStockForOffice } from '@/stock/jobStock'
import { taken, type Outcome, type QueuedItem } from './outcome'
import { deleteCancelledJob, forgetInspections } from './refusedJobs'
import { DeleteJobDetailsFromUploadQueue } from './snapshots'
import { DropStatusUpdates } from './statusUpdates'

const file = 'backgroundupload'

const log = (description: string, details: string) =>
  void logInfo({ file, location: 'UploadQueuedJob', description, details })

/** Removes the item with its copy of the job. `follows` does what else the answer means. */
export const removeWithCopy = ({ itemid, jobid }: QueuedItem, follows: (tx: Queries) => Promise<unknown>) =>
  taken(async tx => {
    await follows(tx)
    await reopenAudits(tx)
    await DeleteJobDetailsFromUploadQueue(itemid!, jobid!, tx)
  })

/**
 * Gives what a message calls the job. An audit and all of its inspections have the same name, so that the fitter reads
 * the message once.
 */
export async function nameJob({ itemid, jobid }: QueuedItem, tx: Queries) {
  const auditId = await readAuditId(jobid!, tx)
  if (auditId !== null) return { name: 'Audit', id: auditId, isAudit: true }
  const copy = await one(
    tx.selectFrom('queue_jobs').select('companyjobid').where('id', '=', itemid),
    failure('FailedToPushJobHandler', `Failed to read the number of job ${jobid}`, 203, file),
  )
  const number = copy?.companyjobid ?? null
  return { name: number === null ? 'Job' : `Job ${number}`, id: jobid!, isAudit: false }
}

/**
 * Tells whether the fitter has entered something that the server will not get any more. He has not if the job has ended
 * by his own completion, whose answer was lost: the server then has a signature that came with it. One that it has had
 * since an earlier pause says nothing.
 */
async function losesEntries({ itemid, jobid }: QueuedItem, serversJob: ServerJobRecord, tx: Queries) {
  const job = await one(
    tx
      .selectFrom('jobs')
      .leftJoin('queue_jobs as copy', join => join.on('copy.id', '=', itemid))
      .select(['jobs.status', 'copy.signaturestimestamp'])
      .where('jobs.id', '=', jobid),
    failure('UploadQueuedJob', `Failed to find out what was entered for job ${jobid}`, 203, file),
  )
  if (!job || job.status === JobStatus.Sent) return false
  const inSeconds = (time: number | null) => time && Math.floor(time / 1000)
  const signed = inSeconds(serverTime(serversJob.signature_Timestamp))
  const isHis = signed === inSeconds(wholeNumber(job.signaturestimestamp))
  const signedBefore = (await readSeen(jobid!, tx))?.values.onDevice.signaturestimestamp
  if (job.status === JobStatus.Completed && isHis && String(signed) !== signedBefore) return false
  return hasUnsentEntries(serversJob, tx)
}

async function endedText(item: QueuedItem, isCancelled: boolean, tx: Queries) {
  const { name, id } = await nameJob(item, tx)
  return (
    `${name} (VantroID: ${id}) was ${isCancelled ? 'cancelled' : 'completed'} by the office.\n` +
    'Your latest entries for it could not be sent. Please tell the office.'
  )
}

/**
 * The job has ended on the server already, by somebody else or by an earlier upload whose answer was lost. What still
 * waits for it must not open it again.
 */
export function endAsOnServer(item: QueuedItem, serversJob: ServerJobRecord): Outcome {
  const jobId = item.jobid!
  const details = `Job ID: ${jobId}`
  const isCancelled = serversJob.jobStatusId === JobStatus.Cancelled
  log(`Korvel Job Status = ${serversJob.jobStatusId}. Removing UploadQueue Item`, details)
  log(
    isCancelled
      ? `Job ${jobId} cancelled in Korvel. Deleting Cancelled Job`
      : `Job ${jobId} complete in Korvel. Setting completed status on tablet`,
    details,
  )
  return removeWithCopy(item, async tx => {
    if (await losesEntries(item, serversJob, tx)) {
      const text = await endedText(item, isCancelled, tx)
      whenCommitted(() => void alert(text))
    }
    await DropStatusUpdates(jobId, tx)
    if (isCancelled) {
      await forgetInspections(jobId, tx)
      await deleteCancelledJob(jobId, tx)
      return
    }
    await completeStockForOffice(jobId, tx)
    await UpdateJobSyncedStatus_ForJobId(jobId, true, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Sent, tx)
    await SetJobCompletionDate(jobId, tx)
  })
}
