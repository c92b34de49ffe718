import { opened } from '@/database/worker'

interface Bare {
  rows: unknown[][]
  /** The places of the columns on which the app has indexes. */
  indexed: number[]
}

/** Writes the rows with nothing but SQLite into a table with the same key and indexes, and tells how long it took. */
async function writeBare({ rows, indexed }: Bare) {
  const { database } = await opened
  const columns = rows[0]!.map((_, place) => `c${place}`)
  const key = typeof rows[0]![0] === 'number' ? 'integer primary key' : 'unique'
  database.exec(`drop table if exists bare; create table bare (c0 ${key}, ${columns.slice(1).join()})`)
  const started = performance.now()
  database.exec('begin')
  const values = columns.map((_, place) => `value->>${place}`).join()
  for (let from = 0; from < rows.length; from += 499) {
    database.exec({
      sql: `insert into bare select ${values} from json_each(?)`,
      bind: [JSON.stringify(rows.slice(from, from + 499))],
    })
  }
  database.exec('commit')
  for (const place of indexed) database.exec(`create index bare${place} on bare (c${place})`)
  self.postMessage({ took: performance.now() - started })
}

// The app's own worker code runs here too, and gets its messages beside these.
self.addEventListener('message', ({ data }: MessageEvent<{ bare?: Bare }>) => {
  if (data.bare) void writeBare(data.bare)
})
