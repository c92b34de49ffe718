import { sql, type RawBuilder, type SqlBool } from 'kysely'
import { database } from '@/database/connection'
import type { Failure } from '@/database/log'
import { allDecoded, beginsWith, contains, raw, type Choice } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'

// What the drop-downs offer while the fitter types. The ids that narrow a search are undefined where the form does not
// show that field, and null while nothing is chosen in it.

const unlisted = { brand: 331, size: 2792 }

function search(kind: 'brand' | 'size' | 'pattern', which: RawBuilder<SqlBool>): Promise<Choice[]> {
  const [table, column] = {
    brand: ['cache_tyrebranddata', 'name'],
    size: ['cache_tyresizedata', 'size'],
    pattern: ['cache_tyrepatterndata', 'pattern_combined'],
  }[kind]
  const text = sql.ref(column!)
  const description = `Failed to read tyre ${kind} data to update search`
  const failure: Failure = { location: 'RefreshDataSource', description, code: 201, alert: description }
  return allDecoded(
    raw(
      sql<Choice>`select id as value, ${text} as text from ${sql.table(table!)} as listed where ${which} order by ${text} limit 15`,
      database,
    ),
    failure,
  )
}

const isSoldWhere = (by: RawBuilder<SqlBool>) =>
  sql<SqlBool>`exists (select 1 from cache_otclinks as links where ${by})`

export const searchBrands = (typed: string) =>
  search('brand', sql`${contains('name', typed)} and id <> ${unlisted.brand}`)

/** With a brand it finds only sizes in which that is sold. */
export function searchSizes(typed: string, brand: Id) {
  const id = wholeNumber(brand)
  const matches = id ? beginsWith : contains
  const isSold = id ? isSoldWhere(sql`links.sizeid = listed.id and links.brandid = ${id}`) : sql`true`
  return search(
    'size',
    sql`(${matches('size', typed)} or ${matches('sizekey_2', typed)}) and id <> ${unlisted.size}
    and ${isSold}`,
  )
}

/** With a size it finds only patterns that are sold in it, and always "no pattern" and the plain one. */
export function searchPatterns(typed: string, brand: Id, size: Id) {
  const id = wholeNumber(brand)
  const matching = contains('pattern_combined', typed)
  if (brand !== undefined && !id) return search('pattern', sql`${matching} and (id = -1 or brandid = ${id})`)
  const ofBrand = id ? sql`brandid = ${id} and` : sql``
  const ofSize = wholeNumber(size) === null ? sql`` : sql`and links.sizeid = ${wholeNumber(size)}`
  const isSold = isSoldWhere(sql`links.patternid = listed.id and links.brandid = listed.brandid ${ofSize}`)
  return search('pattern', sql`id in (-1, 0) or (${ofBrand} ${matching} and ${isSold})`)
}
