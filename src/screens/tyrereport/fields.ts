import type { FieldRulesOfType } from '@/vehicles/type'

export interface FieldRules {
  /** Null if no rules are in force. */
  vehicleType: FieldRulesOfType | null
  /** In an audit the form stays as it is built, but for hidden columns and the fields with `isRuledInAudit`. */
  isAudit: boolean
}

interface BuiltField {
  setting: keyof FieldRulesOfType
  /** It has the sign of a required field. */
  isMarked?: true
  /** The report can't be saved without it. */
  isNeeded?: true
  /**
   * A column of the sheet. The vehicle type can hide it even in an audit. Other fields stand in the dialog of the tyre.
   */
  isColumn?: true
  /** The vehicle type says in an audit too whether the report can be saved without it. */
  isRuledInAudit?: true
}

/** The form as it is without the rules of a vehicle type. */
const builtFields = {
  treadDepthInner: { setting: 'TreadDepthInner', isColumn: true, isMarked: true },
  treadDepthMiddle: { setting: 'TreadDepthMiddle', isColumn: true, isMarked: true },
  treadDepthOuter: { setting: 'TreadDepthOuter', isColumn: true, isMarked: true },
  pressure: { setting: 'Pressure', isColumn: true, isMarked: true },
  pressureAfter: { setting: 'pressureAfter', isColumn: true, isMarked: true },
  isRegrooved: { setting: 'Regrooved', isColumn: true },
  TyreServiceable: { setting: 'TyreServiceable', isColumn: true, isMarked: true, isRuledInAudit: true },
  tyreCondition: { setting: 'TyreCondition', isColumn: true, isMarked: true, isNeeded: true },
  brand: { setting: 'Brand', isMarked: true, isRuledInAudit: true },
  size: { setting: 'Size', isMarked: true, isRuledInAudit: true },
  pattern: { setting: 'Pattern', isMarked: true, isRuledInAudit: true },
  loadindex: { setting: 'loadIndex', isMarked: true, isRuledInAudit: true },
  speedrating: { setting: 'speedRating', isMarked: true, isRuledInAudit: true },
  neworremould: { setting: 'NewOrRemould', isMarked: true, isRuledInAudit: true },
  plyrating: { setting: 'plyRating', isRuledInAudit: true },
  dotcode: { setting: 'dotCode', isRuledInAudit: true },
} satisfies Record<string, BuiltField>

export type Field = keyof typeof builtFields

export const isField = (name: string): name is Field => name in builtFields

// The values of a vehicle type's settings.
const needed = 0
const optional = 1
const hidden = 2

/** Tells whether a field is shown, marked as required, and needed when the report is saved. */
export function stateOf(field: Field, { vehicleType, isAudit }: FieldRules) {
  const { setting, isMarked, isNeeded, isColumn, isRuledInAudit }: BuiltField = builtFields[field]
  const state = vehicleType?.[setting]
  const isRuled = !isAudit && (state === needed || state === optional || state === hidden)
  const isShown = field === 'brand' || state !== hidden || (isAudit && !isColumn)
  const keepsMark = field === 'brand' || field === 'isRegrooved'
  return {
    isShown,
    isMarked: isRuled && !keepsMark ? state === needed : isMarked === true,
    isNeeded: isShown && (isRuled || isRuledInAudit ? state === needed : isNeeded === true),
  }
}
