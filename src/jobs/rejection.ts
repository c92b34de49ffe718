import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { DeleteJobStockDepotsByJobId } from '@/stock/requests'
import { InsertLiveStockTransaction, storedTransactionCount } from '@/stock/transactions'
import { AddQueuedStatusUpdate } from '@/upload/statusUpdates'
import { currentJob } from './currentJob'
import { DeleteJob_ForJobId } from './deletion'
import { GetCurrentJobStatus_ForJobId } from './lookups'

/** The server or the fitter has done it meanwhile. One that the office has cancelled is not on the device any more. */
export async function isCurrentJobRejected(): Promise<boolean> {
  const status = await GetCurrentJobStatus_ForJobId(currentJob().id)
  return status === JobStatus.Rejected || status === -1
}

export interface Rejection {
  /** Of the list of reasons. */
  reasonId: number
  /** Empty where the reason takes none. */
  comments: string
}

/** The job leaves the device. The queue tells the server why, unless it has been told already. */
export const markJobRejected = (
  jobId: string,
  untold: Rejection | null,
  settings: CompanySettings,
  on: Queries = database,
) =>
  transaction(async tx => {
    const isLive = usesLiveStock(settings)
    await DeleteJob_ForJobId(jobId, tx)
    if (isLive) await InsertLiveStockTransaction({ type: 'RejectInvoice', jobId }, tx)
    if (untold)
      await AddQueuedStatusUpdate(
        jobId,
        JobStatus.Rejected,
        { ...untold, transactionCount: isLive ? storedTransactionCount() : null },
        tx,
      )
    await DeleteJobStockDepotsByJobId(jobId, tx)
  }, on)
