import { alert } from '@/device/prompts'
import { hasLostAudit, isBehindInspections } from '@/audits/together'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import { hasEnded } from '@/jobs/lists'
import { CallFailed } from '@/server/failures'
import { LoadJobDetails, PushCancelJobUpdate } from '@/server/jobs'
import { askForJob, keep, remove, taken, type Outcome, type QueuedItem } from './outcome'
import { AddQueueItem, hasQueueItem } from './queue'
import { deleteCancelledJob, forgetInspections, giveWorkBack } from './refusedJobs'

const file = 'backgroundupload'

/** Queues a cancellation. The job is deleted from the device once the server has cancelled it too. */
export const AddCancelledJobToUploadQueue = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    const cancelleddate = Date.now()
    const stored = await one(
      tx.insertInto('queue_cancellations').values({ jobid: jobId, reason: '', cancelleddate }).returning('id'),
      failure(
        'AddCancelledJobToUploadQueue',
        `Failed to add cancel update for job ${jobId} to upload queue`,
        201,
        file,
      ),
    )
    await AddQueueItem({ type: 'cancel', createdDate: cancelleddate, jobId, itemId: stored!.id }, tx)
  }, on)

/** The job's work is deleted with it, so the server must have it first. */
const hasUnsentWork = ({ id, jobid }: QueuedItem) =>
  hasQueueItem(
    { jobId: jobid, types: ['pause'], before: id },
    failure('ProcessCancelJobUpdate', `Failed to find earlier items of job ${jobid}`, 203, file),
  )

/**
 * Puts the job on hold, where the fitter can cancel it again. He could not find an inspection whose audit is gone, so
 * that is deleted.
 */
async function undoCancellation(jobId: string, tx: Queries) {
  if (await hasLostAudit(jobId, tx)) return deleteCancelledJob(jobId, tx)
  await giveWorkBack(jobId, tx)
  whenCommitted(() => void alert(`Failed to cancel job (VantroID: ${jobId}). Please try again later.`))
}

const DeleteCancelledJobFromUploadQueue = (id: number | null, tx: Queries) =>
  run(
    tx.deleteFrom('queue_cancellations').where('id', '=', id),
    failure('DeleteCancelledJobFromUploadQueue', 'Failed to remove cancelled job from upload queue', 203, file),
  )

const finishCancellation = ({ itemid, jobid }: QueuedItem) =>
  taken(async tx => {
    await forgetInspections(jobid!, tx)
    await deleteCancelledJob(jobid!, tx)
    await DeleteCancelledJobFromUploadQueue(itemid, tx)
  })

export async function ProcessCancelJobUpdate(item: QueuedItem): Promise<Outcome> {
  if ((await hasUnsentWork(item)) || (await isBehindInspections(item.jobid!, true))) return keep
  // A job that others have completed stays completed.
  const serversJob = await askForJob(item.jobid)
  if (serversJob && hasEnded(serversJob.jobStatusId)) return finishCancellation(item)
  await PushCancelJobUpdate(item.jobid)
  return finishCancellation(item)
}

/**
 * Tells whether there is nothing to cancel any more: the job has ended on the server, perhaps by an earlier attempt
 * whose answer was lost, or it is gone or belongs to somebody else.
 */
async function hasNothingToCancel(jobId: string): Promise<boolean> {
  try {
    return hasEnded((await LoadJobDetails(jobId)).jobStatusId)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return [403, 404, 410].includes(error.status)
  }
}

export async function refuseCancellation(item: QueuedItem): Promise<Outcome> {
  if (await hasNothingToCancel(item.jobid!)) return finishCancellation(item)
  return remove(async tx => {
    await undoCancellation(item.jobid!, tx)
    await DeleteCancelledJobFromUploadQueue(item.itemid, tx)
  })
}
