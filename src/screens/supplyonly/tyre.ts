import {
  chooseTyre,
  fillTyre,
  identityFields,
  noTyre,
  type ChosenTyre,
  type IdentityField,
  type TyreRules,
} from '@/reference/tyreCascade'
import { identityOf, type TyreIdentity } from '@/reference/tyreIdentity'
import { identityOfStock, agreesWithStock } from '@/stock/knownTyre'
import type { VanStockItem } from '@/stock/vanStockReads'
import { addLine, GetObsoleteAndOtcRefDetail, type Lines, type SuppliedTyre } from './lines'

/** The tyre of a line while it is entered. A draft stores it, so its names stay. */
interface TyreForm extends ChosenTyre {
  isOpen: boolean
  /** The line that is being changed, or null for a new one. */
  row: number | null
  /** The tyre of the van that a new line takes. */
  item: VanStockItem | null
  quantity: string
  serialNumber: string
  dotCode: string
  /**
   * True once 1 was entered as the quantity or a tyre was taken. Only then a serial number and DOT code can be entered.
   */
  isSingle: boolean
  /** Whether missing values are marked. */
  isAsked: boolean
}

export interface TyreForms extends Lines {
  tyre: TyreForm
}

export const newTyre = (): TyreForm => ({
  ...noTyre(),
  isOpen: false,
  row: null,
  item: null,
  quantity: '',
  serialNumber: '',
  dotCode: '',
  isSingle: false,
  isAsked: false,
})

export const clearTyre = (form: TyreForms) => void (form.tyre = newTyre())

/** What the warehouse knows of a tyre of the van can't be changed, but for new or remould. */
export const rulesOf = ({ item, values }: TyreForm): TyreRules => ({
  isShown: () => true,
  hasPattern: true,
  isFixed: field => field !== 'neworremould' && agreesWithStock(item, values, field),
})

export const choose = (tyre: TyreForm, field: IdentityField, value: TyreIdentity[IdentityField]) =>
  chooseTyre(tyre, field, value as never, rulesOf(tyre))

/** Gives a whole number from 1 to 99999. Decimals are cut off. */
export const RoundQuantity = (typed: string) => String(Math.min(Math.max(Math.trunc(parseFloat(typed)) || 1, 1), 99999))

export function changeQuantity(tyre: TyreForm) {
  tyre.quantity = RoundQuantity(tyre.quantity)
  tyre.isSingle = tyre.quantity === '1'
}

/** Opens the dialog for a new line, with what stood in it when the device's Back closed it. */
export const openNewLine = ({ tyre }: TyreForms) => void Object.assign(tyre, { isOpen: true, row: null })

/** Opens a line to change it. New or remould has to be chosen again, unless the catalogue leaves no choice. */
export async function openLine(form: TyreForms, line: SuppliedTyre) {
  const tyre = newTyre()
  await fillTyre(tyre, { ...(await identityOf(line)), neworremould: null }, rulesOf(tyre))
  const { row, serialNumber, dotCode } = line
  form.tyre = { ...tyre, isOpen: true, row, quantity: line.quantity || '1', serialNumber, dotCode }
}

/** Fills the form with what the warehouse knows of the tyre. New or remould follows from the catalogue. */
export async function takeItem(form: TyreForms, item: VanStockItem) {
  const tyre = newTyre()
  await fillTyre(tyre, { ...(await identityOfStock(item)), neworremould: null }, rulesOf(tyre))
  const { row, serialNumber, dotCode } = form.tyre
  form.tyre = { ...tyre, isOpen: true, row, item, quantity: '1', isSingle: true, serialNumber, dotCode }
}

export const lacksValue = ({ values, quantity }: TyreForm, field: IdentityField | 'quantity') =>
  field === 'quantity' ? !quantity : values[field] === null

/** Puts the tyre on its line. Gives false if something is missing. */
export async function confirmTyre(form: TyreForms): Promise<boolean> {
  const { tyre } = form
  tyre.isAsked = true
  if ([...identityFields, 'quantity' as const].some(field => lacksValue(tyre, field))) return false
  const { brand, size, pattern, loadindex, speedrating, neworremould } = tyre.values
  const chosen = {
    brandId: brand!.value,
    sizeId: size!.value,
    patternId: pattern!.value,
    loadIndex: loadindex!.text,
    speedRating: speedrating!.text,
    isRemould: neworremould === 2,
  }
  const { row, item, quantity, serialNumber, dotCode } = tyre
  const line = {
    ...chosen,
    ...(await GetObsoleteAndOtcRefDetail(chosen)),
    brand: brand!.text,
    size: size!.text,
    pattern: pattern!.text,
    quantity: RoundQuantity(quantity),
    serialNumber,
    dotCode,
  }
  if (row === null) addLine(form, { ...line, tyres: item ? [item] : [] })
  else form.lines = form.lines.map(other => (other.row === row ? { ...other, ...line } : other))
  clearTyre(form)
  return true
}
