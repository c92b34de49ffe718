import { WorkItemType } from '@/database/kinds'
import { roundStringNumber } from '@/jobs/rounding'
import { chooseTyre } from '@/reference/tyreCascade'
import { PopulateCasingStockIdDropdown, suggestedBarcode } from './casings'
import { emptyValues, fieldsOf, type Field, type Key, type Part, type Values } from './fields'
import {
  good,
  hasOtherReason,
  isIdentity,
  isInspection,
  mark,
  mostOf,
  partOf,
  show,
  SWAP,
  takesWrenchNumber,
  tyreOf,
  tyreRules,
  type WheelForm,
} from './form'
import { torqueEntered } from './photos'
import { emptiedWithoutRemovedTyre } from './products'
import { fittedStock } from './stock'
import { applyVehicleType } from './vehicleType'

const isSame = (one: unknown, other: unknown) => one === other || JSON.stringify(one) === JSON.stringify(other)

/**
 * The one way in which a value changes, for the fitter and for the rules alike: what depends on it has followed when
 * this resolves. Only stored work is put in without it.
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
    await changes[part][key]?.(form)
  }
  states[key].isMissing = false
}

const taken = { number: /^\d*\.?\d*$/, digits: /^\d*$/ }

/** While the fitter types. What makes no number does not get in, and what is too long is cut. */
export function type<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>, text: string) {
  const { values, states } = partOf(form, part)
  const { kind, ceiling } = fieldsOf[part][key] as Field
  const typed = kind === 'number' ? text.replace(',', '.') : text
  if ((kind === 'number' || kind === 'digits') && !taken[kind].test(typed)) return
  Object.assign(values, {
    [key]: ceiling !== undefined && Number(typed) > ceiling ? String(ceiling) : typed.slice(0, mostOf(form, part, key)),
  })
  states[key].isMissing = false
}

/** When the fitter leaves a field in which he has typed. */
export async function entered<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>) {
  const { rounded } = fieldsOf[part][key] as Field
  const values = partOf(form, part).values as Record<string, unknown>
  if (rounded) values[key] = roundStringNumber(values[key] as string, ...rounded, true) ?? ''
  await changes[part][key]?.(form)
}

/** Ticks a service or a good, or takes the tick away. */
export async function setSupplied(form: WheelForm, side: 'goods' | 'services', type: number, isTicked: boolean) {
  form[side] = [...form[side].filter(other => other !== type), ...(isTicked ? [type] : [])]
  if (type === good.extension && !isTicked) await set(form, 'work', 'extensiontype', null)
}

type Change = (form: WheelForm) => void | Promise<void>

const forgetOtherReason =
  (part: Part): Change =>
  form =>
    hasOtherReason(form, part) ? undefined : set(form, part, 'othertyreremovalreason', '')

const suggestBarcode =
  (part: Part): Change =>
  form =>
    set(form, part, 'casingbarcode', form[part].values.nocasingbarcode ? suggestedBarcode() : '')

async function emptyRemoved(form: WheelForm, keys: readonly Key<'removed'>[]) {
  const none = emptyValues('removed')
  for (const key of keys) await set(form, 'removed', key, none[key])
}

/** Each new Yes counts from now. */
function retorque({ work, retorque }: WheelForm) {
  const now = work.values['30MinRetorque'] ? new Date().toISOString() : null
  Object.assign(retorque, { original: now, current: now })
}

/** What follows when a value has changed. */
export const changes: { readonly [Of in Part]: { readonly [Name in Key<Of>]?: Change } } = {
  work: {
    worktype: changeWorkType,
    tyreremovalreason: forgetOtherReason('work'),
    nocasingbarcode: suggestBarcode('work'),
    casingdestination: form => PopulateCasingStockIdDropdown(form, 'work'),
    '30MinRetorque': retorque,
    wheelremoved: form =>
      mark(form, 'work', form.work.values.wheelremoved === true && form.visit.inspection === null, 'wheelnuttorque'),
    wheelnuttorque: ({ typedPhotos, work, visit }) =>
      torqueEntered(typedPhotos, work.values.wheelnuttorque, visit.settings),
    async notyreremoved(form) {
      if (!form.work.values.notyreremoved) return
      await emptyRemoved(form, emptiedWithoutRemovedTyre)
      form.lacksRemovedTyre = false
    },
  },
  removed: {
    tyreremovalreason: forgetOtherReason('removed'),
    nocasingbarcode: suggestBarcode('removed'),
    casingdestination: form => PopulateCasingStockIdDropdown(form, 'removed'),
  },
}

const { TyreRemoval, FullInspection, WarehouseFit, Repair, QuickInspection } = WorkItemType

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
const followUp = ['followupworkrequired', 'createfollowupjob', 'workpriority', 'worktodo'] as const
const identity = ['size', 'brand', 'pattern', 'neworremould', 'serialnumber', 'loadindex', 'speedrating'] as const
/** Only the type of the vehicle shows them. */
const repairFields = ['damagesize', 'repairtype', 'repairreason'] as const
const outerDepths = ['treaddepthouter', 'treaddepthinner'] as const

/** What a tyre was before it came off stays, but for the fields that the work itself has then. */
const emptiedByRemoval = [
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

/** The form takes the shape of the chosen type. What comes later overrides what came before. */
async function changeWorkType(form: WheelForm) {
  const { visit, work, previousWorktype: before, shows } = form
  const type = work.values.worktype
  const isRemoval = type === TyreRemoval

  // With the first type a tyre that stands at the wheel already stays.
  if (visit.hasLiveStock && (before !== null || !fittedStock(form))) await set(form, 'work', 'brand', null)
  if (before !== null) {
    visit.notice('modal_checktyredetail')
    if (isInspection(before) && !isInspection(type)) {
      for (const key of ['followupworkrequired', 'createfollowupjob'] as const) await set(form, 'work', key, false)
      for (const key of ['workpriority', 'worktodo'] as const) await set(form, 'work', key, null)
    }
  }
  shows.removedTyre = !isRemoval && !isInspection(type) && type !== Repair

  if (isRemoval || isInspection(type) || type === SWAP) await ClearGoodsAndServicesSelections(form)
  show(form, 'work', isRemoval, ...removalFields)
  show(form, 'work', isRemoval && visit.hasLiveStock, 'nocasingbarcode')
  show(form, 'work', !isRemoval, ...fittingFields)
  mark(form, 'work', isRemoval, 'tyreremovalreason', 'casingdestination', ...outerDepths)
  if (isRemoval) {
    await emptyRemoved(form, emptiedByRemoval)
  } else {
    await set(form, 'work', 'tyreremovalreason', [])
    await set(form, 'work', 'casingdestination', null)
  }

  shows.services = shows.goods = !isInspection(type)
  show(form, 'work', isInspection(type), ...followUp)
  if (isInspection(type)) mark(form, 'work', type === FullInspection, ...outerDepths, 'treaddepthmiddle')

  show(form, 'work', type === WarehouseFit && visit.hasLiveStock, 'wmsfitcop')
  show(form, 'work', type === SWAP, 'swapfromposition')
  mark(form, 'work', type === SWAP, 'swapfromposition')
  mark(form, 'work', type !== QuickInspection, ...identity)
  if (takesWrenchNumber(form) && !work.values.torquewrenchnumber)
    await set(form, 'work', 'torquewrenchnumber', visit.wrenchNumber)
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
const optionalAlone = [
  ...optionalInAudit,
  'size',
  'brand',
  'plyrating',
  'dotcode',
  'pressure',
  'pressureafter',
] as const

/** An inspection is a full one at every wheel: its type is fixed. */
export async function inspectOnly(form: WheelForm) {
  const { inspection } = form.visit
  await set(form, 'work', 'worktype', FullInspection)
  show(form, 'work', false, 'changewheelposition', 'wheelnuttorque', 'torquetag', 'torquewrenchnumber')
  await ClearGoodsAndServicesSelections(form)
  mark(form, 'work', false, 'worktype', ...(inspection === 'audit' ? optionalInAudit : optionalAlone))
  show(form, 'work', true, 'followupworkrequired')
  if (inspection === 'individual') show(form, 'work', true, 'createfollowupjob')
}
