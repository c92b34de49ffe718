import { WorkItemType } from '@/database/kinds'
import { roundStringNumber } from '@/jobs/rounding'
import { chooseTyre } from '@/reference/tyreCascade'
import { nextCasingBarcode, PopulateCasingStockIdDropdown } from './casings'
import { emptyValues, fieldsOf, type Field, type Key, type Part, type Values } from './fields'
import {
  good,
  hasOtherReason,
  isIdentity,
  isInspection,
  mark,
  maxLengthOf,
  partOf,
  show,
  takesWrenchNumber,
  tyreOf,
  tyreRules,
  type WheelForm,
} from './form'
import { updateForcedTorquePhoto } from './photos'
import { clearedWithoutRemovedTyre } from './products'
import { fittedStock } from './stock'
import { applyVehicleType } from './vehicleType'

const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other)

/**
 * Changes a value. When this resolves, all that depends on the value has followed. The fitter's entries and the rules
 * both go through here. Only stored work is put into the form without it.
 */
export async function set<Of extends Part, Name extends Key<Of>>(
  form: WheelForm,
  part: Of,
  key: Name,
  value: Values<Of>[Name],
) {
  const { values, states } = partOf(form, part)
  if (isSame(values[key], value)) return
  if (isIdentity(key)) {
    await chooseTyre(tyreOf(form, part), key, value as never, tyreRules(form, part))
    await PopulateCasingStockIdDropdown(form, part)
  } else {
    values[key] = value
    await afterChange[part][key]?.(form)
  }
  states[key].isMissing = false
}

const accepted = { number: /^\d*\.?\d*$/, digits: /^\d*$/ }

/**
 * Takes what the field holds after each letter that the fitter types. A text that is no number is ignored, and one that
 * is too long is cut. What depends on the value follows with `leaveField`.
 */
export function typeText<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>, text: string) {
  const { values, states } = partOf(form, part)
  const { kind, ceiling } = fieldsOf[part][key] as Field
  const typed = kind === 'number' ? text.replace(',', '.') : text
  if ((kind === 'number' || kind === 'digits') && !accepted[kind].test(typed)) return
  const isTooHigh = ceiling !== undefined && Number(typed) > ceiling
  const value = isTooHigh ? String(ceiling) : typed.slice(0, maxLengthOf(form, part, key))
  Object.assign(values, { [key]: value })
  states[key].isMissing = false
}

/** Rounds what the fitter has typed when he leaves the field, and changes what depends on it. */
export async function leaveField<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>) {
  const { rounded } = fieldsOf[part][key] as Field
  const values = partOf(form, part).values as Record<string, unknown>
  if (rounded) values[key] = roundStringNumber(values[key] as string, ...rounded, true) ?? ''
  await afterChange[part][key]?.(form)
}

/** Ticks a service or a good, or takes the tick away. */
export async function setSupplied(form: WheelForm, side: 'goods' | 'services', type: number, isTicked: boolean) {
  const others = form[side].filter(other => other !== type)
  form[side] = isTicked ? [...others, type] : others
  if (type === good.extension && !isTicked) await set(form, 'work', 'extensiontype', null)
}

async function clearUnusedOtherReason(form: WheelForm, part: Part) {
  if (!hasOtherReason(form, part)) await set(form, part, 'othertyreremovalreason', '')
}

const suggestCasingBarcode = (form: WheelForm, part: Part) =>
  set(form, part, 'casingbarcode', form[part].values.nocasingbarcode ? nextCasingBarcode() : '')

async function clearRemovedTyre(form: WheelForm, keys: readonly Key<'removed'>[]) {
  const none = emptyValues('removed')
  for (const key of keys) await set(form, 'removed', key, none[key])
}

/** The time of the retorque starts again with each new Yes. */
function startRetorqueTime({ work, retorque }: WheelForm) {
  const now = work.values['30MinRetorque'] ? new Date().toISOString() : null
  Object.assign(retorque, { original: now, current: now })
}

function updateTorqueMark(form: WheelForm) {
  const isDemanded = form.work.values.wheelremoved === true && form.visit.inspection === null
  mark(form, 'work', isDemanded, 'wheelnuttorque')
}

type Change = (form: WheelForm) => void | Promise<void>

/** What follows from the change of a field. */
export const afterChange: { readonly [Of in Part]: { readonly [Name in Key<Of>]?: Change } } = {
  work: {
    worktype: changeWorkType,
    tyreremovalreason: form => clearUnusedOtherReason(form, 'work'),
    nocasingbarcode: form => suggestCasingBarcode(form, 'work'),
    casingdestination: form => PopulateCasingStockIdDropdown(form, 'work'),
    '30MinRetorque': startRetorqueTime,
    wheelremoved: updateTorqueMark,
    wheelnuttorque: ({ typedPhotos, work, visit }) =>
      updateForcedTorquePhoto(typedPhotos, work.values.wheelnuttorque, visit.settings),
    async notyreremoved(form) {
      if (!form.work.values.notyreremoved) return
      await clearRemovedTyre(form, clearedWithoutRemovedTyre)
      form.lacksRemovedTyre = false
    },
  },
  removed: {
    tyreremovalreason: form => clearUnusedOtherReason(form, 'removed'),
    nocasingbarcode: form => suggestCasingBarcode(form, 'removed'),
    casingdestination: form => PopulateCasingStockIdDropdown(form, 'removed'),
  },
}

const { TyreRemoval, FullInspection, WarehouseFit, Swap, Repair, QuickInspection } = WorkItemType

const removalFields = ['tyreremovalreason', 'casingbarcode', 'casingdestination', 'thirdpartycasingbarcode'] as const
const fittingFields = [
  'barcode',
  'wheelremoved',
  'pressure',
  'pressureafter',
  'wheelnuttorque',
  'torquetag',
  'torquewrenchnumber',
] as const
const followUpFields = ['followupworkrequired', 'createfollowupjob', 'workpriority', 'worktodo'] as const
const tyreFields = ['size', 'brand', 'pattern', 'neworremould', 'serialnumber', 'loadindex', 'speedrating'] as const
/** The rules of the vehicle's type show these fields. Without such rules they stay hidden. */
const repairFields = ['damagesize', 'repairtype', 'repairreason'] as const
const outerDepths = ['treaddepthouter', 'treaddepthinner'] as const

/**
 * The fields of the removed tyre that are cleared when the work itself becomes a removal. The others keep their values.
 */
const clearedByRemoval = [
  'tyreremovalreason',
  'size',
  'brand',
  'pattern',
  'neworremould',
  'casingdestination',
  'hasbeenregrooved',
  'othertyreremovalreason',
  'serialnumber',
  'treaddepthouter',
  'treaddepthmiddle',
  'treaddepthinner',
  'casingbarcode',
  'nocasingbarcode',
  'additionaldetails',
  'thirdpartycasingbarcode',
] as const

async function ClearGoodsAndServicesSelections(form: WheelForm) {
  form.services = []
  await set(form, 'work', '30MinRetorque', null)
  form.goods = []
  await set(form, 'work', 'extensiontype', null)
}

/** Fits the form to the chosen type of work. The order matters, since later steps override earlier ones. */
async function changeWorkType(form: WheelForm) {
  const { visit, work, previousWorktype: previousType, shows } = form
  const type = work.values.worktype
  const isRemoval = type === TyreRemoval

  // Stock can have been fitted before any type was chosen. The first type then keeps its details.
  const keepsTyre = previousType === null && fittedStock(form) !== null
  if (visit.hasLiveStock && !keepsTyre) await set(form, 'work', 'brand', null)
  if (previousType !== null) {
    visit.tellFitter('modal_checktyredetail')
    if (isInspection(previousType) && !isInspection(type)) {
      for (const key of ['followupworkrequired', 'createfollowupjob'] as const) await set(form, 'work', key, false)
      for (const key of ['workpriority', 'worktodo'] as const) await set(form, 'work', key, null)
    }
  }
  shows.removedTyre = !isRemoval && !isInspection(type) && type !== Repair

  if (isRemoval || isInspection(type) || type === Swap) await ClearGoodsAndServicesSelections(form)
  show(form, 'work', isRemoval, ...removalFields)
  show(form, 'work', isRemoval && visit.hasLiveStock, 'nocasingbarcode')
  show(form, 'work', !isRemoval, ...fittingFields)
  mark(form, 'work', isRemoval, 'tyreremovalreason', 'casingdestination', ...outerDepths)
  if (isRemoval) {
    await clearRemovedTyre(form, clearedByRemoval)
  } else {
    await set(form, 'work', 'tyreremovalreason', [])
    await set(form, 'work', 'casingdestination', null)
  }

  shows.services = !isInspection(type)
  shows.goods = !isInspection(type)
  show(form, 'work', isInspection(type), ...followUpFields)
  if (isInspection(type)) mark(form, 'work', type === FullInspection, ...outerDepths, 'treaddepthmiddle')

  show(form, 'work', type === WarehouseFit && visit.hasLiveStock, 'wmsfitcop')
  show(form, 'work', type === Swap, 'swapfromposition')
  mark(form, 'work', type === Swap, 'swapfromposition')
  mark(form, 'work', type !== QuickInspection, ...tyreFields)
  if (takesWrenchNumber(form) && !work.values.torquewrenchnumber) {
    await set(form, 'work', 'torquewrenchnumber', visit.wrenchNumber)
  }
  show(form, 'work', false, ...repairFields)
  applyVehicleType(form)
  form.previousWorktype = type
  for (const part of ['work', 'removed'] as const) await PopulateCasingStockIdDropdown(form, part)
}

const optionalInAudit = [
  'pattern',
  'loadindex',
  'speedrating',
  'neworremould',
  'serialnumber',
  'treaddepthouter',
  'treaddepthmiddle',
  'treaddepthinner',
] as const
const optionalInIndividual = [
  ...optionalInAudit,
  'size',
  'brand',
  'plyrating',
  'dotcode',
  'pressure',
  'pressureafter',
] as const

/** Fits the form to a job that is an inspection. The work at each of its wheels is a full inspection. */
export async function setUpInspection(form: WheelForm) {
  const { inspection } = form.visit
  await set(form, 'work', 'worktype', FullInspection)
  show(form, 'work', false, 'changewheelposition', 'wheelnuttorque', 'torquetag', 'torquewrenchnumber')
  await ClearGoodsAndServicesSelections(form)
  mark(form, 'work', false, 'worktype', ...(inspection === 'audit' ? optionalInAudit : optionalInIndividual))
  show(form, 'work', true, 'followupworkrequired')
  if (inspection === 'individual') show(form, 'work', true, 'createfollowupjob')
}
