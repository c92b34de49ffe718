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

/** The tyre of a line while it is entered. */
interface TyreForm extends ChosenTyre {
  isOpen: boolean
  /** The line that changes; null for a new one. */
  row: number | null
  /** Of the van, for the new line. */
  item: VanStockItem | null
  quantity: string
  serialNumber: string
  dotCode: string
  /** From when on it is known to be a single one, which has a serial number and a DOT code. */
  isSingle: boolean
  /** What is missing is marked. */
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

/** Those of the van's tyre stay as the warehouse knows them. */
export const rulesOf = ({ item, values }: TyreForm): TyreRules => ({
  isShown: () => true,
  hasPattern: true,
  isFixed: field => field !== 'neworremould' && agreesWithStock(item, values, field),
})

export const choose = (tyre: TyreForm, field: IdentityField, value: TyreIdentity[IdentityField]) =>
  chooseTyre(tyre, field, value as never, rulesOf(tyre))

/** A whole number from 1 to 99999; decimals are cut. */
export const RoundQuantity = (typed: string) => String(Math.min(Math.max(Math.trunc(parseFloat(typed)) || 1, 1), 99999))

export function changeQuantity(tyre: TyreForm) {
  tyre.quantity = RoundQuantity(tyre.quantity)
  tyre.isSingle = tyre.quantity === '1'
}

/** For a new line, with what was entered and chosen before the device's Back. */
export const openNew = ({ tyre }: TyreForms) => void Object.assign(tyre, { isOpen: true, row: null })

/** New or remould is asked again, unless the catalogue leaves no choice. */
export async function openLine(form: TyreForms, line: SuppliedTyre) {
  const tyre = newTyre()
  await fillTyre(tyre, { ...(await identityOf(line)), neworremould: null }, rulesOf(tyre))
  const { row, serialNumber, dotCode } = line
  form.tyre = { ...tyre, isOpen: true, row, quantity: line.quantity || '1', serialNumber, dotCode }
}

/** The form says what the warehouse knows of it. New or remould follows from the catalogue. */
export async function takeItem(form: TyreForms, item: VanStockItem) {
  const tyre = newTyre()
  await fillTyre(tyre, { ...(await identityOfStock(item)), neworremould: null }, rulesOf(tyre))
  const { row, serialNumber, dotCode } = form.tyre
  form.tyre = { ...tyre, isOpen: true, row, item, quantity: '1', isSingle: true, serialNumber, dotCode }
}

export const lacks = ({ values, quantity }: TyreForm, field: IdentityField | 'quantity') =>
  field === 'quantity' ? !quantity : values[field] === null

/** Puts the tyre on its line; false where something is missing. */
export async function confirmTyre(form: TyreForms): Promise<boolean> {
  const { tyre } = form
  tyre.isAsked = true
  if ([...identityFields, 'quantity' as const].some(field => lacks(tyre, field))) return false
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
