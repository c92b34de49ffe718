import { database, type Queries } from '@/database/connection'
import { currentJob } from '@/jobs/currentJob'
import { GetFleetRecord_ByFleetId } from '@/reference/fleets'
import {
  GetAncillaryItemWorkTypes,
  GetAncillaryStockByWorkItemTypes,
  GetAncillaryWorktypeByStockId,
  type CatalogueItem,
} from '@/stock/addOnItems'
import { GetCasingDestinations, GetCasingsToFit, GetFittedCasingByJobAndPosition } from '@/stock/casings'
import { readEarlierTypes } from '@/stock/earlierWork'
import { GetQueuedCasingByJobIdAndWheelPosition } from '@/stock/queuedCasings'
import {
  GetAddedAncillaryStockByJobIdAndWheelPosition,
  GetFreeTyreStock,
  GetJobStockByJobIdAndWheelPosition,
  GetUnassignedAllocatedNonTyreStockByJobId,
  GetUnassignedAllocatedTyreStockByJobId,
  GetUnassignedAllocatedWheelStockByJobId,
  GetUnassignedNonTyreVehicleStock,
  GetUnassignedWheelStock,
  type VanStockItem,
} from '@/stock/vanStockReads'
import type { Wheel } from './photos'

type Casing = Awaited<ReturnType<typeof GetCasingsToFit>>[number]

/** An add-on item, which the van need not carry. It has a row's ids once it is recorded. */
export type AddOn = Pick<CatalogueItem, 'stockId' | 'stockCode' | 'stockLongDescription' | 'workItemTypeId'> &
  Partial<Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId'>>

interface ItemOf {
  tyre: VanStockItem
  wheel: VanStockItem
  /** Stock of the van that is neither a tyre nor a wheel. */
  additional: VanStockItem
  casing: Casing
  ancillary: AddOn
}
type Kind = keyof ItemOf
/** An item that stands at the wheel, or that the fitter can put there. */
export type Added<Of extends Kind> = { [One in Of]: { kind: One; item: ItemOf[One] } }[Of]
export type AddedStock = Added<Kind>

/** Reads the van's free stock, and the stock that was taken for the job but has no wheel yet ("request…"). */
const readVanLists = async (jobId: string, on: Queries) => ({
  tyreStock: await GetFreeTyreStock(on),
  requestTyreStock: await GetUnassignedAllocatedTyreStockByJobId(jobId, on),
  nonTyreStock: await GetUnassignedNonTyreVehicleStock(on),
  requestNonTyreStock: await GetUnassignedAllocatedNonTyreStockByJobId(jobId, on),
  wheelStock: await GetUnassignedWheelStock(on),
  requestedWheelStock: await GetUnassignedAllocatedWheelStockByJobId(jobId, on),
})
export type VanList = keyof Awaited<ReturnType<typeof readVanLists>>

/** The lists with each kind of stock. The stock that was taken for the job comes first. */
export const vanLists = {
  tyre: ['requestTyreStock', 'tyreStock'],
  wheel: ['requestedWheelStock', 'wheelStock'],
  additional: ['requestNonTyreStock', 'nonTyreStock'],
} as const satisfies Record<string, VanList[]>

const kindOf = ({ stockType }: VanStockItem) =>
  stockType === 'T' ? 'tyre' : stockType === 'W' ? 'wheel' : 'additional'
export const asAddedStock = (item: VanStockItem): AddedStock => ({ kind: kindOf(item), item })

async function readAddOns(jobId: string, position: string, on: Queries) {
  const addOns: AddedStock[] = []
  for (const item of await GetAddedAncillaryStockByJobIdAndWheelPosition(position, jobId, on)) {
    const stockId = Number(item.stockId)
    const type = await GetAncillaryWorktypeByStockId(stockId, on)
    addOns.push({ kind: 'ancillary', item: { ...item, stockId, workItemTypeId: type?.workItemTypeId ?? null } })
  }
  return addOns
}

/** Reads the stock that is recorded at the wheel. */
async function readRecorded(jobId: string, position: string, on: Queries): Promise<AddedStock[]> {
  const items = (await GetJobStockByJobIdAndWheelPosition(jobId, position, on)).map(asAddedStock)
  const casing = items.some(({ kind }) => kind === 'tyre')
    ? null
    : await GetFittedCasingByJobAndPosition(jobId, position, on)
  return [
    ...(casing ? [{ kind: 'casing', item: casing } as const] : []),
    ...items,
    ...(await readAddOns(jobId, position, on)),
  ]
}

/** Reads all that a movement of stock can change. */
export const readMovableStock = async (
  { jobId, position }: Pick<Wheel, 'jobId' | 'position'>,
  on: Queries = database,
) => ({
  ...(await readVanLists(jobId, on)),
  recorded: await readRecorded(jobId, position, on),
  earlierTypes: await readEarlierTypes(jobId, position, on),
  previousCasingDetails: await GetQueuedCasingByJobIdAndWheelPosition(jobId, position, on),
})

async function readCasings(on: Queries) {
  const fleetId = currentJob().vehicle?.fleetId
  if (!fleetId) return []
  return GetCasingsToFit(fleetId, (await GetFleetRecord_ByFleetId(fleetId, on))?.ThirdPartyFleetId ?? null, on)
}

/**
 * Reads the stock that the fitter can choose from and the stock at the wheel. It rejects if one of the lists can't be
 * read, since the next save would take that list for empty.
 */
export const readStock = async (wheel: Wheel, on: Queries = database) => ({
  ...(await readMovableStock(wheel, on)),
  /** Customers' casings to be fitted again. One that was taken off the wheel can't be chosen again until it reopens. */
  casingStock: await readCasings(on),
  wmsCasingDestinations: (await GetCasingDestinations(on)).map(({ casingDestinationId }) => casingDestinationId),
  /** The types of goods and services that need an add-on item. */
  ancillaryTypes: (await GetAncillaryItemWorkTypes(on)).map(({ workItemTypeId }) => workItemTypeId),
})

export interface StockState {
  /** Null means that the company has no live stock. */
  stock: Awaited<ReturnType<typeof readStock>> | null
  /** What was chosen since the last save, in this order. */
  chosenStock: AddedStock[]
  /** Recorded add-on items that the next save takes off the wheel. */
  ancillaryStockToRemove: Added<'ancillary'>[]
}

/** Gives a key of the kind and the id, since items of different kinds can have the same id. */
export function keyOf({ kind, item }: AddedStock) {
  if (kind !== 'ancillary') return `${kind}_${item.itemId}`
  return item.id === undefined ? `stock_${item.stockId}` : `ancillary_${item.id}`
}

export const includesStock = (list: readonly AddedStock[], entry: AddedStock) =>
  list.some(other => keyOf(other) === keyOf(entry))

/** Gives all stock at the wheel as it will be after the next save. */
export const stockAtWheel = ({ stock, chosenStock, ancillaryStockToRemove }: StockState): AddedStock[] => [
  ...(stock?.recorded ?? []).filter(entry => !includesStock(ancillaryStockToRemove, entry)),
  ...chosenStock,
]

export const filterByKind = <Of extends Kind>(list: readonly AddedStock[], ...kinds: Of[]) =>
  list.filter(({ kind }) => (kinds as Kind[]).includes(kind)) as Added<Of>[]

/** Gives the tyre at the wheel: one of the van or a customer's casing. */
export const fittedStock = (form: StockState) => filterByKind(stockAtWheel(form), 'tyre', 'casing').at(-1) ?? null
export const fittedWheel = (form: StockState) => filterByKind(stockAtWheel(form), 'wheel').at(-1) ?? null

/** Gives what can still be chosen from a list. */
export const offeredStock = ({ stock, chosenStock }: StockState, list: VanList) =>
  stock?.[list].filter(item => !includesStock(chosenStock, asAddedStock(item))) ?? []
export const offeredCasings = ({ stock, chosenStock }: StockState) =>
  stock?.casingStock.filter(item => !includesStock(chosenStock, { kind: 'casing', item })) ?? []

const isSameRow = (one: AddOn, other: AddOn) => (Number(one.itemId) ? one.itemId === other.itemId : one.id === other.id)

/**
 * Finds the choices of a draft in the stock that was read since. What can't be chosen any more is dropped. The rows can
 * have other ids by now.
 */
export async function matchChosenStock(form: StockState) {
  const { stock } = form
  if (!stock || (!form.chosenStock.length && !form.ancillaryStockToRemove.length)) return
  const hasAddOns = filterByKind(form.chosenStock, 'ancillary').length > 0
  const catalogue = hasAddOns ? await GetAncillaryStockByWorkItemTypes(stock.ancillaryTypes.map(Number)) : []
  const offered: AddedStock[] = [
    ...Object.values(vanLists)
      .flat()
      .flatMap(list => stock[list].map(asAddedStock)),
    ...stock.casingStock.map(item => ({ kind: 'casing', item }) as const),
    ...catalogue.map(item => ({ kind: 'ancillary', item }) as const),
  ]
  form.chosenStock = form.chosenStock.flatMap(entry => offered.find(other => keyOf(other) === keyOf(entry)) ?? [])
  form.ancillaryStockToRemove = filterByKind(stock.recorded, 'ancillary').filter(({ item }) =>
    form.ancillaryStockToRemove.some(other => isSameRow(other.item, item)),
  )
}
