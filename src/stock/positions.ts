import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { UpdateFittedCasingJobIdAndPosition } from './casings'
import { typesWith } from './movementFacts'
import { changeQueuedCasing, DeleteQueuedCasingById, GetQueuedCasingByJobId } from './queuedCasings'
import { readJobStock, returnToVan, type JobItem } from './returns'
import { canBeHeard, InsertLiveStockTransaction } from './transactions'
import { UpdateVehicleStockJobIdAndPosition } from './vanStock'

/** The work of one wheel goes to another. Without another it is deleted, and its stock goes back to the van. */
interface StockMove {
  from: string
  to: string | null
}

/**
 * Corrects the movement that waits to make an add-on item, so that the warehouse makes it at the new wheel. Gives
 * whether the warehouse can have made it already, and so has to hear of the move too.
 */
async function UpdateAncillaryStockTransaction(vehicleStockId: number, position: string, on: Queries) {
  const making = await one(
    on
      .updateTable('livestock_transactions')
      .set({ wheelPosition: position })
      .where('vehicleStockId', '=', vehicleStockId)
      .where('transactionType', 'in', typesWith({ itemId: 'addOnItem', effect: 'putsOnJob' }))
      .where('sent', '=', 'false')
      .returning(canBeHeard().as('canBeHeard')),
    timedFailure('UpdateAncillaryStockTransaction', 'Failed to update livestock transaction'),
  )
  return Boolean(making?.canBeHeard)
}

async function moveToWheel(jobId: string, item: JobItem, wheelPosition: string, tx: Queries) {
  const movement = { jobId, itemId: item.itemId, wheelPosition }
  if ('casingStockId' in item) {
    await UpdateFittedCasingJobIdAndPosition(jobId, item.itemId!, wheelPosition, tx)
    return InsertLiveStockTransaction(
      { ...movement, type: 'MoveItem_Job_Casing', vehicleStockId: Number(item.itemId) },
      tx,
    )
  }
  const { id, itemId, uniqueId } = item
  await UpdateVehicleStockJobIdAndPosition(jobId, id, wheelPosition, tx)
  if (!itemId && !(await UpdateAncillaryStockTransaction(id, wheelPosition, tx))) return
  await InsertLiveStockTransaction({ ...movement, type: 'MoveItem_WheelPosition', uniqueId, vehicleStockId: id }, tx)
}

/**
 * Moves the stock of wheels after their work. All of it is read before anything moves, since two wheels can change
 * places. Where several moves begin at one wheel, only the first counts.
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
    const firstOfEach = moves.filter(
      (move, place) => move.from && place === moves.findIndex(({ from }) => from === move.from),
    )
    for (const { from, to } of firstOfEach) {
      const isAtWheel = ({ wheelPosition }: { wheelPosition: string | null }) => wheelPosition === from
      for (const { id } of queuedCasings.filter(isAtWheel))
        await (to === null ? DeleteQueuedCasingById(id, tx) : changeQueuedCasing(id, { wheelPosition: to }, tx))
      const items = [...vanStock, ...casings, ...addOnItems].filter(isAtWheel)
      if (to === null) await returnToVan(jobId, items, tx)
      else for (const item of items) await moveToWheel(jobId, item, to, tx)
    }
  }, on)
}
