import type { NotNull } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, allDecoded, one, run } from '@/database/query'
import { requiredId, wholeWriter } from '@/database/rows'
import type { AddOnItem } from '@/server/stock'

const replaceCatalogue = wholeWriter({
  location: 'UpdateCache_AncillaryStock',
  deleteFailure: timedFailure('DeleteAncillaryStock', 'Failed to clear cache_ancillarystock'),
  label: 'Caching Ancillary Stock...',
  table: 'cache_ancillarystock',
  columns: ['stockId', 'stockCode', 'stockLongDescription', 'workItemTypeId'],
  row: (item: AddOnItem) => [requiredId(item.StockId), item.StockCode, item.StockDescription, item.WorkTypeId],
})

/**
 * Marks the van's rows whose stock is in the catalogue as add-on items. The warehouse's list of the van doesn't say
 * which those are, and an add-on item must not be given back to the van when it leaves a job.
 */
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

/** Replaces the catalogue of add-on items: goods and services that a job can have though no van carries them. */
export const UpdateCache_AncillaryStock = (items: readonly AddOnItem[], on: Queries = database) =>
  transaction(async tx => {
    await replaceCatalogue(items, tx)
    await UpdateVehicleStock_SetAncillaryFlagByStockIds(tx)
  }, on)

const selectCatalogue = (on: Queries) =>
  on.selectFrom('cache_ancillarystock').selectAll().$narrowType<{ stockId: NotNull }>().orderBy('stockId')

export const GetAncillaryStockByWorkItemTypes = (workItemTypeIds: readonly number[], on: Queries = database) =>
  allDecoded(
    selectCatalogue(on).where('workItemTypeId', 'in', workItemTypeIds),
    timedFailure(
      'GetAncillaryStockByWorkItemTypes',
      `Failed to get ancillary stock by work item types ${JSON.stringify(workItemTypeIds)}`,
    ),
  )

export type CatalogueItem = Awaited<ReturnType<typeof GetAncillaryStockByWorkItemTypes>>[number]

/** Gives the types of work for which the catalogue has an add-on item. */
export const GetAncillaryItemWorkTypes = (on: Queries = database) =>
  all(
    on.selectFrom('cache_ancillarystock').select('workItemTypeId').distinct(),
    timedFailure('GetAncillaryItemWorkTypes', 'Failed to get ancillary item worktypes'),
  )

/** Gives null where the item has left the catalogue. */
export const GetAncillaryWorktypeByStockId = (stockId: number, on: Queries = database) =>
  one(
    on.selectFrom('cache_ancillarystock').select(['workItemTypeId', 'stockId']).where('stockId', '=', stockId),
    timedFailure('GetAncillaryWorktypeByStockId', `Failed to get work item id for ancillary stockID ${stockId}`),
  )

type ChosenAddOnItem = Pick<CatalogueItem, 'stockId' | 'stockCode' | 'stockLongDescription'> & { quantity: number }

/** Gives the id of the new row. Its `itemId` is 0 until the warehouse has made the item. */
export async function AddAncillaryStockToJob(
  { stockId, stockCode, stockLongDescription, quantity }: ChosenAddOnItem,
  jobId: string,
  wheelPosition: string | null,
  workitemId: number | null = null,
  on: Queries = database,
): Promise<number> {
  const insert = on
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
    insert,
    timedFailure('AddAncillaryStockToJob', 'Failed to insert ancillary stock into cache_vehiclestock'),
  )
  return stored!.id
}

/** Puts all of the items on the job or none, and gives the ids of their rows in the same order. */
export const InsertMultipleAncillaryItems = (
  items: readonly ChosenAddOnItem[],
  jobId: string,
  wheelPosition: string,
  on: Queries = database,
) =>
  transaction(async tx => {
    const added: { newId: number; stockId: number }[] = []
    for (const item of items) {
      const newId = await AddAncillaryStockToJob(item, jobId, wheelPosition, null, tx)
      added.push({ newId, stockId: item.stockId })
    }
    return added
  }, on)

/** Stores the id under which the warehouse has made the item. */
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
