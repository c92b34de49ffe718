/*
 * Tests whole passes of the upload queue against a simulated server and the device's database. A
 * test usually pulls job 50013, changes it with SQL, queues a pause or completion through work,
 * sets the server's answers and runs pass. It then compares the requests that went out with what
 * is left in the queue, the copies and the job. The order matters: answers that are set before
 * pull would also apply to the pull itself.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { CacheNewStatusUpdate } from '@/jobs/fitterStatus'
import { AddOrUpdateJobPhoto } from '@/jobs/photos'
import { markJobRejected } from '@/jobs/rejection'
import { SaveJobDetailsLocally, SaveJobPhotosLocally } from '@/jobs/saveLocally'
import { markResumed } from '@/jobs/steps'
import { resumeJob } from '@/screens/jobsonhold/resume'
import { LoadJobDetails } from '@/server/jobs'
import { AddCancelledJobToUploadQueue } from './cancellations'
import { ProcessUploadQueue } from './pass'
import { AddJobToUploadQueue, sendPhotosOnPause } from './snapshots'
import { AddQueuedStatusUpdate } from './statusUpdates'

const push = '/TabletAPI/CompleteOrPauseJob'
const details = '/TabletAPI/GetJobDetails_ForJobId'
const moveJob = '/TabletAPI/ChangeJobVehicle'
const status = '/TabletAPI/PushStatusUpdate_JSON'
/** On hold on the server, with work and photos. */
const jobId = '50013'

// Each test starts with a fresh call of useBackOffice, so it has to pull the job itself.
beforeEach(() => useBackOffice())

async function pull() {
  await SaveJobDetailsLocally(await LoadJobDetails(jobId))
  await SaveJobPhotosLocally(jobId)
}

/** The fitter has worked at the job again. */
async function work(isComplete: boolean) {
  // Status 11 stands for a completion and 9 for a pause. Once sent they read 12 and 9, with synced
  // 'true'. The tests pull a single job, so the update names none.
  await rows(`update jobs set status = ?, synced = 'false', lastmodifieddate = 1790000000000`, isComplete ? 11 : 9)
  await AddJobToUploadQueue(jobId, isComplete)
}

const pass = () => ProcessUploadQueue(async () => true)
/**
 * Requests that only read, such as the one for the job's details before a push, are left out. An
 * empty list thus means that the server was told nothing.
 */
const sent = async () =>
  (await asked()).filter(({ path }) => [push, moveJob, status, '/KorvelAPI/CancelJob'].includes(path))
/**
 * The job is undefined once its row has gone from the device.
 */
const left = async () => ({
  items: (await rows('select type from uploadqueue order by id')).flat(),
  snapshots: (await rows('select id from queue_jobs')).flat(),
  job: (await rows('select status, synced from jobs'))[0],
})
/**
 * After a successful upload neither queue items nor copies remain, and the job is synced.
 */
const done = (status: number) => ({ items: [], snapshots: [], job: [status, 'true'] })

test("what a fitter did comes back with the job, and its work has the server's ids", async () => {
  await pull()
  const [[parent]] = (await rows(`select id from workitems where isparent = 'true' limit 1`)) as [[number]]
  // The comment and the order number below hold percent-encoded quotes, so the round trip also
  // covers text that is decoded on its way out.
  await rows(
    `update workitems set treaddepthouter = 12.5, comments = 'Driver%27s side', torque = 600 where id = ?`,
    parent,
  )
  // This child exists only on the device. It has no apiid and names its parent by the local id, so
  // the upload has to bring it an id from the server.
  await rows(
    `insert into workitems (jobid, workitemtypeid, isparent, parentworkitemid, wheelposition, tabletinitiated) values (?, 17, 'false', ?, 'A1', 'true')`,
    jobId,
    parent,
  )
  await rows(`update jobs set mileage = 4711, ordernumber = 'PO %22B%22', vehicleid = cast(vehicleid as text)`)
  await AddOrUpdateJobPhoto(jobId, { image: 'data:image/jpeg;base64,AA', comment: null, type: 'VehicleAfter' })
  await work(false)
  await pass()
  expect(await left()).toEqual(done(9))
  // The first count is of photos not yet synced, the second of work items still without a server
  // id.
  expect(
    await rows(
      `select count(*) from photos where synced = 'false' union all select count(*) from workitems where apiid is null`,
    ),
  ).toEqual([[0], [0]])

  // Local ids may differ after the job is pulled again, so work items are ordered by apiid and
  // parents are compared by theirs. Adding 0 makes vehicleid a number, whether it is stored as
  // text or not.
  const held = async () => ({
    jobs: await rows('select mileage, ordernumber, fittername, vehicleid + 0, status from jobs'),
    work: await rows(`select apiid, workitemtypeid, wheelposition, treaddepthouter, coalesce(comments, ''), torque, (select apiid from workitems as parent
      where parent.id = workitems.parentworkitemid) from workitems order by apiid`),
    photos: await rows('select type, image from photos order by id'),
  })
  const before = await held()
  await DeleteJob_ForJobId(jobId)
  await pull()
  expect(await held()).toEqual(before)
})

test.each([
  [11, done(12)],
  [12, done(12)],
  [13, done(12)],
  [15, { items: [], snapshots: [], job: undefined }],
])('a job that the server has in status %i is not sent', async (jobStatusId, outcome) => {
  await pull()
  // Both a pause and a completion are queued, and the server's status has to clear away the two of
  // them.
  await work(false)
  await markResumed(jobId)
  await work(true)
  await answers(details, { jobId: 50_013, jobStatusId })
  await pass()
  expect(await sent()).toEqual([])
  expect(await left()).toEqual(outcome)
  // A job in status 15 disappears with its work; in the other statuses the work stays on the
  // device.
  expect(await rows('select count(*) > 0 from workitems')).toEqual([[jobStatusId === 15 ? 0 : 1]])
})

test('what follows an answer is written whole; a job that the server has by then is not sent again', async () => {
  await pull()
  await work(true)
  const before = await left()
  // The trigger makes the deletion of the copy fail after the server has accepted the push.
  // Everything written along with it has to be rolled back, or the job would be marked as sent
  // with its item still queued.
  await rows(`create trigger refuse before delete on queue_jobs begin select raise(abort, 'no'); end`)
  await pass()
  expect(await left()).toEqual(before)
  await rows('drop trigger refuse')
  await pass()
  // The second pass learns from the job's details that it has ended, so the count stays at the one
  // push of the first pass.
  expect(await sent()).toHaveLength(1)
  expect(await left()).toEqual(done(12))
})

// None of these yields id pairs: the object is not JSON text, 'Thanks' can't be parsed, null has
// no entries and '{}' is empty. The job still counts as sent, and the work items keep the ids they
// had.
test.each([{ 901: 5 }, 'Thanks', null, '{}'])('the answer %j says that the server has the job', async answer => {
  await pull()
  const ids = await rows('select apiid from workitems')
  await work(false)
  await control('answers', { path: push, status: 200, body: answer })
  await pass()
  expect(await left()).toEqual(done(9))
  expect(await rows('select apiid from workitems')).toEqual(ids)
})

test('a pause that is refused leaves alone what the fitter did with the job since', async () => {
  await pull()
  await work(false)
  await work(true)
  // Four refusals are just enough for the pause: its first attempt and three resends. The
  // completion then gets the normal answer.
  await control('answers', { path: push, status: 400, times: 4 })
  await pass()
  expect((await sent()).map(({ body }) => (body as { completed: string }).completed)).toEqual([
    ...Array<string>(4).fill('false'),
    'true',
  ])
  expect(await left()).toEqual(done(12))
  // The pause fails silently because a later item exists; putting the job on hold would undo the
  // completion.
  expect(prompts).toEqual([])
})

test('photos that are kept back while a job is on hold reach the server when it is completed', async () => {
  await pull()
  await AddOrUpdateJobPhoto(jobId, { image: 'data:image/jpeg;base64,AA', comment: null, type: 'VehicleAfter' })
  sendPhotosOnPause(false)
  // The setting outlives the test, so it has to be put back even if an expectation fails.
  onTestFinished(() => sendPhotosOnPause(true))
  const photosSent = async () => (await sent()).map(({ body }) => 'photos[]' in (body as object))
  for (const isComplete of [false, true]) {
    await work(isComplete)
    await pass()
    // Each round expects a single push, so asked must return only the requests since its last
    // call. The pause has no 'photos[]' part at all.
    expect(await photosSent()).toEqual([isComplete])
  }
  expect(await rows(`select synced from photos where type = 'VehicleAfter'`)).toEqual([['true']])
})

test('a pause that has waited longer than the next one does not take the server back', async () => {
  await pull()
  await work(false)
  await rows(`update jobs set mileage = 4711`)
  await work(false)
  await rows('update uploadqueue set waited = 3 where id = 2')
  // The older pause meets the single 503 and stays queued. The newer one then gets through and
  // drops the older copy. If it did not, the second pass would send the old mileage last.
  await control('answers', { path: push, status: 503, times: 1 })
  await pass()
  expect(await left()).toEqual(done(9))
  await pass()
  expect(await sent()).toMatchObject([{}, { body: { distanceCovered: '4711' } }])
})

test('a pause that is made while an earlier one is on its way is sent too', async () => {
  await pull()
  await work(false)
  const earlier = await hold(push)
  const ended = pass()
  // The new pause may be made only once the first push is under way; before that, this would not
  // test an overlap.
  await earlier.isAsked()
  await rows('update jobs set mileage = 4711')
  await work(false)
  await earlier.answer()
  await ended
  // A successful push drops earlier copies of the job, not later ones.
  expect((await left()).items).toEqual(['pause'])
  await pass()
  expect(await sent()).toMatchObject([{}, { body: { distanceCovered: '4711' } }])
  expect(await left()).toEqual(done(9))
})

test.each([
  [1013, 'Job 1013! (VantroID: 50013)'],
  [null, 'Job! (VantroID: 50013)'],
])('a job that is given up is on hold, and the fitter knows: %s', async (companyJobId, named) => {
  await pull()
  await rows('update jobs set companyjobid = ?', companyJobId)
  await work(true)
  await control('answers', { path: push, status: 500 })
  await pass()
  expect(prompts).toMatchObject([
    {
      text: `Failed to send ${named}\nThis job has been placed on hold. Please check the job details and try resending.`,
    },
  ])
  // The server is to hear of the hold as well, through a status update of its own.
  expect(await rows('select statusid, comments from queue_statusupdates')).toEqual([[9, 'Job upload failed']])
  const attempts = () => rows(`select description, errorcode, iserror from log where description like '%Attempt%'`)
  // The log entries are written without being awaited, hence the wait. Four pushes leave three
  // entries, numbered 0 to 2, because the last refusal ends the loop before it is logged.
  await vi.waitFor(async () =>
    expect(await attempts()).toEqual(
      [0, 1, 2].map(attempt => [`Failed to push completed job. Attempt ${attempt}/2`, 500, 'false']),
    ),
  )
})

test('a job that was given to somebody else stays on hold, with one message, until the fitter rejects it', async () => {
  await pull()
  await rows(`update jobs set companyjobid = 1013, mileage = 4711`)
  await work(false)
  await work(true)
  // The job's details are refused too, so the pass can't learn the status beforehand and pushes
  // anyway.
  for (const path of [push, details, status]) await control('answers', { path, status: 403 })
  await answers('/KorvelAPI/JobAllocationCheck', false)
  await pass()
  await pass()
  // A 403 is not resent, so pause and completion are pushed once each. No status update follows,
  // and the second pass sends nothing.
  expect((await sent()).map(({ path }) => path)).toEqual([push, push])
  expect(await left()).toEqual({ items: [], snapshots: [], job: [9, 'false'] })
  expect(await resumeJob(jobId, 1)).toHaveProperty('opens')
  // Resuming has to keep what the fitter entered, although the server never took it.
  expect(await rows('select mileage from jobs')).toEqual([[4711]])
  await markJobRejected(jobId, { reasonId: 1, comments: '' }, {})
  await pass()
  expect(await left()).toEqual({ items: [], snapshots: [], job: undefined })
  expect(prompts).toMatchObject([
    {
      text: 'Job 1013 (VantroID: 50013) is no longer allocated to you.\nYour latest entries for it could not be sent. Please tell the office.',
    },
  ])
})

/**
 * Each function queues one kind of item for a job that is still open on the device.
 */
const late: Record<string, () => Promise<unknown>> = {
  'a pause': () => work(false),
  'a status': () => AddQueuedStatusUpdate(jobId, 10),
  'a report on the way': () => CacheNewStatusUpdate(jobId, 24, {}),
  'a cancellation': () => AddCancelledJobToUploadQueue(jobId),
}
/** How the server fails to say that the job has ended, and whether the item is sent all the same. */
const failures: [statuses: number[], isSent: boolean][] = [
  [[], false],
  [[0], false],
  [[503], false],
  [[500, 500], false],
  [[500, 500, 500], true],
  [[403], true],
]
/**
 * Four kinds of item and six ways to fail give 24 cases.
 */
const cases = Object.keys(late).flatMap(name => failures.map(([statuses, isSent]) => [name, statuses, isSent] as const))

test.each(cases)(
  '%s goes to a job that a colleague has completed only if the server refuses to say so: %j, %s',
  async (name, statuses, isSent) => {
    await pull()
    await late[name]!()
    // The details are loaded before the answers are set, so this call gets the real ones. The
    // failures below come first, once each, and then the answer that the job has ended.
    const completed = { ...(await LoadJobDetails(jobId)), jobStatusId: 13 }
    await control('answers', { path: details, body: completed })
    for (const code of statuses) await control('answers', { path: details, status: code, times: 1 })
    await pass()
    expect((await sent()).length).toBe(isSent ? 1 : 0)
    // After 0 or 503 the item stays queued with its count of waits still at 0. Otherwise it leaves
    // the queue, sent or not.
    const waits = !isSent && [0, 503].includes(statuses[0]!)
    expect(await rows('select waited from uploadqueue')).toEqual(waits ? [[0]] : [])
  },
)

/** The fitter has moved the job. */
async function workOn(vehicleId: string) {
  await pull()
  await rows(`update jobs set vehicleid = ?, hasVehicleChanged = 'true'`, vehicleId)
  await work(false)
}
/**
 * The first row is the job's and the second the copy's; the second is gone once the copy has been
 * sent.
 */
const changed = () => rows('select hasVehicleChanged from jobs union all select hasVehicleChanged from queue_jobs')

test('the server hears of another vehicle before it gets the job, also where it does not say which it has', async () => {
  await workOn('10007')
  // The server's present vehicle is then unknown, so the change has to be told rather than skipped
  // as already made.
  await control('answers', { path: details, status: 500 })
  await control('answers', { path: moveJob, status: 503, times: 1 })
  await pass()
  // The failed move stops the push, and both flags stay set so that the next pass tries again.
  expect([await changed(), (await sent()).length]).toEqual([[['true'], ['true']], 1])
  await pass()
  expect(await sent()).toMatchObject([
    { path: moveJob, query: { jobId, vehicleId: '10007' } },
    { path: push, body: { vehicleId: '10007' } },
  ])
  expect([await left(), await changed()]).toEqual([done(9), [['false']]])
})

test('a job waits for the vehicle that the server has yet to make', async () => {
  await workOn('T4')
  // This row marks the vehicle as still to be made. A paused job then stays in the queue without
  // any request, since its work would otherwise end up at the old vehicle.
  await rows(`insert into pending_newvehicles (id) values ('T4')`)
  await pass()
  expect(await sent()).toEqual([])
  expect((await left()).items).toEqual(['pause'])
})

test('a vehicle that is chosen while the server hears of the one before is told next time', async () => {
  await workOn('10007')
  const move = await hold(moveJob)
  const ended = pass()
  await move.isAsked()
  await rows(`update jobs set vehicleid = '10008'`)
  await move.answer()
  await ended
  // The push has removed the copy, so one row is left. Only the change to 10007 is settled; the
  // flag stays set for 10008.
  expect(await changed()).toEqual([['true']])
})
