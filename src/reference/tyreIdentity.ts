import { database, type Queries } from '@/database/connection'
import type { Choice } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { GetPatternByPatternId, GetTyreBrandName_ForBrandId, GetTyreSize_ForSizeId } from './catalogue'

/** The fitter can't tell. It is the last option of its list. */
export const UNKNOWN: Choice = { value: -1, text: 'UNKNOWN' }
/** The product has no such value. It is stored as an empty text, except by the tyre report, which stores "NONE". */
export const NONE: Choice = { value: -2, text: 'NONE' }

/** Makes an option of a stored load index or speed rating. Null where nothing was chosen. */
export function indexChoice(stored: string | null): Choice | null {
  if (stored === null) return null
  if (stored === '' || stored === NONE.text) return NONE
  return stored === UNKNOWN.text ? UNKNOWN : { value: stored, text: stored }
}

/** A work item says in two columns whether its tyre is new or a remould. */
export function isRemouldOf(isNew: string | null, isRemould: string | null): boolean | null {
  if (isNew === 'true') return false
  return isRemould === 'true' ? true : null
}

export interface StoredTyre {
  brandId: Id
  sizeId: Id
  patternId: Id
  loadIndex: string | null
  speedRating: string | null
  isRemould: boolean | null
}

export interface TyreIdentity {
  brand: Choice | null
  size: Choice | null
  pattern: Choice | null
  loadindex: Choice | null
  speedrating: Choice | null
  /** 1 is a new tyre, 2 a remould. */
  neworremould: 1 | 2 | null
}

const named = (id: Id, name: string | -1 | null | undefined): Choice | null =>
  name && name !== -1 ? { value: wholeNumber(id)!, text: name } : null

/**
 * Gives the tyre's values with their names. Those that the catalogue lacks are null. Patterns can have the ids -1 and
 * 0.
 */
export async function identityOf(tyre: StoredTyre, on: Queries = database): Promise<TyreIdentity> {
  const { brandId, sizeId, patternId, isRemould } = tyre
  const newOrRemould = isRemould ? 2 : 1
  return {
    brand: named(brandId, await GetTyreBrandName_ForBrandId(brandId, on)),
    size: named(sizeId, await GetTyreSize_ForSizeId(sizeId, on)),
    pattern: named(patternId, (await GetPatternByPatternId(patternId, on))?.pattern_combined),
    loadindex: indexChoice(tyre.loadIndex),
    speedrating: indexChoice(tyre.speedRating),
    neworremould: isRemould === null ? null : newOrRemould,
  }
}
