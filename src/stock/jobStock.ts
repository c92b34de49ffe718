import { sql } from 'kysely'
import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, allDecoded, run } from '@/database/query'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { readJobStock } from './positions'
import { GetQueuedCasingByJobId } from './queuedCasings'
import { InsertLiveStockTransaction, type StockMovement } from './transactions'
import { UpdateVehicleStockJobIdAndPosition } from './vanStock'

/** Where stock stands that was taken for the job as a whole. */
export const WHOLE_JOB = 'N/A'

const vanStock = (on: Queries) => on.selectFrom('cache_vehiclestock').orderBy('id')

/** What the fitter can take for a job as a whole: neither tyres nor wheels. */
export const GetUnassignedNonTyreVehicleStock = (on: Queries = database) =>
  allDecoded(vanStock(on).selectAll().where('jobId', 'is', null).where(sql<boolean>`coalesce(stockType, '') not in ('T', 'W')`),
    timedFailure('GetUnassignedNonTyreVehicleStock', 'Failed to get unassigned vehicle stock'))

export type VanStockItem = Awaited<ReturnType<typeof GetUnassignedNonTyreVehicleStock>>[number]

/** What the fitter picks for the job as a whole. It becomes the job's when the screen is left, but for a job that is cancelled or rejected. */
export interface PickedStock {
  /** Not read yet where it is null. */
  free: VanStockItem[] | null
  picked: VanStockItem[]
}

/** What the job has as a whole; wheels and add-on items too. */
export const GetNonTyreJobStockByWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  allDecoded(vanStock(on).selectAll().where('jobId', '=', jobId).where('wheelPosition', '=', wheelPosition).where(sql<boolean>`stockType is not 'T'`),
    timedFailure('GetNonTyreJobStockByWheelPosition', `Failed to get stock for job ${jobId}`))

const tyresOf = (jobId: string, isFitted: boolean, location: string, on: Queries) =>
  all(vanStock(on).selectAll().where('jobId', '=', jobId).where('stockType', '=', 'T').where('wheelPosition', isFitted ? 'is not' : 'is', null),
    timedFailure(location, `Failed to get tyre stock for job ${jobId}`))

export const GetAssignedAllocatedTyreStockByJobId = (jobId: string, on: Queries = database) =>
  tyresOf(jobId, true, 'GetAssignedAllocatedTyreStockByJobId', on)

/** Taken for the job and not fitted. */
export const GetUnassignedAllocatedTyreStockByJobId = (jobId: string, on: Queries = database) =>
  tyresOf(jobId, false, 'GetUnassignedAllocatedTyreStockByJobId', on)

export const GetFittedCasingsByJobId = (jobId: string, on: Queries = database) =>
  all(on.selectFrom('cache_casings').selectAll().where('jobId', '=', jobId),
    timedFailure('GetFittedCasingsByJobId', `Failed to get casings for job ${jobId}`))

/** All of it is recorded, or nothing, in this order. */
async function record(jobId: string, movements: readonly StockMovement[], tx: Queries) {
  for (const movement of movements) await InsertLiveStockTransaction({ ...movement, jobId }, undefined, tx)
}

const toVan = () => ({ destination: device.get('currentVehicleContainer') })

const free = { jobId: null, wheelPosition: null, jobInitiated: null, workitemId: null }

/** Add-on items stay with the job until the warehouse has taken them off it. */
const returnStock = (jobId: string, withCasings: boolean, on: Queries) =>
  transaction(async tx => {
    const { vanStock, addOnItems, casings } = await readJobStock(jobId, tx)
    await record(jobId, [
      ...vanStock.map(({ id, itemId, uniqueId }) => ({ type: 'MoveItem_Job_Cancel', itemId, uniqueId, vehicleStockId: id, ...toVan() }) as const),
      ...addOnItems.map(({ id, itemId, uniqueId }) =>
        ({ type: 'MoveItem_Job_RemoveNonStock', itemId, uniqueId, vehicleStockId: id, ...toVan() }) as const),
      ...(withCasings ? casings : []).map(({ itemId, casingStockId }) =>
        ({ type: 'MoveItem_Job_Cancel', itemId, vehicleStockId: Number(casingStockId), ...toVan() }) as const),
    ], tx)
    await run(tx.updateTable('cache_vehiclestock').set(free).where('jobId', '=', jobId).where('isAncillaryStock', '=', 'false'),
      timedFailure('CancelVehicleStock', `Failed to update vehicle stock for cancelled job ${jobId}`))
  }, on)

/** The van gets back what the job had of it. */
export const RejectLiveStock = (jobId: string, on: Queries = database) => returnStock(jobId, false, on)
/** The casings fitted on the job too. */
export const CancelLiveStock = (jobId: string, on: Queries = database) => returnStock(jobId, true, on)

/** One item that the job does not need after all. */
export const returnJobItem = (jobId: string, { id, itemId, uniqueId }: VanStockItem, on: Queries = database) =>
  transaction(async tx => {
    await record(jobId, [{ type: 'MoveItem_Job_Cancel', itemId, uniqueId, vehicleStockId: id, ...toVan() }], tx)
    await UpdateVehicleStockJobIdAndPosition(null, id!, null, tx)
  }, on)

/** Tyres that the completed job did not need. */
export const returnUnfittedTyres = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    const tyres = await GetUnassignedAllocatedTyreStockByJobId(jobId, tx)
    await record(jobId, tyres.map(({ id, itemId, uniqueId }) =>
      ({ type: 'MoveItem_Job_Cancel', itemId, uniqueId, vehicleStockId: id, ...toVan() })), tx)
    await run(tx.updateTable('cache_vehiclestock').set(free).where('id', 'in', tyres.map(({ id }) => id)),
      timedFailure('ClearUnallocatedTyreStockFromJob', `Failed to clear unallocated tyre stock from job ${jobId}`))
  }, on)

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
    for (const { id } of picked) await UpdateVehicleStockJobIdAndPosition(jobId, id!, WHOLE_JOB, tx)
    await record(jobId, picked.map(({ id, itemId, uniqueId }) =>
      ({ type: 'MoveItem_Job', itemId, uniqueId, vehicleStockId: id, wheelPosition: WHOLE_JOB })), tx)
  }, on)
}
