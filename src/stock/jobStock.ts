import { database, transaction, type Queries } from '@/database/connection'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { GetQueuedCasingByJobId } from './queuedCasings'
import { CreateCasingTransaction, InsertLiveStockTransactions } from './transactions'
import { UpdateMultipleVehicleStockJobDetails } from './vanStock'
import type { VanStockItem } from './vanStockReads'

/** The position of stock that belongs to the job as a whole, and to none of its wheels. */
export const WHOLE_JOB = 'N/A'

/** Tells the warehouse to make casings of the tyres that were removed on the job. */
export async function ProcessCasingsToSend(jobId: string, settings: CompanySettings, on: Queries = database) {
  if (!usesLiveStock(settings)) return
  await transaction(async tx => {
    const queued = await GetQueuedCasingByJobId(jobId, tx)
    const unsent = queued.filter(({ sent }) => sent === 'false')
    for (const { id } of unsent) await CreateCasingTransaction(id, jobId, tx)
  }, on)
}

/** Puts what the fitter has picked on the job as a whole. */
export async function ProcessLiveStockAdded_JobMain(
  jobId: string,
  picked: readonly Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId'>[],
  settings: CompanySettings,
  on: Queries = database,
) {
  if (!usesLiveStock(settings)) return
  await transaction(async tx => {
    await UpdateMultipleVehicleStockJobDetails(picked, jobId, WHOLE_JOB, tx)
    await InsertLiveStockTransactions(
      'MoveItem_Job',
      picked.map(({ id, itemId, uniqueId }) => ({
        jobId,
        itemId,
        uniqueId,
        vehicleStockId: id,
        wheelPosition: WHOLE_JOB,
      })),
      tx,
    )
  }, on)
}
