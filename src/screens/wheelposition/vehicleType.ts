import { WorkItemType } from '@/database/kinds'
import type { Key, Part } from './fields'
import { mark, show, type Visit, type WheelForm } from './form'

type Setting = Exclude<keyof NonNullable<Visit['vehicleType']>, 'vehicleTypeId' | 'vehicleTypeName'>

/** The states that a field can have for a type of vehicle. Any other state changes nothing. */
const demanded = 0
const optional = 1
const hidden = 2
type State = typeof demanded | typeof optional | typeof hidden

/** Marks the field or hides it. What the type of the work has hidden stays hidden. */
function apply<Of extends Part>(form: WheelForm, part: Of, state: State, key: Key<Of>) {
  mark(form, part, state === demanded, key)
  if (state === hidden) show(form, part, false, key)
}

/** Marks the field and shows or hides it, whatever the type of the work has done. */
function applyAndShow<Of extends Part>(form: WheelForm, part: Of, state: State, key: Key<Of>) {
  mark(form, part, state === demanded, key)
  show(form, part, state !== hidden, key)
}

type SharedKey = Key<'work'> & Key<'removed'>

function applyToBothTyres(form: WheelForm, state: State, key: SharedKey) {
  apply(form, 'work', state, key)
  apply(form, 'removed', state, key)
}

function applyAndShowForBothTyres(form: WheelForm, state: State, key: SharedKey) {
  applyAndShow(form, 'work', state, key)
  applyAndShow(form, 'removed', state, key)
}

function hideOnly(form: WheelForm, state: State, key: Key<'work'>) {
  if (state === hidden) show(form, 'work', false, key)
}

const { TyreFit, TyreRemoval, Repair, QuickInspection } = WorkItemType

const hiddenForRemoval = (state: State, workType: number | null) => (workType === TyreRemoval ? hidden : state)
const optionalForRemoval = (state: State, workType: number | null) =>
  workType === TyreRemoval && state === demanded ? optional : state

type Rule = (form: WheelForm, state: State, workType: number | null) => void

/** The rules run in this order. Where two of them decide on the same field, the later one counts. */
const rules: Record<Setting, Rule> = {
  Barcode: (form, state) => apply(form, 'work', state, 'barcode'),
  Brand: (form, state) => apply(form, 'work', state, 'brand'),
  NewOrRemould: (form, state) => applyToBothTyres(form, state, 'neworremould'),
  Pattern: (form, state) => applyToBothTyres(form, state, 'pattern'),
  Pressure: (form, state, workType) => applyAndShow(form, 'work', hiddenForRemoval(state, workType), 'pressure'),
  Regrooved: (form, state) => hideOnly(form, state, 'hasbeenregrooved'),
  SerialNumber: (form, state) => applyToBothTyres(form, state, 'serialnumber'),
  Size: (form, state) => applyToBothTyres(form, state, 'size'),
  ThirtyMinReTorque: (form, state) => hideOnly(form, state, '30MinRetorque'),
  TorquedTo: (form, state, workType) => apply(form, 'work', optionalForRemoval(state, workType), 'wheelnuttorque'),
  TorqueTagNumber: (form, state, workType) => apply(form, 'work', hiddenForRemoval(state, workType), 'torquetag'),
  TorqueWrenchNumber: (form, state, workType) =>
    apply(form, 'work', optionalForRemoval(state, workType), 'torquewrenchnumber'),
  TreadDepthInner: (form, state) => applyToBothTyres(form, state, 'treaddepthinner'),
  TreadDepthMiddle: (form, state) => applyToBothTyres(form, state, 'treaddepthmiddle'),
  TreadDepthOuter: (form, state) => applyToBothTyres(form, state, 'treaddepthouter'),
  WheelRemoved: (form, state) => hideOnly(form, state, 'wheelremoved'),
  loadIndex: (form, state) => applyToBothTyres(form, state, 'loadindex'),
  speedRating: (form, state) => applyToBothTyres(form, state, 'speedrating'),
  dotCode: (form, state) => applyAndShowForBothTyres(form, state, 'dotcode'),
  plyRating: (form, state) => applyAndShowForBothTyres(form, state, 'plyrating'),
  pressureAfter: (form, state, workType) =>
    applyAndShow(form, 'work', hiddenForRemoval(state, workType), 'pressureafter'),
  TyreCondition: (form, state) => applyAndShowForBothTyres(form, state, 'tyrecondition'),
  DamageReason(form, state, workType) {
    const isRepair = workType === Repair
    applyAndShow(form, 'work', isRepair ? state : hidden, 'repairreason')
    show(form, 'work', isRepair && state !== hidden, 'damagesize')
    // Only a fit can demand the reason of the removed tyre. With other work a demanded reason is hidden instead.
    const isHiddenForRemoved = isRepair || (state === demanded && workType !== TyreFit)
    applyAndShow(form, 'removed', isHiddenForRemoved ? hidden : state, 'removalreason')
  },
  DamageSize(form, state, workType) {
    const isForWork = workType === Repair || workType === TyreRemoval
    applyAndShow(form, 'work', isForWork ? state : hidden, 'damagesize')
    applyAndShow(form, 'removed', workType === TyreFit ? state : hidden, 'damagesize')
  },
  TyreServiceable: (form, state, workType) =>
    show(form, 'work', state !== hidden && workType !== TyreFit, 'serviceable'),
  RepairType: (form, state, workType) => applyAndShow(form, 'work', workType === Repair ? state : hidden, 'repairtype'),
}

const orderedRules = Object.entries(rules) as [Setting, Rule][]

/** Applies the field rules of the vehicle's type. They override what the type of the work has marked and shown. */
export function applyVehicleType(form: WheelForm) {
  const { settings, inspection, vehicleType } = form.visit
  const workType = form.work.values.worktype
  if (!settings.EnableVehicleTypes) return
  if (inspection === 'audit' || workType === QuickInspection) {
    mark(form, 'work', false, 'wheelnuttorque')
    return
  }
  for (const [setting, rule] of orderedRules) {
    const state = vehicleType?.[setting]
    if (state === demanded || state === optional || state === hidden) rule(form, state, workType)
  }
}
