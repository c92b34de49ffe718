import sqlite3InitModule from '@sqlite.org/sqlite-wasm'
import { execute } from './engine'

// The app logs failures itself.
Object.assign(self, { sqlite3ApiConfig: { warn() {}, error() {} } })

const folder = FileSystemDirectoryHandle.prototype
const removeEntry = Reflect.get(folder, 'removeEntry') as (name: string) => Promise<void>
const getFileHandle = Reflect.get(folder, 'getFileHandle')

/** The library first tries with an empty file whether the browser is too old. All that run the app are new enough. */
const isTrial = (name: string) => name.startsWith('.opfs-sahpool-sync-check')
const trialFile = { createSyncAccessHandle: async () => ({ close() {} }) } as unknown as FileSystemFileHandle

// With a full storage there is no room for that file, and the fitter could not even open what he has stored.
folder.getFileHandle = async function (name, options) {
  return isTrial(name) ? trialFile : getFileHandle.call(this, name, options)
}

// When a file can't be opened, the library deletes the whole folder, and with it all work that was not sent yet. This
// keeps it from doing so.
folder.removeEntry = async function (name, options) {
  if (options?.recursive) throw new Error('The database is not to be deleted')
  if (!isTrial(name)) await removeEntry.call(this, name)
}

/** The database, its write-ahead log, and room for temporary files of SQLite. */
const fileCount = 6

async function openFile() {
  const sqlite3 = await sqlite3InitModule()
  const pool = await sqlite3.installOpfsSAHPoolVfs({
    name: 'brenlow',
    directory: '/brenlow',
    initialCapacity: fileCount,
  })
  await pool.reserveMinimumCapacity(fileCount)
  const database = new pool.OpfsSAHPoolDb('/database.db')
  // After a page was killed, this library would not use a rollback journal, and half of a transaction would stay. It
  // does replay a write-ahead log, which needs the exclusive lock here.
  database.exec('pragma locking_mode = exclusive; pragma journal_mode = wal; pragma cache_size = -32000')
  return { sqlite3, database }
}

export const opened = openFile()

export interface Statement {
  id: number
  sql: string
  parameters: readonly unknown[]
  inside: boolean
}

self.onmessage = async ({ data: { id, sql, parameters, inside } }: MessageEvent<Statement>) => {
  try {
    const { sqlite3, database } = await opened
    self.postMessage({ id, answer: execute(sqlite3, database, sql, parameters, inside) })
  } catch (error) {
    self.postMessage({ id, error: error instanceof Error ? error.message : String(error) })
  }
}
