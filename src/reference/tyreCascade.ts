import type { Choice } from '@/database/query'
import { CheckSizeExistsForBrand } from './catalogue'
import { GetLoadIndexes, GetNewOrRemould, GetSpeedRatings, IsProductObsolete } from './products'
import { indexChoice, UNKNOWN, type TyreIdentity } from './tyreIdentity'

export type IdentityField = keyof TyreIdentity

/** A tyre that the fitter is choosing. Each choice narrows the next one. The object has to be reactive. */
export interface ChosenTyre {
  values: TyreIdentity
  offered: { loadindex: Choice[]; speedrating: Choice[] }
  /** The catalogue has the tyre only as new or only as a remould, so the fitter can't choose that. */
  isDecided: boolean
  isObsolete: boolean | null
}

export interface TyreRules {
  /** Hidden fields are skipped, and the catalogue is not asked by their values. */
  isShown: (field: IdentityField) => boolean
  /** Fields that can be chosen before the ones above them. The first shown field always can. */
  isFree?: (field: IdentityField) => boolean
  /** Products are looked up by their pattern too, where it is shown. */
  hasPattern: boolean
  /** The size stays when the brand changes, if the new brand is sold in it. */
  keepsSize?: boolean
  /** Fields whose value is known for certain. No choice changes them. */
  isFixed?: (field: IdentityField) => boolean
}

export const identityFields = ['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould'] as const

export const noTyre = (): ChosenTyre => ({
  values: { brand: null, size: null, pattern: null, loadindex: null, speedrating: null, neworremould: null },
  offered: { loadindex: [], speedrating: [] },
  isDecided: false,
  isObsolete: null,
})

const fieldAbove = (field: IdentityField, { isShown }: TyreRules) =>
  identityFields.slice(0, identityFields.indexOf(field)).filter(isShown).at(-1)

/** A field can be filled once the one before it has a value. One that has a value can always be changed. */
export function isLocked(
  { values, isDecided }: Pick<ChosenTyre, 'values' | 'isDecided'>,
  field: IdentityField,
  rules: TyreRules,
): boolean {
  if (rules.isFixed?.(field) || (field === 'neworremould' && isDecided)) return true
  const above = fieldAbove(field, rules)
  return (
    above !== undefined &&
    !values[above] &&
    !rules.isFree?.(field) &&
    !(field === 'neworremould' && values.neworremould)
  )
}

function filterOf(values: TyreIdentity, { isShown, hasPattern }: TyreRules) {
  const idOf = (field: 'brand' | 'size' | 'pattern' | 'loadindex' | 'speedrating') =>
    isShown(field) ? (values[field]?.value ?? null) : null
  return {
    brandId: idOf('brand'),
    sizeId: idOf('size'),
    patternId: hasPattern ? idOf('pattern') : null,
    loadIndex: idOf('loadindex'),
    speedRating: idOf('speedrating'),
  }
}

const byNumber = new Intl.Collator('en', { numeric: true }).compare
const listOf = (stored: readonly string[]) => [
  ...stored
    .filter(text => text !== UNKNOWN.text)
    .toSorted(byNumber)
    .map(text => indexChoice(text)!),
  UNKNOWN,
]

async function offersFor(values: TyreIdentity, rules: TyreRules): Promise<ChosenTyre['offered']> {
  const filter = filterOf(values, rules)
  const isOffered = (field: 'loadindex' | 'speedrating') => {
    const above = fieldAbove(field, rules)
    return rules.isShown(field) && (!above || values[above] !== null)
  }
  return {
    loadindex: isOffered('loadindex') ? listOf(await GetLoadIndexes(filter)) : [],
    speedrating: isOffered('speedrating') ? listOf(await GetSpeedRatings(filter)) : [],
  }
}

async function decideNewOrRemould(values: TyreIdentity, rules: TyreRules) {
  const flags = await GetNewOrRemould(filterOf(values, rules))
  if (flags.length !== 1) return null
  return flags[0] === 'true' ? 2 : 1
}

const checkObsolete = (values: TyreIdentity, rules: TyreRules) =>
  IsProductObsolete(filterOf(values, rules), values.neworremould !== 1)

/** For a tyre whose values were copied from another one. */
export async function judgeTyre(tyre: ChosenTyre, rules: TyreRules) {
  if (tyre.values.neworremould) tyre.isObsolete = await checkObsolete(tyre.values, rules)
}

export const valueOf = (chosen: TyreIdentity[IdentityField]) =>
  typeof chosen === 'object' ? (chosen?.value ?? null) : chosen
export const isSameChoice = (one: TyreIdentity[IdentityField], other: TyreIdentity[IdentityField]) =>
  valueOf(one) === valueOf(other)

/**
 * Sets a field, and clears, opens and fills the fields that follow from it. If the catalogue can't be read, nothing
 * changes.
 */
export async function chooseTyre<Field extends IdentityField>(
  tyre: ChosenTyre,
  field: Field,
  value: TyreIdentity[Field],
  rules: TyreRules,
) {
  if (isSameChoice(tyre.values[field], value)) return
  const { brand, size, pattern, loadindex, speedrating, neworremould } = tyre.values
  const values: TyreIdentity = { brand, size, pattern, loadindex, speedrating, neworremould, [field]: value }
  let { isDecided } = tyre

  if (field !== 'neworremould') {
    const keepsSize =
      field === 'brand' &&
      rules.keepsSize &&
      values.brand &&
      values.size &&
      (await CheckSizeExistsForBrand(values.brand.value, values.size.value))
    const fieldsBelow = identityFields.slice(identityFields.indexOf(field) + 1, -1)
    for (const below of fieldsBelow) {
      const isKept = rules.isFixed?.(below) || (below === 'size' && keepsSize)
      if (!isKept) Object.assign(values, { [below]: null })
    }
    isDecided = false
    if (!rules.isFixed?.('neworremould') && values[fieldAbove('neworremould', rules) ?? 'speedrating']) {
      values.neworremould = await decideNewOrRemould(values, rules)
      isDecided = values.neworremould !== null
    }
  }
  const offered = await offersFor(values, rules)
  const isNewlyKnown = values.neworremould && (field === 'neworremould' || isDecided)
  const isObsolete = isNewlyKnown ? await checkObsolete(values, rules) : tyre.isObsolete
  Object.assign(tyre.values, values)
  Object.assign(tyre, { offered, isDecided, isObsolete })
}

/**
 * Sets all known values of a tyre and offers the alternatives for each. Where the catalogue has only new tyres or only
 * remoulds, it decides that field.
 */
export async function fillTyre(tyre: ChosenTyre, known: TyreIdentity, rules: TyreRules) {
  for (const field of identityFields)
    if (field !== 'neworremould' || !tyre.isDecided) await chooseTyre(tyre, field, known[field], rules)
}

/** Offers the alternatives for each value of stored work, and changes none of them. */
export async function offerFor(tyre: ChosenTyre, rules: TyreRules) {
  const isComplete = tyre.values[fieldAbove('neworremould', rules) ?? 'speedrating'] !== null
  const decided = isComplete && tyre.values.neworremould ? await decideNewOrRemould(tyre.values, rules) : null
  const offered = await offersFor(tyre.values, rules)
  Object.assign(tyre, { offered, isDecided: decided !== null && decided === tyre.values.neworremould })
}
