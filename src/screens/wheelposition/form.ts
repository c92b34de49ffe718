import { reactive } from 'vue'
import { RemovalReason, WorkItemType } from '@/database/kinds'
import type { Choice } from '@/database/query'
import { isSet } from '@/database/text'
import type { Inspection } from '@/jobs/kind'
import {
  identityFields,
  isLocked as isTyreLocked,
  noTyre,
  type ChosenTyre,
  type IdentityField,
  type TyreRules,
} from '@/reference/tyreCascade'
import type { CompanySettings } from '@/server/companySettings'
import { agreesWithStock } from '@/stock/knownTyre'
import type { FieldRulesOfType } from '@/vehicles/type'
import type { PhotoKind, TypedPhotos } from './photoKinds'
import type { PlainPhotos } from './photos'
import { fittedStock, filterByKind, stockAtWheel, type StockState } from './stock'
import {
  emptyValues,
  fieldsOf,
  firstStates,
  type Field,
  type FieldState,
  type Key,
  type Part,
  type Values,
} from './fields'

const { TyreFit, TyreRemoval, WarehouseFit, Swap, Repair, FullInspection, QuickInspection } = WorkItemType

/** What stays the same while the wheel is open. */
export interface Visit {
  settings: CompanySettings
  hasLiveStock: boolean
  /** In an inspection the type of the work is fixed. Null means that the job is no inspection. */
  inspection: Inspection | null
  isPhone: boolean
  /** The position of the current wheel. */
  position: string
  /** The field rules of the vehicle's type. Null means that none are in force. */
  vehicleType: FieldRulesOfType | null
  /** The family of vehicles, which decides on the form's layout. "default" means road vehicles. */
  family: 'default' | 'agricultural' | 'plant'
  /** The services that can be ticked, in the order of the form. */
  services: readonly Choice[]
  goods: readonly Choice[]
  /** Whether the fleet allows follow-up work. */
  mayFollowUp: boolean
  /** The fitter's own torque wrench, from the settings of the device. */
  wrenchNumber: string
  /** Shows a message and does not wait until the fitter has closed it. */
  tellFitter: (text: 'modal_checktyredetail' | 'warning_nocasingstockids') => void
  /** Asks the fitter whether the stock at the wheel may go back to the van. */
  mayReturnStock: (question: 'text_changeworktype' | 'text_changefitcop') => Promise<boolean>
}

interface PartOfForm<Of extends Part> extends Omit<ChosenTyre, 'values'> {
  values: Values<Of>
  states: Record<Key<Of>, FieldState>
}

/** The work at one wheel, while the fitter enters it. */
export interface WheelForm extends StockState {
  visit: Visit
  work: PartOfForm<'work'>
  removed: PartOfForm<'removed'>
  /** Groups of the form that are shown or hidden as a whole. */
  shows: { services: boolean; goods: boolean; removedTyre: boolean }
  goods: number[]
  /** The ticked services. The retorque is not among them, since it is the field `30MinRetorque`. */
  services: number[]
  /** When the fitter asked for a retorque, and the time that he has put in its place. */
  retorque: { original: string | null; current: string | null }
  previousWorktype: number | null
  /** The removed tyre was filled in from the stored work or from the fitted tyre. This happens once. */
  isRemovedTyreFilled: boolean
  /** The last save missed details or photos of the removed tyre. */
  lacksRemovedTyre: boolean
  missingPhotos: PhotoKind[]
  /** The last save missed stock, such as that for a ticked good or service. */
  lacksStock: boolean
  /** The stock lines that the warehouse has for casings, and the tyre size for which they were read. */
  casingStockIds: Record<Part, { size: Choice['value'] | null; lines: Choice[] }>
  /** Photos of the whole wheel. A new one is stored by the save. */
  plainPhotos: PlainPhotos
  /** Photos of one kind each, such as those of the tread. They are stored as they are taken. */
  typedPhotos: TypedPhotos
}

const newPart = <Of extends Part>(part: Of, { isPhone, family }: Visit): PartOfForm<Of> => ({
  ...noTyre(),
  values: emptyValues(part),
  states: firstStates(part, isPhone, family === 'default'),
})

export const newForm = (visit: Visit, read: Pick<WheelForm, 'plainPhotos' | 'typedPhotos' | 'stock'>): WheelForm =>
  reactive({
    visit,
    work: newPart('work', visit),
    removed: { ...newPart('removed', visit), isObsolete: false },
    shows: { services: true, goods: true, removedTyre: false },
    goods: [],
    services: [],
    retorque: { original: null, current: null },
    previousWorktype: null,
    isRemovedTyreFilled: false,
    lacksRemovedTyre: false,
    missingPhotos: [],
    lacksStock: false,
    casingStockIds: { work: { size: null, lines: [] }, removed: { size: null, lines: [] } },
    chosenStock: [],
    ancillaryStockToRemove: [],
    ...read,
  })

/** Tells whether the fitter's own wrench number is filled in for this type of work. */
export const takesWrenchNumber = ({ work }: WheelForm) =>
  ([TyreFit, WarehouseFit, Repair] as (number | null)[]).includes(work.values.worktype)

export const isInspection = (type: number | null) => type === FullInspection || type === QuickInspection

export const partOf = <Of extends Part>(form: WheelForm, part: Of) => form[part] as unknown as PartOfForm<Of>

export function show<Of extends Part>(form: WheelForm, part: Of, isShown: boolean, ...keys: Key<Of>[]) {
  for (const key of keys) partOf(form, part).states[key].isShown = isShown
}
export function mark<Of extends Part>(form: WheelForm, part: Of, isMarked: boolean, ...keys: Key<Of>[]) {
  for (const key of keys) partOf(form, part).states[key].isMarked = isMarked
}

export const service = { regroove: WorkItemType.Regroove, retorque: WorkItemType.Retorque }
export const good = {
  extension: WorkItemType.Extension,
  flap: WorkItemType.Flap,
  tube: WorkItemType.Tube,
  wheel: WorkItemType.Wheel,
}

export const hasOtherReason = (form: WheelForm, part: Part) =>
  form[part].values.tyreremovalreason.includes(RemovalReason.Other)

/** Gives the part of the form that describes the tyre that came off. Null means that the work removes no tyre. */
export function partOfRemovedTyre({ work }: WheelForm): Part | null {
  const type = work.values.worktype
  if (type === TyreRemoval) return 'work'
  return type === TyreFit || type === WarehouseFit || type === Swap ? 'removed' : null
}

/**
 * Tells whether the removed tyre becomes a casing of the warehouse. Null means that its destination is not chosen yet.
 */
export function becomesCasing(form: WheelForm, part: Part): boolean | null {
  const { casingdestination } = form[part].values
  if (!form.stock || partOfRemovedTyre(form) !== part) return false
  return casingdestination === null ? null : form.stock.wmsCasingDestinations.includes(casingdestination)
}

/** Tells whether the work fits a tyre from the warehouse's stock. */
export const fitsStock = ({ stock, work: { values } }: WheelForm) =>
  stock !== null && (values.worktype === TyreFit || (values.worktype === WarehouseFit && values.wmsfitcop === true))

/** Tells whether the form offers stock for the wheel. */
export const showsStock = ({ stock, visit, work }: WheelForm) =>
  stock !== null && visit.inspection === null && !isInspection(work.values.worktype)

type Condition = (form: WheelForm) => boolean
type Conditions = { readonly [Of in Part]: { readonly [Name in Key<Of>]?: Condition } }

/** Further conditions for showing a field, beside the type of the work and of the vehicle. */
const shownWhen: Conditions = {
  work: {
    wheelpositionoverride: ({ work }) => work.values.changewheelposition,
    '30MinRetorque': ({ shows, visit }) =>
      shows.services && visit.services.some(({ value }) => value === service.retorque),
    othertyreremovalreason: form => hasOtherReason(form, 'work'),
    regroovedto: ({ services }) => services.includes(service.regroove),
    thirdpartycasingbarcode: ({ visit }) => visit.family === 'default',
    createfollowupjob: ({ work, visit }) => work.values.followupworkrequired || visit.inspection === 'individual',
    worktodo: ({ work, visit }) => work.values.followupworkrequired && visit.mayFollowUp,
    workpriority: ({ work }) => work.values.createfollowupjob,
    notyreremoved: ({ shows }) => shows.removedTyre,
    extensiontype: ({ goods }) => goods.includes(good.extension),
    casingstockid: form => becomesCasing(form, 'work') !== false,
  },
  removed: {
    othertyreremovalreason: form => hasOtherReason(form, 'removed'),
    casingstockid: form => becomesCasing(form, 'removed') === true,
    thirdpartycasingbarcode: ({ visit }) => visit.family === 'default',
  },
}

/** An inspection needs no answer, and neither does work on a type of vehicle whose rules don't demand it. */
const isAnswerDemanded = ({ work, visit }: WheelForm, setting: 'WheelRemoved' | 'ThirtyMinReTorque') =>
  !isInspection(work.values.worktype) && (!visit.vehicleType || visit.vehicleType[setting] === 0)

/** Fields that must be filled in under a condition of their own. Their mark does not count. */
const demandedWhen: Conditions = {
  work: {
    wmsfitcop: ({ visit }) => visit.hasLiveStock,
    '30MinRetorque': form => isAnswerDemanded(form, 'ThirtyMinReTorque'),
    wheelremoved: form => form.visit.inspection !== 'audit' && isAnswerDemanded(form, 'WheelRemoved'),
    serviceable: ({ visit }) => visit.inspection !== 'audit' && visit.vehicleType?.TyreServiceable === 0,
    casingbarcode: form => becomesCasing(form, 'work') !== false,
  },
  removed: {
    // Before the destination is chosen, a tyre that gives way to the warehouse's stock is expected to go there.
    casingbarcode: form => becomesCasing(form, 'removed') ?? fitsStock(form),
  },
}

/** Tells whether the details of a removed tyre are demanded and stored. */
export const hasRemovedTyre = ({ shows, work }: WheelForm) => shows.removedTyre && !work.values.notyreremoved

export const isShown = <Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean =>
  partOf(form, part).states[key].isShown && (shownWhen[part][key]?.(form) ?? true)

/** Tells whether the last save missed the field and it is still empty. The catalogue can have filled it since then. */
export const isMissing = <Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean =>
  partOf(form, part).states[key].isMissing && !(isIdentity(key) && form[part].values[key] !== null)

/** Tells whether the field must be filled in. A hidden field is never demanded. */
export function isDemanded<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean {
  if (!isShown(form, part, key)) return false
  const condition = demandedWhen[part][key]
  return condition ? condition(form) : partOf(form, part).states[key].isMarked
}

/** Tells whether the serial number is that of a casing at the wheel. The fitter can't change it then. */
const hasSerialNumberOfCasing = (form: WheelForm) =>
  filterByKind(stockAtWheel(form), 'casing').some(
    ({ item }) => isSet(item.casingSerialNumber) && item.casingSerialNumber === form.work.values.serialnumber,
  )

export const tyreOf = (form: WheelForm, part: Part): ChosenTyre => form[part]

export const tyreRules = (form: WheelForm, part: Part): TyreRules => ({
  isShown: field => isShown(form, part, field),
  isFree: field => part === 'removed' && field === 'neworremould',
  hasPattern: form.visit.vehicleType?.Pattern !== 2,
  keepsSize: true,
  isFixed: field => part === 'work' && agreesWithStock(fittedStock(form)?.item, form.work.values, field),
})

export const isIdentity = (key: string): key is IdentityField => (identityFields as readonly string[]).includes(key)

/** Gives how many characters a field takes. Undefined means any number, which some forms allow for the notes. */
export function maxLengthOf<Of extends Part>({ visit }: WheelForm, part: Of, key: Key<Of>) {
  const hasLongNotes = part === 'work' ? visit.family !== 'default' : visit.isPhone
  if (key === 'additionaldetails' && hasLongNotes) return undefined
  return (fieldsOf[part][key] as Field).most
}

/** Tells whether the fitter can't change the field now. */
export function isLocked<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean {
  const { work, removed, visit } = form
  if (isIdentity(key)) {
    const isTooEarly = part === 'work' && work.values.worktype === null
    return isTooEarly || isTyreLocked(tyreOf(form, part), key, tyreRules(form, part))
  }
  if (key === 'worktype') return visit.inspection !== null
  if (key === 'createfollowupjob') return !visit.mayFollowUp
  if (key === 'serialnumber') return part === 'work' && hasSerialNumberOfCasing(form)
  if (key === 'casingbarcode') return (part === 'work' ? work : removed).values.nocasingbarcode
  return false
}

/**
 * What a draft keeps: all that the fitter has entered, and what has followed from it. The rest is read again when the
 * wheel opens.
 */
export const enteredFields = [
  'work',
  'removed',
  'goods',
  'services',
  'retorque',
  'shows',
  'previousWorktype',
  'isRemovedTyreFilled',
  'plainPhotos',
  'chosenStock',
  'ancillaryStockToRemove',
] as const satisfies (keyof WheelForm)[]
