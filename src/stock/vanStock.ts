import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { insertRows, SqliteBatchTransaction } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo, timedFailure } from '@/database/log'
import { all, count, one, run } from '@/database/query'
import { textAsSent, requiredId, keepLatest, rowsForReplacement, type List } from '@/database/rows'
import type { TableName } from '@/database/schema/schema'
import { GetCountOfItemsInUploadQueue } from '@/jobs/counts'
import { GetAllItemsByContainer, type WarehouseItem } from '@/server/stock'
import { writesTaken } from '@/server/stockWrites'
import { UpdateVehicleStock_SetAncillaryFlagByStockIds } from './addOnItems'
import { typesWith } from './movementFacts'
import { forgetSold } from './sold'

const textOrNull = (value: string | number | boolean | null | undefined) =>
  value === null || value === undefined ? null : String(value)

const productColumns = [
  'otcRef',
  'brandid',
  'patternid',
  'sizeid',
  'loadIndex',
  'speedRating',
  'isRemould',
  'isObsolete',
] as const

function productOf({ OtcReference, TyreLink }: WarehouseItem) {
  const { b, p, s, l, v, r, o } = TyreLink ?? {}
  return [textOrNull(OtcReference || null), b ?? null, p ?? null, s ?? null, ...[l, v, r, o].map(textOrNull)]
}

const stockList: List<'cache_vehiclestock', WarehouseItem> = {
  table: 'cache_vehiclestock',
  columns: [
    'itemId',
    'uniqueId',
    'stockId',
    'stockCode',
    'stockLongDescription',
    'barcode',
    'stockType',
    'jobId',
    'jobInitiated',
    'wheelPosition',
    ...productColumns,
  ],
  row: item => [
    requiredId(item.ItemId),
    item.UniqueId,
    item.StockId,
    textAsSent(item.StockCode),
    textAsSent(item.StockLongDescription),
    textAsSent(item.Barcode),
    textOrNull(item.StockType),
    textOrNull(item.VantroID || null),
    item.VantroID ? 'true' : null,
    item.WheelPosition || null,
    ...productOf(item),
  ],
}

const casingList: List<'cache_casings', WarehouseItem> = {
  table: 'cache_casings',
  columns: [
    'itemId',
    'casingStockId',
    'casingStockCode',
    'casingDescription',
    'casingBarcode',
    'casingBarcodeId',
    'casingSerialNumber',
    'fleetId',
    'ledgerFleetId',
    'jobId',
    'wheelPosition',
    ...productColumns,
  ],
  row: item => [
    requiredId(item.ItemId),
    item.StockId,
    textAsSent(item.StockCode),
    textAsSent(item.StockLongDescription),
    textAsSent(item.Barcode),
    textAsSent(item.BarcodeId),
    textAsSent(item.Serial),
    item.Customer?.CustomerFleetId || null,
    item.Customer?.LedgerFleetId || item.Customer?.CustomerFleetId || null,
    (item.VantroID ?? 0) > 0 ? String(item.VantroID) : null,
    textOrNull(item.WheelPosition),
    ...productOf(item),
  ],
}

const location = 'UpdateCache_VehicleStock'

/** Makes the inserts of the van's stock. An item that the device has keeps the id of its row, which movements name. */
async function makeStockInserts(items: readonly WarehouseItem[], tx: Queries) {
  const keyOf = (itemId: unknown, uniqueId: unknown) => `${Number(itemId)} ${Number(uniqueId)}`
  const itemIds = items.map(({ ItemId }) => ItemId)
  const held = await all(
    tx.selectFrom('cache_vehiclestock').select(['id', 'itemId', 'uniqueId']).where('itemId', 'in', itemIds),
    failure(location, 'Failed to read the stock held', 205),
  )
  const rowIds = new Map(held.map(({ id, itemId, uniqueId }) => [keyOf(itemId, uniqueId), id]))
  const keyOfItem = ({ ItemId, UniqueId }: WarehouseItem) => keyOf(ItemId, UniqueId)
  const row = (item: WarehouseItem) => [rowIds.get(keyOfItem(item)) ?? null, ...stockList.row(item)]
  const rows = rowsForReplacement(keepLatest(items, keyOfItem, location), row, location)
  return {
    inserts: insertRows('insert or replace', stockList.table, ['id', ...stockList.columns], rows),
    keptRowIds: rows.flatMap(([id]) => (id === null ? [] : Number(id))),
  }
}

/**
 * Reads which items have movements that wait. Add-on items that the warehouse has yet to make are named by their rows.
 */
async function readWaitingItems(tx: Queries) {
  const movements = await all(
    tx
      .selectFrom('livestock_transactions')
      .select(['itemId', 'vehicleStockId'])
      .where('sent', '=', 'false')
      .where('transactionType', 'not in', typesWith({ itemId: 'queuedCasing' })),
    failure(location, 'Failed to read the movements that wait', 205),
  )
  return {
    itemIds: movements.flatMap(({ itemId }) => Number(itemId) || []),
    addOnRowIds: movements.flatMap(({ itemId, vehicleStockId }) => (Number(itemId) ? [] : (vehicleStockId ?? []))),
  }
}

/** A completed job keeps its tyres, since the server can refuse it and the office can open it again. */
const statusesWithoutTyres = [JobStatus.Rejected, JobStatus.Cancelled]

/**
 * Reads which items are fitted on jobs. The warehouse's list can lack them, because the fitter has changed vans or
 * because they were sold. Without them he could not complete the job, or not again.
 */
async function readFittedItems(tx: Queries) {
  const jobs = tx
    .selectFrom('jobs')
    .select('id')
    .where(job => job.or([job('status', 'is', null), job('status', 'not in', statusesWithoutTyres)]))
  const failed = failure(location, 'Failed to read the stock of jobs', 205)
  const readFitted = (table: 'cache_vehiclestock' | 'cache_casings') =>
    all(tx.selectFrom(table).select('itemId').where('jobId', 'in', jobs).where('wheelPosition', 'is not', null), failed)
  const fitted = [...(await readFitted('cache_vehiclestock')), ...(await readFitted('cache_casings'))]
  return fitted.flatMap(({ itemId }) => Number(itemId) || [])
}

/**
 * Replaces the van's stock and casings by the warehouse's list. An item with a movement that waits stays as the device
 * has it, or stays deleted: the list doesn't know of the movement yet.
 */
export async function UpdateCache_VehicleStock(items: readonly WarehouseItem[], on: Queries = database) {
  void logInfo({
    file: 'datacommon',
    location,
    description: 'Queuing Vehicle Stock Deletion',
    details: `Time Stamp = ${localDateTimeText()}`,
  })
  await transaction(async tx => {
    const waiting = await readWaitingItems(tx)
    const unlisted = (await readFittedItems(tx)).filter(id => !items.some(({ ItemId }) => ItemId === id))
    const untouched = [...waiting.itemIds, ...unlisted]
    const newestRow = await one(
      tx.selectFrom('cache_vehiclestock').select('id').orderBy('id', 'desc').limit(1),
      failure(location, 'Failed to read the stock held', 205),
    )
    const toStore = items.filter(({ ItemId }) => !untouched.includes(ItemId))
    const stock = toStore.filter(({ IsCasing }) => !IsCasing)
    const casings = toStore.filter(({ IsCasing }) => IsCasing)
    const { inserts, keptRowIds } = await makeStockInserts(stock, tx)
    const casingRows = rowsForReplacement(
      keepLatest(casings, ({ ItemId }) => ItemId, location),
      casingList.row,
      location,
    )
    await SqliteBatchTransaction(
      [
        // Before the deletions, so that no new row gets the id of a deleted one: movements can still name that.
        ...inserts,
        tx
          .deleteFrom('cache_vehiclestock')
          .where('id', '<=', newestRow?.id ?? 0)
          .where('itemId', 'not in', untouched)
          .where('id', 'not in', [...waiting.addOnRowIds, ...keptRowIds])
          .compile(),
        tx.deleteFrom('cache_casings').where('itemId', 'not in', untouched).compile(),
        ...insertRows('insert', casingList.table, casingList.columns, casingRows),
      ],
      tx,
    )
    await UpdateVehicleStock_SetAncillaryFlagByStockIds(tx)
  }, on)
}

/** Counts the movements that the warehouse has accepted, from the queue and at once. */
async function countAccepted(on: Queries) {
  const sentAtOnce = writesTaken()
  const sentFromQueue = await count(
    'livestock_transactions',
    timedFailure('RefreshVehicleContainer', 'Failed to get transactions'),
    on,
    sql`sent = 'true'`,
  )
  return sentAtOnce + sentFromQueue
}

/**
 * Brings the warehouse's list of the van. Gives false, and changes nothing, where something waits for upload or the
 * warehouse accepted a movement while the list was on its way: the list is out of date then.
 */
export async function RefreshVehicleContainer(): Promise<boolean> {
  if (await GetCountOfItemsInUploadQueue()) return false
  const accepted = await countAccepted(database)
  const items = await GetAllItemsByContainer(device.get('currentVehicleContainer')!)
  return transaction(async tx => {
    if ((await GetCountOfItemsInUploadQueue(tx)) || (await countAccepted(tx)) !== accepted) return false
    await UpdateCache_VehicleStock(items, tx)
    return true
  })
}

const valuesOf = <Name extends TableName>({ columns, row }: List<Name, WarehouseItem>, item: WarehouseItem) => {
  const values = row(item)
  return Object.fromEntries(columns.map((column, place) => [column, values[place]]))
}

/**
 * Stores an item that was loaded or came from another van, and gives the id of its row. It can be meant for a job, but
 * is at no wheel yet.
 */
export const InsertVehicleStock = (item: WarehouseItem, on: Queries = database): Promise<number> =>
  transaction(async tx => {
    await forgetSold(item.ItemId, tx)
    const insert = tx
      .insertInto('cache_vehiclestock')
      .values({ ...valuesOf(stockList, item), wheelPosition: null, jobInitiated: null })
      .returning('id')
    const stored = await one(insert, timedFailure('InsertVehicleStock', 'Failed to insert stockitem'))
    return stored!.id
  }, on)

/** Stores a casing that the warehouse has made of a removed tyre. It is free on the van. */
export const InsertCasing_FromOstiv = async (item: WarehouseItem, on: Queries = database) =>
  run(
    on.insertInto('cache_casings').values({
      ...valuesOf(casingList, item),
      casingDescription: item.StockLongDescription,
      jobId: null,
      wheelPosition: null,
    }),
    timedFailure('InsertCasing_FromOstiv', 'Failed to insert casing'),
  )

/** An item without a job and a position is free on the van. */
export const UpdateVehicleStockJobIdAndPosition = (
  jobId: string | null,
  id: number,
  position: string | null,
  on: Queries = database,
) =>
  run(
    on.updateTable('cache_vehiclestock').set({ jobId, wheelPosition: position }).where('id', '=', id),
    timedFailure('UpdateVehicleStockJobIdAndPosition', 'Failed to update job id and wheel position for vehicle stock'),
  )

export const UpdateMultipleVehicleStockJobDetails = (
  items: readonly { id: number }[],
  jobId: string,
  position: string | null,
  on: Queries = database,
) =>
  transaction(async tx => {
    for (const { id } of items) await UpdateVehicleStockJobIdAndPosition(jobId, id, position, tx)
  }, on)

export const ClearJobDataFromStockItem = (id: number, on: Queries = database) =>
  run(
    on
      .updateTable('cache_vehiclestock')
      .set({ jobId: null, wheelPosition: null, jobInitiated: null, workitemId: null, quantity: 1 })
      .where('id', '=', id),
    timedFailure('ClearJobDataFromStockItem', `Failed to clear job data from cache_vehiclestock item ${id}`),
  )

export async function DeleteVehicleStockById(id: number, on: Queries = database) {
  void logInfo({
    file: 'datacommon',
    location: 'DeleteVehicleStockById',
    description: 'Delete Vehicle Stock Record by ID',
    details: `Time Stamp = ${localDateTimeText()}| ID: ${id}`,
  })
  await run(
    on.deleteFrom('cache_vehiclestock').where('id', '=', id),
    timedFailure('DeleteVehicleStockById', `Failed to delete vehicle stock by id. ID: ${id}`),
  )
}
