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

/** Gives the van's tyres: first those that the job has, then those that the office asked for, then the free ones. */
export const readStock = async (jobId: string, on: Queries = database): Promise<VanStockItem[]> => [
  ...(await GetAssignedAllocatedTyreStockByJobId(jobId, on)),
  ...(await GetUnassignedAllocatedTyreStockByJobId(jobId, on)),
  ...(await GetUnassignedVehicleStockByType('T', on)),
]

export const isOnLine = ({ lines }: Pick<Lines, 'lines'>, item: VanStockItem) =>
  lines.some(({ tyres }) => tyres.some(({ itemId }) => itemId === item.itemId))

/** Gives the tyres that no line has taken yet. */
export const listOffered = (form: Lines, stock: readonly VanStockItem[], offer: Offer) =>
  stock.filter(item => (item.jobId === null) === (offer === 'free') && item.isSold !== 'true' && !isOnLine(form, item))

/** Gives the tyre with this code, or undefined if there is none that can be taken. */
export const findItem = async (form: Lines, stock: readonly VanStockItem[], code: string) =>
  [...listOffered(form, stock, 'free'), ...listOffered(form, stock, 'requested')].find(await matcherForScan(code))

/** Gives the first tyre with the same stock code, as they are all the same product. */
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
