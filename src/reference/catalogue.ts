/*
 * Copies tyre sizes, brands and patterns from the server into three cache tables, and answers
 * lookups by id from those tables. The writers are settings for datedWriter: a pull, a table, its
 * columns and a function that turns one record into a row. The readers don't ask the server, so
 * they find only what a writer has stored before. They take an optional connection, which lets a
 * caller read inside its own transaction.
 */
import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import {
  CreateIndex_BrandName,
  CreateIndex_PatternCombinedName,
  CreateIndex_SizeDescription,
  CreateIndex_SizeKey_2,
} from '@/database/indexes'
import { failure, timedFailure } from '@/database/log'
import { one, oneDecoded, raw } from '@/database/query'
import { datedWriter, requiredId, requiredText, textOr } from '@/database/rows'
import { wholeNumber, type Id } from '@/database/text'
import {
  CacheDataPull_TyreBrands,
  CacheDataPull_TyrePatterns,
  CacheDataPull_TyreSizes,
  type TyreBrand,
  type TyrePattern,
  type TyreSize,
} from '@/server/pulls'

export const UpdateCache_TyreSizeData = datedWriter({
  location: 'UpdateCache_TyreSizeData',
  label: 'Processing Size Data...',
  pull: CacheDataPull_TyreSizes,
  table: 'cache_tyresizedata',
  columns: ['id', 'size', 'sizekey_2'],
  // The values must stand in the order of the columns above. The id and size are required, while a
  // missing second key is stored as null.
  row: (size: TyreSize) => [requiredId(size.id), requiredText(size.size), textOr(size.sizeKey_2, null)],
  indexes: [CreateIndex_SizeDescription, CreateIndex_SizeKey_2],
})

export const UpdateCache_TyreBrandData = datedWriter({
  location: 'UpdateCache_TyreBrandData',
  label: 'Processing Brand Data...',
  pull: CacheDataPull_TyreBrands,
  table: 'cache_tyrebranddata',
  columns: ['id', 'name'],
  row: (brand: TyreBrand) => [requiredId(brand.id), requiredText(brand.name)],
  indexes: [CreateIndex_BrandName],
})

export const UpdateCache_TyrePatternData = datedWriter({
  location: 'UpdateCache_TyrePatternData',
  label: 'Processing Pattern Data...',
  pull: CacheDataPull_TyrePatterns,
  table: 'cache_tyrepatterndata',
  columns: ['id', 'pattern_long', 'pattern_short', 'pattern_combined', 'brandid'],
  // A pattern "Alpha" with the short form "A1" gets the combined name "Alpha (A1)". Without a
  // short form the combined name is just "Alpha" and pattern_short is an empty text, not null.
  row: ({ id: key, pattern, pattern_Short, tireBrandId }: TyrePattern) => {
    const long = requiredText(pattern)
    const short = textOr(pattern_Short, null)
    return [requiredId(key), long, short ?? '', short === null ? long : `${long} (${short})`, tireBrandId ?? null]
  },
  indexes: [CreateIndex_PatternCombinedName],
})

/**
 * Gives the operation that finds a name by its id: -1 where the device does not know the id, an empty text without one.
 */
const nameReader =
  (
    table: 'cache_tyrebranddata' | 'cache_tyrepatterndata' | 'cache_tyresizedata',
    column: string,
    location: string,
    subject: string,
  ) =>
  async (key: Id, on: Queries = database): Promise<string | -1> => {
    // Zero ends here as well as an id that is no number, so neither reaches the database.
    const number = wholeNumber(key)
    if (!number) return ''
    const name = sql<{
      name: string | null
    }>`select ${sql.ref(column)} as name from ${sql.table(table)} where id = ${number}`
    const row = await oneDecoded(raw(name, on), failure(location, `Failed to read ${subject} ${number}`, 203))
    // A row whose name is null gives an empty text. Only a missing row gives -1, so callers must
    // test for that number before they show the result.
    return row ? (row.name ?? '') : -1
  }

export const GetTyreBrandName_ForBrandId = nameReader(
  'cache_tyrebranddata',
  'name',
  'GetTyreBrandName_ForBrandId',
  'name of brand',
)
/**
 * Reads the combined column, so the name includes the short form in brackets where there is one.
 */
export const GetTyrePatternName_ForPatternId = nameReader(
  'cache_tyrepatterndata',
  'pattern_combined',
  'GetTyrePatternName_ForPatternId',
  'name of pattern',
)
export const GetTyreSize_ForSizeId = nameReader(
  'cache_tyresizedata',
  'size',
  'GetTyreSize_ForSizeId',
  'size description for size',
)

/**
 * An id that is no number becomes null, which equals nothing in SQL, so no row is found.
 */
export const GetBrandByBrandId = (brandId: Id, on: Queries = database) =>
  oneDecoded(
    on.selectFrom('cache_tyrebranddata').selectAll().where('id', '=', wholeNumber(brandId)),
    timedFailure('GetBrandByBrandId', 'Failed to get brand data'),
  )

export const GetPatternByPatternId = (patternId: Id, on: Queries = database) =>
  oneDecoded(
    on.selectFrom('cache_tyrepatterndata').select('pattern_combined').where('id', '=', wholeNumber(patternId)),
    timedFailure('GetPatternByPatternId', 'Failed to get pattern data'),
  )

/** Tells whether the brand is sold in this size. */
export async function CheckSizeExistsForBrand(brandId: Id, sizeId: Id, on: Queries = database): Promise<boolean> {
  const size = wholeNumber(sizeId)
  if (!size) return false
  const links = on
    .selectFrom('cache_otclinks')
    .select('id')
    .where('brandid', '=', wholeNumber(brandId))
    .where('sizeid', '=', size)
  // One link is enough to answer, hence the limit.
  return (
    (await one(links.limit(1), timedFailure('CheckSizeExistsForBrand', 'Failed to check the size of a brand'))) !== null
  )
}
