import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { execute } from './engine'

// The app itself tells of what fails.
Object.assign(self, { sqlite3ApiConfig: { warn() {}, error() {} } })

/** After a reload the previous page's file handles can linger for some seconds. */
const patience = 8000

async function open() {
  const sqlite3 = await sqlite3InitModule()
  for (const started = Date.now(); ; await new Promise(again => setTimeout(again, 100))) {
    try {
      const pool = await sqlite3.installOpfsSAHPoolVfs({ name: 'brenlow', directory: '/brenlow', initialCapacity: 6 })
      const database = new pool.OpfsSAHPoolDb('/database.db')
      // Nobody else can have the file open, so SQLite need not look for others at every write.
      database.exec('pragma locking_mode = exclusive')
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
