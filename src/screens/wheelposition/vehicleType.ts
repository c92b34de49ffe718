import { WorkItemType } from '@/database/kinds'
import type { Key, Part } from './fields'
import { mark, show, type Visit, type WheelForm } from './form'

type Setting = Exclude<keyof NonNullable<Visit['vehicleType']>, 'vehicleTypeId' | 'vehicleTypeName'>

/** 0 must be given, 1 may be, 2 is not shown. Any other state changes nothing. */
type State = 0 | 1 | 2

function apply<Of extends Part>(form: WheelForm, part: Of, state: State, ...keys: Key<Of>[]) {
  mark(form, part, state === 0, ...keys)
  if (state === 2) show(form, part, false, ...keys)
}
/** It is shown by the settings alone. */
function applyAndShow<Of extends Part>(form: WheelForm, part: Of, state: State, ...keys: Key<Of>[]) {
  mark(form, part, state === 0, ...keys)
  show(form, part, state !== 2, ...keys)
}

type Rule = (form: WheelForm, state: State, workType: number | null) => void

/** Of the fitted tyre, and of the removed one where it has the field too. */
const field =
  (key: Key<'work'>, removed?: Key<'removed'>, applied = apply): Rule =>
  (form, state) => {
    applied(form, 'work', state, key)
    if (removed) applied(form, 'removed', state, removed)
  }
const shownField = (key: Key<'work'> & Key<'removed'>) => field(key, key, applyAndShow)
const hiding =
  (key: Key<'work'>): Rule =>
  (form, state) => {
    if (state === 2) show(form, 'work', false, key)
  }
const unlessRemoved =
  (key: Key<'work'>): Rule =>
  (form, state, workType) =>
    applyAndShow(form, 'work', workType === TyreRemoval ? 2 : state, key)
const torque =
  (key: Key<'work'>): Rule =>
  (form, state, workType) =>
    apply(form, 'work', workType === TyreRemoval && state === 0 ? 1 : state, key)

const { TyreFit, TyreRemoval, Repair, QuickInspection } = WorkItemType

/** In their order: a later one has the last word on what both rule. */
const rules: Record<Setting, Rule> = {
  Barcode: field('barcode'),
  Brand: field('brand'),
  NewOrRemould: field('neworremould', 'neworremould'),
  Pattern: field('pattern', 'pattern'),
  Pressure: unlessRemoved('pressure'),
  Regrooved: hiding('hasbeenregrooved'),
  SerialNumber: field('serialnumber', 'serialnumber'),
  Size: field('size', 'size'),
  ThirtyMinReTorque: hiding('30MinRetorque'),
  TorquedTo: torque('wheelnuttorque'),
  TorqueTagNumber: (form, state, workType) => apply(form, 'work', workType === TyreRemoval ? 2 : state, 'torquetag'),
  TorqueWrenchNumber: torque('torquewrenchnumber'),
  TreadDepthInner: field('treaddepthinner', 'treaddepthinner'),
  TreadDepthMiddle: field('treaddepthmiddle', 'treaddepthmiddle'),
  TreadDepthOuter: field('treaddepthouter', 'treaddepthouter'),
  WheelRemoved: hiding('wheelremoved'),
  loadIndex: field('loadindex', 'loadindex'),
  speedRating: field('speedrating', 'speedrating'),
  dotCode: shownField('dotcode'),
  plyRating: shownField('plyrating'),
  pressureAfter: unlessRemoved('pressureafter'),
  TyreCondition: shownField('tyrecondition'),
  DamageReason(form, state, workType) {
    applyAndShow(form, 'work', workType === Repair ? state : 2, 'repairreason')
    show(form, 'work', workType === Repair && state !== 2, 'damagesize')
    applyAndShow(
      form,
      'removed',
      workType === Repair || (state === 0 && workType !== TyreFit) ? 2 : state,
      'removalreason',
    )
  },
  DamageSize(form, state, workType) {
    applyAndShow(form, 'work', workType === Repair || workType === TyreRemoval ? state : 2, 'damagesize')
    applyAndShow(form, 'removed', workType === TyreFit ? state : 2, 'damagesize')
  },
  TyreServiceable: (form, state, workType) => show(form, 'work', state !== 2 && workType !== TyreFit, 'serviceable'),
  RepairType: (form, state, workType) => applyAndShow(form, 'work', workType === Repair ? state : 2, 'repairtype'),
}

const inOrder = Object.entries(rules) as [Setting, Rule][]

/** Has the last word on what the type of the work has marked and shown. */
export function applyVehicleType(form: WheelForm) {
  const { settings, inspection, vehicleType } = form.visit
  const workType = form.work.values.worktype
  if (!settings.EnableVehicleTypes) return
  if (inspection === 'audit' || workType === QuickInspection) {
    mark(form, 'work', false, 'wheelnuttorque')
    return
  }
  for (const [setting, rule] of inOrder) {
    const state = vehicleType?.[setting]
    if (state === 0 || state === 1 || state === 2) rule(form, state, workType)
  }
}
