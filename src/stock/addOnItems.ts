import { id } from '@/reference/lists'
import type { AddOnItem } from '@/server/stock'
import { counted, logged, warehouseWriter } from './warehouseLists'

/** The catalogue of goods and services that the van does not carry. */
export const UpdateCache_AncillaryStock = warehouseWriter({
  location: 'UpdateCache_AncillaryStock',
  clear: logged('DeleteAncillaryStock', 'Failed to clear cache_ancillarystock'),
  store: counted('Caching Ancillary Stock...'),
  table: 'cache_ancillarystock',
  columns: ['stockId', 'stockCode', 'stockLongDescription', 'workItemTypeId'],
  row: (item: AddOnItem) => [id(item.StockId), item.StockCode, item.StockDescription, item.WorkTypeId],
})
