/*
 * Checks how reports on a job are stored, queued and cleared, and reads the tables back in plain
 * SQL. The first test takes three reports through one run, so its later steps build on the rows of
 * the earlier ones. The second lets one insert fail at a time and expects nothing of the report to
 * remain.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { CacheNewStatusUpdate, DeleteQueuedFitterStatusUpdate } from './fitterStatus'
import { GetTabletStatusUpdatesByJobId } from './uncalled'

test('each report is a record of its own with a queue item; the start clears those that were sent', async () => {
  // Has the number of the second report but another type, so it must not keep that report from
  // deletion below.
  await rows(`insert into uploadqueue (id, type, jobid, itemid) values (40, 'status', '7', 2)`)
  await CacheNewStatusUpdate('7', 23, { eta: '2026-07-01T09:30' })
  await CacheNewStatusUpdate('7', 23, {
    eta: '2026-07-01T10:15',
    comments: `Flat on the "ring road", can't move%27`,
    reasonId: 4,
  })
  await CacheNewStatusUpdate('8', 24, { comments: '' })
  expect(await GetTabletStatusUpdatesByJobId('7')).toMatchObject([
    {
      id: 1,
      statusId: 23,
      eta: '2026-07-01T09:30',
      comments: 'null',
      reasonId: null,
      statusSent: 'false',
      depotId: null,
    },
    { id: 2, eta: '2026-07-01T10:15', comments: 'Flat on the %22ring road%22, can%27t move%27', reasonId: 4 },
  ])
  expect(
    await rows(`select count(*) from cache_statusupdates where createdDate glob '????-??-??T??:??:??.???Z'`),
  ).toEqual([[3]])
  expect(
    await rows(`select jobid, vehicleid, itemid, holdinqueue from uploadqueue where type = 'fitterStatus'`),
  ).toEqual([
    ['7', '', 1, 'false'],
    ['7', '', 2, 'false'],
    ['8', '', 3, 'false'],
  ])
  expect(await rows(`select value from tabletdetails where id = 'syncstatus_synced'`)).toEqual([['false']])

  // Now only report 1 still waits. Report 2 goes, and report 3 stays because it belongs to job 8.
  await rows(`delete from uploadqueue where type = 'fitterStatus' and itemid <> 1`)
  await DeleteQueuedFitterStatusUpdate('7')
  expect(await rows('select id from cache_statusupdates')).toEqual([[1], [3]])
})

test.each([
  ['cache_statusupdates', 'CacheNewStatusUpdate'],
  ['uploadqueue', 'AddQueueItem'],
  ['tabletdetails', 'UpdateTabletSyncedStatus'],
])('a report that does not reach %s is none', async (table, location) => {
  await rows(`create trigger refuse before insert on ${table} begin select raise(abort, 'no'); end`)
  await expect(CacheNewStatusUpdate('7', 24, { comments: '' })).rejects.toThrow()
  // The report and its queue item share a transaction, so a late failure takes back both. The log
  // entry outlasts it.
  expect(await rows('select id from cache_statusupdates union all select id from uploadqueue')).toEqual([])
  expect(await rows('select location from log')).toEqual([[location]])
})
