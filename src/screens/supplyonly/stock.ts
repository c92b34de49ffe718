import { database, type Queries } from '@/database/connection'
import { orNone } from '@/database/text'
import { matcherForScan } from '@/stock/barcodes'
import {
  GetAssignedAllocatedTyreStockByJobId,
  GetUnassignedAllocatedTyreStockByJobId,
  GetUnassignedVehicleStockByType,
  type VanStockItem,
} from '@/stock/vanStockReads'
import type { Lines } from './lines'

export type Offer = 'requested' | 'free'

/** The tyres of the van: with the job already, asked for by the office, and free. */
export const readStock = async (jobId: string, on: Queries = database): Promise<VanStockItem[]> => [
  ...(await GetAssignedAllocatedTyreStockByJobId(jobId, on)),
  ...(await GetUnassignedAllocatedTyreStockByJobId(jobId, on)),
  ...(await GetUnassignedVehicleStockByType('T', on)),
]

export const isOnLine = ({ lines }: Pick<Lines, 'lines'>, item: VanStockItem) =>
  lines.some(({ tyres }) => tyres.some(({ itemId }) => itemId === item.itemId))

/** What no line has taken yet. */
export const offered = (form: Lines, stock: readonly VanStockItem[], offer: Offer) =>
  stock.filter(item => (item.jobId === null) === (offer === 'free') && item.isSold !== 'true' && !isOnLine(form, item))

/** What the code on the tyre means; undefined where it can't be taken. */
export const findItem = async (form: Lines, stock: readonly VanStockItem[], code: string) =>
  [...offered(form, stock, 'free'), ...offered(form, stock, 'requested')].find(await matcherForScan(code))

/** One is as good as another of its stock code. */
export const firstLike = (items: readonly VanStockItem[], { stockCode }: VanStockItem) =>
  items.find(item => item.stockCode === stockCode)!

export const stockColumns = [
  { name: 'code', heading: 'Stock Code', look: 'title', text: ({ stockCode }: VanStockItem) => orNone(stockCode) },
  {
    name: 'description',
    heading: 'Stock Description',
    look: 'lines',
    text: ({ stockLongDescription }: VanStockItem) => orNone(stockLongDescription),
  },
] as const
