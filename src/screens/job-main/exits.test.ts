/*
 * Runs each way of leaving a job against a test database, and checks the outcome together with the
 * job row, its photos and the upload queue. Before each test a worked job is set up as the current
 * one, complete enough to be finished, and a test then breaks or adds the one thing it is about.
 * The order of the queue matters as much as its contents, since stock moves and job copies have to
 * reach the server in sequence. The last test covers leaving itself, which only touches the
 * session.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setVehicle } from '~test/fitter'
import { workedJob } from '~test/workedJob'
import { device, session } from '@/device/stores'
import {
  cancelJob,
  completeInspection,
  completeJob,
  leaveJob,
  pauseJob,
  rejectJob,
  type Exit,
  type Visit,
} from './exits'

const jobId = '845001'
/**
 * The base for all tests: empty settings, which leave live stock off, and no audit. Tests that
 * need either spread it into a copy, so the shared object keeps its plain form.
 */
const visit: Visit = {
  settings: {},
  inspection: null,
  mileageComment: 'Kilometerstand',
  pickedStock: [],
  photos: { mileage: null, registration: null },
}
/**
 * Stands in for the question about unfitted tyres. completeJob asks it only with live stock, so a
 * question in any other case makes the test fail.
 */
const never = async () => {
  throw new Error('Nothing is to be asked')
}

const job = async (columns: string) => (await rows(`select ${columns} from jobs where id = ?`, jobId))[0]
/**
 * A stock transaction is shown by its own transaction type, anything else by its queue type.
 * Sorting by queue id makes the expected arrays check the order too.
 */
const queue = async () =>
  (
    await rows(`select coalesce(transactionType, type) from uploadqueue q
  left join livestock_transactions t on type = 'LiveStockTransaction' and t.id = q.itemid order by q.id`)
  ).flat()
const photos = () =>
  rows(
    `select id, type, image, comment, imageSource from photos where jobid = ? and type is not null order by id`,
    jobId,
  )

beforeEach(async () => {
  useBackOffice()
  // The visit is shared by the whole file, so its photos are set anew before each test.
  visit.photos = {
    mileage: { image: 'data:new', source: 'Gallery' },
    registration: { image: 'data:reg', source: 'Camera' },
  }
  session.set('currentjobid', jobId)
  device.set('currentVehicleContainer', 'VAN-7')
  setVehicle({ vrm: 'AB12 CDE', wheelPositions: ['A1', 'B1'] })
  await workedJob()
  await rows(`update jobs set status = 4`)
  await rows('insert into cache_workitemtypes (id, classificationid) values (1, 1)')
  // With all work items done nothing keeps the job open; the audit test sets one back to 0 to get
  // a refusal.
  await rows(`update workitems set completeddate = 1000`)
  await rows(`insert into cache_vehicledata (id, locationid, lastinspected) values ('3001', 9, 'before')`)
})

test('a completed job is copied with its photos, and goes to the server', async () => {
  expect(await completeJob(visit, never)).toEqual({ exit: 'completed' })
  expect(await job('status, synced, torquetarget, wheelremoved')).toEqual([11, 'false', 600, 'true'])
  expect(await queue()).toEqual(['complete'])
  expect(await photos()).toEqual([
    [31, 'Mileage', 'data:new', 'Kilometerstand', 'Gallery'],
    [34, 'VehicleReg', 'data:reg', 'Vehicle Image - Reg/Fleet Num', null],
  ])
  // Only the two photos of the visit are required here; other rows in the queue's copy are
  // allowed.
  expect((await rows('select image from queue_photos order by id')).flat()).toEqual(
    expect.arrayContaining(['data:new', 'data:reg']),
  )
  expect(
    (await rows(`select description from log where location = 'modal_areyousure_complete confirm'`)).flat(),
  ).toEqual([`Completed job ${jobId} (awaiting upload)`])
})

test('a job that lacks something stays open; its mileage photo is safe', async () => {
  await rows(`update jobs set mileage = ''`)
  // completeJob stores the mileage photo before it looks for a refusal and the registration photo
  // only after, so just the first of them is found below.
  expect(await completeJob(visit, never)).toEqual({ refusal: { missing: 'mileage' } })
  expect(await job('status')).toEqual([4])
  expect((await photos()).map(([, , image]) => image)).toEqual(['data:new'])
  expect(await queue()).toEqual([])
  // Completing again with the same photo must leave it marked as synced, or it would count as
  // changed.
  await rows(`update photos set synced = 'true'`)
  await completeJob(visit, never)
  expect(await rows(`select synced from photos where type = 'Mileage'`)).toEqual([['true']])
})

test('with live stock the fitter is asked about tyres that were not fitted, and the warehouse hears of all in order', async () => {
  // Tyre 501 is on wheel A1, tyre 502 was taken for the job but has no wheel, and item 503 is
  // picked but not tied to the job yet.
  await rows(
    `insert into cache_vehiclestock (id, itemId, stockType, jobId, wheelPosition) values
    (1, 501, 'T', ?1, 'A1'), (2, 502, 'T', ?1, null), (3, 503, 'M', null, null)`,
    jobId,
  )
  await rows('insert into queue_casings (id, jobId) values (71, ?)', jobId)
  await rows('insert into cache_requeststock (requestId, jobId) values (5, ?)', jobId)
  const withStock = {
    ...visit,
    settings: liveStock,
    pickedStock: [{ id: 3, itemId: 503, uniqueId: 903 } as Visit['pickedStock'][number]],
  }
  // The fitter's no gives a refusal of null. It comes before the last transaction, so no stock has
  // moved and nothing is queued.
  expect(await completeJob(withStock, async () => false)).toEqual({ refusal: null })
  expect([await job('status'), await queue()]).toEqual([[4], []])

  // A failure while the job is being copied must also undo the stock moves made earlier in the
  // same transaction, so status and queue are as before.
  await rows(`create trigger refuse before insert on queue_workitems begin select raise(abort, 'no'); end`)
  await expect(completeJob(withStock, async () => true)).rejects.toThrow()
  expect([await job('status'), await queue()]).toEqual([[4], []])
  await rows('drop trigger refuse')

  expect(await completeJob(withStock, async () => true)).toEqual({ exit: 'completed' })
  // This is the order of the steps in completeJob: casings, picked stock, returned tyres, the
  // stock request, and the copy of the job last.
  expect(await queue()).toEqual(['CreateCasing', 'MoveItem_Job', 'MoveItem_Job_Cancel', 'CompleteInvoice', 'complete'])
  expect(await rows('select jobId from cache_vehiclestock order by id')).toEqual([[jobId], [null], [jobId]])
  expect(await rows('select jobComplete from cache_requeststock')).toEqual([['true']])
})

test('a paused job keeps what was picked for it', async () => {
  await rows(`insert into cache_vehiclestock (id, itemId, stockType) values (3, 503, 'M')`)
  await pauseJob({
    ...visit,
    settings: liveStock,
    pickedStock: [{ id: 3, itemId: 503, uniqueId: 903 } as Visit['pickedStock'][number]],
  })
  // Unlike on completion, the copy of the job is queued before the picked stock moves.
  expect(await queue()).toEqual(['pause', 'MoveItem_Job'])
  expect(await rows('select jobId, wheelPosition from cache_vehiclestock')).toEqual([[jobId, 'N/A']])
})

test.each<[string, () => Promise<unknown>]>([
  ['complete', () => completeJob(visit, never)],
  ['pause', () => pauseJob(visit)],
  ['cancel', () => cancelJob(visit)],
])('to %s a job waits for no server', async (_, exit) => {
  await asked()
  await exit()
  expect(await asked()).toEqual([])
})

test('a paused job is copied with both photos', async () => {
  device.set('app_version', '3.5')
  expect(await pauseJob(visit)).toEqual({ exit: 'paused' })
  expect(await job('status, VersionNumOnPause')).toEqual([9, '3.5'])
  expect(await queue()).toEqual(['pause'])
  expect((await rows('select image from queue_photos')).flat()).toEqual(
    expect.arrayContaining(['data:new', 'data:reg']),
  )
})

test('an inspection of an audit is paused in any case, and done only when all its work is', async () => {
  const audit: Visit = { ...visit, inspection: 'audit', photos: { mileage: null, registration: null } }
  await rows('update jobs set jobtypeid = 5, completeddate = null')
  await rows('update workitems set completeddate = 0 where id = 5')
  // The pause is committed before the check for missing data, so a refusal still leaves the job at
  // status 9 with its copy queued.
  expect(await completeInspection(audit)).toEqual({ refusal: { text: 'warning_oncomplete_notallcomplete' } })
  expect([await job('status, fullinspectcomplete'), await queue()]).toEqual([[9, 'false'], ['pause']])

  expect(await pauseJob(audit)).toEqual({ exit: 'auditPaused' })
  expect(await rows('select locationid, lastinspected from cache_vehicledata')).toEqual([[9, 'before']])

  // Only Date is faked, so real timers keep running for the asynchronous work. The 10 minutes
  // expected below are 600,000 ms, which fits a start at 1_790_000_000_000.
  vi.useFakeTimers({ now: 1_790_000_600_000, toFake: ['Date'] })
  await rows('update workitems set completeddate = 1000')
  expect(await completeInspection(audit)).toEqual({ exit: 'auditPaused' })
  expect(await job('status, completeddate, totalminutesworked, isFullInspect, fullinspectcomplete')).toEqual([
    9,
    1_790_000_600_000,
    10,
    'true',
    'true',
  ])
  expect(await rows('select locationid, lastinspected from cache_vehicledata')).toEqual([[9, new Date().toString()]])
  // What the server has for no date is no start.
  await rows('update jobs set starteddate = ?', Date.parse('0001-01-01T00:00:00Z'))
  await completeInspection(audit)
  // The 10 is left from the completion before. Counting from the year 1 would give more than a
  // billion minutes.
  expect(await job('totalminutesworked')).toEqual([10])
  vi.useRealTimers()
})

test('a cancelled job goes to the server as it was, then its cancellation', async () => {
  await rows(`insert into cache_vehiclestock (itemId, jobId) values (501, ?)`, jobId)
  expect(await cancelJob(visit)).toEqual({ exit: 'cancelled' })
  // The paused copy is made before the status changes to 15, so the server gets the recorded work
  // first and the cancellation after it.
  expect(await queue()).toEqual(['MoveItem_Job_Cancel', 'pause', 'cancel'])
  expect(await job('status')).toEqual([15])
})

test('a job that was given to somebody else only leaves the device: nobody hears of a rejection', async () => {
  await answers('/KorvelAPI/JobAllocationCheck', false)
  await rejectJob({ reasonId: 3, comments: '' }, { ...visit, settings: liveStock })
  expect([await job('id'), await queue()]).toEqual([undefined, []])
})

test.each([
  [{}, ['status'], null],
  [liveStock, ['RejectInvoice', 'status'], 41],
])('a rejected job leaves the device (%j)', async (settings, queued, count) => {
  device.set('wmsCurrentTransactionCount', '41')
  await answers('/KorvelAPI/JobAllocationCheck', true)
  expect(await rejectJob({ reasonId: 3, comments: `it's "far"` }, { ...visit, settings })).toEqual({ exit: 'rejected' })
  expect(await queue()).toEqual(queued)
  // Quotes are stored encoded, ' as %27 and " as %22, while spaces stay. The transaction count
  // goes along only with live stock.
  expect(await rows('select statusid, rejectionid, comments, transactionCount from queue_statusupdates')).toEqual([
    [6, 3, 'it%27s %22far%22', count],
  ])
  expect([await job('id'), await photos()]).toEqual([undefined, []])
})

test.each(['update jobs set status = 6', 'delete from jobs'])(
  'a job that was rejected or cancelled meanwhile is only left: %s',
  async change => {
    await rows(change)
    // The array starts all four exits before the first is awaited, so they overlap; each must stop
    // at its own check for a rejected job.
    for (const exit of [completeJob(visit, never), pauseJob(visit), cancelJob(visit), completeInspection(visit)]) {
      expect(await exit).toEqual({ exit: 'foundRejected' })
    }
    // The one photo is from the set-up: neither photo of the visit was stored.
    expect([await queue(), (await photos()).length]).toEqual([[], 1])
  },
)

const keys = ['vehicledata', 'individualAudit', 'auditType', 'policiesShown'] as const

test.each<[Exit, jobId: string | null]>([
  ['foundRejected', null],
  ['completed', null],
  ['paused', null],
  ['rejected', null],
  ['cancelled', null],
  ['individualCancelled', null],
  ['auditCancelled', 'the audit'],
  ['auditPaused', 'the audit'],
])('nothing of a job stays in the session: %s', (exit, jobId) => {
  for (const key of [...keys, 'currentjobid'] as const) session.set(key, '"was"')
  // The two audit exits make this parent the current job again; the others leave no current job.
  session.set('parentjobid', 'the audit')
  leaveJob(exit)
  expect([session.get('currentjobid'), ...keys.map(key => session.get(key))]).toEqual([jobId, null, null, null, null])
})
