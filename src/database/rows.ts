import { sql, type CompiledQuery, type RawBuilder } from 'kysely'
import { insertRows, SqliteBatchTransaction, SqliteNewBatchTransaction } from './batches'
import { database, transaction, type Queries } from './connection'
import { UpdateCache_UpdateLastUpdatedDate, type DatedTable } from './dating'
import { CreateLogEntry, failure, logInfo, message, Reported, logFailure, timedFault, type Failure } from './log'
import { listOfValues } from './query'
import { schema, type TableName } from './schema/schema'
import { encodeText } from './text'

type Values = readonly (string | number | null)[]

/** A list of the server: where its records are stored, and how one becomes a row. */
export interface List<Name extends TableName, Record> {
  table: Name
  columns: readonly (keyof (typeof schema)[Name]['columns'] & string)[]
  row: (record: Record) => Values
}

/** For keys and links. It throws where the value is missing: such a record can't be stored. */
export function requiredId(value: unknown): number {
  if (!Number.isInteger(value)) throw new TypeError(`No id: ${String(value)}`)
  return value as number
}

/** For texts that a record must have: it throws where the value is missing. A text can come as a number or a flag. */
export function requiredText(value: unknown): string {
  if (!['string', 'number', 'boolean'].includes(typeof value)) throw new TypeError(`No text: ${String(value)}`)
  return encodeText(String(value))
}

/** For columns that hold the server's text as it came, where no value is the text "null". */
export const textAsSent = (value: string | number | boolean | null | undefined) => String(value ?? null)

export const textOr = <Other>(value: unknown, other: Other) =>
  value === null || value === undefined ? other : requiredText(value)

const unreadableRecord = (location: string): Failure => ({
  location,
  description: 'Failed to generate SQL query',
  code: 100,
  details: timedFault,
})

/** Makes rows of records. One that can't be stored is logged and left out. */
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
    const { details = message, ...entry } = typeof failure === 'string' ? unreadableRecord(failure) : failure
    const text = `${String(details(faults[0]))}|    Records left out: ${faults.length}`
    void CreateLogEntry({ file: 'datacommon', ...entry, details: text })
  }
  return rows
}

/**
 * Does the same for a write that empties the table first, and throws where no record at all can be stored: the table
 * would stay empty.
 */
export function rowsForReplacement<Record>(
  records: readonly Record[],
  row: (record: Record) => Values,
  location: string,
): Values[] {
  const rows = rowsOf(records, row, location)
  if (records.length && !rows.length) throw new Reported('No record could be read')
  return rows
}

/** Keeps the last of records that the server lists twice, and logs the others. */
export function keepLatest<Record>(
  records: readonly Record[],
  key: (record: Record) => unknown,
  location: string,
): Record[] {
  const byKey = new Map<unknown, Record>()
  for (const record of records) byKey.set(key(record), record)
  const leftOut = records.length - byKey.size
  if (leftOut)
    void logInfo({
      file: 'datacommon',
      location,
      description: 'The server listed records twice',
      details: `Records left out: ${leftOut}`,
    })
  return [...byKey.values()]
}

/** Does the same for rows whose first value is the table's key. */
const latestRows = (table: TableName, columns: readonly string[], rows: Values[], location: string) =>
  columns[0] === Object.keys(schema[table].columns)[0] ? keepLatest(rows, ([key]) => key, location) : rows

export const clearTable = (table: TableName, needed?: RawBuilder<boolean>): CompiledQuery =>
  (needed ? sql`delete from ${sql.table(table)} where not ${needed}` : sql`delete from ${sql.table(table)}`).compile(
    database,
  )

interface DatedList<Name extends TableName & DatedTable, Record> extends List<Name, Record> {
  location: string
  label: string
  pull: (since: number) => Promise<Record[]>
  indexes: readonly (() => Promise<void>)[]
  /** Which rows stay on a complete refresh too. */
  needed?: RawBuilder<boolean>
}

/**
 * Gives the operation that fetches what has changed since the last time and writes it over the stored rows. A complete
 * refresh empties the table first, unless the server sends nothing.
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
    // The time of the question, not of the answer: what the server changes in between is asked for next time.
    const asked = Date.now()
    const records = await pull(lastUpdated)
    if (!records.length) return
    const makeRows = completeRefresh ? rowsForReplacement : rowsOf
    const rows = makeRows(records, row, location)
    if (!rows.length) return
    const inserts = insertRows('insert or replace', table, columns, latestRows(table, columns, rows, location))
    const statements = completeRefresh ? [clearTable(table, needed), ...inserts] : inserts
    await SqliteNewBatchTransaction(statements, { label, total: records.length })
    for (const index of indexes) await index()
    // This comes last: if anything before it fails, the next refresh does all of it again.
    await UpdateCache_UpdateLastUpdatedDate(asked, table)
  }

interface WholeList<Name extends TableName, Record> extends List<Name, Record> {
  location: string
  /** The log entries for a table that can't be emptied and for rows that can't be written, if not the usual ones. */
  deleteFailure?: Failure
  storeFailure?: Failure
  /** Where it is given, the sign-in screen shows how many records have come. */
  label?: string
}

/**
 * Gives the operation that replaces a whole table by the server's list, in its order. If anything fails, the table
 * stays as it was.
 */
export const wholeWriter =
  <Name extends TableName, Record>({
    table,
    columns,
    row,
    location,
    deleteFailure,
    storeFailure,
    label,
  }: WholeList<Name, Record>) =>
  (records: readonly Record[], on: Queries = database) =>
    transaction(async tx => {
      const rows = latestRows(table, columns, rowsForReplacement(records, row, location), location)
      const inserts = insertRows('insert or replace', table, columns, rows)
      await storeRows([clearTable(table)], deleteFailure, tx)
      if (label) await SqliteNewBatchTransaction(inserts, { label, total: records.length, count: 1 }, tx)
      else await storeRows(inserts, storeFailure, tx)
    }, on)

/** Writes all of the rows or none. */
export async function storeRows(statements: readonly CompiledQuery[], failed?: Failure, on: Queries = database) {
  if (!failed) return SqliteBatchTransaction(statements, on)
  await transaction(async tx => {
    try {
      for (const statement of statements) await tx.executeQuery(statement)
    } catch (error) {
      throw logFailure(error, failed)
    }
  }, on)
}

export async function deleteRows(table: TableName, column: string, ids: readonly number[], failure: Failure) {
  if (!ids.length) return
  const statement = sql`delete from ${sql.table(table)} where ${sql.ref(column)} in ${listOfValues(ids)}`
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
