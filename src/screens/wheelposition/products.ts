import { database, transaction, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { GetOtcProductByFields } from '@/reference/products'
import { NONE, type TyreIdentity } from '@/reference/tyreIdentity'

/**
 * Finds the catalogue's product for the tyre on the form. Null means that there is none, or that the form does not say
 * all that the search needs.
 */
export async function productOf(
  tyre: TyreIdentity,
  isObsolete: boolean | null,
  on: Queries = database,
): Promise<number | null> {
  const { brand, size, pattern, loadindex, speedrating, neworremould } = tyre
  if (!brand || !size || !pattern || !loadindex || !speedrating) return null
  if (loadindex.value === NONE.value || speedrating.value === NONE.value) return null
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
 * Clears what does not go with the new type of the work. Work that has become a removal has no removed tyre below it.
 * Work that was a removal loses its removal reasons; work that never was one keeps those that it was ordered with.
 * `previousType` is null for a removed tyre whose own work is at another wheel. Other work makes it an item of its own.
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
      const noReasons = { tyreremovalreason: null, additionaltyreremovalreasons: null, unknownremovalreason: null }
      const noParent = { isparent: 'true', parentworkitemid: null, apiparentworkitemid: null } as const
      const changes = previousType === null ? { ...noReasons, ...noParent } : noReasons
      await run(
        tx.updateTable('workitems').set(changes).where('id', '=', parentWorkItemId),
        failure('ClearTyreRemovalReasons', 'Failed to clear the removal reasons', 202, 'wheelposition'),
      )
    } else if (previousType !== null) {
      await DeleteRemovedTyreDetails(parentWorkItemId, tx)
    }
  }, on)

/**
 * The fields that are cleared, in this order, when the fitter says that no tyre was removed. The others keep theirs.
 */
export const clearedWithoutRemovedTyre = [
  'tyreremovalreason',
  'othertyreremovalreason',
  'casingdestination',
  'casingstockid',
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
