import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { execute } from './engine'

// The app itself tells of what fails.
Object.assign(self, { sqlite3ApiConfig: { warn() {}, error() {} } })

// When a file of the pool can't be opened, the library deletes the whole pool. It is the fitter's work.
const folder = FileSystemDirectoryHandle.prototype
const removeEntry = Reflect.get(folder, 'removeEntry') as (name: string) => Promise<void>
folder.removeEntry = function (name, options) {
  return options?.recursive ? Promise.reject(new Error('The database is not to be deleted')) : removeEntry.call(this, name)
}

/** After a reload the previous page's file handles can linger for some seconds. */
const patience = 8000
/** The database, its write-ahead log, and room for what SQLite makes for a while. */
const files = 6

// The types don't know the last one: without it a failure is remembered, and trying again is in vain.
const pools = { name: 'brenlow', directory: '/brenlow', initialCapacity: files, forceReinitIfPreviouslyFailed: true }

async function open() {
  const sqlite3 = await sqlite3InitModule()
  for (const started = Date.now(); ; await new Promise(again => setTimeout(again, 100))) {
    try {
      const pool = await sqlite3.installOpfsSAHPoolVfs(pools)
      await pool.reserveMinimumCapacity(files)
      const database = new pool.OpfsSAHPoolDb('/database.db')
      // A rollback journal left by a killed page would never be rolled back here; the log is. It needs the exclusive lock.
      database.exec('pragma locking_mode = exclusive; pragma journal_mode = wal; pragma cache_size = -32000')
      return { sqlite3, database }
    } catch (error) {
      if (Date.now() - started > patience) throw error
    }
  }
}

export const opened = open()

self.onmessage = async ({ data: { id, sql, parameters } }: MessageEvent<{ id: number; sql: string; parameters: unknown[] }>) => {
  try {
    const { sqlite3, database } = await opened
    self.postMessage({ id, answer: execute(sqlite3, database, sql, parameters) })
  } catch (error) {
    self.postMessage({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
