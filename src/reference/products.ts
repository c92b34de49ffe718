import { insertRows, SqliteNewBatchTransaction } from '@/database/batches'
import { database } from '@/database/connection'
import { all, one } from '@/database/query'
import { wholeNumber } from '@/database/text'
import type { TyreProduct } from '@/server/records'
import type { Id } from './catalogue'
import { id, rowsOf } from './lists'

/** Writes the products over the stored ones. The caller dates them. */
export async function UpdateCache_OtcTyreLinks(links: readonly TyreProduct[]) {
  if (!links.length) return
  const rows = rowsOf(links, ({ Id, b, p, s, l, v, r, o, Ipc }) => [
    id(Id), id(b), id(p), id(s), String(l), String(v), String(r), String(o), String(Ipc),
  ], 'UpdateCache_OtcTyreLinks')
  const columns = ['id', 'brandid', 'patternid', 'sizeid', 'loadIndex', 'speedRating', 'isRemould', 'isObsolete', 'ipc'] as const
  await SqliteNewBatchTransaction(insertRows('insert or replace', 'cache_otclinks', columns, rows), {
    label: 'Caching OTC Links...', total: links.length, count: 1,
  })
}

/** What the fitter has chosen so far. Null leaves a field open. */
export interface Tyre {
  brandId: Id
  sizeId: Id
  patternId: Id
  loadIndex?: Id
  speedRating?: Id
}

const unknown = (value: Id) => value === null || value === undefined || String(value) === '-1'

/** A product without the value holds the empty text. */
const indexText = (value: Id) => (String(value) === 'NONE' || String(value) === '-2' ? '' : String(value))

const linksOf = ({ brandId, sizeId }: Tyre) => {
  const links = database.selectFrom('cache_otclinks').distinct().where('brandid', '=', wholeNumber(brandId))
  return sizeId === null ? links : links.where('sizeid', '=', wholeNumber(sizeId))
}

const failure = (location: string, description: string) => ({ location, description, code: 201 })

export async function GetLoadIndexes(tyre: Tyre): Promise<string[]> {
  let links = linksOf(tyre).select('loadIndex as value')
  if (tyre.patternId !== null) links = links.where('patternid', '=', wholeNumber(tyre.patternId))
  return (await all(links, failure('GetLoadIndexes', 'Unable to get load indexes'))).map(({ value }) => value ?? '')
}

export async function GetSpeedRatings(tyre: Tyre): Promise<string[]> {
  let links = linksOf(tyre).select('speedRating as value')
  if (tyre.patternId !== null) links = links.where('patternid', '=', wholeNumber(tyre.patternId))
  if (!unknown(tyre.loadIndex) && wholeNumber(tyre.loadIndex) !== 0) links = links.where('loadIndex', '=', indexText(tyre.loadIndex))
  return (await all(links, failure('GetSpeedRatings', 'Unable to get speed ratings'))).map(({ value }) => value ?? '')
}

/** "true" for a remould, "false" for a new tyre. */
export async function GetNewOrRemould(tyre: Tyre): Promise<string[]> {
  let links = linksOf(tyre).select('isRemould as value')
  const pattern = wholeNumber(tyre.patternId)
  if (pattern !== null && pattern !== -1 && pattern !== 0) links = links.where('patternid', '=', pattern)
  if (!unknown(tyre.loadIndex)) links = links.where('loadIndex', '=', indexText(tyre.loadIndex))
  if (!unknown(tyre.speedRating)) links = links.where('speedRating', '=', indexText(tyre.speedRating))
  return (await all(links, failure('GetNewOrRemould', 'Unable to get is remould'))).map(({ value }) => value ?? '')
}

const exactly = ({ brandId, sizeId, patternId, loadIndex, speedRating }: Tyre, isRemould: boolean | string) =>
  database.selectFrom('cache_otclinks')
    .where('brandid', '=', wholeNumber(brandId))
    .where('sizeid', '=', wholeNumber(sizeId))
    .where('patternid', '=', wholeNumber(patternId))
    .where('loadIndex', '=', String(loadIndex))
    .where('speedRating', '=', String(speedRating))
    .where('isRemould', '=', String(isRemould))

/** Only when every product of these values is. */
export async function IsProductObsolete(tyre: Tyre, isRemould: boolean | string): Promise<boolean> {
  const { brandId, patternId, loadIndex, speedRating } = tyre
  const chosen = (key: Id) => (wholeNumber(key) ?? 0) > 0
  if (!chosen(brandId) || !chosen(patternId) || String(loadIndex) === '-1' || String(speedRating) === '-1') return false
  const links = await all(exactly(tyre, isRemould).select('isObsolete'), failure('IsProductObsolete', 'Unable to validate is obsolete'))
  return links.length > 0 && links.every(({ isObsolete }) => isObsolete === 'true')
}

export const GetOtcProductByFields = (tyre: Tyre, isRemould: boolean | string, isObsolete: boolean | string) =>
  one(exactly(tyre, isRemould).where('isObsolete', '=', String(isObsolete)).selectAll().limit(1),
    failure('GetOtcProductByFields', 'Unable to get OTC product'))

export async function GetOtcProductByOtcRef(otcRef: Id) {
  const reference = wholeNumber(otcRef)
  if (!reference) return null
  return one(database.selectFrom('cache_otclinks').selectAll().where('id', '=', reference),
    failure('GetOtcProductByOtcRef', 'Unable to get OTC product'))
}
