import { alert } from '@/device/prompts'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { SetJobStatusToPaused_ForJobId } from '@/jobs/updates'
import { CallFailed, inPassing } from '@/server/failures'
import { LoadJobDetails, PushCancelJobUpdate } from '@/server/jobs'
import { DeleteJobStockDepotsByJobId, DeleteRequestByJobId } from '@/stock/requests'
import { keep, remove, taken, type Outcome, type QueuedItem } from './outcome'
import { AddQueueItem } from './queue'

const file = 'backgroundupload'

/** The fitter has cancelled the job. It leaves the device once the server has cancelled it too. */
export const AddCancelledJobToUploadQueue = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    const cancelleddate = Date.now()
    const stored = await one(tx.insertInto('queue_cancellations').values({ jobid: jobId, reason: '', cancelleddate }).returning('id'),
      failure('AddCancelledJobToUploadQueue', `Failed to add cancel update for job ${jobId} to upload queue`, 201, file))
    await AddQueueItem({ type: 'cancel', createdDate: cancelleddate, jobId, itemId: stored!.id }, tx)
  }, on)

/** What the fitter recorded before reaches the server first: it leaves the device with the job. */
const hasUnsentWork = async ({ id, jobid }: QueuedItem) =>
  (await one(database.selectFrom('uploadqueue').select('id').where('jobid', '=', jobid).where('type', '=', 'pause').where('id', '<', id).limit(1),
    failure('ProcessCancelJobUpdate', `Failed to find earlier items of job ${jobid}`, 203, file))) !== null

export async function deleteCancelledJob(jobId: string, tx: Queries) {
  await inPassing(DeleteJobStockDepotsByJobId(jobId, tx))
  await inPassing(DeleteRequestByJobId(jobId, tx))
  await DeleteJob_ForJobId(jobId, tx)
}

/** The fitter finds it on hold, and can cancel it again. */
async function takeBack(jobId: string, tx: Queries) {
  await SetJobStatusToPaused_ForJobId(jobId, tx)
  whenCommitted(() => void alert(`Failed to cancel job (VantroID: ${jobId}). Please try again later.`))
}

const DeleteCancelledJobFromUploadQueue = (id: number | null, tx: Queries) =>
  run(tx.deleteFrom('queue_cancellations').where('id', '=', id),
    failure('DeleteCancelledJobFromUploadQueue', 'Failed to remove cancelled job from upload queue', 203, file))

const cancelled = ({ itemid, jobid }: QueuedItem) =>
  taken(async tx => {
    await deleteCancelledJob(jobid!, tx)
    await DeleteCancelledJobFromUploadQueue(itemid, tx)
  })

export async function ProcessCancelJobUpdate(item: QueuedItem): Promise<Outcome> {
  if (await hasUnsentWork(item)) return keep
  await PushCancelJobUpdate(item.jobid)
  return cancelled(item)
}

/** The answer to an earlier attempt can have been lost, and a job that the server has no more, or has given to somebody else, needs no cancelling. */
async function isClosedOnServer(jobId: string): Promise<boolean> {
  try {
    return (await LoadJobDetails(jobId)).jobStatusId === JobStatus.Cancelled
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return [403, 404, 410].includes(error.status)
  }
}

export const refuseCancellation = async (item: QueuedItem): Promise<Outcome> =>
  (await isClosedOnServer(item.jobid!)) ? cancelled(item) : remove(async tx => {
    await takeBack(item.jobid!, tx)
    await DeleteCancelledJobFromUploadQueue(item.itemid, tx)
  })
