import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { GetFittedCasingsByJobId, UpdateFittedCasingJobIdAndPosition } from './casings'
import { DeleteQueuedCasingById, GetQueuedCasingByJobId } from './queuedCasings'
import { InsertLiveStockTransaction } from './transactions'
import { ClearJobDataFromStockItem } from './vanStock'
import {
  GetAddedAncillaryStockByJobId, GetJobStockByJobId, GetUnassignedAllocatedTyreStockByJobId, type VanStockItem,
} from './vanStockReads'

type Casing = Awaited<ReturnType<typeof GetFittedCasingsByJobId>>[number]

/** A row of the van's stock, an add-on item or a customer's casing. */
export type JobItem = Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId' | 'isAncillaryStock'> | Pick<Casing, 'itemId' | 'casingStockId'>

/** What the job has at its wheels and as a whole. */
export const readJobStock = async (jobId: string, on: Queries) => ({
  vanStock: await GetJobStockByJobId(jobId, on),
  addOnItems: await GetAddedAncillaryStockByJobId(jobId, on),
  casings: await GetFittedCasingsByJobId(jobId, on),
})

/** It is free on the van, and the warehouse hears of it. An add-on item stays until the warehouse has taken it off the job. */
export const returnToVan = (jobId: string, item: JobItem, on: Queries = database) =>
  transaction(async tx => {
    const back = { jobId, itemId: item.itemId, destination: device.get('currentVehicleContainer') }
    if ('casingStockId' in item) {
      await UpdateFittedCasingJobIdAndPosition(null, item.itemId!, null, tx)
      return InsertLiveStockTransaction({ ...back, type: 'MoveItem_Job_Cancel', vehicleStockId: Number(item.itemId) }, tx)
    }
    const isAddOn = item.isAncillaryStock === 'true'
    if (!isAddOn) await ClearJobDataFromStockItem(item.id, tx)
    const type = isAddOn ? 'MoveItem_Job_RemoveNonStock' : 'MoveItem_Job_Cancel'
    await InsertLiveStockTransaction({ ...back, type, uniqueId: item.uniqueId, vehicleStockId: item.id }, tx)
  }, on)

/** All of it, in this order, or nothing. */
const returnAll = (jobId: string, read: (tx: Queries) => Promise<readonly JobItem[]>, on: Queries) =>
  transaction(async tx => {
    for (const item of await read(tx)) await returnToVan(jobId, item, tx)
  }, on)

/** The van gets back all that the job had of it, and the casings. Of the tyres that came off the warehouse makes none. */
export const CancelLiveStock = (jobId: string, on: Queries = database) =>
  returnAll(jobId, async tx => {
    for (const { id } of await GetQueuedCasingByJobId(jobId, tx)) await DeleteQueuedCasingById(id, tx)
    const { vanStock, addOnItems, casings } = await readJobStock(jobId, tx)
    return [...vanStock, ...addOnItems, ...casings]
  }, on)

export const RejectLiveStock = CancelLiveStock

/** Tyres that the completed job did not need. */
export const returnUnfittedTyres = (jobId: string, on: Queries = database) =>
  returnAll(jobId, tx => GetUnassignedAllocatedTyreStockByJobId(jobId, tx), on)

/** One that is taken off a wheel. What was only chosen on the screen has left the van for nobody. */
export const ProcessJobStockCancellation = ({ itemId }: Pick<JobItem, 'itemId'>, jobId: string, on: Queries = database) =>
  returnAll(jobId, async tx => {
    const { vanStock, casings } = await readJobStock(jobId, tx)
    return [...vanStock, ...casings].filter(held => held.itemId === itemId && held.wheelPosition !== null)
  }, on)
