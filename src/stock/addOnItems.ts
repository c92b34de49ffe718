import { timedFailure } from '@/database/log'
import { id, wholeWriter } from '@/database/rows'
import type { AddOnItem } from '@/server/stock'

/** The catalogue of goods and services that the van does not carry. */
export const UpdateCache_AncillaryStock = wholeWriter({
  location: 'UpdateCache_AncillaryStock',
  undeleted: timedFailure('DeleteAncillaryStock', 'Failed to clear cache_ancillarystock'),
  label: 'Caching Ancillary Stock...',
  table: 'cache_ancillarystock',
  columns: ['stockId', 'stockCode', 'stockLongDescription', 'workItemTypeId'],
  row: (item: AddOnItem) => [id(item.StockId), item.StockCode, item.StockDescription, item.WorkTypeId],
})
