/*
 * Checks how job statuses and the fitter's own reports are queued, sent and cleared away, against
 * a simulated back office. The tests fill the queue through the app's own functions; sent then
 * runs one pass over it and gives the bodies that reached the status path. Comparing these bodies
 * with the rows left in the database shows what was sent and what stays on the device.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { CacheNewStatusUpdate } from '@/jobs/fitterStatus'
import { markJobRejected } from '@/jobs/rejection'
import { ProcessUploadQueue } from './pass'
import { AddQueuedStatusUpdate } from './statusUpdates'

beforeEach(() => {
  useBackOffice()
  device.set('app_version', '3.5')
})

/** What the server is told, status by status. */
async function sent() {
  await ProcessUploadQueue(async () => true)
  return (await asked()).filter(({ path }) => path === '/TabletAPI/PushStatusUpdate_JSON').map(({ body }) => body)
}

test('a status waits with what the server is told of it, or not at all', async () => {
  await AddQueuedStatusUpdate('7', 6, { comments: `Driver's "off"`, reasonId: 2, transactionCount: 11 })
  // The trigger lets the status row be inserted and then refuses its queue item, so the second
  // call fails halfway through its transaction.
  await rows(`create trigger refuse before insert on uploadqueue begin select raise(abort, 'no'); end`)
  await expect(AddQueuedStatusUpdate('7', 8)).rejects.toThrow('Failed to create a new upload queue item')
  // The left join would show a status without a queue item as a row with a null type. A single row
  // therefore proves that status 8 was rolled back. The last column is 1 when both tables hold the
  // same creation time.
  expect(
    await rows(`select q.jobid, statusid, comments, depotid, eta, rejectionid, transactionCount, appVersion, type, u.createddate = q.createddate
    from queue_statusupdates as q left join uploadqueue as u on u.itemid = q.id and u.jobid = q.jobid`),
  ).toEqual([['7', 6, 'Driver%27s %22off%22', 0, null, 2, 11, '3.5', 'status', 1]])
})

test('the server hears of a start and a rejection in their order; its answer leaves the start that the fitter has put right, and a job can be gone', async () => {
  // The odd start time 5 makes a change easy to see later. Job 50003 gets no row at all, yet its
  // status has to be sent.
  await rows(`insert into jobs (id, starteddate) values ('50001', 5), ('50002', 5)`)
  await AddQueuedStatusUpdate('50001', 8)
  await AddQueuedStatusUpdate('50002', 10)
  await AddQueuedStatusUpdate('50003', 6, { comments: `Driver's "off"`, reasonId: 2 })
  const made = (await rows('select createddate from queue_statusupdates')).flat() as number[]
  // The queue holds milliseconds, while the server gets the same moment as ISO text.
  const dates = made.map(date => ({ createdDate: new Date(date).toISOString() }))
  const plain = {
    depotId: '0',
    eta: '',
    longitude: '0',
    lattitude: '0',
    etaToSite: '',
    reasonId: '',
    tabletVersionNumber: '3.5',
  }
  expect(await sent()).toEqual([
    { ...plain, jobId: '50001', statusId: '8', ...dates[0], comments: '', rejectionTypeId: '' },
    { ...plain, jobId: '50002', statusId: '10', ...dates[1], comments: '', rejectionTypeId: '' },
    { ...plain, jobId: '50003', statusId: '6', ...dates[2], comments: `Driver's "off"`, rejectionTypeId: '2' },
  ])
  expect(await rows('select id, starteddate from jobs')).toEqual([
    ['50001', 5],
    ['50002', 5],
  ])
  expect(await rows('select id from uploadqueue union all select id from queue_statusupdates')).toEqual([])
})

test('reports of the fitter go with his own times, and stay for the list of jobs', async () => {
  await CacheNewStatusUpdate('50001', 23, { eta: '2026-07-01T09:30' })
  await CacheNewStatusUpdate('50001', 23, { eta: '2026-07-01T10:15', comments: `Can't move`, reasonId: 4 })
  await CacheNewStatusUpdate('50001', 24, {})
  await CacheNewStatusUpdate('50001', 25, { eta: '2026-07-01T12:00' })
  // One fixed time for all four reports lets the bodies be compared whole.
  await rows(`update cache_statusupdates set createdDate = '2026-07-01T08:00:00.000Z'`)
  const plain = {
    jobId: '50001',
    comments: '',
    depotId: '',
    createdDate: '2026-07-01T08:00:00.000Z',
    eta: '',
    longitude: '0',
    lattitude: '0',
    etaToSite: '',
    reasonId: '',
    rejectionTypeId: '',
    tabletVersionNumber: '',
  }
  // The time given with status 23 goes out as etaToSite, the one with status 25 as eta.
  expect(await sent()).toEqual([
    { ...plain, statusId: '23', etaToSite: '2026-07-01T09:30' },
    { ...plain, statusId: '23', etaToSite: '2026-07-01T10:15', comments: 'Can%27t move', reasonId: '4' },
    { ...plain, statusId: '24' },
    { ...plain, statusId: '25', eta: '2026-07-01T12:00' },
  ])
  expect(await rows('select (select count(*) from uploadqueue), (select count(*) from cache_statusupdates)')).toEqual([
    [0, 4],
  ])
})

test('reports that were still to be sent as the job was rejected are gone before it can be allocated again', async () => {
  await CacheNewStatusUpdate('50001', 23, { eta: '2026-07-01T09:30' })
  await markJobRejected('50001', { reasonId: 1, comments: '' }, {})
  // The report goes out before the rejection. Uploading the rejection then clears the job's
  // reports, so the order matters.
  expect(await sent()).toMatchObject([{ statusId: '23' }, { statusId: '6' }])
  expect(await rows('select id from cache_statusupdates')).toEqual([])
})

test('a report that was cleared away is dropped', async () => {
  await CacheNewStatusUpdate('50001', 24, {})
  // The queue item stays behind and now points to a report that is gone.
  await rows('delete from cache_statusupdates')
  expect(await sent()).toEqual([])
  expect(await rows('select id from uploadqueue')).toEqual([])
})
