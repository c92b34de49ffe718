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

/** What the van need not carry. It has a row once it is recorded. */
export type AddOn = Pick<CatalogueItem, 'stockId' | 'stockCode' | 'stockLongDescription' | 'workItemTypeId'> &
  Partial<Pick<VanStockItem, 'id' | 'itemId' | 'uniqueId'>>

interface ItemOf {
  tyre: VanStockItem
  wheel: VanStockItem
  /** Neither a tyre nor a wheel. */
  additional: VanStockItem
  casing: Casing
  ancillary: AddOn
}
type Kind = keyof ItemOf
export type Added<Of extends Kind> = { [One in Of]: { kind: One; item: ItemOf[One] } }[Of]
export type AddedStock = Added<Kind>

/** Of the van what is free, and what was taken for the job and has no place yet. */
const readVan = async (jobId: string, on: Queries) => ({
  tyreStock: await GetFreeTyreStock(on),
  requestTyreStock: await GetUnassignedAllocatedTyreStockByJobId(jobId, on),
  nonTyreStock: await GetUnassignedNonTyreVehicleStock(on),
  requestNonTyreStock: await GetUnassignedAllocatedNonTyreStockByJobId(jobId, on),
  wheelStock: await GetUnassignedWheelStock(on),
  requestedWheelStock: await GetUnassignedAllocatedWheelStockByJobId(jobId, on),
})
type Van = Awaited<ReturnType<typeof readVan>>
export type VanList = keyof Van

/** Where each is looked for: what was taken for the job comes first. */
export const listsOf = {
  tyre: ['requestTyreStock', 'tyreStock'],
  wheel: ['requestedWheelStock', 'wheelStock'],
  additional: ['requestNonTyreStock', 'nonTyreStock'],
} as const satisfies Record<string, VanList[]>

const kindOf = ({ stockType }: VanStockItem) =>
  stockType === 'T' ? 'tyre' : stockType === 'W' ? 'wheel' : 'additional'
export const ofVan = (item: VanStockItem): AddedStock => ({ kind: kindOf(item), item })

async function readAddOns(jobId: string, position: string, on: Queries) {
  const addOns: AddedStock[] = []
  for (const item of await GetAddedAncillaryStockByJobIdAndWheelPosition(position, jobId, on)) {
    const stockId = Number(item.stockId)
    const type = await GetAncillaryWorktypeByStockId(stockId, on)
    addOns.push({ kind: 'ancillary', item: { ...item, stockId, workItemTypeId: type?.workItemTypeId ?? null } })
  }
  return addOns
}

/** What is recorded at the wheel. */
async function readRecorded(jobId: string, position: string, on: Queries): Promise<AddedStock[]> {
  const items = (await GetJobStockByJobIdAndWheelPosition(jobId, position, on)).map(ofVan)
  const casing = items.some(({ kind }) => kind === 'tyre')
    ? null
    : await GetFittedCasingByJobAndPosition(jobId, position, on)
  return [
    ...(casing ? [{ kind: 'casing', item: casing } as const] : []),
    ...items,
    ...(await readAddOns(jobId, position, on)),
  ]
}

/** What changes with each movement. */
export const readMovable = async ({ jobId, position }: Pick<Wheel, 'jobId' | 'position'>, on: Queries = database) => ({
  ...(await readVan(jobId, on)),
  recorded: await readRecorded(jobId, position, on),
  previousCasingDetails: await GetQueuedCasingByJobIdAndWheelPosition(jobId, position, on),
})

async function readCasings(on: Queries) {
  const fleetId = currentJob().vehicle?.fleetId
  if (!fleetId) return []
  return GetCasingsToFit(fleetId, (await GetFleetRecord_ByFleetId(fleetId, on))?.ThirdPartyFleetId ?? null, on)
}

/**
 * What the fitter can choose from, and what stands at the wheel. Without one of its lists there is none: the next save
 * would take it for empty.
 */
export const readStock = async (wheel: Wheel, on: Queries = database) => ({
  ...(await readMovable(wheel, on)),
  /** Of customers, to be fitted again. One that was taken off does not come back while the wheel is open. */
  casingStock: await readCasings(on),
  wmsCasingDestinations: (await GetCasingDestinations(on)).map(({ casingDestinationId }) => casingDestinationId),
  /** Goods and services that take an add-on item. */
  ancillaryTypes: (await GetAncillaryItemWorkTypes(on)).map(({ workItemTypeId }) => workItemTypeId),
})

export interface StockState {
  /** Null without live stock. */
  stock: Awaited<ReturnType<typeof readStock>> | null
  /** Since the last save, in the order in which it was chosen. */
  chosenStock: AddedStock[]
  /** Recorded, and taken off by the next save. */
  ancillaryStockToRemove: Added<'ancillary'>[]
}

/** Of kind and id: numbers of different kinds can be equal. */
export const keyOf = ({ kind, item }: AddedStock) =>
  kind !== 'ancillary'
    ? `${kind}_${item.itemId}`
    : item.id === undefined
      ? `stock_${item.stockId}`
      : `ancillary_${item.id}`

export const has = (list: readonly AddedStock[], entry: AddedStock) => list.some(other => keyOf(other) === keyOf(entry))

/** All that stands at the wheel, or will after the next save. */
export const stockAt = ({ stock, chosenStock, ancillaryStockToRemove }: StockState): AddedStock[] => [
  ...(stock?.recorded ?? []).filter(entry => !has(ancillaryStockToRemove, entry)),
  ...chosenStock,
]

export const ofKind = <Of extends Kind>(list: readonly AddedStock[], ...kinds: Of[]) =>
  list.filter(({ kind }) => (kinds as Kind[]).includes(kind)) as Added<Of>[]

/** A tyre of the van, or a customer's casing. */
export const fittedStock = (form: StockState) => ofKind(stockAt(form), 'tyre', 'casing').at(-1) ?? null
export const fittedWheel = (form: StockState) => ofKind(stockAt(form), 'wheel').at(-1) ?? null

/** What can still be chosen of a list. */
export const offeredOf = ({ stock, chosenStock }: StockState, list: VanList) =>
  stock?.[list].filter(item => !has(chosenStock, ofVan(item))) ?? []
export const offeredCasings = ({ stock, chosenStock }: StockState) =>
  stock?.casingStock.filter(item => !has(chosenStock, { kind: 'casing', item })) ?? []

const sameRow = (one: AddOn, other: AddOn) => (Number(one.itemId) ? one.itemId === other.itemId : one.id === other.id)

/**
 * After a restart what was chosen before is still there, as far as it can still be chosen. Its rows have other ids by
 * then.
 */
export async function matchStock(form: StockState) {
  const { stock } = form
  if (!stock || (!form.chosenStock.length && !form.ancillaryStockToRemove.length)) return
  const catalogue = ofKind(form.chosenStock, 'ancillary').length
    ? await GetAncillaryStockByWorkItemTypes(stock.ancillaryTypes.map(Number))
    : []
  const there: AddedStock[] = [
    ...Object.values(listsOf)
      .flat()
      .flatMap(list => stock[list].map(ofVan)),
    ...stock.casingStock.map(item => ({ kind: 'casing', item }) as const),
    ...catalogue.map(item => ({ kind: 'ancillary', item }) as const),
  ]
  form.chosenStock = form.chosenStock.flatMap(entry => there.find(other => keyOf(other) === keyOf(entry)) ?? [])
  form.ancillaryStockToRemove = ofKind(stock.recorded, 'ancillary').filter(({ item }) =>
    form.ancillaryStockToRemove.some(other => sameRow(other.item, item)),
  )
}
