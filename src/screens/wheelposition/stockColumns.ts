/*
 * Turns an entry of stock into the text of each column, picking the field by the entry's kind,
 * because a casing keeps its code and description under other names than van stock and add-on
 * items do.
 */
import { orNone } from '@/database/text'
import type { AddedStock } from './stock'

export const serialColumn = {
  name: 'serial',
  heading: 'Serial Number',
  text: ({ kind, item }: AddedStock) => (kind === 'casing' ? orNone(item.casingSerialNumber) : ''),
}
export const codeColumn = {
  name: 'code',
  heading: 'Stock Code',
  look: 'title',
  text: ({ kind, item }: AddedStock) => orNone(kind === 'casing' ? item.casingStockCode : item.stockCode),
} as const
export const descriptionColumn = {
  name: 'description',
  heading: 'Stock Description',
  look: 'lines',
  text: ({ kind, item }: AddedStock) => orNone(kind === 'casing' ? item.casingDescription : item.stockLongDescription),
} as const
/** For an add-on item, this column shows the name of the good or service that needs it. */
export const typeColumn = (nameOf: (workItemType: number | null) => string | undefined) => ({
  name: 'type',
  heading: 'Stock Type',
  // An add-on item's type id can be null, as when no work type was found for its recorded stock
  // id, so nameOf has to accept null.
  text: ({ kind, item }: AddedStock) =>
    orNone(kind === 'ancillary' ? nameOf(item.workItemTypeId) : kind === 'casing' ? null : item.stockType),
})
