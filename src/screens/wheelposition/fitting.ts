import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { isSet } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { identityFields } from '@/reference/tyreCascade'
import { matcherForScan } from '@/stock/barcodes'
import { identityOfStock } from '@/stock/knownTyre'
import { UpdateWMSWheelPositions } from '@/stock/positions'
import { ProcessJobStockCancellation, returnToVan } from '@/stock/returns'
import { InsertLiveStockTransaction } from '@/stock/transactions'
import { DeleteQueuedCasings } from './casings'
import { set } from './changes'
import type { Key, Part, Values } from './fields'
import { isInspection, isLocked, type WheelForm } from './form'
import {
  fittedStock,
  fittedWheel,
  includesStock,
  keyOf,
  vanLists,
  offeredCasings,
  offeredStock,
  filterByKind,
  asAddedStock,
  readMovableStock,
  stockAtWheel,
  type Added,
  type AddedStock,
  type AddOn,
} from './stock'

const { TyreFit, WarehouseFit } = WorkItemType

const casingFields = ['casingBarcode', 'casingBarcodeId', 'casingStockCode'] as const

/** Finds stock by a scanned or typed code. Null means that nothing with this code can be chosen. */
export async function findStock(
  form: WheelForm,
  kind: keyof typeof vanLists,
  code: string,
): Promise<AddedStock | null> {
  const item = vanLists[kind].flatMap(list => offeredStock(form, list)).find(await matcherForScan(code))
  if (item) return asAddedStock(item)
  const casings = kind === 'tyre' ? offeredCasings(form) : []
  const [casing] = casingFields.flatMap(field => casings.filter(casing => String(casing[field]) === code))
  return casing ? { kind: 'casing', item: casing } : null
}

const refuseSecond = (stockName: 'tyre' | 'wheel') =>
  `Please delete the current ${stockName} stock set against this workitem before allocating different stock.`

/**
 * Fills in the tyre's details from its stock, as far as the warehouse knows them. `putAtWheel` puts the tyre at the
 * wheel. It runs once the details are read, since a failure of that must leave the form as it was.
 */
export async function AutoPopulateFieldsByFittedStock(
  form: WheelForm,
  { kind, item }: Added<'tyre' | 'casing'>,
  putAtWheel?: () => Promise<void>,
) {
  const identity = await identityOfStock(item)
  await putAtWheel?.()
  for (const field of identityFields) {
    if (identity[field] !== null) await set(form, 'work', field, identity[field])
  }
  if (isSet(item.isObsolete)) form.work.isObsolete = item.isObsolete === 'true'
  if (kind === 'casing' && isSet(item.casingSerialNumber)) {
    await set(form, 'work', 'serialnumber', item.casingSerialNumber!)
  }
}

/**
 * Puts stock at the wheel, to be recorded by the next save. A text as the answer means that it was refused, since other
 * stock has to go first.
 */
export async function addStock(form: WheelForm, entry: AddedStock, isScanned = false): Promise<string | null> {
  const add = () => void (form.chosenStock = [...form.chosenStock, entry])
  if (entry.kind === 'tyre' || entry.kind === 'casing') {
    if (fittedStock(form)) return refuseSecond('tyre')
    await AutoPopulateFieldsByFittedStock(form, entry, async () => {
      // A scanned casing of unknown brand leaves the one that the fitter has chosen.
      const keepsBrand = isScanned && entry.kind === 'casing'
      if (!keepsBrand) await set(form, 'work', 'brand', null)
      add()
    })
    return null
  }
  if (entry.kind === 'wheel' && fittedWheel(form)) return refuseSecond('wheel')
  add()
  return null
}

/** Adds the item unless the wheel already has one of the same stock. */
export function AddAncillaryStock(form: WheelForm, item: AddOn) {
  if (filterByKind(stockAtWheel(form), 'ancillary').some(other => other.item.stockId === item.stockId)) return
  form.chosenStock = [...form.chosenStock, { kind: 'ancillary', item }]
}

const chosenStockWithout = (form: WheelForm, entry: AddedStock) =>
  form.chosenStock.filter(other => keyOf(other) !== keyOf(entry))

/** Takes the item off the wheel. If it is recorded, the next save does so. */
export function RemoveAncillaryStock(form: WheelForm, entry: Added<'ancillary'>) {
  if (entry.item.id === undefined) form.chosenStock = chosenStockWithout(form, entry)
  else form.ancillaryStockToRemove = [...form.ancillaryStockToRemove, entry]
}

const currentWheel = ({ visit }: WheelForm) => ({ jobId: currentJob().id, position: visit.position })

type StockChoices = Pick<WheelForm, 'chosenStock'> & Partial<Pick<WheelForm, 'ancillaryStockToRemove'>>

/**
 * Reads the stock again after movements. The form takes it over, with the new choices, once the transaction is stored.
 */
async function updateStock(form: WheelForm, choices: StockChoices, tx: Queries) {
  const movable = await readMovableStock(currentWheel(form), tx)
  const removedCasings = filterByKind(form.chosenStock, 'casing').filter(
    casing => !includesStock(choices.chosenStock, casing),
  )
  whenCommitted(() => {
    const casingStock = form.stock!.casingStock.filter(
      ({ itemId }) => !removedCasings.some(({ item }) => item.itemId === itemId),
    )
    const hadSerialNumberOfCasing = isLocked(form, 'work', 'serialnumber')
    Object.assign(form, choices, { stock: { ...form.stock!, ...movable, casingStock } })
    // The number of a casing that has gone must not be taken for that of the next tyre.
    if (hadSerialNumberOfCasing && !isLocked(form, 'work', 'serialnumber')) form.work.values.serialnumber = ''
  })
}

/** Reads the stock again, since what was taken for the job can have changed while the wheel is open. */
export async function reloadStock(form: WheelForm) {
  const movable = await readMovableStock(currentWheel(form))
  form.stock = { ...form.stock!, ...movable }
}

/**
 * Gives stock back to the van and tells the warehouse, without waiting for the next save. With a tyre the queued casing
 * of the one that it replaced goes too.
 */
export const DeleteAddedStock = (form: WheelForm, entry: Exclude<AddedStock, Added<'ancillary'>>) =>
  transaction(async tx => {
    const { jobId } = currentWheel(form)
    if (entry.kind === 'tyre') await DeleteQueuedCasings(currentWheel(form), tx)
    if (entry.kind === 'tyre' || entry.kind === 'wheel') {
      const { id, itemId, uniqueId } = entry.item
      await InsertLiveStockTransaction(
        { type: 'MoveItem_WheelPosition', itemId, uniqueId, jobId, vehicleStockId: id },
        tx,
      )
      await returnToVan(jobId, [entry.item], tx)
    } else {
      await ProcessJobStockCancellation(entry.item, jobId, tx)
    }
    await updateStock(form, { chosenStock: chosenStockWithout(form, entry) }, tx)
  })

/** Gives all stock at the wheel back to the van. */
const RemoveAllocatedStockByWorktypeChange = (form: WheelForm) =>
  transaction(async tx => {
    const { jobId, position } = currentWheel(form)
    await UpdateWMSWheelPositions(jobId, [{ from: position, to: null }], form.visit.settings, tx)
    await updateStock(form, { chosenStock: [], ancillaryStockToRemove: [] }, tx)
  })

const isFit = (type: unknown) => type === TyreFit || type === WarehouseFit

/** Gives the question that the fitter has to answer first if the new value takes stock off the wheel. */
function questionBefore(form: WheelForm, key: string, value: unknown) {
  const { worktype } = form.work.values
  const hasTyre = fittedStock(form) !== null
  if (key === 'wmsfitcop') return hasTyre && value !== true ? 'text_changefitcop' : null
  if (key !== 'worktype' || value === worktype) return null
  // A tyre that was fitted before any type was chosen stays if the first type is a fit.
  const losesTyre = hasTyre && (worktype === null ? !isFit(value) : isFit(worktype))
  const losesAll = isInspection(value as number | null) && stockAtWheel(form).length > 0
  return losesTyre || losesAll ? 'text_changeworktype' : null
}

/** Sets what the fitter has chosen. If that takes stock off the wheel he is asked first, and No changes nothing. */
export async function chooseValue<Of extends Part>(
  form: WheelForm,
  part: Of,
  key: Key<Of>,
  value: Values<Of>[Key<Of>],
) {
  const question = part === 'work' ? questionBefore(form, key, value) : null
  if (question) {
    if (!(await form.visit.mayReturnStock(question))) return
    await RemoveAllocatedStockByWorktypeChange(form)
  }
  await set(form, part, key, value)
}
