/*
 * Translates between a row of the tyre report, which holds ids, texts and flags, and the linked
 * choices of the tyre cascade. openTyre fills a reactive tyre from what the row stores. Once the
 * fitter has chosen, chosenTyre compares the choices with that same stored identity and gives only
 * the values to change. It leaves the row as it is, so its caller has to merge them.
 */
import { reactive } from 'vue'
import type { Choice } from '@/database/query'
import { flagOf } from '@/database/text'
import {
  fillTyre,
  identityFields,
  isSameChoice,
  noTyre,
  type IdentityField,
  type TyreRules,
} from '@/reference/tyreCascade'
import { identityOf, isRemouldOf, UNKNOWN, type TyreIdentity } from '@/reference/tyreIdentity'
import { stateOf, type FieldRules } from './fields'
import type { TyreReportRow } from './report'

export const tyreRules = (rules: FieldRules): TyreRules => ({
  isShown: field => stateOf(field, rules).isShown,
  isFree: field => field === 'size',
  hasPattern: true,
})

const identityOfRow = ({ brandId, sizeId, patternId, loadIndex, speedRating, isNew, isRemould }: TyreReportRow) =>
  identityOf({
    brandId,
    sizeId,
    patternId,
    loadIndex,
    speedRating,
    isRemould: isRemouldOf(isNew, isRemould),
  })

export async function openTyre(row: TyreReportRow, rules: TyreRules) {
  const tyre = reactive(noTyre())
  await fillTyre(tyre, await identityOfRow(row), rules)
  return tyre
}

/** Puts "unknown" first, for the fitter who can't read it on the tyre. */
export const unknownFirst = (offered: readonly Choice[]) =>
  offered.length ? [UNKNOWN, ...offered.filter(({ value }) => value !== UNKNOWN.value)] : []

const idOf = (chosen: Choice | null) => (chosen ? Number(chosen.value) : null)
const textOf = (chosen: Choice | null) => chosen?.text ?? null

const rowValues: { [Field in IdentityField]: (chosen: TyreIdentity[Field]) => Partial<TyreReportRow> } = {
  brand: chosen => ({ brandId: idOf(chosen) }),
  size: chosen => ({ sizeId: idOf(chosen) }),
  pattern: chosen => ({ patternId: idOf(chosen) }),
  loadindex: chosen => ({ loadIndex: textOf(chosen) }),
  speedrating: chosen => ({ speedRating: textOf(chosen) }),
  // Both flags are set together, so neither is left from an earlier answer: 2 makes the tyre a
  // remould and not new, and null makes both null.
  neworremould: chosen => ({ isNew: chosen && flagOf(chosen === 1), isRemould: chosen && flagOf(chosen === 2) }),
}

/**
 * Gives what changes in the row. Fields before the first changed one keep their stored values, as the device's
 * catalogue can lack some of them.
 */
export async function chosenTyre(row: TyreReportRow, chosen: TyreIdentity): Promise<Partial<TyreReportRow>> {
  const stored = await identityOfRow(row)
  // Without a difference this is -1 and the result is empty. If the third field is the first to
  // differ, it and all later ones are given, even equal ones, and the first two are left out.
  const first = identityFields.findIndex(field => !isSameChoice(chosen[field], stored[field]))
  const changed = first < 0 ? [] : identityFields.slice(first)
  return Object.assign({}, ...changed.map(field => rowValues[field](chosen[field] as never))) as Partial<TyreReportRow>
}
