/*
 * Checks that the set-up creates every table of the schema with its declared keys and defaults,
 * and that running it again repairs a partial database without overwriting what is there. Row
 * counts and values are read with plain SQL, so the tests see what SQLite has really stored.
 */
import { expect, test } from 'vitest'
import { rows, useMemory } from '~test/database'
import { build } from '@/device/build'
import { SetupDatabase } from './creation'
import { schema } from './schema/schema'

test('a new database has every table, and rows only in three', async () => {
  useMemory()
  await SetupDatabase()
  const tables = (await rows(`select name from sqlite_master where type = 'table' and name not like 'sqlite%'`)).map(
    ([name]) => String(name),
  )
  expect(new Set(tables)).toEqual(new Set(Object.keys(schema)))
  const filled = []
  for (const table of tables) {
    const [[count]] = (await rows(`select count(*) from "${table}"`)) as [[number]]
    if (count) filled.push([table, count])
  }
  expect(filled).toEqual([
    ['cache_lastupdated', 11],
    ['tabletdetails', 3],
    ['settings', 7],
  ])
  // The third row, `databaselastupdated`, is left out of this comparison and only counted above.
  expect(await rows(`select id, value from tabletdetails where id <> 'databaselastupdated'`)).toEqual([
    ['initialdatacachecomplete', 'false'],
    ['databaseversion', build.CURRENT_VERSION],
  ])
})

test('values keep their class, and keys and defaults are the declared ones', async () => {
  // Text '12' and number 12 are two different keys here, and the number matches only the second
  // row. A column that converted its values would make them collide.
  await rows(`insert into jobs (id, status) values ('12', '12'), (12, 12)`)
  expect(await rows(`select id from jobs where status = 12`)).toEqual([[12]])
  // The first two defaults are texts that spell null, in different case. Only `externaljobid` is a
  // real null.
  expect(await rows(`select parentjobid, batchnumber, isQuickInspect, externaljobid from jobs limit 1`)).toEqual([
    ['NULL', 'null', 'false', null],
  ])
  await rows(`insert into workitems (jobid) values ('12')`)
  expect(await rows(`select id, CreateFollowupWork from workitems`)).toEqual([[1, 'false']])
  await rows(`insert into livestock_transactions (itemId) values (5)`)
  expect(await rows(`select quantity, sent, transactionCount from livestock_transactions`)).toEqual([
    [1, 'false', null],
  ])
  await expect(rows(`insert into cache_casings (itemId) values (1), (1)`)).rejects.toThrow(/UNIQUE/)
})

test('a creation that was cut short is completed, and what the person has chosen stays', async () => {
  await rows(`update settings set value = 'french' where id = 'language'`)
  // Takes away rows, a whole table and a column in turn, since each is restored in a different
  // way.
  await rows(`delete from tabletdetails`)
  await rows(`drop table photos`)
  await rows(`alter table jobs drop column VersionNumOnPause`)
  await rows(`insert into jobs (id) values ('a')`)
  await SetupDatabase()
  // The job from before the repair is kept, and the column that was added again is null for it.
  expect(await rows(`select id, VersionNumOnPause from jobs`)).toEqual([['a', null]])
  expect(await rows(`select count(*) from photos`)).toEqual([[0]])
  expect(await rows(`select value from settings where id = 'language'`)).toEqual([['french']])
  // Still 11, so the second run has added no duplicates.
  expect(await rows(`select count(*) from cache_lastupdated`)).toEqual([[11]])
})
