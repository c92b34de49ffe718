import { sql, type NotNull, type RawBuilder, type SqlBool } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { logInfo, timedFailure, timedStatement } from '@/database/log'
import { all, one, run } from '@/database/query'
import { wholeNumber } from '@/database/text'
import { CheckIfJobExists } from '@/jobs/lookups'
import { isUnderWay } from '@/upload/outcome'
import { AddQueueItem } from '@/upload/queue'
import { idOfItem, typesWith, type StockTransactionType } from './movementFacts'
import { isSold } from './sold'

export interface StockMovement {
  type: StockTransactionType
  /** What this is the id of depends on the type: `movementFacts` says it. */
  itemId?: string | number | null
  uniqueId?: string | number | null
  requestId?: number | null
  /** The container to which the item goes. */
  destination?: string | null
  jobId?: string | null
  /** The row in the van's stock. A casing has none there: on a job its item id takes the place. */
  vehicleStockId?: number | null
  wheelPosition?: string | null
  quantity?: number | null
}

/** Reads the device's copy of the warehouse's count of the van's movements. */
export const storedTransactionCount = () => wholeNumber(device.get('wmsCurrentTransactionCount'))

/** Records a movement together with the queue item by which the warehouse hears of it. */
export const InsertLiveStockTransaction = (movement: StockMovement, on: Queries = database) =>
  recordMovement(movement, 'InsertLiveStockTransaction', 'Failed to insert live stock transaction.', on)

/** Records several movements of one type in their order, or none. */
export const InsertLiveStockTransactions = (
  type: StockTransactionType,
  movements: readonly Omit<StockMovement, 'type'>[],
  on: Queries = database,
) =>
  transaction(async tx => {
    for (const movement of movements)
      await recordMovement(
        { quantity: null, ...movement, type },
        'InsertLiveStockTransactions',
        'Failed to insert live stock transactions.',
        tx,
      )
  }, on)

/** Tells the warehouse to make a casing of a removed tyre. */
export const CreateCasingTransaction = (queuedCasingId: number, jobId: string, on: Queries = database) =>
  InsertLiveStockTransaction({ type: 'CreateCasing', jobId, itemId: queuedCasingId, uniqueId: 0 }, on)

async function recordMovement(
  { type, ...movement }: StockMovement,
  location: string,
  description: string,
  on: Queries,
) {
  const transactionCount = storedTransactionCount()
  const isRecorded = await transaction(async tx => {
    if (await isSold(idOfItem(type, movement.itemId), tx)) return false
    const insert = tx
      .insertInto('livestock_transactions')
      .values({ ...movement, transactionType: type, createdDate: localDateTimeText(), transactionCount })
      .returning('id')
    const stored = await one(insert, {
      location,
      description,
      code: 205,
      details: error => `${JSON.stringify({ type, ...movement })}| ${timedStatement(error)}`,
    })
    await AddQueueItem({ type: 'LiveStockTransaction', jobId: movement.jobId ?? null, itemId: stored!.id }, tx)
    return true
  }, on)
  if (!isRecorded) return
  const counts = `Before: ${transactionCount} After: ${(transactionCount ?? 0) + 1}`
  void logInfo({
    file: 'datacommon',
    location,
    description: 'Transaction Count increment',
    details: `Transaction Type: ${type} ${counts} | ${JSON.stringify(movement)}`,
  })
}

const selectUnsent = (on: Queries) =>
  on
    .selectFrom('livestock_transactions')
    .selectAll()
    .where('sent', '=', 'false')
    .$narrowType<{ id: NotNull; transactionType: StockTransactionType }>()

/** Gives null where the movement is gone, or the warehouse has it. */
export const GetUnsentLiveStockTransaction = (id: number, on: Queries = database) =>
  one(
    selectUnsent(on).where('id', '=', id),
    timedFailure('GetUnsentLiveStockTransaction', `Failed to get transaction by id ${id}`),
  )

/** A recorded movement. */
export type StockTransaction = NonNullable<Awaited<ReturnType<typeof GetUnsentLiveStockTransaction>>>

export const GetUnsentLiveStockTransactions = (on: Queries = database) =>
  all(selectUnsent(on), timedFailure('GetUnsentLiveStockTransactions', 'Failed to get transactions'))

/**
 * Tells whether an earlier movement of the same job or the same item still waits. The warehouse has to hear of these in
 * their order.
 */
export async function isBehindAnother(
  { id, jobId, itemId, transactionType }: StockTransaction,
  on: Queries = database,
): Promise<boolean> {
  const item = idOfItem(transactionType, itemId)
  const sameItem = sql<SqlBool>`${item} <> 0 and cast(itemId as integer) = ${item}
    and transactionType not in (${sql.join(typesWith({ itemId: 'queuedCasing' }))})`
  const queued = on.selectFrom('uploadqueue').select('itemid').where('type', '=', 'LiveStockTransaction')
  const query = selectUnsent(on)
    .where('id', '<', id)
    .where('id', 'in', queued)
    .where(row => row.or([row('jobId', '=', jobId), sameItem]))
    .limit(1)
  const earlier = await one(
    query,
    timedFailure('ProcessLiveStockTransaction', `Failed to find transactions before ${id}`),
  )
  return earlier !== null
}

/** Tells whether the item has a later movement between vans that still waits. */
export async function hasChangedVans({ id, itemId, transactionType }: StockTransaction, on: Queries = database) {
  const item = idOfItem(transactionType, itemId)
  if (!item) return false
  const query = selectUnsent(on)
    .where('id', '>', id)
    .where(sql`cast(itemId as integer)`, '=', item)
    .where('transactionType', 'in', typesWith({ effect: 'changesVan' }))
    .limit(1)
  const later = await one(query, timedFailure('ProcessLiveStockTransaction', `Failed to find transactions after ${id}`))
  return later !== null
}

/** Notes that a movement is on its way. As long as no answer comes, the warehouse can have it or not. */
export const noteSending = ({ id }: Pick<StockTransaction, 'id'>) =>
  run(
    database.updateTable('livestock_transactions').set({ sentDate: new Date().toISOString() }).where('id', '=', id),
    timedFailure('noteSending', `Failed to note that transaction ${id} is on its way`),
  )

/** Closes a movement: the warehouse has it, or will never have it. */
export const UpdateStockTransactionSentStatus = (
  { id, jobId }: Pick<StockTransaction, 'id' | 'jobId'>,
  on: Queries = database,
) =>
  run(
    on
      .updateTable('livestock_transactions')
      .set({ sent: 'true', sentDate: new Date().toISOString(), jobInitiated: jobId === null ? null : 'true' })
      .where('id', '=', id),
    timedFailure('UpdateStockTransactionSentStatus', `Failed to update sent status for transaction ${id}`),
  )

/** Stores the id of an add-on item that the warehouse has just made: what waits for the item needs it. */
export const UpdateAncillaryItemTransactionItemId = (itemId: number, vehicleStockId: number, on: Queries = database) =>
  run(
    on
      .updateTable('livestock_transactions')
      .set({ itemId })
      .where('vehicleStockId', '=', vehicleStockId)
      .where(sql`cast(itemId as integer)`, '=', 0),
    timedFailure(
      'UpdateAncillaryItemTransactions_WithItemId',
      `Failed to get update itemID for stock ID ${vehicleStockId}`,
    ),
  )

const markWaiting = (jobId: string, mark: 'isForOffice' | 'outlivesJob', location: string, tx: Queries) =>
  run(
    tx
      .updateTable('livestock_transactions')
      .set({ [mark]: 'true' })
      .where('jobId', '=', jobId)
      .where('sent', '=', 'false'),
    timedFailure(location, `Failed to update the transactions of job ${jobId}`),
  )

/** Notes that the office has ended the job. What the warehouse refuses of it then, it can have heard from there. */
export const leaveToOffice = (jobId: string, tx: Queries) => markWaiting(jobId, 'isForOffice', 'leaveToOffice', tx)

/** Notes that somebody else goes on with the job. The warehouse still has to hear what was done on it here. */
export const leaveToOthers = (jobId: string, tx: Queries) => markWaiting(jobId, 'outlivesJob', 'leaveToOthers', tx)

/** True for a movement that puts something on a job that is over: the device no longer has it, and nobody else has. */
export const hasLostItsJob = async ({ jobId, outlivesJob }: Pick<StockTransaction, 'jobId' | 'outlivesJob'>) =>
  outlivesJob !== 'true' && !(await CheckIfJobExists(jobId!))

/** True for a movement that waits and that the warehouse can have already: it is under way, or its answer was lost. */
export const canBeHeard = () => sql<SqlBool>`(sentDate is not null or id in (
  select itemid from uploadqueue
  where type = 'LiveStockTransaction' and ${isUnderWay()}))`

/**
 * Deletes movements that still wait, so that the warehouse never hears of them. One that it can have already stays, and
 * what undoes it comes after it.
 */
export const callOffMovements = (which: RawBuilder<SqlBool>, on: Queries) =>
  transaction(async tx => {
    const failed = timedFailure(
      'ProcessLiveStockQueueCancellation',
      'Failed to delete livestock transaction from uploadqueue',
    )
    const dropped = await all(
      tx
        .deleteFrom('livestock_transactions')
        .where('sent', '=', 'false')
        .where(sql<SqlBool>`not ${canBeHeard()}`)
        .where(which)
        .returning('id'),
      failed,
    )
    const ids = dropped.map(({ id }) => id)
    await run(
      tx.deleteFrom('uploadqueue').where('type', '=', 'LiveStockTransaction').where('itemid', 'in', ids),
      failed,
    )
  }, on)

/** Calls off what must not reach the warehouse once the job is rejected or cancelled. */
export const callOffMovementsOfJob = (jobId: string, on: Queries = database) =>
  callOffMovements(sql`jobId = ${jobId} and transactionType in (${sql.join(typesWith({ needsJob: true }))})`, on)

/** Calls off the completion of a job that the fitter gets back: the next one records these movements again. */
export const callOffCompletion = (jobId: string, on: Queries = database) =>
  callOffMovements(
    sql`jobId = ${jobId} and transactionType in (${sql.join(typesWith({ effect: 'completesJob' }))})`,
    on,
  )
