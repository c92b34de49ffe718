/*
 * Runs the whole upload against a simulated back office and checks what each status of an answer
 * leaves behind on the device. A table gives, for each kind of upload, how to queue it, which path
 * gets the chosen answer and how to read the result. The tests below share that table: one goes
 * through the listed statuses, one takes away the storage while answers arrive, one repeats a
 * server fault, and one ends the session. Each test queues first, then sets the answer, runs the
 * upload and looks at the database, the requests and the prompts.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows, useCreated } from '~test/database'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { isStorageFull } from '@/database/open'
import { CacheNewStatusUpdate } from '@/jobs/fitterStatus'
import { InsertAnswers } from '@/reference/riskAssessment'
import { AddAxleConfigChangeToUploadQueue } from './axleChanges'
import { AddCancelledJobToUploadQueue } from './cancellations'
import { AddNewJobToUploadQueue } from './newJobs'
import { AddNewVehicleToUploadQueue } from './newVehicles'
import { AddQueueItem } from './queue'
import { UploadCachedData } from './run'
import { AddJobToUploadQueue } from './snapshots'
import { AddQueuedStatusUpdate } from './statusUpdates'

interface Kind {
  /** Whose answer decides. */
  path: string
  /**
   * Has to work from a fresh database, without anything from an earlier call, because endOf is
   * called twice within one test and queues again each time.
   */
  queue: () => Promise<unknown>
  /** The status by which the server takes it, if not 200. */
  taken?: number
  /** What has become of it. */
  look: () => Promise<unknown>
  /** By the status of the answer; 0 is none. */
  outcomes: readonly (readonly [statuses: readonly number[], outcome: unknown])[]
}

/** On hold on the server. */
const jobId = '50015'

/**
 * Pausing and completing share the path and the way to look. They differ in the job's status, 9 or
 * 11, and so in what an answer makes of it: 410 leaves a paused job at 9 but turns a completed one
 * into 12.
 */
const jobPush = (isComplete: boolean): Omit<Kind, 'outcomes'> => ({
  path: '/TabletAPI/CompleteOrPauseJob',
  taken: 410,
  async queue() {
    await rows(
      `insert into jobs (id, companyjobid, jobtypeid, status, synced, vehicleid) values (?, 1003, 3, ?, 'false', 'NULL')`,
      jobId,
      isComplete ? 11 : 9,
    )
    // With this work item the snapshot has two rows, one in queue_jobs and one in queue_workitems.
    // That is the 2 that `waits` expects while the item is still queued.
    await rows(`insert into workitems (id, jobid) values (5, ?)`, jobId)
    await AddJobToUploadQueue(jobId, isComplete)
  },
  look: async () => ({
    items: (await rows('select type from uploadqueue')).flat(),
    snapshots: (await rows('select id from queue_jobs union all select id from queue_workitems')).length,
    job: (await rows('select status, synced from jobs'))[0],
    sends: (await asked()).filter(({ path }) => path.endsWith('CompleteOrPauseJob')).length,
    told: prompts.length,
  }),
})
/**
 * Without a usable answer nothing changes: item, snapshot and job stay as they were queued. One
 * send means that the same run does not ask again.
 */
const waits = (type: string, status: number) => ({
  items: [type],
  snapshots: 2,
  job: [status, 'false'],
  sends: 1,
  told: 0,
})
/**
 * A refusal is tried four times within a single run. Then the snapshot is dropped, the fitter gets
 * one prompt and a status item takes the place of the push. The job ends at 9 even if it was
 * queued as completed with 11.
 */
const givenUp = { items: ['status'], snapshots: 0, job: [9, 'false'], sends: 4, told: 1 }
/** The job is somebody else's, so the server hears nothing more of it. */
const foreign = { ...givenUp, items: [], sends: 1 }
/**
 * The item and its snapshot are gone and the job counts as synced. The status is a parameter
 * because the answer decides it: 409 gives 12 for a paused job too, while 410 leaves it at 9.
 */
const taken = (status: number) => ({ items: [], snapshots: 0, job: [status, 'true'], sends: 1, told: 0 })

const madeJob = { jobTypeId: 1, fleetId: 100, vehicleId: '10001', location: 'Yard', startedDate: 5 }
const madeVehicle = { vrm: 'NEW 1', fleetId: 100, fleetNumber: '', isTrailer: false, make: '' }
const held = async (table: string) => (await rows(`select id from ${table} where holdinqueue = 'true'`)).flat()
const calls = async () => (await asked()).map(({ path }) => path.split('/').at(-1))

/** What is left of a status: its item, and the row that the item names. */
const status = (table: string): Pick<Kind, 'path' | 'look'> => ({
  path: '/TabletAPI/PushStatusUpdate_JSON',
  look: async () => [
    await rows('select type, holdinqueue from uploadqueue'),
    (await rows(`select id from ${table}`)).length,
  ],
})

/**
 * The keys are more than test titles. Later tests pick kinds by these exact names, and one filter
 * compares with 'a new vehicle', so a renamed key has to be changed there as well.
 */
const kinds: Record<string, Kind> = {
  'a new job': {
    path: '/TabletAPI/InitiateTabletJob',
    // Gives three items: two jobs, and a status that depends on the first. A refusal must hold all
    // three and prompt once for each job, and the second job must be tried whatever became of the
    // first.
    async queue() {
      await AddQueuedStatusUpdate(await AddNewJobToUploadQueue(madeJob), 8)
      await AddNewJobToUploadQueue(madeJob)
    },
    look: async () => ({
      tried: (await calls()).filter(call => call === 'InitiateTabletJob').length,
      waiting: (await rows('select id from uploadqueue')).length,
      held: await held('uploadqueue'),
      told: prompts.length,
    }),
    outcomes: [
      [[0, 502, 503, 504], { tried: 2, waiting: 3, held: [], told: 0 }],
      [[400, 403, 404, 409, 410, 417, 418, 500], { tried: 2, waiting: 3, held: [1, 2, 3], told: 2 }],
    ],
  },
  'a new vehicle': {
    path: '/TabletAPI/CreateVehicle',
    // The same vehicle is entered twice and gets the temporary ids T1 and T2, each with a job and
    // a change of axles. Those are items 1 to 4, which a refusal holds along with the vehicles.
    async queue() {
      for (const vehicle of [madeVehicle, madeVehicle]) {
        const vehicleId = await AddNewVehicleToUploadQueue(vehicle)
        await AddNewJobToUploadQueue({ ...madeJob, vehicleId })
        await AddAxleConfigChangeToUploadQueue(vehicleId, 5, [{ axleOrder: 1, axleType: 'axle_steer', numWheels: 2 }])
      }
      // This fifth item names neither of the new vehicles. It must go out whatever happens to
      // them, hence jobsMade is 1 in every outcome.
      await AddNewJobToUploadQueue(madeJob)
    },
    // The tries follow from makeVehicle. After 0, 404 or 500 the vehicle may exist all the same,
    // so it is searched for and sent again, up to three times: 6 for two vehicles. After the other
    // statuses each is sent once, which makes 2. The fitter is told once for both, since the alert
    // comes after the loop.
    async look() {
      const sent = await calls()
      return {
        tries: sent.filter(call => call === 'CreateVehicle').length,
        held: [...(await held('pending_newvehicles')), ...(await held('uploadqueue'))],
        jobsMade: sent.filter(call => call === 'InitiateTabletJob').length,
        told: prompts.length,
      }
    },
    outcomes: [
      [[0], { tries: 6, held: [], jobsMade: 1, told: 0 }],
      [[404, 500], { tries: 6, held: ['T1', 'T2', 1, 2, 3, 4], jobsMade: 1, told: 1 }],
      [[502, 503, 504], { tries: 2, held: [], jobsMade: 1, told: 0 }],
      [[400, 403, 409, 410, 417, 418], { tries: 2, held: ['T1', 'T2', 1, 2, 3, 4], jobsMade: 1, told: 1 }],
    ],
  },
  'a job that has reached the device': {
    path: '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs',
    // The new vehicle is there only to show that the run goes on: its CreateVehicle call must
    // appear even when the list of received jobs was refused or got no answer.
    async queue() {
      await rows('insert into pending_recievedbytablet (jobid) values (50001), (50002)')
      await AddNewVehicleToUploadQueue(madeVehicle)
    },
    look: async () => ({
      waiting: (await rows('select jobid from pending_recievedbytablet')).length,
      mayGoOn: (await calls()).includes('CreateVehicle'),
      told: prompts.length,
    }),
    outcomes: [
      [[0, 502, 503, 504], { waiting: 2, mayGoOn: true, told: 0 }],
      [[400, 403, 404, 409, 410, 417, 418, 500], { waiting: 0, mayGoOn: true, told: 0 }],
    ],
  },
  'a paused job': {
    ...jobPush(false),
    outcomes: [
      [[0, 429, 502, 503, 504], waits('pause', 9)],
      [[400, 404, 417, 418, 500], givenUp],
      [[403], foreign],
      [[409], taken(12)],
      [[410], taken(9)],
    ],
  },
  'a completed job': {
    ...jobPush(true),
    outcomes: [
      [[0, 429, 502, 503, 504], waits('complete', 11)],
      [[400, 404, 417, 418, 500], givenUp],
      [[403], foreign],
      [[409, 410], taken(12)],
    ],
  },
  "a job's status": {
    ...status('queue_statusupdates'),
    queue: () => AddQueuedStatusUpdate(jobId, 10),
    outcomes: [
      [
        [0, 500, 502, 503, 504],
        [[['status', 'false']], 1],
      ],
      [
        [400, 403, 404, 409, 410, 417, 418],
        [[], 0],
      ],
    ],
  },
  "a fitter's report": {
    ...status('cache_statusupdates'),
    // Unlike a job's status, the report keeps its row after a refusal. Only the item leaves the
    // queue, so the expected count stays 1.
    queue: () => CacheNewStatusUpdate(jobId, 24, {}),
    outcomes: [
      [
        [0, 500, 502, 503, 504],
        [[['fitterStatus', 'false']], 1],
      ],
      [
        [400, 403, 404, 409, 410, 417, 418],
        [[], 1],
      ],
    ],
  },
  'a risk assessment': {
    path: '/KorvelAPI/SaveRiskAssessmentAnswers',
    async queue() {
      await InsertAnswers([{ jobId, questionId: 1, questionType: 1, questionIsParent: true }])
      await AddQueueItem({ type: 'riskAssessmentAnswers', jobId, itemId: 0 })
    },
    look: async () => [
      await rows('select type from uploadqueue'),
      await rows('select questionId from cache_riskassessmentanswers'),
    ],
    outcomes: [
      [
        [0, 500, 502, 503, 504],
        [[['riskAssessmentAnswers']], [[1]]],
      ],
      [
        [400, 403, 404, 409, 410, 417, 418],
        [[], [[1]]],
      ],
    ],
  },
  'a cancellation': {
    path: '/KorvelAPI/CancelJob',
    // The job starts at 15 and keeps that while the cancellation waits. A refusal puts it back to
    // 9 and tells the fitter.
    async queue() {
      await rows('insert into jobs (id, status) values (?, 15)', jobId)
      await AddCancelledJobToUploadQueue(jobId)
    },
    look: async () => [
      await rows('select type from uploadqueue'),
      (await rows('select id from queue_cancellations')).length,
      await rows('select status from jobs'),
      prompts.length,
    ],
    outcomes: [
      [
        [0, 500, 502, 503, 504],
        [[['cancel']], 1, [[15]], 0],
      ],
      [
        [400, 403, 404, 409, 410, 417, 418],
        [[], 0, [[9]], 1],
      ],
    ],
  },
  'a change of axles': {
    path: '/TabletAPI/UpdateListOfAxleDetails',
    queue: () => AddAxleConfigChangeToUploadQueue('10001', 0, [{ axleOrder: 0, numWheels: 2 }]),
    // The two rows are one configuration and its single axle. A refusal deletes neither but holds
    // the item, and here 500 counts as a refusal, whereas a status or a report would simply wait.
    look: async () => [
      await rows('select type, holdinqueue from uploadqueue'),
      (await rows('select id from queue_axleconfigs union all select id from queue_axles')).length,
    ],
    outcomes: [
      [
        [0, 502, 503, 504],
        [[['axleconfig', 'false']], 2],
      ],
      [
        [400, 403, 404, 409, 410, 417, 418, 500],
        [[['axleconfig', 'true']], 2],
      ],
    ],
  },
}

beforeEach(() => useBackOffice())

const run = () => UploadCachedData(async () => true)

/**
 * Makes one test for each status, so that a failure names the exact answer. 'a new job', for
 * example, gives 4 + 8 = 12 tests.
 */
const cases = Object.entries(kinds).flatMap(([name, kind]) =>
  kind.outcomes.flatMap(([statuses, outcome]) => statuses.map(status => [name, status, outcome, kind] as const)),
)

test.each(cases)('%s is answered by %i', async (_, status, outcome, { path, queue, look }) => {
  await queue()
  await control('answers', { path, status })
  await run()
  expect(await look()).toEqual(outcome)
})

/** Has the server answer while the device can't store anything, and gives what comes of it once there is space again. */
async function endOf({ path, queue, look }: Kind, status: number, runsWithoutSpace: number) {
  // Starts afresh here as well as in beforeEach, because one test calls this twice and compares
  // the results. Prompts left over from the first call would be counted in the second.
  useCreated()
  useBackOffice()
  prompts.splice(0)
  await queue()
  if (status !== 200) await control('answers', { path, status })
  // SQLite now rejects every write, so this has to come after the queueing, which writes too.
  // Reading still works, so the upload can find its items.
  await rows('pragma query_only = on')
  isStorageFull.value = true
  for (let left = runsWithoutSpace; left; left--) await run()
  await rows('pragma query_only = off')
  isStorageFull.value = false
  // The first run that can store again. With runsWithoutSpace at 0 it is the only run, which gives
  // the result to compare with.
  await run()
  const sent = (await asked()).filter(request => request.path === path).length
  return { sent, end: await look(), waiting: await rows('select type, holdinqueue, waited from uploadqueue') }
}

const answered = Object.entries(kinds).flatMap(([name, kind]) =>
  [kind.taken ?? 200, 400].map(status => [name, status, kind] as const),
)

// A refused vehicle is left out: its refusal is kept only in its database row, so while that can't
// be stored the vehicle still counts as waiting. A vehicle that was made can be tested, because
// the next upload searches for it before making it.
test.each(answered.filter(([name, status]) => name !== 'a new vehicle' || status === 200))(
  '%s is sent once, though the answer %i can not be stored for a while',
  async (_, status, kind) => {
    // Compares with an undisturbed run instead of a fixed number, since some answers rightly cause
    // several sends: a paused job that gets 400 is sent four times even with space.
    expect(await endOf(kind, status, 3)).toEqual(await endOf(kind, status, 0))
  },
)

test.each(["a job's status", "a fitter's report", 'a risk assessment', 'a cancellation', 'a change of axles'])(
  'a server that has trouble with %s for ever does not keep the fitter from signing out',
  async name => {
    const { path, queue } = kinds[name]!
    await queue()
    await control('answers', { path, status: 500 })
    await run()
    expect(await rows('select type from uploadqueue')).toHaveLength(1)
    // Stands for a long row of failed uploads without running them. The hold is lifted too,
    // because a change of axles is held after a 500 and would otherwise not be tried again.
    await rows(`update uploadqueue set waited = 100, holdinqueue = 'false'`)
    await run()
    // Looks at the detail rows as well as the queue, so that giving up an item leaves no orphans
    // in queue_statusupdates or queue_axles.
    expect(
      await rows(
        'select type from uploadqueue union all select jobid from queue_statusupdates union all select id from queue_axles',
      ),
    ).toEqual([])
  },
)

/**
 * Takes whole rows of the queue, so that a raised `waited` or a new hold shows up as a difference,
 * not just a missing item.
 */
const waiting = () =>
  Promise.all(
    [
      '* from uploadqueue',
      '* from pending_newjobs',
      'id, holdinqueue from pending_newvehicles',
      '* from pending_recievedbytablet',
    ].map(what => rows(`select ${what}`)),
  )

test.each(Object.entries(kinds))(
  '%s stays where the session has ended, and the sign-in screen opens',
  async (_, { path, queue }) => {
    await queue()
    const before = await waiting()
    await control('answers', { path, status: 401 })
    // Not awaited yet: the alert opens while the upload runs and has to be answered below first.
    const ended = run()
    await vi.waitFor(() => expect(prompts).toMatchObject([{ text: 'Invalid Session Token - logging out...' }]))
    // Read before the alert is answered, because the answer leads to the sign-in screen and the
    // test expects the visit to go up by exactly one.
    const { visit } = page.value
    if (prompts[0]!.kind === 'alert') prompts[0]!.answer()
    expect(await ended).toBe(false)
    await vi.waitFor(() => expect(page.value).toEqual({ screen: 'index', visit: visit + 1 }))
    // A 401 says nothing about the items, so none may be removed, held or counted as an attempt.
    expect(await waiting()).toEqual(before)
  },
)
