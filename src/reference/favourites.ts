import { sql } from 'kysely'
import { database, transaction } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { allDecoded, raw, run } from '@/database/query'
import { clearTable, storeRows } from '@/database/rows'
import { CacheDataPull_CommonBrandIds, CacheDataPull_CommonSizeIds } from '@/server/pulls'

/** Replaces the list by those of the company's favourites that the catalogue has. */
async function replace(kind: 'brands' | 'sizes', ids: readonly number[]) {
  const [table, catalogue, columns, source] =
    kind === 'brands'
      ? (['cache_commonbrands', 'cache_tyrebranddata', ['brandid', 'brandname'], ['id', 'name']] as const)
      : ([
          'cache_commonsizes',
          'cache_tyresizedata',
          ['sizeid', 'size', 'sizekey_2'],
          ['id', 'size', 'sizekey_2'],
        ] as const)
  const names = (list: readonly string[]) => sql.join(list.map(name => sql.ref(name)))
  const name = kind === 'brands' ? 'CommonBrands' : 'CommonSizes'
  await transaction(async tx => {
    await storeRows([clearTable(table)], timedFailure(`Delete${name}`, `Failed to delete common ${kind}`), tx)
    const favourites = sql`select ${names(source)} from ${sql.table(catalogue)} where id in (select value from json_each(${JSON.stringify(ids)}))`
    await run(
      raw(sql`insert or replace into ${sql.table(table)} (${names(columns)}) ${favourites}`, tx),
      failure(`UpdateCache_${name}`, `Failed to update common ${kind}`, 204),
    )
  })
}

export const UpdateCache_CommonBrands = async () =>
  replace(
    'brands',
    (await CacheDataPull_CommonBrandIds()).map(({ TyreBrandId }) => TyreBrandId),
  )

export const UpdateCache_CommonSizes = async () =>
  replace(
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
  const brands = await GetAllCommonBrands().catch(() => null)
  return { sizes: await GetAllCommonSizes().catch(() => null), brands }
}
