import { localDateTimeText } from '@/device/clock'
import { insertRows, SqliteBatchTransaction } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, logInfo, timedFailure } from '@/database/log'
import { one, run } from '@/database/query'
import { asSent, clearTable, id, latest, rowsInPlace, type List } from '@/database/rows'
import type { TableName } from '@/database/schema/schema'
import type { WarehouseItem } from '@/server/stock'

const textOrNull = (value: string | number | boolean | null | undefined) => (value === null || value === undefined ? null : String(value))

const productColumns = ['otcRef', 'brandid', 'patternid', 'sizeid', 'loadIndex', 'speedRating', 'isRemould', 'isObsolete'] as const

function productOf({ OtcReference, TyreLink }: WarehouseItem) {
  const { b, p, s, l, v, r, o } = TyreLink ?? {}
  return [textOrNull(OtcReference || null), b ?? null, p ?? null, s ?? null, ...[l, v, r, o].map(textOrNull)]
}

const vanStock: List<'cache_vehiclestock', WarehouseItem> = {
  table: 'cache_vehiclestock',
  columns: [
    'itemId', 'uniqueId', 'stockId', 'stockCode', 'stockLongDescription', 'barcode', 'stockType',
    'jobId', 'jobInitiated', 'wheelPosition', ...productColumns,
  ],
  row: item => [
    id(item.ItemId), item.UniqueId, item.StockId, asSent(item.StockCode), asSent(item.StockLongDescription), asSent(item.Barcode),
    textOrNull(item.StockType),
    textOrNull(item.VantroID || null), item.VantroID ? 'true' : null, item.WheelPosition || null, ...productOf(item),
  ],
}

const casings: List<'cache_casings', WarehouseItem> = {
  table: 'cache_casings',
  columns: [
    'itemId', 'casingStockId', 'casingStockCode', 'casingDescription', 'casingBarcode', 'casingBarcodeId', 'casingSerialNumber',
    'fleetId', 'ledgerFleetId', 'jobId', 'wheelPosition', ...productColumns,
  ],
  row: item => [
    id(item.ItemId), item.StockId, asSent(item.StockCode), asSent(item.StockLongDescription), asSent(item.Barcode),
    asSent(item.BarcodeId), asSent(item.Serial),
    item.Customer?.CustomerFleetId || null, item.Customer?.LedgerFleetId || item.Customer?.CustomerFleetId || null,
    (item.VantroID ?? 0) > 0 ? String(item.VantroID) : null, textOrNull(item.WheelPosition), ...productOf(item),
  ],
}

const location = 'UpdateCache_VehicleStock'

const insertsOf = <Name extends TableName>({ table, columns, row }: List<Name, WarehouseItem>, items: readonly WarehouseItem[]) =>
  insertRows('insert', table, columns, rowsInPlace(items, row, location))

/**
 * Replaces all that the device holds of the van's stock and casings, or nothing. Movements that still wait for the warehouse
 * name stock by its row: the new rows have ids of their own, and an add-on item that the warehouse has yet to hear of stays.
 */
export async function UpdateCache_VehicleStock(items: readonly WarehouseItem[]) {
  await logInfo({
    file: 'datacommon',
    location,
    description: 'Queuing Vehicle Stock Deletion',
    details: `Time Stamp = ${localDateTimeText()}`,
  })
  await transaction(async tx => {
    const last = await one(tx.selectFrom('cache_vehiclestock').select('id').orderBy('id', 'desc').limit(1),
      failure(location, 'Failed to read the stock held', 205))
    const waiting = tx.selectFrom('livestock_transactions').select('vehicleStockId').where('sent', '=', 'false').where('vehicleStockId', 'is not', null)
    const old = tx.deleteFrom('cache_vehiclestock').where('id', '<=', last?.id ?? 0)
      .where(row => row.or([row('isAncillaryStock', '=', 'false'), row('id', 'not in', waiting)]))
    await SqliteBatchTransaction([
      ...insertsOf(vanStock, items.filter(({ IsCasing }) => !IsCasing)),
      old.compile(),
      clearTable('cache_casings'),
      ...insertsOf(casings, latest(items.filter(({ IsCasing }) => IsCasing), ({ ItemId }) => ItemId, location)),
    ], tx)
  })
}

/** Without a job and a position it is free on the van. */
export const UpdateVehicleStockJobIdAndPosition = (jobId: string | null, id: number, position: string | null, on: Queries = database) =>
  run(on.updateTable('cache_vehiclestock').set({ jobId, wheelPosition: position }).where('id', '=', id),
    timedFailure('UpdateVehicleStockJobIdAndPosition', 'Failed to update job id and wheel position for vehicle stock'))
