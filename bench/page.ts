import { insertRows, SqliteNewBatchTransaction } from '@/database/batches'
import { SetupDatabase } from '@/database/creation'
import { openDatabase } from '@/database/open'
import { columns, vehicles } from './vehicles'

const count = 100_000

async function time(work: () => Promise<unknown>) {
  const started = performance.now()
  await work()
  return performance.now() - started
}

async function bench() {
  const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  const opening = await time(() => openDatabase(() => worker))
  const creating = await time(SetupDatabase)
  const rows = vehicles(count)
  const writing = await time(() =>
    SqliteNewBatchTransaction(insertRows('insert or replace', 'cache_vehicledata', columns, rows), { label: '', total: count }))
  const bare = await new Promise<number>(done => {
    worker.addEventListener('message', ({ data }: MessageEvent<{ bare?: number }>) => data.bare && done(data.bare))
    worker.postMessage({ bare: count })
  })
  const ms = (value: number) => `${Math.round(value)} ms`
  return {
    'opening the database': ms(opening),
    'creating its tables': ms(creating),
    [`${count} vehicles written, against bare SQLite`]: `${(writing / bare).toFixed(2)} (${ms(writing)} / ${ms(bare)})`,
  }
}

declare global {
  interface Window {
    bench: typeof bench
  }
}
window.bench = bench
