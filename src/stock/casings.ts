import { id } from '@/reference/lists'
import type { CasingSize, WarehouseCustomer } from '@/server/stock'
import { counted, logged, warehouseWriter } from './warehouseLists'

const replaceStockIds = warehouseWriter({
  location: 'InsertCasingStockIds',
  clear: logged('DeleteCasingStockIds', 'Failed to delete casing stock ids'),
  store: logged('InsertCasingStockIds', 'Failed to insert casing stock ids'),
  table: 'cache_casingstockids',
  columns: ['stockId', 'size', 'description'],
  row: (line: CasingSize) => [id(line.StockId), line.Code, line.Description],
})

/** The warehouse's stock line for each size of casing. Where it sends none, the old ones stay. */
export async function InsertCasingStockIds(lines: readonly CasingSize[]) {
  if (lines.length) await replaceStockIds(lines)
}

/** The destinations for which the warehouse makes a casing. */
export const InsertWmsCasingDestinations = warehouseWriter({
  location: 'InsertWmsCasingDestinations',
  clear: logged('DeleteWmsCasingDestinations', 'Failed to delete wms casing destinations'),
  store: logged('InsertWmsCasingDestinations', 'Failed to insert wms casing destination'),
  table: 'cache_wmscasingdestinations',
  columns: ['casingDestinationId'],
  row: (destinationId: number) => [id(destinationId)],
})

/** The warehouse's customer behind each fleet. One without a ledger of its own is its own ledger. */
export const InsertOstivCustomerDetails = warehouseWriter({
  location: 'InsertOstivCustomerDetails',
  clear: logged('DeleteOstivCustomerDetails', 'Failed to delete ostiv customer detail'),
  store: counted('Caching Ostiv Customer Details...'),
  table: 'cache_ostivcustomerdetail',
  columns: ['korvelFleetId', 'ostivCustomerId', 'fleetCode', 'ostivLedgerFleetId', 'ostivLedgerCustomerId', 'ledgerFleetCode'],
  row: (customer: WarehouseCustomer) => [
    id(customer.CustomerFleetId), customer.CustomerId, customer.CustomerCode,
    customer.LedgerFleetId || customer.CustomerFleetId,
    customer.LedgerCustomerId || customer.CustomerId,
    customer.LedgerCustomerCode || customer.CustomerCode,
  ],
})
