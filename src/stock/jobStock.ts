import { database, transaction, type Queries } from '@/database/connection'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { GetQueuedCasingByJobId } from './queuedCasings'
import { InsertLiveStockTransaction, type StockMovement } from './transactions'
import { UpdateMultipleVehicleStockJobDetails } from './vanStock'
import type { VanStockItem } from './vanStockReads'

/** Where stock stands that was taken for the job as a whole. */
export const WHOLE_JOB = 'N/A'

/** What the fitter picks for the job as a whole. It becomes the job's when the screen is left, but for a job that is cancelled or rejected. */
export interface PickedStock {
  /** Not read yet where it is null. */
  free: VanStockItem[] | null
  picked: VanStockItem[]
}

/** All of it is recorded, or nothing, in this order. */
async function record(jobId: string, movements: readonly StockMovement[], tx: Queries) {
  for (const movement of movements) await InsertLiveStockTransaction({ ...movement, jobId }, undefined, tx)
}

/** The warehouse makes casings of the removed tyres. */
export async function ProcessCasingsToSend(jobId: string, settings: CompanySettings, on: Queries = database) {
  if (!usesLiveStock(settings)) return
  const casings = await GetQueuedCasingByJobId(jobId, on)
  await transaction(tx => record(jobId, casings.map(({ id }) => ({ type: 'CreateCasing', itemId: id, uniqueId: 0 })), tx), on)
}

/** The job keeps what the fitter has picked for it as a whole. */
export async function ProcessLiveStockAdded_JobMain(
  jobId: string, picked: readonly Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId'>[], settings: CompanySettings, on: Queries = database,
) {
  if (!usesLiveStock(settings)) return
  await transaction(async tx => {
    await UpdateMultipleVehicleStockJobDetails(picked, jobId, WHOLE_JOB, tx)
    await record(jobId, picked.map(({ id, itemId, uniqueId }) =>
      ({ type: 'MoveItem_Job', itemId, uniqueId, vehicleStockId: id, wheelPosition: WHOLE_JOB })), tx)
  }, on)
}
