import { database, transaction, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { GetOtcProductByFields } from '@/reference/products'
import { NONE, type TyreIdentity } from '@/reference/tyreIdentity'

/**
 * The product that the form describes, by the texts it shows; null where the catalogue has none. Without the obsolete
 * flag there is none.
 */
export async function productOf(
  tyre: TyreIdentity,
  isObsolete: boolean | null,
  on: Queries = database,
): Promise<number | null> {
  const { brand, size, pattern, loadindex, speedrating, neworremould } = tyre
  if (
    !brand ||
    !size ||
    !pattern ||
    !loadindex ||
    !speedrating ||
    [loadindex.value, speedrating.value].includes(NONE.value)
  )
    return null
  const chosen = {
    brandId: brand.value,
    sizeId: size.value,
    patternId: pattern.value,
    loadIndex: loadindex.text,
    speedRating: speedrating.text,
  }
  return (await GetOtcProductByFields(chosen, neworremould === 2, isObsolete, on))?.id ?? null
}

export const DeleteRemovedTyreDetails = (parentWorkItemId: number, on: Queries = database) =>
  run(
    on
      .deleteFrom('workitems')
      .where('parentworkitemid', '=', parentWorkItemId)
      .where('workitemtypeid', '=', WorkItemType.TyreRemoval),
    failure('DeleteRemovedTyreDetails', 'Failed to delete removed tyre details item', 204, 'wheelposition'),
  )

/**
 * After a change of the work type: a removal has no other removed tyre, and what was one keeps no reasons of its own.
 * Those of its removed tyre stay, and those that other work was ordered with. A tyre that was removed with work at
 * another wheel stands for itself from then on.
 */
export const ClearTyreRemovalReasons = (
  parentWorkItemId: number,
  previousType: number | null,
  workType: number,
  on: Queries = database,
) =>
  transaction(async tx => {
    if (workType !== WorkItemType.TyreRemoval) {
      if (previousType !== null && previousType !== WorkItemType.TyreRemoval) return
      const alone =
        previousType === null ? ({ isparent: 'true', parentworkitemid: null, apiparentworkitemid: null } as const) : {}
      const none = { tyreremovalreason: null, additionaltyreremovalreasons: null, unknownremovalreason: null, ...alone }
      await run(
        tx.updateTable('workitems').set(none).where('id', '=', parentWorkItemId),
        failure('ClearTyreRemovalReasons', 'Failed to clear the removal reasons', 202, 'wheelposition'),
      )
    } else if (previousType !== null) {
      await DeleteRemovedTyreDetails(parentWorkItemId, tx)
    }
  }, on)

/**
 * The fields of the removed tyre that are emptied when there was none, in this order. The others keep what they hold.
 */
export const emptiedWithoutRemovedTyre = [
  'tyreremovalreason',
  'othertyreremovalreason',
  'casingdestination',
  'brand',
  'neworremould',
  'hasbeenregrooved',
  'serialnumber',
  'dotcode',
  'treaddepthouter',
  'treaddepthmiddle',
  'treaddepthinner',
  'casingbarcode',
  'nocasingbarcode',
  'thirdpartycasingbarcode',
  'additionaldetails',
] as const
