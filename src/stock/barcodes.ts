import { inGroups } from '@/database/batches'
import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import type { VanStockItem } from './vanStockReads'

/** Gives the text after the prefix, blanks included. Null where it begins otherwise, or where nothing follows. */
const readAfter = (prefix: string, text: string): string | null =>
  text.startsWith(prefix) && text !== prefix ? text.slice(prefix.length) : null

/** Gives the name of a container. */
export const TranslateContainerBarcode = (text: string) => readAfter('BIN:', text)
/** Gives the registration of a van. */
export const TranslateVehicleBarcode = (text: string) => readAfter('VEH:', text)

/** Gives the number that the text begins with. A hexadecimal one counts too: "0x1A" is 26. */
function readNumber(text: string | null): number | null {
  const number = parseInt(text ?? '')
  return Number.isNaN(number) ? null : number
}

export const TranslateDepotBarcode = (text: string) => readNumber(readAfter('DEP:', text))

/** Gives the number on a casing's label. */
export function TranslateCasingBarcode(text: string): number | null {
  const number = readNumber(text)
  return number !== null && number > 0 ? number : null
}

interface StockBarcodeInfo {
  stockId: number
  uniqueId: number
}

const stockLabel = /^STK:(\d+):(\d+)$/

/**
 * Reads a stock label, or finds the item on the van that has the text as its barcode. Any other text gives null: it can
 * still be a stock code.
 */
export async function TranslateStockBarcode(text: string, on: Queries = database): Promise<StockBarcodeInfo | null> {
  const [, stockId, uniqueId] = stockLabel.exec(text) ?? []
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

/** Gives the test for the items that a scanned text means, by their label, their barcode or their stock code. */
export async function matcherForScan(text: string) {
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
