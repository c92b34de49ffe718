import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { logInfo, timedStatement } from '@/database/log'
import { one } from '@/database/query'
import { wholeNumber } from '@/database/text'
import { AddQueueItem } from '@/upload/queue'

export type StockTransactionType =
  | 'MoveItem_Job' | 'MoveItem_WheelPosition' | 'MoveItem_Job_Cancel' | 'MoveItem_Job_NonStock' | 'MoveItem_Job_RemoveNonStock'
  | 'MoveItem_Job_Casing' | 'MoveItem_UnloadVehicle' | 'MoveItem_LoadVehicle' | 'CreateCasing' | 'AcceptInvoice'
  | 'CompleteInvoice' | 'RejectInvoice' | 'AcceptJob'

export interface StockMovement {
  type: StockTransactionType
  itemId?: string | number | null
  uniqueId?: string | number | null
  requestId?: number | null
  /** The container that the item goes to. */
  destination?: string | null
  jobId?: string | null
  vehicleStockId?: number | null
  wheelPosition?: string | null
  quantity?: number | null
}

/** The device's copy of the warehouse's counter for the van. */
export const storedTransactionCount = () => wholeNumber(device.get('wmsCurrentTransactionCount'))

/** Records a movement that the warehouse is to hear of, with the queue item that tells it. */
export const InsertLiveStockTransaction = (
  movement: StockMovement, transactionCount: number | null = storedTransactionCount(), on: Queries = database,
) => insert(movement, transactionCount, ['InsertLiveStockTransaction', 'Failed to insert live stock transaction.'], on)

/** Several of one type, in this order, or none. */
export const InsertLiveStockTransactions = (
  type: StockTransactionType, movements: readonly Omit<StockMovement, 'type'>[], transactionCount = storedTransactionCount(), on: Queries = database,
) => transaction(async tx => {
  const told = ['InsertLiveStockTransactions', 'Failed to insert live stock transactions.'] as const
  for (const movement of movements) await insert({ quantity: null, ...movement, type }, transactionCount, told, tx)
}, on)

async function insert(
  { type, ...movement }: StockMovement, transactionCount: number | null, [location, description]: readonly [string, string], on: Queries,
) {
  await transaction(async tx => {
    const row = tx.insertInto('livestock_transactions')
      .values({ ...movement, transactionType: type, createdDate: localDateTimeText(), transactionCount })
      .returning('id')
    const stored = await one(row, {
      location, description, code: 205, details: error => `${JSON.stringify({ type, ...movement })}| ${timedStatement(error)}`,
    })
    await AddQueueItem({ type: 'LiveStockTransaction', jobId: movement.jobId ?? null, itemId: stored!.id }, tx)
  }, on)
  void logInfo({
    file: 'datacommon',
    location,
    description: 'Transaction Count increment',
    details: `Transaction Type: ${type} Before: ${transactionCount} After: ${(transactionCount ?? 0) + 1} | ${JSON.stringify(movement)}`,
  })
}
