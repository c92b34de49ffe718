/*
 * Takes jobs through accepting, starting and rejecting against a simulated back office and a real
 * query layer. A test first orders how certain server paths answer, then calls the step, and
 * finally compares the outcome with the job rows, the upload queue and the prompts. The order
 * matters: an answer has to be in place before the step asks for it. Many cases check that a step
 * which fails leaves no trace, so the outcome alone is not enough.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import { isCurrentJobRejected } from '@/jobs/rejection'
import { AcceptJob } from './accept'
import { RejectJob, RejectJobs } from './reject'
import { startJob } from './start'

const heartbeat = '/TabletAPI/SignalHeartbeat'
const allocation = '/KorvelAPI/JobAllocationCheck'
const details = '/TabletAPI/GetJobDetails_ForJobId'
const push = '/TabletAPI/PushStatusUpdate_JSON'
const [breakdown, supply] = ['50001', '50003']

beforeEach(() => useBackOffice())

/**
 * Await this before the step under test, or the step may still get the usual answer.
 */
const order = (path: string, answer: object) => control('answers', { path, ...answer })
/**
 * Each job becomes one text such as '50001:4', its id and then its status.
 */
const jobs = async () => (await rows('select id, status from jobs')).map(row => row.join(':'))
const queued = async () => (await rows('select type from uploadqueue order by id')).flat()
/**
 * A prompt without a text gives false, so an unexpected prompt of that kind still makes a
 * comparison with [] fail.
 */
const told = () => prompts.map(prompt => 'text' in prompt && prompt.text)
const yes = async () => true

test('an accepted job is on the device; a second tap or visit does not accept it again', async () => {
  // Both calls begin before either is awaited, as with a double tap. The third comes after they
  // have ended and reports 'accepted' from what is stored: the queue below still holds a single
  // entry.
  const outcomes = await Promise.all([AcceptJob(breakdown, {}, yes), AcceptJob(breakdown, {}, yes)])
  expect([...outcomes, await AcceptJob(breakdown, {}, yes)]).toEqual(['accepted', 'underWay', 'accepted'])
  expect([await jobs(), await queued()]).toEqual([[`${breakdown}:4`], ['status']])
})

test('with live stock the server agrees first', async () => {
  expect(await AcceptJob(breakdown, liveStock, yes)).toBe('accepted')
  // The push has to be the latest request. Numbers are expected as text here, and further members
  // of the body are tolerated.
  expect((await asked()).at(-1)).toMatchObject({
    path: push,
    body: { jobId: breakdown, statusId: '4', comments: '', depotId: '0' },
  })
  expect([await jobs(), await queued()]).toEqual([[`${breakdown}:4`], ['LiveStockTransaction']])
})

// The last three rows belong together: a 409 means waiting for the queue with the supply job but a
// plain failure with the breakdown, and a 500 is a plain failure with the supply job too.
test.each([
  [breakdown, {}, heartbeat, { status: 0 }, 'notDownloaded'],
  [breakdown, {}, allocation, { body: false }, 'gone'],
  [breakdown, {}, allocation, { status: 500 }, 'notDownloaded'],
  [breakdown, {}, details, { status: 403 }, 'notAllocated'],
  [breakdown, {}, details, { status: 0 }, 'notDownloaded'],
  [breakdown, {}, '/KorvelAPI/GetVehicleDetails', { body: null }, 'noVehicle'],
  [supply, liveStock, push, { status: 409 }, 'waitsForQueue'],
  [breakdown, liveStock, push, { status: 409 }, 'notAccepted'],
  [supply, liveStock, push, { status: 500 }, 'notAccepted'],
] as const)(
  'job %s with %j is not accepted where %s answers %j: %s',
  async (jobId, settings, path, answer, outcome) => {
    await order(path, answer)
    expect(await AcceptJob(jobId, settings, yes)).toBe(outcome)
    // Whatever the reason, no job row, queue entry or prompt may be left behind.
    expect([await jobs(), await queued(), told()]).toEqual([[], [], []])
  },
)

test('where the fleet is on stop the fitter is asked, as far as the device knows', async () => {
  const wanted = vi.fn(async () => false)
  await AcceptJob(breakdown, {}, wanted)
  expect(wanted).not.toHaveBeenCalled()
  // The flag is changed on the device alone. The job is deleted next, because a job that is
  // already accepted would not show whether the question is asked.
  await rows(`update cache_fleetdata set isOnStop = 'true'`)
  await rows('delete from jobs')
  expect(await AcceptJob(breakdown, {}, wanted)).toBe('declined')
})

test('a job that the device holds starts without a connection, with the form too', async () => {
  await rows(`insert into jobs (id, status) values (?, 4)`, breakdown)
  await order(heartbeat, { status: 0 })
  // The details fail as well, so the start has to manage with the row inserted above.
  await order(details, { status: 0 })
  const assess = vi.fn(async () => [
    { questionId: 3, questionType: 1 as const, questionIsParent: true, isYesSelected: true },
  ])
  expect(await startJob(breakdown, 1, assess)).toEqual({ opens: 'job-main' })
  expect(assess).toHaveBeenCalledWith(1, breakdown)
  expect([session.get('currentjobid'), session.get('job_current_type')]).toEqual([breakdown, '1'])
  // The answers enter the queue before the status, and reading by id makes that order part of the
  // test.
  expect(await queued()).toEqual(['riskAssessmentAnswers', 'status'])
})

test("what the warehouse has refused meanwhile is accepted again, or started: then it is the fitter's", async () => {
  await AcceptJob(breakdown, liveStock, yes)
  // The row is changed directly to imitate the refusal. Accepting must then do its work again
  // instead of reporting the earlier success, hence the second transaction in the queue.
  await rows('update jobs set status = 6')
  expect([await AcceptJob(breakdown, liveStock, yes), await jobs(), await queued()]).toEqual([
    'accepted',
    [`${breakdown}:4`],
    ['LiveStockTransaction', 'LiveStockTransaction'],
  ])
  await rows('update jobs set status = 6')
  await startJob(breakdown, 1, async () => [])
  // Starting alone also lifts the refusal: the status goes from 6 back to 4 and the job counts as
  // begun.
  expect([await isCurrentJobRejected(), await rows('select status, begun from jobs')]).toEqual([false, [[4, 'true']]])
})

test('any other is fetched first', async () => {
  expect(await startJob(breakdown, 1, async () => [])).toEqual({ opens: 'job-main' })
  expect([await jobs(), await queued()]).toEqual([[`${breakdown}:1`], ['status']])
  // `startJob` does not wait for its log entry, so the row can appear after the start has returned
  // and has to be polled for.
  await vi.waitFor(async () =>
    expect(await rows(`select count(*) from log where description = 'Started job ${breakdown}'`)).toEqual([[1]]),
  )
})

test('the server is asked about the vehicle while the fitter answers the questions', async () => {
  // The questions end only after the vehicle has been asked about. If `startJob` waited for the
  // answers before asking, each side would wait for the other and the test would time out.
  const assess = async () => {
    const vehicle = await hold('/KorvelAPI/GetVehicleDetails')
    await vehicle.isAsked()
    await vehicle.answer()
    return []
  }
  expect(await startJob(breakdown, 1, assess)).toEqual({ opens: 'job-main' })
})

// The empty path orders no special answer: there the start gets as far as the risk assessment,
// which gives null. The other rows end before it.
test.each([
  [allocation, { body: false }, 'gone'],
  [allocation, { status: 500 }, 'notDownloaded'],
  [details, { status: 403 }, 'notAllocated'],
  [heartbeat, { status: 0 }, 'notDownloaded'],
  ['', {}, 'notAssessed'],
] as const)('a start that fails keeps the reports of the way: %s %j', async (path, answer, outcome) => {
  if (path) await order(path, answer)
  await rows(`insert into cache_statusupdates (jobId, statusId) values (?, 25)`, breakdown)
  expect(await startJob(breakdown, 1, async () => null)).toBe(outcome)
  // The report inserted above must survive, nothing may be queued and no job may become the
  // current one, since both `markStarted` and `openJob` come after the last of these exits.
  expect([await queued(), session.get('currentjobid'), await rows('select statusId from cache_statusupdates')]).toEqual(
    [[], null, [[25]]],
  )
})

const why = { comments: "can't", reasonId: 2 }

async function heldWithStock() {
  await rows(`insert into jobs (id, status) values (?, 4)`, breakdown)
  await rows(`insert into cache_vehiclestock (itemId, jobId) values (9, ?)`, breakdown)
  await rows(`insert into cache_requeststock (requestId, jobId) values (1, ?)`, breakdown)
}

// The columns after the title are settings, path, answer, outcome, jobs left, queue and texts. An
// outcome of null marks the case that must throw. A failed allocation check counts as no
// connection, so the job stays, whereas a clear 'no' removes it without a push.
test.each([
  ['without live stock the queue tells', {}, '', {}, 'rejected', [], ['LiveStockTransaction', 'status'], []],
  ['the server is told first', liveStock, '', {}, 'rejected', [], ['LiveStockTransaction', 'LiveStockTransaction'], []],
  ["no longer the fitter's", liveStock, allocation, { body: false }, 'rejected', [], ['LiveStockTransaction'], []],
  ['no connection', liveStock, heartbeat, { status: 0 }, 'noConnection', [`${breakdown}:4`], [], []],
  ['a check that fails', liveStock, allocation, { status: 500 }, 'noConnection', [`${breakdown}:4`], [], []],
  ['a refusal', liveStock, push, { status: 500 }, null, [`${breakdown}:4`], [], ['Failed to reject job. Error 500']],
] as const)('a rejection: %s', async (_, settings, path, answer, outcome, left, queue, texts) => {
  await heldWithStock()
  if (path) await order(path, answer)
  const rejected = RejectJob(breakdown, why, settings)
  if (outcome) expect(await rejected).toBe(outcome)
  else await expect(rejected).rejects.toMatchObject({ shown: true })
  expect([await jobs(), await queued(), told()]).toEqual([left, queue, texts])
  // In each case the request for stock stays, because `RejectJob` deletes it only in bulk.
  expect(await rows('select requestId from cache_requeststock')).toHaveLength(1)
})

test('in bulk a refusal stops nobody else, a lost connection all', async () => {
  await heldWithStock()
  const gone: string[] = []
  // The refusal is used up by 50007, so the push for the second job succeeds. The first error is
  // thrown only after the loop, when the second job has already been reported as gone.
  await order(push, { status: 500, times: 1 })
  await expect(RejectJobs(['50007', breakdown], liveStock, id => gone.push(id))).rejects.toMatchObject({ shown: true })
  expect([gone, await rows('select requestId from cache_requeststock')]).toEqual([[breakdown], []])
  // The first job meets the lost connection and ends the run. The heartbeat would answer again for
  // 50008, so a run that went on would add it to `gone`.
  await order(heartbeat, { status: 0, times: 1 })
  expect(await RejectJobs(['50007', '50008'], liveStock, id => gone.push(id))).toBe('noConnection')
  expect(gone).toEqual([breakdown])
})
