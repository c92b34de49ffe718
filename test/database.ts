import sqlite3InitModule, { type Database } from '@sqlite.org/sqlite-wasm'
import { CompiledQuery } from 'kysely'
import { database, useEngine } from '@/database/connection'
import { execute } from '@/database/engine'
import { SetupDatabase } from '@/database/creation'
import type { Value } from '@/database/schema/columns'

// Tests make statements fail on purpose, and the engine would print each of them.
Object.assign(globalThis, { sqlite3ApiConfig: { warn() {}, error() {} } })
const sqlite3 = await sqlite3InitModule()
const { capi, wasm } = sqlite3
let open: Database

/** Runs the app's own engine on a database in memory, which is empty or a copy from `keep`. */
export function useMemory(kept?: Uint8Array) {
  open?.close()
  open = new sqlite3.oo1.DB(':memory:')
  if (kept) {
    const flags = capi.SQLITE_DESERIALIZE_FREEONCLOSE | capi.SQLITE_DESERIALIZE_RESIZEABLE
    open.checkRc(
      capi.sqlite3_deserialize(open, 'main', wasm.allocFromTypedArray(kept), kept.length, kept.length, flags),
    )
  }
  const current = open
  useEngine({
    async run(...statement) {
      if (--untilFault < 0 && (isPageClosed || untilFault === -1)) throw new Error('Broken for a test')
      return execute(sqlite3, current, ...statement)
    },
  })
}

let untilFault = Infinity
let isPageClosed = false

/** Lets so many statements run. Then one fails, or all do, as if the page were closed in the middle of its work. */
export function breakAfter(statements: number, how: 'a statement fails' | 'the page is closed') {
  untilFault = statements
  isPageClosed = how === 'the page is closed'
}

/** Ends the fault, as a new start of the app does. Gives whether a statement has failed by it. */
export function mend(): boolean {
  const hasBroken = untilFault < 0
  untilFault = Infinity
  try {
    open.exec('rollback')
  } catch {
    // No transaction was open.
  }
  useMemory(keep())
  return hasBroken
}

/** Gives a copy of the open database. */
export const keep = () => capi.sqlite3_js_db_export(open)

useMemory()
await SetupDatabase()
const created = keep()

/** Opens a new database of the current version. */
export const useCreated = () => useMemory(created)

/** Runs a statement, and gives its rows as lists of values. */
export async function rows(sql: string, ...parameters: Value[]): Promise<Value[][]> {
  const answer = await database.executeQuery<Record<string, Value>>(CompiledQuery.raw(sql, parameters))
  return answer.rows.map(row => Object.values(row))
}
