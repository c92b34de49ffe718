import { sql, type RawBuilder, type SqlBool } from 'kysely'
import type { Queries } from './connection'
import { logFailure, type Failure } from './log'
import type { TableName } from './schema/schema'
import { decodeText, encodeText } from './text'

interface Query<Row> {
  execute(): Promise<Row[]>
}

export async function all<Row>(query: Query<Row>, failure: Failure): Promise<Row[]> {
  try {
    return await query.execute()
  } catch (error) {
    throw logFailure(error, failure)
  }
}

/** The first row, or null. */
export async function one<Row>(query: Query<Row>, failure: Failure): Promise<Row | null> {
  return (await all(query, failure))[0] ?? null
}

const decoded = <Row extends object>(row: Row) =>
  Object.fromEntries(
    Object.entries(row).map(([column, value]) => [column, typeof value === 'string' ? decodeText(value) : value]),
  ) as Row

/** For rows that a screen shows: stored text holds its quotes in encoded form. */
export const allDecoded = async <Row extends object>(query: Query<Row>, failure: Failure): Promise<Row[]> =>
  (await all(query, failure)).map(decoded)

export const oneDecoded = async <Row extends object>(query: Query<Row>, failure: Failure): Promise<Row | null> =>
  (await allDecoded(query, failure))[0] ?? null

/** For statements that the query builder can't express. */
export const raw = <Row>(statement: RawBuilder<Row>, on: Queries): Query<Row> => ({
  execute: async () => (await statement.execute(on)).rows,
})

/** For inserts, updates and deletes. */
export async function run(query: Query<unknown>, failure: Failure): Promise<void> {
  await all(query, failure)
}

export async function count(table: TableName, failure: Failure, on: Queries, condition = sql`true`): Promise<number> {
  const row = await one(
    raw(sql<{ count: number }>`select count(*) as count from ${sql.table(table)} where ${condition}`, on),
    failure,
  )
  return row!.count
}

/** For the `in` of a query. The values go as a single JSON parameter: SQLite limits how many there can be. */
export const listOfValues = (values: readonly unknown[]) =>
  sql`(select value from json_each(${JSON.stringify(values)}))`

export const orNull = <Row>(rows: Row[]) => (rows.length ? rows : null)

/** An option of a list. */
export interface Choice {
  value: string | number
  text: string
}

/**
 * Where the typed text begins in the stored one, counted from 1, or 0. Unlike `like` it knows no wildcards. Capitals
 * make no difference.
 */
function positionOf(column: string, typed: string) {
  // SQLite's `upper` changes only a to z.
  const otherLetters = [...new Set(typed.toLowerCase())].filter(letter => letter > '\x7f')
  const stored = otherLetters.reduce(
    (text, letter) => sql`replace(${text}, ${letter}, ${letter.toUpperCase()})`,
    sql`upper(${sql.ref(column)})`,
  )
  return sql`instr(${stored}, ${encodeText(typed).toUpperCase()})`
}

/** For the `where` of a search. */
export const contains = (column: string, typed: string) => sql<SqlBool>`${positionOf(column, typed)} > 0`
export const beginsWith = (column: string, typed: string) => sql<SqlBool>`${positionOf(column, typed)} = 1`
