import { alert } from '@/device/prompts'
import { readAuditId, reopenAudits } from '@/audits/together'
import { whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import type { Value } from '@/database/schema/columns'
import { currentJob } from '@/jobs/currentJob'
import { hasEnded, isClosed } from '@/jobs/lists'
import { GetCurrentJobStatus_ForJobId } from '@/jobs/lookups'
import { readSeen } from '@/jobs/seen'
import { hasUnsentEntries } from '@/jobs/serversCopy'
import { markEnded } from '@/jobs/updates'
import { serverTime, type ServerJobRecord } from '@/server/jobs'
import { completeStockForOffice } from '@/stock/jobStock'
import { askForJob, remove, taken, type Outcome, type QueuedItem } from './outcome'
import { deleteCancelledJob, forgetInspections } from './refusedJobs'
import { DeleteJobDetailsFromUploadQueue, dropCopies } from './snapshots'
import { DropStatusUpdates, type UploadStatusUpdate } from './statusUpdates'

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
export async function nameJob(jobId: string, tx: Queries) {
  const auditId = await readAuditId(jobId, tx)
  if (auditId !== null) return { name: 'Audit', id: auditId, isAudit: true }
  const job = await one(
    tx.selectFrom('jobs').select('companyjobid').where('id', '=', jobId),
    failure('FailedToPushJobHandler', `Failed to read the number of job ${jobId}`, 203, file),
  )
  const number = job?.companyjobid ?? null
  return { name: number === null ? 'Job' : `Job ${number}`, id: jobId, isAudit: false }
}

const inSeconds = (time: Value) => Math.floor(Number(time) / 1000)
const isSameSecond = (date: string | null, time: Value) => inSeconds(serverTime(date) ?? NaN) === inSeconds(time)

/**
 * Tells whether the fitter has entered something that the server will not get any more. He has not if the job has ended
 * by his own completion, whose answer was lost: the server then has its date, or a signature that came with it. One that
 * it has had since an earlier pause says nothing.
 */
async function losesEntries(jobId: string, serversJob: ServerJobRecord, tx: Queries) {
  const job = await one(
    tx.selectFrom('jobs').select(['status', 'lastmodifieddate', 'signaturestimestamp']).where('id', '=', jobId),
    failure('UploadQueuedJob', `Failed to find out what was entered for job ${jobId}`, 203, file),
  )
  if (!job || job.status === JobStatus.Sent) return false
  const { status, lastmodifieddate, signaturestimestamp } = job
  const signedBefore = (await readSeen(jobId, tx))?.values.onDevice.signaturestimestamp
  const isSignedSince = String(inSeconds(signaturestimestamp)) !== signedBefore
  const isOwnEnd =
    isSameSecond(serversJob.lastModifiedDate, lastmodifieddate) ||
    (isSignedSince && isSameSecond(serversJob.signature_Timestamp, signaturestimestamp))
  return status === JobStatus.Completed && isOwnEnd ? false : hasUnsentEntries(serversJob, tx)
}

async function endedText(jobId: string, isCancelled: boolean, tx: Queries) {
  const { name, id } = await nameJob(jobId, tx)
  return (
    `${name} (VantroID: ${id}) was ${isCancelled ? 'cancelled' : 'completed'} by the office.\n` +
    'Your latest entries for it could not be sent. Please tell the office.'
  )
}

/** Deletes what would open the job again: its copies, statuses and reports that wait. */
async function dropWaiting(jobId: string, tx: Queries) {
  const notDropped = failure('UploadQueuedJob', `Failed to remove what waits of job ${jobId}`, 204, file)
  await DropStatusUpdates(jobId, tx)
  await dropCopies(jobId, 'pause', notDropped, tx)
  await dropCopies(jobId, 'complete', notDropped, tx)
}

/**
 * Ends a job here that has ended on the server, by somebody else or by an earlier upload whose answer was lost. Call it
 * wherever a record says so. The fitter is told if something of his is lost.
 */
export async function endAsOnServer(jobId: string, serversJob: ServerJobRecord, tx: Queries) {
  const isCancelled = serversJob.jobStatusId === JobStatus.Cancelled
  const text = (await losesEntries(jobId, serversJob, tx)) ? await endedText(jobId, isCancelled, tx) : null
  if (isCancelled) {
    await forgetInspections(jobId, tx)
    await deleteCancelledJob(jobId, tx)
  } else {
    await completeStockForOffice(jobId, tx)
    await markEnded(jobId, tx)
  }
  await dropWaiting(jobId, tx)
  await reopenAudits(tx)
  whenCommitted(() => {
    const details = `Job ID: ${jobId}`
    log(`Korvel Job Status = ${serversJob.jobStatusId}. Removing UploadQueue Item`, details)
    log(
      isCancelled
        ? `Job ${jobId} cancelled in Korvel. Deleting Cancelled Job`
        : `Job ${jobId} complete in Korvel. Setting completed status on tablet`,
      details,
    )
    if (text) void alert(text)
  })
}

/**
 * True for a job that the fitter has not ended himself, and does not have open. An audit and its inspections end
 * together, with their own uploads.
 */
async function canEndNow(jobId: string, tx: Queries): Promise<boolean> {
  const status = await GetCurrentJobStatus_ForJobId(jobId, tx)
  const isHeld = status !== -1 && !hasEnded(status)
  return isHeld && currentJob().id !== jobId && (await readAuditId(jobId, tx)) === null
}

/** Sends a status, or a report on the way to the job, unless the job has ended on the server: it would open it again. */
export async function sendUnlessEnded(item: QueuedItem, send: typeof UploadStatusUpdate): Promise<Outcome> {
  const jobId = item.jobid!
  const serversJob = await askForJob(jobId)
  if (!serversJob || !isClosed(serversJob)) return send(item)
  return remove(async tx => {
    if (await canEndNow(jobId, tx)) await endAsOnServer(jobId, serversJob, tx)
    else await DropStatusUpdates(jobId, tx)
  })
}
