import { inGroups } from '@/database/batches'
import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import type { VanStockItem } from './vanStockReads'

/** Any text with more than the prefix; nothing is trimmed. */
const labelled =
  (prefix: string) =>
  (text: string): string | null =>
    text.startsWith(prefix) && text !== prefix ? text.slice(prefix.length) : null

/** A warehouse container. */
export const TranslateContainerBarcode = labelled('BIN:')
/** A van's registration. */
export const TranslateVehicleBarcode = labelled('VEH:')

const depot = labelled('DEP:')

/** The leading number; "0x1A" is 26. */
function numberIn(text: string | null): number | null {
  const number = parseInt(text ?? '')
  return Number.isNaN(number) ? null : number
}

export const TranslateDepotBarcode = (text: string) => numberIn(depot(text))

/** A casing's label is a plain number. */
export function TranslateCasingBarcode(text: string): number | null {
  const number = numberIn(text)
  return number !== null && number > 0 ? number : null
}

interface StockBarcodeInfo {
  stockId: number
  uniqueId: number
}

const stock = /^STK:(\d+):(\d+)$/

/**
 * A stock label says "STK:", the stock id, ":" and the item's unique id. The barcode of an item on the van names it too;
 * any other text may be a stock code, and gives null.
 */
export async function TranslateStockBarcode(text: string, on: Queries = database): Promise<StockBarcodeInfo | null> {
  const [, stockId, uniqueId] = stock.exec(text) ?? []
  if (stockId) return { stockId: Number(stockId), uniqueId: Number(uniqueId) }
  const item = await one(
    on
      .selectFrom('cache_vehiclestock')
      .select(['stockId', 'uniqueId'])
      .where('barcode', '=', text)
      .orderBy('jobId')
      .limit(1),
    timedFailure('TranslateStockBarcode', 'Failed to get vehicle stock'),
  )
  return item && { stockId: Number(item.stockId), uniqueId: Number(item.uniqueId) }
}

/** Which items a scan means: those of the label or barcode, or of the stock code. */
export async function scannedStock(text: string) {
  const label = await TranslateStockBarcode(text)
  return ({
    stockId,
    uniqueId,
    barcode,
    stockCode,
  }: Pick<VanStockItem, 'stockId' | 'uniqueId' | 'barcode' | 'stockCode'>) =>
    label
      ? barcode === text || (Number(stockId) === label.stockId && Number(uniqueId) === label.uniqueId)
      : stockCode === text
}

export const ChunkArray = <Item>(items: readonly Item[], size: number) => [...inGroups(items, size)]
