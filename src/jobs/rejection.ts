import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { isServerThere, nullIfSlow } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { isJobAllocated } from '@/server/jobs'
import { leaveStockToOthers } from '@/stock/jobStock'
import { DeleteJobStockDepotsByJobId } from '@/stock/requests'
import { InsertLiveStockTransaction, storedTransactionCount } from '@/stock/transactions'
import { AddQueuedStatusUpdate } from '@/upload/statusUpdates'
import { currentJob } from './currentJob'
import { DeleteJob_ForJobId, deleteWithoutStock } from './deletion'
import { GetCurrentJobStatus_ForJobId } from './lookups'

/**
 * True where the job was rejected in the meantime, or the office has cancelled it: then it is no longer on the device.
 */
export async function isCurrentJobRejected(): Promise<boolean> {
  const status = await GetCurrentJobStatus_ForJobId(currentJob().id)
  return status === JobStatus.Rejected || status === -1
}

export interface Rejection {
  reasonId: number
  /** An empty text where the reason takes no comment. */
  comments: string
}

/** Deletes the job from the device. `unsent` is queued for the server; null means that the server knows already. */
export const markJobRejected = (
  jobId: string,
  unsent: Rejection | null,
  settings: CompanySettings,
  on: Queries = database,
) =>
  transaction(async tx => {
    const isLive = usesLiveStock(settings)
    await DeleteJob_ForJobId(jobId, tx)
    if (isLive) await InsertLiveStockTransaction({ type: 'RejectInvoice', jobId }, tx)
    if (unsent)
      await AddQueuedStatusUpdate(
        jobId,
        JobStatus.Rejected,
        { ...unsent, transactionCount: isLive ? storedTransactionCount() : null },
        tx,
      )
    await DeleteJobStockDepotsByJobId(jobId, tx)
  }, on)

/**
 * Rejects a job on which the fitter has worked. If the office has given it to somebody else meanwhile, the warehouse
 * must not hear of a rejection: it would be the other one's.
 */
export async function rejectOpenJob(jobId: string, rejection: Rejection, settings: CompanySettings) {
  const asks = usesLiveStock(settings) && (await isServerThere())
  const isForeign = asks && (await nullIfSlow(nullIfFailed(isJobAllocated(jobId)))) === false
  await (isForeign ? deleteForeignJob(jobId) : markJobRejected(jobId, rejection, settings))
}

/** Deletes a job that is no longer the fitter's. What he has done on it stays done. */
export const deleteForeignJob = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    await leaveStockToOthers(jobId, tx)
    await deleteWithoutStock(jobId, tx)
    await DeleteJobStockDepotsByJobId(jobId, tx)
  }, on)
