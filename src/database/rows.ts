import { sql, type CompiledQuery, type RawBuilder } from 'kysely'
import { insertRows, SqliteBatchTransaction, SqliteNewBatchTransaction } from './batches'
import { database, transaction, type Queries } from './connection'
import { UpdateCache_UpdateLastUpdatedDate, type DatedTable } from './dating'
import { CreateLogEntry, failure, logInfo, message, Reported, reported, timedFault, type Failure } from './log'
import { schema, type TableName } from './schema/schema'
import { encodeText } from './text'

type Values = readonly (string | number | null)[]

/** Where the records of a list go, and how one becomes a row. */
export interface List<Name extends TableName, Record> {
  table: Name
  columns: readonly (keyof (typeof schema)[Name]['columns'] & string)[]
  row: (record: Record) => Values
}

/** A key or a link; without it the record is no row. */
export function id(value: unknown): number {
  if (!Number.isInteger(value)) throw new TypeError(`No id: ${String(value)}`)
  return value as number
}

/** Stored without quotes. A record that lacks the text is no row. */
export function words(value: unknown): string {
  if (typeof value !== 'string') throw new TypeError(`No text: ${String(value)}`)
  return encodeText(value)
}

/** As the server sends it; no value is the text "null". */
export const asSent = (value: string | number | boolean | null | undefined) => String(value ?? null)

export const wordsOr = <Other>(value: unknown, other: Other) =>
  value === null || value === undefined ? other : words(value)

const noRow = (location: string): Failure => ({
  location,
  description: 'Failed to generate SQL query',
  code: 100,
  details: timedFault,
})

/** A record that is no row is left out and logged. */
export function rowsOf<Record>(
  records: readonly Record[],
  row: (record: Record) => Values,
  failure: Failure | string,
): Values[] {
  const faults: unknown[] = []
  const rows = records.flatMap(record => {
    try {
      return [row(record)]
    } catch (fault) {
      faults.push(fault)
      return []
    }
  })
  if (faults.length) {
    const { details = message, ...entry } = typeof failure === 'string' ? noRow(failure) : failure
    const told = `${String(details(faults[0]))}|    Records left out: ${faults.length}`
    void CreateLogEntry({ file: 'datacommon', ...entry, details: told })
  }
  return rows
}

/** For a write that empties the table first: records that all are no rows must not leave it empty. */
export function rowsInPlace<Record>(
  records: readonly Record[],
  row: (record: Record) => Values,
  location: string,
): Values[] {
  const rows = rowsOf(records, row, location)
  if (records.length && !rows.length) throw new Reported('No record could be read')
  return rows
}

/** Of records that the server lists twice the later holds, and the log is told. */
export function latest<Record>(
  records: readonly Record[],
  key: (record: Record) => unknown,
  location: string,
): Record[] {
  const held = new Map<unknown, Record>()
  for (const record of records) held.set(key(record), record)
  const leftOut = records.length - held.size
  if (leftOut)
    void logInfo({
      file: 'datacommon',
      location,
      description: 'The server listed records twice',
      details: `Records left out: ${leftOut}`,
    })
  return [...held.values()]
}

/** The same of rows, where they begin with the table's key. */
const latestRows = (table: TableName, columns: readonly string[], rows: Values[], location: string) =>
  columns[0] === Object.keys(schema[table].columns)[0] ? latest(rows, ([key]) => key, location) : rows

export const clearTable = (table: TableName, needed?: RawBuilder<boolean>): CompiledQuery =>
  (needed ? sql`delete from ${sql.table(table)} where not ${needed}` : sql`delete from ${sql.table(table)}`).compile(
    database,
  )

interface DatedList<Name extends TableName & DatedTable, Record> extends List<Name, Record> {
  location: string
  label: string
  pull: (since: number) => Promise<Record[]>
  indexes: readonly (() => Promise<void>)[]
  /** The rows that stay on a complete refresh too. */
  needed?: RawBuilder<boolean>
}

/**
 * Fetches what has changed since a date and writes it over the stored rows; a complete refresh empties the table first.
 * Where nothing comes, nothing is touched.
 */
export const datedWriter =
  <Name extends TableName & DatedTable, Record>({
    table,
    columns,
    row,
    location,
    label,
    pull,
    indexes,
    needed,
  }: DatedList<Name, Record>) =>
  async (lastUpdated: number, completeRefresh: boolean) => {
    // What the server changes meanwhile belongs to the next time.
    const asked = Date.now()
    const records = await pull(lastUpdated)
    if (!records.length) return
    const rows = (completeRefresh ? rowsInPlace : rowsOf)(records, row, location)
    if (!rows.length) return
    const inserts = insertRows('insert or replace', table, columns, latestRows(table, columns, rows, location))
    await SqliteNewBatchTransaction([...(completeRefresh ? [clearTable(table, needed)] : []), ...inserts], {
      label,
      total: records.length,
    })
    for (const index of indexes) await index()
    // Last: without it all of this is done again.
    await UpdateCache_UpdateLastUpdatedDate(asked, table)
  }

interface WholeList<Name extends TableName, Record> extends List<Name, Record> {
  location: string
  /** What is told of a table that can't be emptied, and of rows that can't be written; without them the batch tells its own. */
  undeleted?: Failure
  unstored?: Failure
  /** Shown before the count of a long list. */
  label?: string
}

/** Replaces the whole table, in the order of the records, or leaves it as it was. */
export const wholeWriter =
  <Name extends TableName, Record>({
    table,
    columns,
    row,
    location,
    undeleted,
    unstored,
    label,
  }: WholeList<Name, Record>) =>
  (records: readonly Record[], on: Queries = database) =>
    transaction(async tx => {
      const rows = latestRows(table, columns, rowsInPlace(records, row, location), location)
      const inserts = insertRows('insert or replace', table, columns, rows)
      await storeRows([clearTable(table)], undeleted, tx)
      if (label) await SqliteNewBatchTransaction(inserts, { label, total: records.length, count: 1 }, tx)
      else await storeRows(inserts, unstored, tx)
    }, on)

/** Writes rows over the stored ones, all or none. */
export async function storeRows(statements: readonly CompiledQuery[], failed?: Failure, on: Queries = database) {
  if (!failed) return SqliteBatchTransaction(statements, on)
  await transaction(async tx => {
    try {
      for (const statement of statements) await tx.executeQuery(statement)
    } catch (error) {
      throw reported(error, failed)
    }
  }, on)
}

export async function deleteRows(table: TableName, column: string, ids: readonly number[], failure: Failure) {
  if (!ids.length) return
  const statement = sql`delete from ${sql.table(table)} where ${sql.ref(column)} in (select value from json_each(${JSON.stringify(ids)}))`
  await storeRows([statement.compile(database)], failure)
}

export async function DeleteAllFromCacheTable_ForTableName(clear: boolean, table: TableName, on: Queries = database) {
  if (!clear) return
  await storeRows(
    [clearTable(table)],
    failure('DeleteAllFromCacheTable_ForTableName', `Failed to clear ${table} cache table`, 204),
    on,
  )
}
