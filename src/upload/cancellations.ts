import { alert } from '@/device/prompts'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { one, run } from '@/database/query'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { SetJobStatusToPaused_ForJobId } from '@/jobs/updates'
import { CallFailed, inPassing } from '@/server/failures'
import { LoadJobDetails, PushCancelJobUpdate } from '@/server/jobs'
import { DeleteJobStockDepotsByJobId, DeleteRequestByJobId } from '@/stock/requests'
import { isRefusal, keep, remove, type Outcome, type QueuedItem } from './outcome'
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

/** The answer to an earlier attempt can have been lost. */
const isCancelled = async (jobId: string) => (await inPassing(LoadJobDetails(jobId)))?.jobStatusId === JobStatus.Cancelled

/** Null where the server has to be asked again. */
async function cancel(jobId: string): Promise<boolean | null> {
  try {
    await PushCancelJobUpdate(jobId)
    return true
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return isRefusal(error) ? isCancelled(jobId) : null
  }
}

async function deleteCancelledJob(jobId: string, tx: Queries) {
  await inPassing(DeleteJobStockDepotsByJobId(jobId, tx))
  await inPassing(DeleteRequestByJobId(jobId, tx))
  await DeleteJob_ForJobId(jobId, tx)
}

/** The fitter finds it on hold, and can cancel it again. */
async function takeBack(jobId: string, tx: Queries) {
  await SetJobStatusToPaused_ForJobId(jobId, tx)
  whenCommitted(() => void alert(`Failed to cancel job (VantroID: ${jobId}). Please try again later.`))
}

export async function ProcessCancelJobUpdate(item: QueuedItem): Promise<Outcome> {
  const { itemid } = item
  const cancellation = await one(database.selectFrom('queue_cancellations').select('jobid').where('id', '=', itemid),
    failure('ReadCancelledJobUpdateDetails', `Failed to read cancellation ${itemid} from upload queue`, 203, file))
  if (!cancellation) {
    void logInfo({ file, location: 'ProcessCancelJobUpdate', description: 'No data in cancelled job upload queue, removing main upload queue item' })
    return remove()
  }
  if (await hasUnsentWork(item)) return keep
  const jobId = cancellation.jobid!
  const cancelled = await cancel(jobId)
  if (cancelled === null) return keep
  return remove(async tx => {
    await (cancelled ? deleteCancelledJob : takeBack)(jobId, tx)
    await run(tx.deleteFrom('queue_cancellations').where('id', '=', itemid),
      failure('DeleteCancelledJobFromUploadQueue', 'Failed to remove cancelled job from upload queue', 203, file))
  })
}
