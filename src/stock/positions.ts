import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { run } from '@/database/query'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { UpdateFittedCasingJobIdAndPosition } from './casings'
import { typesWith } from './movementFacts'
import { DeleteQueuedCasingById, GetQueuedCasingByJobId } from './queuedCasings'
import { readJobStock, returnToVan, type JobItem } from './returns'
import { InsertLiveStockTransaction } from './transactions'
import { UpdateVehicleStockJobIdAndPosition } from './vanStock'

/** Where the work of a wheel position goes, and its stock with it; null where the stock goes back to the van. */
interface StockMove {
  from: string
  to: string | null
}

/** By its row: two wheels can change places. */
const moveQueuedCasing = (id: number, wheelPosition: string, on: Queries) =>
  run(
    on.updateTable('queue_casings').set({ wheelPosition }).where('id', '=', id),
    timedFailure('UpdateQueuedCasingByWheelPositionAndJob', 'Failed to update queue_casing record'),
  )

/** The warehouse has yet to make the item: it makes it at the new position. */
const UpdateAncillaryStockTransaction = (vehicleStockId: number, position: string, on: Queries) =>
  run(
    on
      .updateTable('livestock_transactions')
      .set({ wheelPosition: position })
      .where('vehicleStockId', '=', vehicleStockId)
      .where('transactionType', 'in', typesWith({ itemId: 'addOnItem', effect: 'putsOnJob' })),
    timedFailure('UpdateAncillaryStockTransaction', 'Failed to update livestock transaction'),
  )

async function moveToWheel(jobId: string, item: JobItem, wheelPosition: string, tx: Queries) {
  const there = { jobId, itemId: item.itemId, wheelPosition }
  if ('casingStockId' in item) {
    await UpdateFittedCasingJobIdAndPosition(jobId, item.itemId!, wheelPosition, tx)
    return InsertLiveStockTransaction(
      { ...there, type: 'MoveItem_Job_Casing', vehicleStockId: Number(item.itemId) },
      tx,
    )
  }
  const { id, itemId, uniqueId } = item
  await UpdateVehicleStockJobIdAndPosition(jobId, id, wheelPosition, tx)
  if (!itemId) return UpdateAncillaryStockTransaction(id, wheelPosition, tx)
  await InsertLiveStockTransaction({ ...there, type: 'MoveItem_WheelPosition', uniqueId, vehicleStockId: id }, tx)
}

/**
 * The stock of wheels follows their work, all at once and each item by the position that it had before: two wheels can change places.
 * Of several moves from one position the first holds.
 */
export async function UpdateWMSWheelPositions(
  jobId: string,
  moves: readonly StockMove[],
  settings: CompanySettings,
  on: Queries = database,
) {
  if (!usesLiveStock(settings) || !moves.length) return
  await transaction(async tx => {
    const queuedCasings = await GetQueuedCasingByJobId(jobId, tx)
    const { vanStock, casings, addOnItems } = await readJobStock(jobId, tx)
    for (const { from, to } of moves.filter(
      (move, place) => move.from && place === moves.findIndex(({ from }) => from === move.from),
    )) {
      const isThere = ({ wheelPosition }: { wheelPosition: string | null }) => wheelPosition === from
      for (const { id } of queuedCasings.filter(isThere))
        await (to === null ? DeleteQueuedCasingById(id, tx) : moveQueuedCasing(id, to, tx))
      const items = [...vanStock, ...casings, ...addOnItems].filter(isThere)
      if (to === null) await returnToVan(jobId, items, tx)
      else for (const item of items) await moveToWheel(jobId, item, to, tx)
    }
  }, on)
}
