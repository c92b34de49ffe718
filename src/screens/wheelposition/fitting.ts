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
  has,
  keyOf,
  listsOf,
  offeredCasings,
  offeredOf,
  ofKind,
  ofVan,
  readMovable,
  stockAt,
  type Added,
  type AddedStock,
  type AddOn,
} from './stock'

const { TyreFit, WarehouseFit } = WorkItemType

const casingFields = ['casingBarcode', 'casingBarcodeId', 'casingStockCode'] as const

/** What was scanned, by its label or its stock code; null where it can't be chosen. */
export async function findStock(form: WheelForm, kind: keyof typeof listsOf, code: string): Promise<AddedStock | null> {
  const item = listsOf[kind].flatMap(list => offeredOf(form, list)).find(await matcherForScan(code))
  if (item) return ofVan(item)
  const casings = kind === 'tyre' ? offeredCasings(form) : []
  const [casing] = casingFields.flatMap(field => casings.filter(casing => String(casing[field]) === code))
  return casing ? { kind: 'casing', item: casing } : null
}

const isTaken = (told: string) =>
  `Please delete the current ${told} stock set against this workitem before allocating different stock.`

/**
 * The form says what the tyre is, as far as the warehouse knows it. Once that is read, `fit` puts the tyre at the
 * wheel.
 */
export async function AutoPopulateFieldsByFittedStock(
  form: WheelForm,
  { kind, item }: Added<'tyre' | 'casing'>,
  fit?: () => Promise<void>,
) {
  const identity = await identityOfStock(item)
  await fit?.()
  for (const field of identityFields) if (identity[field] !== null) await set(form, 'work', field, identity[field])
  if (isSet(item.isObsolete)) form.work.isObsolete = item.isObsolete === 'true'
  if (kind === 'casing' && isSet(item.casingSerialNumber))
    await set(form, 'work', 'serialnumber', item.casingSerialNumber!)
}

/**
 * For the next save; or says what has to go first. A casing that was scanned leaves the brand as it is, if it has none
 * itself.
 */
export async function addStock(form: WheelForm, entry: AddedStock, isScanned = false): Promise<string | null> {
  const add = () => void (form.chosenStock = [...form.chosenStock, entry])
  if (entry.kind === 'tyre' || entry.kind === 'casing') {
    if (fittedStock(form)) return isTaken('tyre')
    await AutoPopulateFieldsByFittedStock(form, entry, async () => {
      if (!isScanned || entry.kind !== 'casing') await set(form, 'work', 'brand', null)
      add()
    })
    return null
  }
  if (entry.kind === 'wheel' && fittedWheel(form)) return isTaken('wheel')
  add()
  return null
}

/** One of each is enough. */
export function AddAncillaryStock(form: WheelForm, item: AddOn) {
  if (ofKind(stockAt(form), 'ancillary').some(other => other.item.stockId === item.stockId)) return
  form.chosenStock = [...form.chosenStock, { kind: 'ancillary', item }]
}

const without = (form: WheelForm, entry: AddedStock) => form.chosenStock.filter(other => keyOf(other) !== keyOf(entry))

/** What is recorded leaves the wheel with the next save. */
export function RemoveAncillaryStock(form: WheelForm, entry: Added<'ancillary'>) {
  if (entry.item.id === undefined) form.chosenStock = without(form, entry)
  else form.ancillaryStockToRemove = [...form.ancillaryStockToRemove, entry]
}

const here = ({ visit }: WheelForm) => ({ jobId: currentJob().id, position: visit.position })

/** The van's lists are as the movements have left them, once these are stored. */
async function follow(form: WheelForm, after: Partial<WheelForm>, tx: Queries) {
  const left = after.chosenStock!
  const movable = await readMovable(here(form), tx)
  const gone = ofKind(form.chosenStock, 'casing').filter(casing => !has(left, casing))
  whenCommitted(() => {
    const casingStock = form.stock!.casingStock.filter(({ itemId }) => !gone.some(({ item }) => item.itemId === itemId))
    const hadCasingsNumber = isLocked(form, 'work', 'serialnumber')
    Object.assign(form, after, { stock: { ...form.stock!, ...movable, casingStock } })
    // It must not pass for that of the next tyre.
    if (hadCasingsNumber && !isLocked(form, 'work', 'serialnumber')) form.work.values.serialnumber = ''
  })
}

/** What was taken for the job can have changed. */
export async function readAgain(form: WheelForm) {
  const movable = await readMovable(here(form))
  form.stock = { ...form.stock!, ...movable }
}

/**
 * Back to the van, at once: the warehouse hears of it. With a tyre goes what was to become of the one that it replaced.
 */
export const DeleteAddedStock = (form: WheelForm, entry: Exclude<AddedStock, Added<'ancillary'>>) =>
  transaction(async tx => {
    const { jobId } = here(form)
    if (entry.kind === 'tyre') await DeleteQueuedCasings(here(form), tx)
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
    await follow(form, { chosenStock: without(form, entry) }, tx)
  })

/** All that stands at the wheel goes back to the van. */
const RemoveAllocatedStockByWorktypeChange = (form: WheelForm) =>
  transaction(async tx => {
    const { jobId, position } = here(form)
    await UpdateWMSWheelPositions(jobId, [{ from: position, to: null }], form.visit.settings, tx)
    await follow(form, { chosenStock: [], ancillaryStockToRemove: [] }, tx)
  })

const isFit = (type: unknown) => type === TyreFit || type === WarehouseFit

function questionBefore(form: WheelForm, key: string, value: unknown) {
  const { worktype } = form.work.values
  if (key === 'wmsfitcop') return value !== true && fittedStock(form) ? 'text_changefitcop' : null
  if (key !== 'worktype' || value === worktype) return null
  // Without a type yet, the tyre was there before the work.
  const isTyreLeft = fittedStock(form) !== null && (worktype === null ? !isFit(value) : isFit(worktype))
  return isTyreLeft || (isInspection(value as number | null) && stockAt(form).length) ? 'text_changeworktype' : null
}

/** What the fitter chooses. Where stock can't stay at the wheel with it he is asked first, and No changes nothing. */
export async function choose<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>, value: Values<Of>[Key<Of>]) {
  const question = part === 'work' ? questionBefore(form, key, value) : null
  if (question) {
    if (!(await form.visit.mayReturnStock(question))) return
    await RemoveAllocatedStockByWorktypeChange(form)
  }
  await set(form, part, key, value)
}
