import type { Database, Sqlite3Static } from '@sqlite.org/sqlite-wasm'
import type { Value } from './schema/columns'

export interface Answer {
  rows: Record<string, Value>[]
  changes: number
  insertId: number
}

export interface Engine {
  run(sql: string, parameters: readonly unknown[]): Promise<Answer>
}

export function execute(sqlite3: Sqlite3Static, open: Database, sql: string, parameters: readonly unknown[]): Answer {
  const rows: Answer['rows'] = []
  open.exec({
    sql,
    bind: parameters.length ? (parameters as Value[]) : undefined,
    rowMode: 'object',
    resultRows: rows,
  })
  return { rows, changes: open.changes(), insertId: Number(sqlite3.capi.sqlite3_last_insert_rowid(open)) }
}
