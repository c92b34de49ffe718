import type { FieldRulesOfType } from '@/vehicles/type'

export interface FieldRules {
  /** Null where none are in force. */
  vehicleType: FieldRulesOfType | null
  /** An inspection of an audit keeps the form as it is built, but for columns that are not shown. */
  isAudit: boolean
}

interface Built {
  setting: keyof FieldRulesOfType
  isMarked?: true
  isNeeded?: true
  /** A column, which no inspection shows if its vehicle type has none; the others stand in the form of the tyre. */
  isColumn?: true
  /** It must be given in an audit too, if the vehicle type says so. */
  isAsked?: true
}

/** As built, without a vehicle type that says otherwise. */
const built = {
  treadDepthInner: { setting: 'TreadDepthInner', isColumn: true, isMarked: true },
  treadDepthMiddle: { setting: 'TreadDepthMiddle', isColumn: true, isMarked: true },
  treadDepthOuter: { setting: 'TreadDepthOuter', isColumn: true, isMarked: true },
  pressure: { setting: 'Pressure', isColumn: true, isMarked: true },
  pressureAfter: { setting: 'pressureAfter', isColumn: true, isMarked: true },
  isRegrooved: { setting: 'Regrooved', isColumn: true },
  TyreServiceable: { setting: 'TyreServiceable', isColumn: true, isMarked: true, isAsked: true },
  tyreCondition: { setting: 'TyreCondition', isColumn: true, isMarked: true, isNeeded: true },
  brand: { setting: 'Brand', isMarked: true, isAsked: true },
  size: { setting: 'Size', isMarked: true, isAsked: true },
  pattern: { setting: 'Pattern', isMarked: true, isAsked: true },
  loadindex: { setting: 'loadIndex', isMarked: true, isAsked: true },
  speedrating: { setting: 'speedRating', isMarked: true, isAsked: true },
  neworremould: { setting: 'NewOrRemould', isMarked: true, isAsked: true },
  plyrating: { setting: 'plyRating', isAsked: true },
  dotcode: { setting: 'dotCode', isAsked: true },
} satisfies Record<string, Built>

export type Field = keyof typeof built

export const isField = (name: string): name is Field => name in built

const needed = 0
const hidden = 2

/** What holds for a field, in its looks and when the report is saved. */
export function stateOf(field: Field, { vehicleType, isAudit }: FieldRules) {
  const { setting, isMarked, isNeeded, isColumn, isAsked }: Built = built[field]
  const state = vehicleType?.[setting]
  const isRuled = !isAudit && (state === needed || state === 1 || state === hidden)
  const isShown = field === 'brand' || state !== hidden || (isAudit && !isColumn)
  const keepsMark = field === 'brand' || field === 'isRegrooved'
  return {
    isShown,
    isMarked: isRuled && !keepsMark ? state === needed : isMarked === true,
    isNeeded: isShown && (isRuled || isAsked ? state === needed : isNeeded === true),
  }
}
