/*
 * Checks that typed statements run, are logged and leave the database usable, and that the builder
 * puts statements together correctly. `runStatement` works on the real test database, while the
 * builder only changes its own text.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { add, addTable, AddTempJobId, clear, newBuilder, undo } from './builder'
import { runStatement } from './statement'

const logged = () => rows(`select file, description, details, iserror, errorcode from log`)

test('a statement is run as it was typed; at most so many of its rows are shown', async () => {
  expect(await runStatement(`insert into settings values ('a', 'it''s'), ('b', 2)`, 100)).toBe('')
  expect(await logged()).toEqual([
    [
      'databaseditor',
      'Custom query run',
      `%22insert into settings values (%27a%27, %27it%27%27s%27), (%27b%27, 2)%22`,
      'false',
      0,
    ],
  ])
  const query = `select * from settings where id in ('a', 'b') order by id`
  const summary = 'Summary: {"rows":{"length":2},"rowsAffected":0}\n\n'
  expect(await runStatement(query, 1)).toBe(`${summary}{"id":"a","value":"it's"}\n\n`)
  expect(await runStatement(query, 0)).toBe(summary)
  // The limit cuts only the rows that are printed: with 0 the summary still counts both.
  expect(await runStatement(`insert into log (id) values (70), (71) returning id`, 0)).toBe(
    'Summary: {"rows":{"length":2},"rowsAffected":2,"insertId":71}\n\n',
  )
  // This number is 2^53 + 1, which a JavaScript number can't hold exactly, so it has to arrive as
  // text.
  expect(await runStatement('select 9007199254740993 as large', 1)).toContain('{"large":"9007199254740993"}')
})

test.each([
  'begin',
  'commit',
  'rollback',
  'savepoint joined',
  'delete from settings; rollback',
  'selct',
  'drop table log',
  '',
])('after "%s" the app goes on with its database', async typed => {
  // Some of these statements fail, which is fine here. What counts is that the next update works
  // and can be read back.
  await runStatement(typed, 100).catch(() => {})
  await runStatement(`update settings set value = 'french' where id = 'language'`, 100)
  expect(await rows(`select value from settings where id = 'language'`)).toEqual([['french']])
})

test('what fails is undone, and not logged', async () => {
  // The id language exists already, so the second row fails and the first, 'c', must go with it.
  await expect(runStatement(`insert into settings values ('c', ''), ('language', '')`, 100)).rejects.toThrow()
  expect(await rows(`select * from settings where id = 'c'`)).toEqual([])
  expect(await logged()).toEqual([])
})

test('statements are built step by step', () => {
  const builder = newBuilder()
  const table = { value: 'jobs', text: 'JOBS' }
  add(builder, 'UPDATE SET ')
  builder.table = table
  addTable(builder)
  add(builder, 'status ')
  add(builder, `='9' `)
  // Date and number are still empty, so this adds nothing and leaves the undo step alone. The
  // first `undo` then takes back `='9' `, and the second changes nothing, because only one step is
  // remembered.
  AddTempJobId(builder)
  undo(builder)
  undo(builder)
  expect(builder.query).toBe('UPDATE jobs SET status ')

  // `clear` empties the query but keeps the table, so `addTable` can use it again, this time as a
  // FROM part.
  clear(builder)
  add(builder, 'SELECT * ')
  addTable(builder)
  Object.assign(builder, { date: '2024-05-01', number: '12' })
  AddTempJobId(builder)
  expect(builder.query).toBe(`SELECT * FROM jobs WHERE id like '%2024-05-01%Z_12' `)
})
