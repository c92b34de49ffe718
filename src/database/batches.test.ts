/*
 * Checks the batch functions against a real database: a batch is stored whole or not at all,
 * progress is told before the count grows, and rows are split over statements without losing any
 * or changing their class. `insert` compiles single statements without running them, and `count`
 * reads what a batch has left in the same table.
 */
import { watch } from 'vue'
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { insertRows, SqliteBatchTransaction, SqliteNewBatchTransaction } from './batches'
import { database } from './connection'
import { progress } from './progress'

const insert = (id: number) => database.insertInto('cache_tyrebranddata').values({ id, name: 'x' }).compile()
const count = async () => (await rows('select count(*) from cache_tyrebranddata'))[0]![0]

test('a failing statement undoes the batch and is named in the log alone', async () => {
  // The third statement repeats id 1. Positions count from zero, so the log names 2, and the rows
  // of positions 0 and 1 are undone.
  await expect(SqliteBatchTransaction([insert(1), insert(2), insert(1), insert(3)])).rejects.toMatchObject({
    shown: false,
  })
  expect(await count()).toBe(0)
  expect(await rows('select location, description, details, errorcode from log')).toEqual([
    [
      'SqliteBatchTransaction',
      'Batch transaction query failed',
      expect.stringMatching(/^%22Failed transaction 2\|   Query: insert into .* \[1,/),
      201,
    ],
  ])
  expect(prompts).toEqual([])
})

// The text is set before the count grows by 499. With two rowless statements, positions 0 to 2 all
// say 0/1000, which the watcher sees as one change; then come 499 and 998. The count isn't capped
// at the total, hence 1497/1000.
test.each([
  [4, 0, ['0/1000', '499/1000', '998/1000', '1497/1000']],
  [5, 2, ['0/1000', '499/1000', '998/1000']],
])('progress of %i statements of which %i store no rows', async (length, rowless, shown) => {
  const seen: string[] = []
  const stop = watch(progress, text => seen.push(text), { flush: 'sync' })
  const statements = Array.from({ length }, (_, id) => insert(id))
  await SqliteNewBatchTransaction(statements, { label: 'Brands ', total: 1000, rowless })
  stop()
  expect(seen).toEqual(shown.map(text => `Brands ${text}`))
})

// A statement takes up to 499 rows, so 998 rows fill two exactly and one more row needs a third.
test.each([
  [1, 1],
  [499, 1],
  [500, 2],
  [998, 2],
  [999, 3],
])('%i rows go in %i statements', async (length, statements) => {
  const list = Array.from({ length }, (_, id) => [id, id % 2 ? null : `${id}`])
  const batch = insertRows('insert', 'cache_tyrebranddata', ['id', 'name'], list)
  expect(batch).toHaveLength(statements)
  await SqliteBatchTransaction(batch)
  expect(await count()).toBe(length)
})

// The rows travel as JSON text, so this shows that a text id, a large integer, a fraction and a
// null each come out as they went in.
test('rows keep the class of their values', async () => {
  const time = Date.UTC(2026, 11, 22)
  await SqliteBatchTransaction(
    insertRows('insert or replace', 'jobs', ['id', 'starteddate', 'mileage', 'location'], [['7', time, 1.5, null]]),
  )
  expect(
    await rows('select typeof(id), starteddate, typeof(starteddate), typeof(mileage), location from jobs'),
  ).toEqual([['text', time, 'integer', 'real', null]])
})
