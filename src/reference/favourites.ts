/*
 * Keeps the short lists of common brands and sizes. The server sends only ids, and the names are
 * copied from the catalogue tables, so those must be filled before a list is replaced. Both kinds
 * go through replaceList, which takes its tables and columns from one settings object. The
 * drop-down values are then read from the stored lists alone.
 */
import { sql } from 'kysely'
import { database, transaction } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { allDecoded, listOfValues, raw, run } from '@/database/query'
import { clearTable, storeRows } from '@/database/rows'
import { CacheDataPull_CommonBrandIds, CacheDataPull_CommonSizeIds } from '@/server/pulls'

/**
 * The two column lists of a kind pair up by position: brandid takes id, and brandname takes name.
 * Change them together.
 */
const lists = {
  brands: {
    name: 'CommonBrands',
    table: 'cache_commonbrands',
    columns: ['brandid', 'brandname'],
    catalogue: 'cache_tyrebranddata',
    catalogueColumns: ['id', 'name'],
  },
  sizes: {
    name: 'CommonSizes',
    table: 'cache_commonsizes',
    columns: ['sizeid', 'size', 'sizekey_2'],
    catalogue: 'cache_tyresizedata',
    catalogueColumns: ['id', 'size', 'sizekey_2'],
  },
} as const

const joinNames = (columns: readonly string[]) => sql.join(columns.map(column => sql.ref(column)))

/** Replaces the list by those of the company's favourites that the catalogue has. */
async function replaceList(kind: keyof typeof lists, ids: readonly number[]) {
  // Ids 4 and 9 with only 4 in the catalogue give a list of one row, since the select finds
  // nothing for 9.
  const { name, table, columns, catalogue, catalogueColumns } = lists[kind]
  await transaction(async tx => {
    // Clearing and filling both use tx, so that a failed insert does not leave the list empty.
    await storeRows([clearTable(table)], timedFailure(`Delete${name}`, `Failed to delete common ${kind}`), tx)
    const favourites = sql`select ${joinNames(catalogueColumns)} from ${sql.table(catalogue)} where id in ${listOfValues(ids)}`
    await run(
      raw(sql`insert or replace into ${sql.table(table)} (${joinNames(columns)}) ${favourites}`, tx),
      failure(`UpdateCache_${name}`, `Failed to update common ${kind}`, 204),
    )
  })
}

/**
 * The ids are fetched before replaceList opens its transaction. A failed download thus leaves the
 * stored list as it was.
 */
export const UpdateCache_CommonBrands = async () =>
  replaceList(
    'brands',
    (await CacheDataPull_CommonBrandIds()).map(({ TyreBrandId }) => TyreBrandId),
  )

export const UpdateCache_CommonSizes = async () =>
  replaceList(
    'sizes',
    (await CacheDataPull_CommonSizeIds()).map(({ TyreSizeId }) => TyreSizeId),
  )

const GetAllCommonBrands = () =>
  allDecoded(
    database.selectFrom('cache_commonbrands').select(['brandid as brandId', 'brandname as brandName']),
    timedFailure('GetAllCommonBrands', 'Failed to get common brands'),
  )

const GetAllCommonSizes = () =>
  allDecoded(
    database.selectFrom('cache_commonsizes').select(['sizeid as sizeId', 'size as sizeName']),
    timedFailure('GetAllCommonSizes', 'Failed to get common sizes'),
  )

/** Gives what the drop-downs offer before the fitter types. A list that can't be read is null. */
export async function GetCommonTyreDropdownValues() {
  // Each read has its own catch, so one list can still be offered when the other fails.
  const brands = await GetAllCommonBrands().catch(() => null)
  return { sizes: await GetAllCommonSizes().catch(() => null), brands }
}
