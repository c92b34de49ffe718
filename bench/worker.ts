import { opened } from '@/database/worker'
import { columns, vehicles } from './vehicles'

/** The same rows by SQLite alone. */
async function writeBare(count: number) {
  const { database } = await opened
  const rows = vehicles(count)
  database.exec(`create table bare (id unique, ${columns.slice(1).join()})`)
  const started = performance.now()
  database.exec('begin')
  const values = columns.map((_, place) => `value->>${place}`).join()
  for (let from = 0; from < rows.length; from += 499) {
    database.exec({ sql: `insert into bare select ${values} from json_each(?)`, bind: [JSON.stringify(rows.slice(from, from + 499))] })
  }
  database.exec('commit')
  self.postMessage({ bare: performance.now() - started })
}

// Beside the app's own messages.
self.addEventListener('message', ({ data }: MessageEvent<{ bare?: number }>) => {
  if (data.bare) void writeBare(data.bare)
})
