import type { Queries } from '@/database/connection'
import { InsertMultipleAncillaryItems } from '@/stock/addOnItems'
import { UpdateFittedCasingJobIdAndPosition } from '@/stock/casings'
import { noteStockNeeded } from '@/stock/earlierWork'
import { returnToVan } from '@/stock/returns'
import { InsertLiveStockTransaction, InsertLiveStockTransactions } from '@/stock/transactions'
import { UpdateMultipleVehicleStockJobDetails, UpdateVehicleStockJobIdAndPosition } from '@/stock/vanStock'
import { GetVehicleStockById, type VanStockItem } from '@/stock/vanStockReads'
import { fitsStock, good, showsStock, type WheelForm } from './form'
import type { Wheel } from './photos'
import { fittedStock, fittedWheel, filterByKind, stockAtWheel } from './stock'

const isEarlier = ({ stock }: WheelForm, type: number | null) => stock!.earlierTypes.includes(type)

/** Tells whether a good or service was ticked here, and not before. */
const isNew = (form: WheelForm, type: number) =>
  type !== good.wheel && (form.goods.includes(type) || form.services.includes(type)) && !isEarlier(form, type)

/**
 * By the refusal of the save: tells whether a ticked good or service lacks the stock that it needs. A fitted wheel
 * needs its tick too. Nothing is asked for earlier work.
 */
const stockChecks = {
  additionalstock: (form: WheelForm, type: number) =>
    (type === good.flap || type === good.tube) &&
    isNew(form, type) &&
    !filterByKind(stockAtWheel(form), 'additional').some(({ item }) => item.stockType === 'M'),
  ancillarystock: (form: WheelForm, type: number) =>
    isNew(form, type) &&
    form.stock!.ancillaryTypes.includes(type) &&
    !filterByKind(stockAtWheel(form), 'ancillary').some(({ item }) => item.workItemTypeId === type),
  wheelstock: (form: WheelForm, type: number) =>
    type === good.wheel &&
    form.goods.includes(type) !== (fittedWheel(form) !== null) &&
    (fittedWheel(form) !== null || !isEarlier(form, type)),
}

export const lacksStock = (form: WheelForm, type: number) =>
  showsStock(form) && Object.values(stockChecks).some(isMissing => isMissing(form, type))

export type StockRefusal = 'tyrestock' | keyof typeof stockChecks | 'wheelgood'

/** Gives the first reason why the stock keeps the work from being saved. Null means that there is none. */
export function findMissingStock(form: WheelForm): StockRefusal | null {
  if (!showsStock(form)) return null
  if (fitsStock(form) && !fittedStock(form) && !isEarlier(form, form.work.values.worktype)) return 'tyrestock'
  const types = [...form.goods, ...form.services, good.wheel]
  const refusals = Object.keys(stockChecks) as (keyof typeof stockChecks)[]
  const refusal = refusals.find(check => types.some(type => stockChecks[check](form, type))) ?? null
  return refusal === 'wheelstock' && fittedWheel(form) ? 'wheelgood' : refusal
}

/** Records a tyre or a wheel of the van at the wheel, and tells the warehouse. */
async function recordVanItem(item: VanStockItem, { jobId, position }: Wheel, tx: Queries) {
  const { id, itemId, uniqueId } = item
  await UpdateVehicleStockJobIdAndPosition(jobId, id, position, tx)
  // For the warehouse, stock that was taken for the job is in the job already. It only lacks its wheel.
  const isInJob = item.jobId !== null && item.wheelPosition === null
  const type = isInJob ? 'MoveItem_WheelPosition' : 'MoveItem_Job'
  await InsertLiveStockTransaction({ type, itemId, uniqueId, jobId, vehicleStockId: id, wheelPosition: position }, tx)
}

async function AddLiveStock(form: WheelForm, wheel: Wheel, tx: Queries) {
  const fitted = fittedStock(form)
  if (fitted?.kind === 'tyre') return recordVanItem(fitted.item, wheel, tx)
  if (!fitted) return
  const { jobId, position } = wheel
  const itemId = fitted.item.itemId!
  await UpdateFittedCasingJobIdAndPosition(jobId, itemId, position, tx)
  await InsertLiveStockTransaction(
    { type: 'MoveItem_Job_Casing', itemId, jobId, vehicleStockId: Number(itemId), wheelPosition: position },
    tx,
  )
}

async function AddAdditionalLiveStock({ chosenStock }: WheelForm, { jobId, position }: Wheel, tx: Queries) {
  const items = filterByKind(chosenStock, 'additional').map(({ item }) => item)
  await UpdateMultipleVehicleStockJobDetails(items, jobId, position, tx)
  await InsertLiveStockTransactions(
    'MoveItem_Job',
    items.map(({ id, itemId, uniqueId, quantity }) => ({
      itemId,
      uniqueId,
      jobId,
      vehicleStockId: id,
      wheelPosition: position,
      quantity,
    })),
    tx,
  )
}

async function AddAncillaryLiveStock({ chosenStock }: WheelForm, { jobId, position }: Wheel, tx: Queries) {
  const items = filterByKind(chosenStock, 'ancillary').map(({ item }) => ({ ...item, quantity: 1 }))
  const added = await InsertMultipleAncillaryItems(items, jobId, position, tx)
  await InsertLiveStockTransactions(
    'MoveItem_Job_NonStock',
    added.map(({ newId }) => ({
      itemId: 0,
      uniqueId: 0,
      jobId,
      vehicleStockId: newId,
      wheelPosition: position,
      quantity: 1,
    })),
    tx,
  )
}

/** Gives add-on items back. Their rows stay until the warehouse has removed them from the job. */
async function ProcessAncillaryStockRemoval({ ancillaryStockToRemove }: WheelForm, { jobId }: Wheel, tx: Queries) {
  for (const { item } of ancillaryStockToRemove) {
    const row = await GetVehicleStockById(item.id!, tx)
    if (row) await returnToVan(jobId, [row], tx)
  }
}

/**
 * Records the stock at the wheel, with the movements that tell the warehouse. Each save tells of the tyre and the wheel
 * again, even if they were recorded before.
 */
export async function recordStock(form: WheelForm, wheel: Wheel, tx: Queries) {
  await AddLiveStock(form, wheel, tx)
  await AddAdditionalLiveStock(form, wheel, tx)
  await AddAncillaryLiveStock(form, wheel, tx)
  const fitted = fittedWheel(form)
  if (fitted) await recordVanItem(fitted.item, wheel, tx)
  await ProcessAncillaryStockRemoval(form, wheel, tx)
  await noteStockNeeded(wheel.jobId, wheel.position, form.stock!.earlierTypes, tx)
}
