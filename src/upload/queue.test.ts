/*
 * Works on the database itself and reads the rows back with plain SQL. The first test has one
 * table refuse its update, to show that a release is undone as a whole; the second sets the clock
 * back between two additions and checks the order of the items and the date of a cached list.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { UpdateCache_GetLastUpdatedDate } from '@/database/dating'
import { AddQueueItem, UploadQueue_ReleaseAllItems } from './queue'
import { GetUploadQueueItemsByType } from './uncalled'

test('all that is held is released, or nothing', async () => {
  const tables = ['uploadqueue', 'pending_newjobs', 'pending_newvehicles']
  const held = async () => (await Promise.all(tables.map(table => rows(`select holdinqueue from ${table}`)))).flat(2)
  for (const table of tables) await rows(`insert into ${table} (id, holdinqueue) values (1, 'true')`)
  // The release updates this table last, so the other two have changed already when the trigger
  // aborts. That they still read 'true' below shows the rollback.
  await rows(`create trigger refuse before update on uploadqueue begin select raise(abort, 'not now'); end`)
  await expect(UploadQueue_ReleaseAllItems()).rejects.toThrow('Failed to release all held items')
  expect(await held()).toEqual(['true', 'true', 'true'])
  expect(await rows('select details, errorcode from log')).toEqual([[expect.stringContaining('not now'), 202]])
  await rows('drop trigger refuse')
  await UploadQueue_ReleaseAllItems()
  expect(await held()).toEqual(['false', 'false', 'false'])
})

test('a clock that was a day ahead changes no order, and has the lists that were loaded meanwhile loaded anew', async () => {
  const now = Date.now()
  vi.useFakeTimers({ now: now + 24 * 60 * 60_000, toFake: ['Date'] })
  await AddQueueItem({ type: 'LiveStockTransaction', jobId: '7', itemId: 1 })
  await rows(`update cache_lastupdated set lastupdated = ? where name = 'cache_fleetdata'`, Date.now())
  expect(await UpdateCache_GetLastUpdatedDate('cache_fleetdata')).toBe(Date.now())
  vi.setSystemTime(now)
  // The clock is now a day behind item 1, so item 2 takes the date of item 1 instead of its own.
  await AddQueueItem({ type: 'LiveStockTransaction', jobId: '7', itemId: 2 })
  expect((await GetUploadQueueItemsByType('LiveStockTransaction')).map(({ itemid }) => itemid)).toEqual([1, 2])
  // The stored date now lies ahead of the clock, and such a date reads as 0.
  expect(await UpdateCache_GetLastUpdatedDate('cache_fleetdata')).toBe(0)
  vi.useRealTimers()
})
