import { alert } from '@/device/prompts'
import { device } from '@/device/stores'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { orNone } from '@/database/text'
import { DeleteCasingByItemId, GetFittedCasingsByJobId, UpdateFittedCasingJobIdAndPosition } from './casings'
import { DeleteQueuedCasingsByJobId } from './queuedCasings'
import { isSold } from './sold'
import { callOffMovementsOfJob, InsertLiveStockTransaction } from './transactions'
import { ClearJobDataFromStockItem, DeleteVehicleStockById } from './vanStock'
import {
  GetAddedAncillaryStockByJobId,
  GetJobStockByJobId,
  GetUnassignedAllocatedTyreStockByJobId,
  type VanStockItem,
} from './vanStockReads'

type Casing = Awaited<ReturnType<typeof GetFittedCasingsByJobId>>[number]

/** Something that a job has: an item of the van's stock, an add-on item or a customer's casing. */
export type JobItem =
  | Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId' | 'stockCode' | 'isAncillaryStock'>
  | Pick<Casing, 'itemId' | 'casingStockId' | 'casingStockCode'>

/** Reads all that the job has, at its wheels and as a whole. */
export const readJobStock = async (jobId: string, on: Queries) => ({
  vanStock: await GetJobStockByJobId(jobId, on),
  addOnItems: await GetAddedAncillaryStockByJobId(jobId, on),
  casings: await GetFittedCasingsByJobId(jobId, on),
})

/**
 * Frees an item on the van, and tells the warehouse. The row of an add-on item stays until the warehouse has removed it
 * from the job.
 */
async function freeItem(jobId: string, item: JobItem, tx: Queries) {
  const movement = { jobId, itemId: item.itemId, destination: device.get('currentVehicleContainer') }
  if ('casingStockId' in item) {
    await UpdateFittedCasingJobIdAndPosition(null, item.itemId!, null, tx)
    return InsertLiveStockTransaction(
      { ...movement, type: 'MoveItem_Job_Cancel', vehicleStockId: Number(item.itemId) },
      tx,
    )
  }
  const isAddOn = item.isAncillaryStock === 'true'
  if (!isAddOn) await ClearJobDataFromStockItem(item.id, tx)
  const type = isAddOn ? 'MoveItem_Job_RemoveNonStock' : 'MoveItem_Job_Cancel'
  await InsertLiveStockTransaction({ ...movement, type, uniqueId: item.uniqueId, vehicleStockId: item.id }, tx)
}

const removeItem = (item: JobItem, tx: Queries) =>
  'casingStockId' in item ? DeleteCasingByItemId(Number(item.itemId), tx) : DeleteVehicleStockById(item.id, tx)

/**
 * Gives items of a job back to the van, all or none. What the warehouse has sold with the job is not free again: it
 * leaves the device, and the fitter reads that the office has to know.
 */
export const returnToVan = (jobId: string, items: readonly JobItem[], on: Queries = database) =>
  transaction(async tx => {
    const soldCodes: string[] = []
    for (const item of items) {
      if (await isSold(item.itemId, tx)) {
        soldCodes.push(orNone('casingStockId' in item ? item.casingStockCode : item.stockCode))
        await removeItem(item, tx)
      } else await freeItem(jobId, item, tx)
    }
    if (!soldCodes.length) return
    const refusal = 'The warehouse has already sold this with the job, and does not take it back'
    whenCommitted(() => void alert(`${refusal}: ${soldCodes.join(', ')}. Please tell the office.`))
  }, on)

/** Gives everything back that the job had. The tyres that were removed on it don't become casings. */
export const CancelLiveStock = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    await callOffMovementsOfJob(jobId, tx)
    await DeleteQueuedCasingsByJobId(jobId, tx)
    const { vanStock, addOnItems, casings } = await readJobStock(jobId, tx)
    await returnToVan(jobId, [...vanStock, ...addOnItems, ...casings], tx)
  }, on)

/** Gives back the tyres that were taken for the job and not fitted. */
export const returnUnfittedTyres = (jobId: string, on: Queries = database) =>
  transaction(async tx => returnToVan(jobId, await GetUnassignedAllocatedTyreStockByJobId(jobId, tx), tx), on)

/**
 * Gives back what is taken off a wheel. An item that was only chosen on the screen is still free, and nothing happens.
 */
export const ProcessJobStockCancellation = (
  { itemId }: Pick<JobItem, 'itemId'>,
  jobId: string,
  on: Queries = database,
) =>
  transaction(async tx => {
    const { vanStock, casings } = await readJobStock(jobId, tx)
    const items = [...vanStock, ...casings].filter(item => item.itemId === itemId && item.wheelPosition !== null)
    await returnToVan(jobId, items, tx)
  }, on)
