/*
 * Takes one job through being accepted, started, resumed and rejected, and checks after each step
 * what the database holds. Two things are compared: the job's own row and the upload queue, whose
 * order is the order of sending. Most tests accept the job first, since the later steps work on a
 * stored copy. The last test makes a write fail halfway and expects both to be as before.
 */
import { beforeEach, expect, test } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { device } from '@/device/stores'
import { LoadJobDetails } from '@/server/jobs'
import { CacheNewStatusUpdate } from './fitterStatus'
import { GetIdsOfJobsOnHold } from './lists'
import { markJobRejected } from './rejection'
import { markAccepted, markResumed, markStarted } from './steps'

const jobId = '50001'
/**
 * An entry matches at most one of the two joins, so a status update has no transactionType and a
 * stock transaction no statusid.
 */
const queue = () =>
  rows(`select type, statusid, transactionType from uploadqueue
  left join queue_statusupdates s on s.id = uploadqueue.itemid and type = 'status'
  left join livestock_transactions t on t.id = uploadqueue.itemid and type = 'LiveStockTransaction' order by uploadqueue.id`)
/**
 * Undefined when no job is stored. The last value is 1 once a start date is set, and 0 before.
 */
const held = async () => (await rows('select status, begun, starteddate > 0 from jobs'))[0]

beforeEach(() => {
  useBackOffice()
  device.set('wmsCurrentTransactionCount', '41')
})

const accept = async (settings = {}) => markAccepted(await LoadJobDetails(jobId), settings)

test.each([
  [{}, [['status', 4, null]]],
  [liveStock, [['LiveStockTransaction', null, 'AcceptInvoice']]],
])('an accepted job is stored with what tells of it: %j', async (settings, told) => {
  await accept(settings)
  expect([await held(), await queue()]).toEqual([[4, null, 0], told])
})

test('a started job stands on hold until it ends; the reports of the way go with the start, but for those not sent', async () => {
  await accept()
  await CacheNewStatusUpdate(jobId, 23, { eta: '2026-12-23T09:30' })
  await CacheNewStatusUpdate(jobId, 25, { eta: '2026-12-23T12:30', comments: '' })
  // Leaves report 23 without its queue entry, as if it had been sent, while 25 still waits.
  await rows(`delete from uploadqueue where type = 'status' or itemid = 1`)
  await markStarted(jobId, [{ questionId: 3, questionType: 1, questionIsParent: true, isYesSelected: true }])
  // The status is still 4: starting only sets `begun` and the date, and queues status 8.
  expect(await held()).toEqual([4, 'true', 1])
  expect(await rows('select statusId from cache_statusupdates')).toEqual([[25]])
  expect(await GetIdsOfJobsOnHold()).toEqual([jobId])
  await markResumed(jobId)
  // The unsent report keeps its place, and the answers go before the start (8) and the resumption
  // (10).
  expect((await queue()).map(([type, status]) => status ?? type)).toEqual([
    'fitterStatus',
    'riskAssessmentAnswers',
    8,
    10,
  ])
  await rows('update jobs set status = 12')
  expect(await GetIdsOfJobsOnHold()).toEqual([])
})

test('a job that was paused elsewhere stands on hold here once it is resumed', async () => {
  await accept()
  expect(await GetIdsOfJobsOnHold()).toEqual([])
  await markResumed(jobId)
  expect(await GetIdsOfJobsOnHold()).toEqual([jobId])
})

// Without a rejection to report, no status update is queued, so the last value is undefined. The
// count of 41 is the one set before each test, and goes along only with live stock.
test.each([
  [{}, { comments: `can't`, reasonId: 6 }, [['status', 6, null]], ['can%27t', 6, null]],
  [
    liveStock,
    { comments: '', reasonId: 2 },
    [
      ['LiveStockTransaction', null, 'RejectInvoice'],
      ['status', 6, null],
    ],
    ['', 2, 41],
  ],
  [liveStock, null, [['LiveStockTransaction', null, 'RejectInvoice']], undefined],
])('a rejected job is gone, and whoever has to know is told: %j %j', async (settings, rejection, told, update) => {
  await accept()
  // Clears what accepting has queued, so that only the entries of the rejection are compared.
  await rows('delete from uploadqueue')
  await rows('delete from queue_statusupdates')
  await rows('insert into cache_jobstockdepots (depotId, jobId) values (12, ?)', jobId)
  await rows('insert into cache_statusupdates (jobId, statusId) values (?, 25)', jobId)
  await markJobRejected(jobId, rejection, settings)
  for (const table of ['jobs', 'workitems', 'cache_jobstockdepots', 'cache_statusupdates'])
    expect(await rows(`select id from ${table}`)).toEqual([])
  expect(await queue()).toEqual(told)
  expect((await rows('select comments, rejectionid, transactionCount from queue_statusupdates'))[0]).toEqual(update)
})

test.each([
  ['accepted', () => accept(), 'insert on uploadqueue'],
  ['accepted', () => accept(liveStock), 'insert on workitems'],
  ['started', () => markStarted(jobId, []), 'insert on uploadqueue'],
  ['resumed', () => markResumed(jobId), 'insert on uploadqueue'],
  ['rejected', () => markJobRejected(jobId, { comments: '', reasonId: 1 }, liveStock), 'delete on jobs'],
])('a job is %s whole or not at all', async (_, step, fault) => {
  // Work items are only inserted for a job that the device lacks, so that case starts without one.
  // Its stock transaction is queued before the failure and has to vanish again.
  if (!fault.includes('workitems')) await rows(`insert into jobs (id, status) values (?, 1)`, jobId)
  const before = [await held(), await queue()]
  await rows(`create trigger refuse before ${fault} begin select raise(abort, 'no'); end`)
  await expect(step()).rejects.toThrow()
  expect([await held(), await queue()]).toEqual(before)
})
