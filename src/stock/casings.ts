import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { count, run } from '@/database/query'
import { id, wholeWriter } from '@/database/rows'
import type { CasingSize, WarehouseCustomer } from '@/server/stock'

const replaceStockIds = wholeWriter({
  location: 'InsertCasingStockIds',
  undeleted: timedFailure('DeleteCasingStockIds', 'Failed to delete casing stock ids'),
  unstored: timedFailure('InsertCasingStockIds', 'Failed to insert casing stock ids'),
  table: 'cache_casingstockids',
  columns: ['stockId', 'size', 'description'],
  row: (line: CasingSize) => [id(line.StockId), line.Code, line.Description],
})

/** The warehouse's stock line for each size of casing. Where it sends none, the old ones stay. */
export async function InsertCasingStockIds(lines: readonly CasingSize[]) {
  if (lines.length) await replaceStockIds(lines)
}

/** The destinations for which the warehouse makes a casing. */
export const InsertWmsCasingDestinations = wholeWriter({
  location: 'InsertWmsCasingDestinations',
  undeleted: timedFailure('DeleteWmsCasingDestinations', 'Failed to delete wms casing destinations'),
  unstored: timedFailure('InsertWmsCasingDestinations', 'Failed to insert wms casing destination'),
  table: 'cache_wmscasingdestinations',
  columns: ['casingDestinationId'],
  row: (destinationId: number) => [id(destinationId)],
})

/** The warehouse's customer behind each fleet. One without a ledger of its own is its own ledger. */
export const InsertOstivCustomerDetails = wholeWriter({
  location: 'InsertOstivCustomerDetails',
  undeleted: timedFailure('DeleteOstivCustomerDetails', 'Failed to delete ostiv customer detail'),
  label: 'Caching Ostiv Customer Details...',
  table: 'cache_ostivcustomerdetail',
  columns: ['korvelFleetId', 'ostivCustomerId', 'fleetCode', 'ostivLedgerFleetId', 'ostivLedgerCustomerId', 'ledgerFleetCode'],
  row: (customer: WarehouseCustomer) => [
    id(customer.CustomerFleetId), customer.CustomerId, customer.CustomerCode,
    customer.LedgerFleetId || customer.CustomerFleetId,
    customer.LedgerCustomerId || customer.CustomerId,
    customer.LedgerCustomerCode || customer.CustomerCode,
  ],
})

/** Those on the van that are fitted to no job. */
export const GetCasingsCount = (on: Queries = database) =>
  count('cache_casings', timedFailure('GetCasingsCount', 'Failed to get casing count'), on, sql`jobId is null`)

/** Without a job and a position it is free on the van. */
export const UpdateFittedCasingJobIdAndPosition = (
  jobId: string | null, itemId: string | number, position: string | null, on: Queries = database,
) => run(on.updateTable('cache_casings').set({ jobId, wheelPosition: position }).where('itemId', '=', itemId),
  timedFailure('UpdateFittedCasingJobIdAndPosition', 'Failed to update job id and wheel position for casing stock'))
