import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import type { Value } from './schema/columns'

export interface Answer {
  rows: Record<string, Value>[]
  changes: number
  insertId: number
}

export interface Engine {
  /**
   * `inside` says that the statement belongs to a transaction. After some errors, as when the disk is full, SQLite
   * undoes the whole transaction by itself. The statements that follow would then be committed one by one, so they are
   * refused.
   */
  run(sql: string, parameters: readonly unknown[], inside?: boolean): Promise<Answer>
}

/** The library has this function, but its types lack it. */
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
  const changesBefore = open.changes(true)
  open.exec({
    sql,
    bind: parameters.length ? (parameters as Value[]) : undefined,
    rowMode: 'object',
    resultRows: rows,
  })
  return {
    rows,
    changes: open.changes(true) - changesBefore,
    insertId: Number(sqlite3.capi.sqlite3_last_insert_rowid(open)),
  }
}
