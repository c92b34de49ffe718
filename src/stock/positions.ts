import { sql } from 'kysely'
import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, run } from '@/database/query'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { UpdateFittedCasingJobIdAndPosition } from './casings'
import { InsertLiveStockTransaction, type StockMovement } from './transactions'
import { UpdateVehicleStockJobIdAndPosition } from './vanStock'

/** Where the work of a wheel position goes, and its stock with it; null where the stock goes back to the van. */
export interface StockMove {
  from: string
  to: string | null
}

/** An add-on item whose removal waits is gone for the fitter. */
const isOnJob = sql<boolean>`not exists (select 1 from livestock_transactions
  where vehicleStockId = cache_vehiclestock.id and transactionType = 'MoveItem_Job_RemoveNonStock' and sent = 'false')`

/** Of each kind, what the job has at its wheels and as a whole. */
export async function readJobStock(jobId: string, on: Queries) {
  const stock = await all(on.selectFrom('cache_vehiclestock').select(['id', 'itemId', 'uniqueId', 'wheelPosition', 'isAncillaryStock'])
    .where('jobId', '=', jobId).where(isOnJob).orderBy('id'),
  timedFailure('GetJobStockByJobIdAndWheelPosition', `Failed to get stock for job ${jobId}`))
  return {
    queuedCasings: await all(on.selectFrom('queue_casings').select(['id', 'wheelPosition']).where('jobId', '=', jobId),
      timedFailure('GetQueuedCasingByJobIdAndWheelPosition', 'Failed to get queued casings')),
    vanStock: stock.filter(({ isAncillaryStock }) => isAncillaryStock !== 'true'),
    casings: await all(on.selectFrom('cache_casings').select(['itemId', 'wheelPosition', 'casingStockId']).where('jobId', '=', jobId),
      timedFailure('GetFittedCasingByJobAndPosition', `Failed to get fitted casings for job ${jobId}`)),
    addOnItems: stock.filter(({ isAncillaryStock }) => isAncillaryStock === 'true'),
  }
}

const moveQueuedCasing = (id: number, to: string | null, on: Queries) => to === null
  ? run(on.deleteFrom('queue_casings').where('id', '=', id),
    timedFailure('DeleteQueuedCasingByJobIdAndPosition', 'Failed to delete casing from queue_casings'))
  : run(on.updateTable('queue_casings').set({ wheelPosition: to }).where('id', '=', id),
    timedFailure('UpdateQueuedCasingByWheelPositionAndJob', 'Failed to update queue_casing record'))

/** The warehouse has yet to make the item: it makes it at the new position. */
const UpdateAncillaryStockTransaction = (vehicleStockId: number, position: string, on: Queries) =>
  run(on.updateTable('livestock_transactions').set({ wheelPosition: position })
    .where('vehicleStockId', '=', vehicleStockId).where('transactionType', '=', 'MoveItem_Job_NonStock'),
  timedFailure('UpdateAncillaryStockTransaction', 'Failed to update livestock transaction'))

/**
 * Moves and returns all at once, each item by the position that it had before: two wheels can change places. Of several moves
 * from one position the first holds.
 */
export async function moveJobStock(jobId: string, moves: readonly StockMove[], settings: CompanySettings, on: Queries = database) {
  if (!usesLiveStock(settings) || !moves.length) return
  await transaction(async tx => {
    const stock = await readJobStock(jobId, tx)
    for (const { from, to } of moves.filter((move, place) => move.from && place === moves.findIndex(({ from }) => from === move.from))) {
      const isThere = ({ wheelPosition }: { wheelPosition: string | null }) => wheelPosition === from
      const owner = to === null ? null : jobId
      const place = to === null ? { destination: device.get('currentVehicleContainer') } : { wheelPosition: to }
      const tell = (movement: StockMovement) => InsertLiveStockTransaction({ ...movement, jobId, ...place }, undefined, tx)

      for (const { id } of stock.queuedCasings.filter(isThere)) await moveQueuedCasing(id!, to, tx)
      for (const { id, itemId, uniqueId } of stock.vanStock.filter(isThere)) {
        await UpdateVehicleStockJobIdAndPosition(owner, id!, to, tx)
        await tell({ type: to === null ? 'MoveItem_Job_Cancel' : 'MoveItem_WheelPosition', itemId, uniqueId, vehicleStockId: id })
      }
      for (const { itemId } of stock.casings.filter(isThere)) {
        await UpdateFittedCasingJobIdAndPosition(owner, itemId!, to, tx)
        await tell({ type: to === null ? 'MoveItem_Job_Cancel' : 'MoveItem_Job_Casing', itemId, vehicleStockId: Number(itemId) })
      }
      for (const { id, itemId, uniqueId } of stock.addOnItems.filter(isThere)) {
        // One that is removed stays until the warehouse has taken it off the job.
        if (to !== null) await UpdateVehicleStockJobIdAndPosition(jobId, id!, to, tx)
        if (to !== null && !itemId) await UpdateAncillaryStockTransaction(id!, to, tx)
        else await tell({ type: to === null ? 'MoveItem_Job_RemoveNonStock' : 'MoveItem_WheelPosition', itemId, uniqueId, vehicleStockId: id })
      }
    }
  }, on)
}

/** The stock of one wheel position follows its work, or goes back to the van where the work is deleted. */
export const UpdateWMSWheelPositions = (
  newPosition: string | null, jobId: string, position: string, isDeleted: boolean, settings: CompanySettings, on: Queries = database,
) => moveJobStock(jobId, [{ from: position, to: isDeleted ? null : newPosition }], settings, on)
