import { told } from '@/database/log'
import { wholeNumber } from '@/database/text'
import { valueOf, type IdentityField } from '@/reference/tyreCascade'
import { identityOf, indexChoice, NONE, type TyreIdentity } from '@/reference/tyreIdentity'
import type { VanStockItem } from './vanStockReads'

const idOf = (stored: number | string | null) => ((wholeNumber(stored) ?? 0) > 0 ? wholeNumber(stored) : null)
const indexOf = (stored: string | null) => (stored === '-2' ? NONE.value : (indexChoice(stored || null)?.value ?? null))

/** A tyre of the van, or a customer's casing. */
type Described = Pick<VanStockItem, 'brandid' | 'sizeid' | 'patternid' | 'loadIndex' | 'speedRating' | 'isRemould'>

/** What the warehouse knows of a tyre, by the values that the form has for it; null where it knows nothing. */
const knownOf = ({ brandid, sizeid, patternid, loadIndex, speedRating, isRemould }: Described) => ({
  brand: idOf(brandid),
  size: idOf(sizeid),
  pattern: idOf(patternid),
  loadindex: indexOf(loadIndex),
  speedrating: indexOf(speedRating),
  neworremould: isRemould === 'true' ? 2 : isRemould === 'false' ? 1 : null,
})

/** The same as choices, as far as the catalogue has them. */
export function identityOfStock(item: Described) {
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
    throw told('Failed to read tyre pattern data to update search', error)
  })
}

/** From when on a form says what is known of the tyre. */
export function saysKnown(item: Described | null | undefined, values: TyreIdentity, field: IdentityField): boolean {
  const known = item ? knownOf(item)[field] : null
  return known !== null && known === valueOf(values[field])
}
