import { alertFailure } from '@/database/log'
import { wholeNumber } from '@/database/text'
import { valueOf, type IdentityField } from '@/reference/tyreCascade'
import { identityOf, indexChoice, NONE, type TyreIdentity } from '@/reference/tyreIdentity'
import type { VanStockItem } from './vanStockReads'

const idOf = (stored: number | string | null) => ((wholeNumber(stored) ?? 0) > 0 ? wholeNumber(stored) : null)
const indexOf = (stored: string | null) => (stored === '-2' ? NONE.value : (indexChoice(stored || null)?.value ?? null))

/** What the stock says of a tyre of the van, or of a customer's casing. */
type StockTyre = Pick<VanStockItem, 'brandid' | 'sizeid' | 'patternid' | 'loadIndex' | 'speedRating' | 'isRemould'>

/** Gives what the warehouse knows of a tyre, as the values of the form's fields. Null is not known. */
const knownOf = ({ brandid, sizeid, patternid, loadIndex, speedRating, isRemould }: StockTyre) => ({
  brand: idOf(brandid),
  size: idOf(sizeid),
  pattern: idOf(patternid),
  loadindex: indexOf(loadIndex),
  speedrating: indexOf(speedRating),
  neworremould: isRemould === 'true' ? 2 : isRemould === 'false' ? 1 : null,
})

/** Gives what the warehouse knows of a tyre as choices for the form's lists, where the catalogue has them. */
export function identityOfStock(item: StockTyre) {
  const { brand, size, pattern, loadindex, speedrating, neworremould } = knownOf(item)
  const indexText = (value: string | number | null) => (value === NONE.value ? NONE.text : (value as string | null))
  return identityOf({
    brandId: brand,
    sizeId: size,
    patternId: pattern,
    loadIndex: indexText(loadindex),
    speedRating: indexText(speedrating),
    isRemould: neworremould === null ? null : neworremould === 2,
  }).catch((error: unknown) => {
    throw alertFailure('Failed to read tyre pattern data to update search', error)
  })
}

/**
 * Tells whether the form's field holds what the warehouse knows of the tyre. Then the fitter can't change it. Until the
 * form has been filled from the stock, its fields hold something else and must stay free.
 */
export function agreesWithStock(
  item: StockTyre | null | undefined,
  values: TyreIdentity,
  field: IdentityField,
): boolean {
  const known = item ? knownOf(item)[field] : null
  return known !== null && known === valueOf(values[field])
}
