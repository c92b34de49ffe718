/*
 * Keeps the local copy of the product catalogue in cache_otclinks and answers questions from it. A
 * download writes the rows first and the date of the list second. The choice queries share
 * selectLinks, which narrows by brand and size, and each adds the conditions that its own step
 * needs. Lookups of one definite product share selectExactLinks instead, where no condition is
 * left out. Readers take an optional connection, so they can run inside a caller's transaction.
 */
import { insertRows, SqliteNewBatchTransaction } from '@/database/batches'
import { database, type Queries } from '@/database/connection'
import { UpdateCache_UpdateLastUpdatedDate } from '@/database/dating'
import { failure } from '@/database/log'
import { all, one } from '@/database/query'
import { textAsSent, requiredId, rowsOf } from '@/database/rows'
import { wholeNumber, type Id } from '@/database/text'
import { GetOtcTyreLinks, type TyreProduct } from '@/server/pulls'

/** Stores the products. The date of the list is the caller's affair. */
export async function UpdateCache_OtcTyreLinks(links: readonly TyreProduct[]) {
  // With no changes the table is left alone, yet DownloadProductLinks still moves the date forward
  // afterwards.
  if (!links.length) return
  // Values and columns are tied by position alone, so a change to one list needs the same change
  // at the same place in the other.
  const rows = rowsOf(
    links,
    ({ Id, b, p, s, l, v, r, o, Ipc }) => [
      requiredId(Id),
      requiredId(b),
      requiredId(p),
      requiredId(s),
      textAsSent(l),
      textAsSent(v),
      textAsSent(r),
      textAsSent(o),
      textAsSent(Ipc),
    ],
    'UpdateCache_OtcTyreLinks',
  )
  const columns = [
    'id',
    'brandid',
    'patternid',
    'sizeid',
    'loadIndex',
    'speedRating',
    'isRemould',
    'isObsolete',
    'ipc',
  ] as const
  // "Insert or replace" lets a changed product take the place of its stored row, so a partial
  // download needs no delete first.
  await SqliteNewBatchTransaction(insertRows('insert or replace', 'cache_otclinks', columns, rows), {
    label: 'Caching OTC Links...',
    total: links.length,
    count: 1,
  })
}

/**
 * Downloads the products that have changed since the date; 0 asks for all. Products that the server no longer sends
 * stay.
 */
export async function DownloadProductLinks(since: number) {
  // The time is taken before the request. A product that changes while the download runs is then
  // later than the stored date, not hidden behind it. The date is written last, so a failed
  // download or write leaves the old one standing.
  const asked = Date.now()
  await UpdateCache_OtcTyreLinks(await GetOtcTyreLinks(since))
  await UpdateCache_UpdateLastUpdatedDate(asked, 'cache_otclinks')
}

/** What the fitter has chosen of a tyre so far. Null means nothing yet. */
export interface Tyre {
  brandId: Id
  sizeId: Id
  patternId: Id
  loadIndex?: Id
  speedRating?: Id
}

/**
 * The -1 counts as a number or as text. A -2 is not unknown: it means "none", which is a value to
 * filter by.
 */
const isUnknown = (value: Id) => value === null || value === undefined || String(value) === '-1'

/** Products store an empty text for "none". */
const indexText = (value: Id) => (String(value) === 'NONE' || String(value) === '-2' ? '' : String(value))

/**
 * Only null drops a condition. The distinct applies to the column that the caller selects, so
 * products with '154', '154' and '' give two values.
 */
function selectLinks({ brandId, sizeId }: Tyre, on: Queries) {
  let links = on.selectFrom('cache_otclinks').distinct()
  if (brandId !== null) links = links.where('brandid', '=', wholeNumber(brandId))
  if (sizeId !== null) links = links.where('sizeid', '=', wholeNumber(sizeId))
  return links
}

/**
 * The values come in no fixed order, and an empty text stands for products without a load index;
 * sorting and naming are left to the caller.
 */
export async function GetLoadIndexes(tyre: Tyre, on: Queries = database): Promise<string[]> {
  let links = selectLinks(tyre, on).select('loadIndex as value')
  if (tyre.patternId !== null) links = links.where('patternid', '=', wholeNumber(tyre.patternId))
  return (await all(links, failure('GetLoadIndexes', 'Unable to get load indexes', 201))).map(
    ({ value }) => value ?? '',
  )
}

export async function GetSpeedRatings(tyre: Tyre, on: Queries = database): Promise<string[]> {
  let links = selectLinks(tyre, on).select('speedRating as value')
  if (tyre.patternId !== null) links = links.where('patternid', '=', wholeNumber(tyre.patternId))
  // Null, undefined, -1 and 0 leave the load index out of the query. A -2 stays in and is compared
  // as an empty text.
  if (!isUnknown(tyre.loadIndex) && wholeNumber(tyre.loadIndex) !== 0)
    links = links.where('loadIndex', '=', indexText(tyre.loadIndex))
  return (await all(links, failure('GetSpeedRatings', 'Unable to get speed ratings', 201))).map(
    ({ value }) => value ?? '',
  )
}

/** Gives "true" for remoulds and "false" for new tyres, as far as the catalogue has either. */
export async function GetNewOrRemould(tyre: Tyre, on: Queries = database): Promise<string[]> {
  let links = selectLinks(tyre, on).select('isRemould as value')
  // Here the patterns -1 and 0 do not narrow the search, whereas the two queries above filter by
  // any pattern that is not null.
  const pattern = wholeNumber(tyre.patternId)
  if (pattern !== null && pattern !== -1 && pattern !== 0) links = links.where('patternid', '=', pattern)
  if (!isUnknown(tyre.loadIndex)) links = links.where('loadIndex', '=', indexText(tyre.loadIndex))
  if (!isUnknown(tyre.speedRating)) links = links.where('speedRating', '=', indexText(tyre.speedRating))
  // The number of entries matters to callers: a single one means that the catalogue leaves no
  // choice.
  return (await all(links, failure('GetNewOrRemould', 'Unable to get is remould', 201))).map(({ value }) => value ?? '')
}

/** A flag or its text. Null means that nothing is chosen yet, which matches no product. */
type Choice = boolean | string | null

/**
 * The flag is compared as text, so true becomes 'true'. Null becomes the text 'null' rather than
 * dropping its condition, as it would in selectLinks.
 */
const selectExactLinks = (
  { brandId, sizeId, patternId, loadIndex, speedRating }: Tyre,
  isRemould: Choice,
  on: Queries,
) =>
  on
    .selectFrom('cache_otclinks')
    .where('brandid', '=', wholeNumber(brandId))
    .where('sizeid', '=', wholeNumber(sizeId))
    .where('patternid', '=', wholeNumber(patternId))
    .where('loadIndex', '=', String(loadIndex))
    .where('speedRating', '=', String(speedRating))
    .where('isRemould', '=', String(isRemould))

/** True only if all products with these values are obsolete. */
export async function IsProductObsolete(tyre: Tyre, isRemould: Choice, on: Queries = database): Promise<boolean> {
  const { brandId, patternId, loadIndex, speedRating } = tyre
  const isChosen = (key: Id) => (wholeNumber(key) ?? 0) > 0
  // Without a brand and a pattern above 0, or with an unknown index, the answer is false and the
  // database is not asked. The patterns -1 and 0 end here too.
  if (!isChosen(brandId) || !isChosen(patternId) || String(loadIndex) === '-1' || String(speedRating) === '-1')
    return false
  const links = await all(
    selectExactLinks(tyre, isRemould, on).select('isObsolete'),
    failure('IsProductObsolete', 'Unable to validate is obsolete', 201),
  )
  // The length check is needed because every() is true for an empty list. One 'true' beside one
  // 'false' gives false.
  return links.length > 0 && links.every(({ isObsolete }) => isObsolete === 'true')
}

/**
 * Several products can share these values; with limit(1) and no order, which of them comes back is
 * not fixed.
 */
export const GetOtcProductByFields = (tyre: Tyre, isRemould: Choice, isObsolete: Choice, on: Queries = database) =>
  one(
    selectExactLinks(tyre, isRemould, on).where('isObsolete', '=', String(isObsolete)).selectAll().limit(1),
    failure('GetOtcProductByFields', 'Unable to get OTC product', 201),
  )

export async function GetOtcProductByOtcRef(otcRef: Id, on: Queries = database) {
  const reference = wholeNumber(otcRef)
  // A reference of 0 is treated like a missing one and gives null without a query.
  if (!reference) return null
  return one(
    on.selectFrom('cache_otclinks').selectAll().where('id', '=', reference),
    failure('GetOtcProductByOtcRef', 'Unable to get OTC product', 201),
  )
}
