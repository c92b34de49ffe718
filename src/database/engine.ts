import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import type { Value } from './schema/columns'

export interface Answer {
  rows: Record<string, Value>[]
  changes: number
  insertId: number
}

export interface Engine {
  /**
   * After some errors, a full disk among them, SQLite undoes a whole transaction by itself, and what follows would be
   * committed alone: what belongs `inside` one is refused then.
   */
  run(sql: string, parameters: readonly unknown[], inside?: boolean): Promise<Answer>
}

/** Missing in the library's types. */
interface Autocommit {
  sqlite3_get_autocommit(open: Database): number
}

export function execute(
  sqlite3: Sqlite3Static,
  open: Database,
  sql: string,
  parameters: readonly unknown[],
  inside = false,
): Answer {
  if (inside && (sqlite3.capi as unknown as Autocommit).sqlite3_get_autocommit(open))
    throw new Error('The transaction has been undone')
  const rows: Answer['rows'] = []
  const before = open.changes(true)
  open.exec({
    sql,
    bind: parameters.length ? (parameters as Value[]) : undefined,
    rowMode: 'object',
    resultRows: rows,
  })
  return { rows, changes: open.changes(true) - before, insertId: Number(sqlite3.capi.sqlite3_last_insert_rowid(open)) }
}
