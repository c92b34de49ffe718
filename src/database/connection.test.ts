/*
 * Checks how statements and transactions share one database: they take turns, a joined transaction
 * can fail by itself, and work that waits for a commit runs only after it. Further tests cover
 * what happens when SQLite undoes a transaction by itself, when a transaction waits for its own
 * end, and when a failure has to be logged. `failure` is the description that the failing queries
 * are logged with, and `nowhere` builds a query that must fail.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { database, transaction, whenCommitted } from './connection'
import { CreateLogEntry } from './log'
import { one, run } from './query'

const failure = { location: 'Somewhere', description: 'It failed', code: 205 }
/**
 * The column doesn't exist. The cast only gets the name past the type check, so that SQLite is the
 * one to refuse it.
 */
const nowhere = () => database.selectFrom('photos').select('nothing' as 'id')
const log = () => rows(`select file, location, iserror, isapicall, description, errorcode from log`)

test('statements and transactions take turns, and a failed transaction leaves nothing', async () => {
  const insert = (id: string, on = database) => run(on.insertInto('jobs').values({ id }), failure)
  const slow = transaction(async tx => {
    await insert('a', tx)
    // The pause keeps the transaction open while `c` and `d` are asked for, so both have to wait
    // for its turn to end.
    await new Promise(passed => setTimeout(passed, 20))
    await insert('b', tx)
    throw new Error('Changed my mind')
  })
  const outside = insert('c')
  const next = transaction(tx => insert('d', tx))
  await expect(slow).rejects.toThrow('Changed my mind')
  await Promise.all([outside, next])
  expect(await rows('select id from jobs order by id')).toEqual([['c'], ['d']])
})

test('a joined transaction is undone alone when its caller goes on', async () => {
  await transaction(async tx => {
    await tx.insertInto('jobs').values({ id: 'a' }).execute()
    // Passing `tx` makes this a savepoint within the outer transaction. Without it, the work would
    // wait for a turn that the outer transaction holds.
    const joined = transaction(async inner => {
      await inner.insertInto('jobs').values({ id: 'b' }).execute()
      throw new Error('No')
    }, tx)
    // The error is caught here, so the outer work succeeds and commits `a`. Uncaught, it would
    // undo `a` as well.
    await joined.catch(() => {})
  })
  expect(await rows('select id from jobs')).toEqual([['a']])
})

test('what fails behind a commit leaves the rows reported as stored, and the rest its turn', async () => {
  const report = vi.fn()
  vi.stubGlobal('reportError', report)
  const next = vi.fn()
  await transaction(async tx => {
    await tx.insertInto('jobs').values({ id: '1' }).execute()
    whenCommitted(() => {
      throw new Error('Oh')
    })
    whenCommitted(next)
  })
  // The row is stored, the second callback has still run, and the first one's error went to
  // `reportError` instead of rejecting the transaction.
  expect([await rows('select id from jobs'), next.mock.calls.length, report.mock.calls.length]).toEqual([[['1']], 1, 1])
  vi.unstubAllGlobals()
})

test('what is to follow a commit is refused where there is none', async () => {
  // The list of callbacks exists only while a transaction runs, so after this one has ended there
  // is nothing to add to.
  await transaction(async () => {})
  expect(() => whenCommitted(() => {})).toThrow('outside a transaction')
})

test('nothing is committed of a transaction that a full disk has undone', async () => {
  // SQLite doesn't go below the pages already in use, so this forbids growth. The small row can
  // still fit, but the image of a million characters can't.
  await rows('pragma max_page_count = 1')
  const work = transaction(async tx => {
    await tx.insertInto('jobs').values({ id: 'before' }).execute()
    await transaction(
      inner =>
        inner
          .insertInto('photos')
          .values({ image: 'x'.repeat(1e6) })
          .execute(),
      tx,
    ).catch(() => {})
    // The inner failure was caught, so the work carries on. If this insert ran after SQLite's own
    // rollback, it would be stored outside any transaction.
    await tx.insertInto('jobs').values({ id: 'after' }).execute()
  })
  await expect(work).rejects.toThrow('The transaction has been undone')
  await rows('pragma max_page_count = 1000000')
  expect(await rows('select id from jobs')).toEqual([])
  // Shows that the undone transaction has given up its turn and that the connection can be used
  // again.
  await transaction(tx => tx.insertInto('jobs').values({ id: 'next' }).execute())
  expect(await rows('select id from jobs')).toEqual([['next']])
})

test('what waits inside a transaction for its end is given up, and the next goes on', async () => {
  vi.useFakeTimers()
  const stuck = transaction(async tx => {
    await tx.insertInto('jobs').values({ id: 'a' }).execute()
    // This runs on `database`, not on `tx`, so it waits for the turn that its own transaction
    // holds. Only the time limit ends that.
    await database.selectFrom('photos').selectAll().execute()
  })
  const failed = expect(stuck).rejects.toThrow(
    /Waited too long: select .*"photos"\nbehind: the transaction that last ran insert/,
  )
  await vi.advanceTimersByTimeAsync(4000)
  vi.useRealTimers()
  await failed
  expect(await rows('select id from jobs')).toEqual([])
})

test('a failed statement is logged and rejects, inside a transaction too', async () => {
  await expect(one(nowhere(), failure)).rejects.toMatchObject({ message: 'It failed', shown: false })
  const work = transaction(async tx => {
    await run(tx.insertInto('jobs').values({ id: 'a' }), failure)
    await one(tx.selectFrom('photos').select('nothing' as 'id'), failure)
  })
  await expect(work).rejects.toThrow('It failed')
  // Both failures leave an entry, so the one logged within the transaction outlives its rollback,
  // while job `a` doesn't.
  expect(await log()).toEqual(Array(2).fill(['datacommon', 'Somewhere', 'true', 'false', 'It failed', 205]))
  expect(await rows('select id from jobs')).toEqual([])
})

// Details are stored as JSON with both kinds of quotes escaped, and undefined is stored like an
// empty text. The description keeps its quotes.
test.each([
  [undefined, '%22%22'],
  ['say "no"', '%22say \\%22no\\%22%22'],
  ["it's", '%22it%27s%22'],
  [{ a: 1 }, '{%22a%22:1}'],
  [7, '7'],
])('details %j are stored as %s', async (details, stored) => {
  await CreateLogEntry({ file: 'index', location: 'here', description: `it's "raw"`, details, code: 0 })
  expect(await rows('select details, description from log')).toEqual([[stored, `it's "raw"`]])
})

// Both the direct entry and the failed query try to write to the dropped table, yet only one
// prompt appears and the query still rejects with its own message.
test('an entry that can not be written is told once and stops nothing', async () => {
  await rows('drop table log')
  await CreateLogEntry({ file: 'index', location: 'here', description: '', code: 0 })
  await expect(one(nowhere(), failure)).rejects.toThrow('It failed')
  await rows('select 1')
  expect(prompts.map(prompt => 'text' in prompt && prompt.text)).toEqual(['Failed to create log entry'])
})
