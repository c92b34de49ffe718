import type { NotNull } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, allDecoded, one, run } from '@/database/query'
import { id, wholeWriter } from '@/database/rows'
import type { AddOnItem } from '@/server/stock'

const replaceCatalogue = wholeWriter({
  location: 'UpdateCache_AncillaryStock',
  undeleted: timedFailure('DeleteAncillaryStock', 'Failed to clear cache_ancillarystock'),
  label: 'Caching Ancillary Stock...',
  table: 'cache_ancillarystock',
  columns: ['stockId', 'stockCode', 'stockLongDescription', 'workItemTypeId'],
  row: (item: AddOnItem) => [id(item.StockId), item.StockCode, item.StockDescription, item.WorkTypeId],
})

/** What the catalogue names is an add-on item wherever it comes from: it is never given back to the van. */
export const UpdateVehicleStock_SetAncillaryFlagByStockIds = (on: Queries = database) =>
  run(
    on
      .updateTable('cache_vehiclestock')
      .set({ isAncillaryStock: 'true' })
      .where('stockId', 'in', on.selectFrom('cache_ancillarystock').select('stockId')),
    timedFailure(
      'UpdateVehicleStock_SetAncillaryFlagByStockIds',
      'Failed to update ancillary stock in cache_vehiclestock by stock IDs',
    ),
  )

/** The catalogue of goods and services that the van does not carry. */
export const UpdateCache_AncillaryStock = (items: readonly AddOnItem[], on: Queries = database) =>
  transaction(async tx => {
    await replaceCatalogue(items, tx)
    await UpdateVehicleStock_SetAncillaryFlagByStockIds(tx)
  }, on)

const catalogue = (on: Queries) =>
  on.selectFrom('cache_ancillarystock').selectAll().$narrowType<{ stockId: NotNull }>().orderBy('stockId')

export const GetAncillaryStockByWorkItemTypes = (workItemTypeIds: readonly number[], on: Queries = database) =>
  allDecoded(
    catalogue(on).where('workItemTypeId', 'in', workItemTypeIds),
    timedFailure(
      'GetAncillaryStockByWorkItemTypes',
      `Failed to get ancillary stock by work item types ${JSON.stringify(workItemTypeIds)}`,
    ),
  )

export type CatalogueItem = Awaited<ReturnType<typeof GetAncillaryStockByWorkItemTypes>>[number]

/** The goods and services that need an add-on item. */
export const GetAncillaryItemWorkTypes = (on: Queries = database) =>
  all(
    on.selectFrom('cache_ancillarystock').select('workItemTypeId').distinct(),
    timedFailure('GetAncillaryItemWorkTypes', 'Failed to get ancillary item worktypes'),
  )

/** Null where the catalogue has it no more. */
export const GetAncillaryWorktypeByStockId = (stockId: number, on: Queries = database) =>
  one(
    on.selectFrom('cache_ancillarystock').select(['workItemTypeId', 'stockId']).where('stockId', '=', stockId),
    timedFailure('GetAncillaryWorktypeByStockId', `Failed to get work item id for ancillary stockID ${stockId}`),
  )

type ChosenAddOnItem = Pick<CatalogueItem, 'stockId' | 'stockCode' | 'stockLongDescription'> & { quantity: number }

/** The warehouse has yet to make it: until then it has no item id. Gives the row's id. */
export async function AddAncillaryStockToJob(
  { stockId, stockCode, stockLongDescription, quantity }: ChosenAddOnItem,
  jobId: string,
  wheelPosition: string | null,
  workitemId: number | null = null,
  on: Queries = database,
): Promise<number> {
  const row = on
    .insertInto('cache_vehiclestock')
    .values({
      itemId: 0,
      uniqueId: 0,
      stockId,
      stockCode,
      stockLongDescription,
      jobId,
      wheelPosition,
      workitemId,
      quantity,
      isAncillaryStock: 'true',
    })
    .returning('id')
  const stored = await one(
    row,
    timedFailure('AddAncillaryStockToJob', 'Failed to insert ancillary stock into cache_vehiclestock'),
  )
  return stored!.id
}

/** All of them, or none; in their order. */
export const InsertMultipleAncillaryItems = (
  items: readonly ChosenAddOnItem[],
  jobId: string,
  wheelPosition: string,
  on: Queries = database,
) =>
  transaction(async tx => {
    const added: { newId: number; stockId: number }[] = []
    for (const item of items)
      added.push({ newId: await AddAncillaryStockToJob(item, jobId, wheelPosition, null, tx), stockId: item.stockId })
    return added
  }, on)

/** The warehouse has made it. */
export const UpdateCreatedAncillaryItem = (id: number, itemId: number, on: Queries = database) =>
  run(
    on.updateTable('cache_vehiclestock').set({ itemId }).where('id', '=', id),
    timedFailure('UpdateCreatedAncillaryItem', `Failed to update item id for vehicle stock id ${id}`),
  )

export const DeleteAncillaryItemsByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('cache_vehiclestock').where('jobId', '=', jobId).where('isAncillaryStock', '=', 'true'),
    timedFailure('DeleteAncillaryItemsByJobId', 'Failed to delete ancillary stock by job ID'),
  )
