import type { Queries } from '@/database/connection'
import { InsertMultipleAncillaryItems } from '@/stock/addOnItems'
import { UpdateFittedCasingJobIdAndPosition } from '@/stock/casings'
import { returnToVan } from '@/stock/returns'
import { InsertLiveStockTransaction, InsertLiveStockTransactions } from '@/stock/transactions'
import { UpdateMultipleVehicleStockJobDetails, UpdateVehicleStockJobIdAndPosition } from '@/stock/vanStock'
import { GetVehicleStockById, type VanStockItem } from '@/stock/vanStockReads'
import { fitsStock, good, showsStock, type WheelForm } from './form'
import type { Wheel } from './photos'
import { fittedStock, fittedWheel, ofKind, stockAt } from './stock'

const isTicked = ({ goods, services }: WheelForm, type: number) =>
  type !== good.wheel && (goods.includes(type) || services.includes(type))

/** Whether a ticked good or service is without the stock that it takes, or a wheel without its tick. */
const lacks = {
  additionalstock: (form: WheelForm, type: number) =>
    (type === good.flap || type === good.tube) &&
    isTicked(form, type) &&
    !ofKind(stockAt(form), 'additional').some(({ item }) => item.stockType === 'M'),
  ancillarystock: (form: WheelForm, type: number) =>
    isTicked(form, type) &&
    form.stock!.ancillaryTypes.includes(type) &&
    !ofKind(stockAt(form), 'ancillary').some(({ item }) => item.workItemTypeId === type),
  wheelstock: (form: WheelForm, type: number) =>
    type === good.wheel && form.goods.includes(type) !== (fittedWheel(form) !== null),
}

export const lacksStock = (form: WheelForm, type: number) =>
  showsStock(form) && Object.values(lacks).some(isWithout => isWithout(form, type))

export type StockRefusal = 'tyrestock' | keyof typeof lacks | 'wheelgood'

/** What keeps the work from being saved; the first of it. */
export function missingStock(form: WheelForm): StockRefusal | null {
  if (!showsStock(form)) return null
  if (fitsStock(form) && !fittedStock(form)) return 'tyrestock'
  const types = [...form.goods, ...form.services, good.wheel]
  const missing =
    (Object.keys(lacks) as (keyof typeof lacks)[]).find(refusal => types.some(type => lacks[refusal](form, type))) ??
    null
  return missing === 'wheelstock' && fittedWheel(form) ? 'wheelgood' : missing
}

/** One that was taken for the job is there already for the warehouse, and gets its place. */
async function fit(
  { id, itemId, uniqueId, jobId: heldBy, wheelPosition: before }: VanStockItem,
  { jobId, position }: Wheel,
  tx: Queries,
) {
  await UpdateVehicleStockJobIdAndPosition(jobId, id, position, tx)
  const type = heldBy !== null && before === null ? 'MoveItem_WheelPosition' : 'MoveItem_Job'
  await InsertLiveStockTransaction({ type, itemId, uniqueId, jobId, vehicleStockId: id, wheelPosition: position }, tx)
}

async function AddLiveStock(form: WheelForm, wheel: Wheel, tx: Queries) {
  const fitted = fittedStock(form)
  if (fitted?.kind === 'tyre') return fit(fitted.item, wheel, tx)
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
  const items = ofKind(chosenStock, 'additional').map(({ item }) => item)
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
  const items = ofKind(chosenStock, 'ancillary').map(({ item }) => ({ ...item, quantity: 1 }))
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

/** The rows stay until the warehouse has taken the items off the job. */
async function ProcessAncillaryStockRemoval({ ancillaryStockToRemove }: WheelForm, { jobId }: Wheel, tx: Queries) {
  for (const { item } of ancillaryStockToRemove) {
    const row = await GetVehicleStockById(item.id!, tx)
    if (row) await returnToVan(jobId, [row], tx)
  }
}

/** The van's rows with the movements that tell the warehouse. The tyre and the wheel are told with each save. */
export async function recordStock(form: WheelForm, wheel: Wheel, tx: Queries) {
  await AddLiveStock(form, wheel, tx)
  await AddAdditionalLiveStock(form, wheel, tx)
  await AddAncillaryLiveStock(form, wheel, tx)
  const fitted = fittedWheel(form)
  if (fitted) await fit(fitted.item, wheel, tx)
  await ProcessAncillaryStockRemoval(form, wheel, tx)
}
