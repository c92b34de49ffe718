import { reactive } from 'vue'
import { WorkItemType } from '@/database/kinds'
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
import { fittedStock, ofKind, stockAt, type StockState } from './stock'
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

const { TyreFit, TyreRemoval, WarehouseFit, Repair, FullInspection, QuickInspection } = WorkItemType
export const SWAP = 25

/** What does not change while the wheel is open. */
export interface Visit {
  settings: CompanySettings
  hasLiveStock: boolean
  /** Of one the type of the work is fixed. Null for a job that is no inspection. */
  inspection: Inspection | null
  isPhone: boolean
  /** The wheel in hand. */
  position: string
  /** Its field rules; null where none are in force. */
  vehicleType: FieldRulesOfType | null
  /** Of the form: each has an order of its own. */
  family: 'default' | 'agricultural' | 'plant'
  /** As the catalogue has them, in the order of the form. */
  services: readonly Choice[]
  goods: readonly Choice[]
  /** Whether the fleet has further work made from an inspection. */
  mayFollowUp: boolean
  /** The fitter's own, from the settings of the device. */
  wrenchNumber: string
  /** Tells the fitter something. Nobody waits for it. */
  notice: (text: 'modal_checktyredetail' | 'warning_nocasingstockids') => void
  /** Whether the stock at the wheel may go back to the van. */
  mayReturnStock: (question: 'text_changeworktype' | 'text_changefitcop') => Promise<boolean>
}

interface PartOfForm<Of extends Part> extends Omit<ChosenTyre, 'values'> {
  values: Values<Of>
  states: Record<Key<Of>, FieldState>
}

/** The work at one wheel, while it is being entered. */
export interface WheelForm extends StockState {
  visit: Visit
  work: PartOfForm<'work'>
  removed: PartOfForm<'removed'>
  /** What stands or goes as a whole. */
  shows: { services: boolean; goods: boolean; removedTyre: boolean }
  goods: number[]
  /** Without the retorque, which has a switch of its own. */
  services: number[]
  retorque: { original: string | null; current: string | null }
  previousWorktype: number | null
  /** With what is stored of it, or with what the fitted tyre is. */
  isRemovedTyreFilled: boolean
  /** The last save missed something of the removed tyre. */
  lacksRemovedTyre: boolean
  missingPhotos: PhotoKind[]
  /** The last save missed stock for goods or services. */
  lacksStock: boolean
  /** The warehouse's lines for casings, of the size for which they were read. */
  casingStockIds: Record<Part, { size: Choice['value'] | null; lines: Choice[] }>
  /** Those without a kind wait for the save. */
  plainPhotos: PlainPhotos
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

/** The fitter's own number is filled in, where he has set one. */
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
export const good = { extension: 16, flap: 19, tube: 20, wheel: 23 } as const

export const OTHER_REASON = 14
export const hasOtherReason = (form: WheelForm, part: Part) =>
  form[part].values.tyreremovalreason.includes(OTHER_REASON)

/** The part of the form that has the tyre that came off, by the type of the work. */
export function removedPart({ work }: WheelForm): Part | null {
  const type = work.values.worktype
  return type === TyreRemoval ? 'work' : type === TyreFit || type === WarehouseFit || type === SWAP ? 'removed' : null
}

/** Whether the warehouse makes a casing of it; null until the fitter says where it goes. */
export function becomesCasing(form: WheelForm, part: Part): boolean | null {
  const { casingdestination } = form[part].values
  if (!form.stock || removedPart(form) !== part) return false
  return casingdestination === null ? null : form.stock.wmsCasingDestinations.includes(casingdestination)
}

/** A tyre of the warehouse is fitted. */
export const fitsStock = ({ stock, work: { values } }: WheelForm) =>
  stock !== null && (values.worktype === TyreFit || (values.worktype === WarehouseFit && values.wmsfitcop === true))

/** Whether stock can be put at the wheel. */
export const showsStock = ({ stock, visit, work }: WheelForm) =>
  stock !== null && visit.inspection === null && !isInspection(work.values.worktype)

type Condition = (form: WheelForm) => boolean
type Conditions = { readonly [Of in Part]: { readonly [Name in Key<Of>]?: Condition } }

/** What it takes to show a field, beside the type of the work and of the vehicle. */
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

/** Work asks for the answer, an inspection does not; a type of vehicle can do without it. */
const isAnswerAsked = ({ work, visit }: WheelForm, setting: 'WheelRemoved' | 'ThirtyMinReTorque') =>
  !isInspection(work.values.worktype) && (!visit.vehicleType || visit.vehicleType[setting] === 0)

/** Whether what has no mark must be given. */
const askedWhen: Conditions = {
  work: {
    wmsfitcop: ({ visit }) => visit.hasLiveStock,
    '30MinRetorque': form => isAnswerAsked(form, 'ThirtyMinReTorque'),
    wheelremoved: form => form.visit.inspection !== 'audit' && isAnswerAsked(form, 'WheelRemoved'),
    serviceable: ({ visit }) => visit.inspection !== 'audit' && visit.vehicleType?.TyreServiceable === 0,
    casingbarcode: form => becomesCasing(form, 'work') !== false,
  },
  removed: {
    /** Where a tyre of the warehouse is fitted, the other one mostly goes there. */
    casingbarcode: form => becomesCasing(form, 'removed') ?? fitsStock(form),
  },
}

/** Whether its details are asked for, and stored. */
export const hasRemovedTyre = ({ shows, work }: WheelForm) => shows.removedTyre && !work.values.notyreremoved

export const isShown = <Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean =>
  partOf(form, part).states[key].isShown && (shownWhen[part][key]?.(form) ?? true)

/** The catalogue can have filled the field meanwhile. */
export const isMissing = <Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean =>
  partOf(form, part).states[key].isMissing && !(isIdentity(key) && form[part].values[key] !== null)

/** Nothing that is hidden ever is. */
export function isDemanded<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean {
  const asked = askedWhen[part][key]
  return isShown(form, part, key) && (asked ? asked(form) : partOf(form, part).states[key].isMarked)
}

/** A casing keeps the number that it has had. */
const hasSerialNumber = (form: WheelForm) =>
  ofKind(stockAt(form), 'casing').some(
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

/** The characters that a field takes. Most forms keep their notes short. */
export function mostOf<Of extends Part>({ visit }: WheelForm, part: Of, key: Key<Of>) {
  const isFree = key === 'additionaldetails' && (part === 'work' ? visit.family !== 'default' : visit.isPhone)
  return isFree ? undefined : (fieldsOf[part][key] as Field).most
}

/** What can't be changed now. */
export function isLocked<Of extends Part>(form: WheelForm, part: Of, key: Key<Of>): boolean {
  const { work, removed, visit } = form
  if (isIdentity(key))
    return (
      (part === 'work' && work.values.worktype === null) || isTyreLocked(tyreOf(form, part), key, tyreRules(form, part))
    )
  if (key === 'worktype') return visit.inspection !== null
  if (key === 'createfollowupjob') return !visit.mayFollowUp
  if (key === 'serialnumber') return part === 'work' && hasSerialNumber(form)
  if (key === 'casingbarcode') return (part === 'work' ? work : removed).values.nocasingbarcode
  return false
}

/** What the fitter has entered, with what has followed from it. The rest is read anew when the wheel opens. */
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
