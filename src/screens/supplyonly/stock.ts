import { database, type Queries } from '@/database/connection'
import { orNone } from '@/database/text'
import { scannedStock } from '@/stock/barcodes'
import { WHOLE_JOB } from '@/stock/jobStock'
import {
  GetJobStockByJobIdAndWheelPosition, GetUnassignedAllocatedTyreStockByJobId, GetUnassignedVehicleStockByType, type VanStockItem,
} from '@/stock/vanStockReads'
import { isBooked, type Lines } from './lines'

export type VanStock = Awaited<ReturnType<typeof readStock>>
export type Offer = 'requested' | 'free'

/** The tyres of the van: asked for by the office, free, and with the job already. */
export const readStock = async (jobId: string, on: Queries = database) => ({
  requested: await GetUnassignedAllocatedTyreStockByJobId(jobId, on),
  free: await GetUnassignedVehicleStockByType('T', on),
  booked: await GetJobStockByJobIdAndWheelPosition(jobId, WHOLE_JOB, on),
})

const isOnLine = ({ lines }: Lines, item: VanStockItem) => lines.some(({ tyre }) => tyre?.itemId === item.itemId)

/** What no line has taken yet. */
export const offered = (form: Lines, stock: VanStock, offer: Offer) => stock[offer].filter(item => !isBooked(item) && !isOnLine(form, item))

/** What the code on the tyre means; undefined where it can't be taken. */
export const findItem = async (form: Lines, stock: VanStock, code: string) =>
  [...offered(form, stock, 'free'), ...offered(form, stock, 'requested')].find(await scannedStock(code))

/** One is as good as another of its stock code. */
export const firstLike = (items: readonly VanStockItem[], { stockCode }: VanStockItem) => items.find(item => item.stockCode === stockCode)!

export const stockColumns = [
  { name: 'code', heading: 'Stock Code', look: 'title', text: ({ stockCode }: VanStockItem) => orNone(stockCode) },
  { name: 'description', heading: 'Stock Description', look: 'lines', text: ({ stockLongDescription }: VanStockItem) => orNone(stockLongDescription) },
] as const
