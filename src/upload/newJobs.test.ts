/*
 * Drives the upload queue end to end against a simulated back office, from queuing a job on the
 * device to the rows and requests that an upload leaves behind. A test queues work with makeJob,
 * scripts the answers of the server where needed, calls run and then compares the tables with what
 * calls reports. Control over the order lies in the script: answers must be set before the run
 * that is to meet them. The tests share the device store and the database, which are prepared
 * before each test, and device values such as the transaction count must be set before a job is
 * queued, because queuing reads them.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { device } from '@/device/stores'
import { transaction } from '@/database/connection'
import { UpdateJobLocalCopy } from '@/jobs/updates'
import { AddAncillaryStockToJob } from '@/stock/addOnItems'
import type { CurrentVehicle } from '@/vehicles/current'
import { moveJobToVehicle } from '@/vehicles/jobVehicle'
import { AddCancelledJobToUploadQueue } from './cancellations'
import { AddNewJobToUploadQueue, newTemporaryJobId, type MadeJob } from './newJobs'
import { AddNewVehicleToUploadQueue } from './newVehicles'
import { UploadQueue_ReleaseAllItems } from './queue'
import { UploadCachedData } from './run'
import { AddJobToUploadQueue } from './snapshots'
import { AddQueuedStatusUpdate } from './statusUpdates'

// The two device values become the first parts of a temporary job id, which is why the tests look
// for ids that start with D1_77.
beforeEach(() => {
  useBackOffice()
  device.set('deviceidentifier', 'D1')
  device.set('userid', '77')
})

/**
 * The apostrophe and the double quotes are there on purpose: they are stored as %27 and %22, so
 * "O'N 1" becomes "O%27N 1".
 */
const job: MadeJob = {
  jobTypeId: 1,
  fleetId: 100,
  vehicleId: '10001',
  vrm: "O'N 1",
  location: 'Gate "B"',
  startedDate: Date.UTC(2026, 0, 2),
}
const vehicle = { vrm: 'NEW 1', fleetId: 100, fleetNumber: '', isTrailer: false, make: '' }

/** As a screen does it: the job stands on the device as soon as it is queued. */
const makeJob = (made: Partial<MadeJob> = {}, settings = {}) =>
  transaction(async tx => {
    const id = await AddNewJobToUploadQueue({ ...job, ...made }, settings, tx)
    // The row joins the transaction of the queue entry, so a failure while queuing leaves no job
    // behind. The batchnumber starts as the temporary id, and the upload must keep it there when
    // the id itself changes.
    await tx
      .insertInto('jobs')
      .values({ id, batchnumber: id, jobtypeid: made.jobTypeId ?? 1, vehicleid: made.vehicleId ?? '10001' })
      .execute()
    return id
  })
const run = () => UploadCachedData(async () => true)
/**
 * Reading the requests also uses them up, so a second call reports just what was sent since the
 * first. The comparison is by the last part of the path, whichever API it belongs to.
 */
const calls = async (name: string) =>
  (await asked()).filter(({ path }) => path.endsWith(`/${name}`)).map(({ query }) => query)

test('a new job has an id of its own, or the one that its risk assessment was stored under', async () => {
  // The order matters: makeJob uses suffix 1 and moves the counter to 2, then newTemporaryJobId
  // reads 2 without moving it. The second makeJob therefore builds its composite id with 2 as well
  // and leaves the counter at 3.
  const [first, assessed] = [await makeJob(), newTemporaryJobId()]
  expect(first).toMatch(/^D1_77_20\d\d-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z_1$/)
  expect(await makeJob({ id: assessed, jobTypeId: 4, vehicleId: '-1', vrm: null, locationId: 8 })).toBe(assessed)
  expect([assessed.split('_')[3], device.get('jobIdSuffix')]).toEqual(['2', '3'])
  // Both composite ids end in their rowid, 1 and 2, even where the job's id was given from
  // outside. The audit has its own id as parent, and missing values are stored as the text 'null'.
  expect(
    await rows(`select id, vehicleid, vehiclevrm, location, parentjobid, locationid, jobcompositeid like 'D1_77_%Z_' || rowid,
    (select jobid from uploadqueue where itemid = pending_newjobs.rowid) from pending_newjobs`),
  ).toEqual([
    [first, '10001', 'O%27N 1', 'Gate %22B%22', 'null', 'null', 1, first],
    [assessed, '-1', 'null', 'Gate %22B%22', assessed, 8, 1, assessed],
  ])
})

// Three conditions must hold together before the warehouse is told. The third row fails by its job
// type, the fourth has no stored transaction count, and the last has settings without live stock.
test.each([
  [1, 12, liveStock, true],
  [3, 12, liveStock, true],
  [4, 12, liveStock, false],
  [2, null, liveStock, false],
  [2, 12, {}, false],
])(
  'a job of type %i with the count %s: the warehouse hears of it right after the server',
  async (jobTypeId, count, settings, heard) => {
    if (count) device.set('wmsCurrentTransactionCount', String(count))
    const id = await makeJob({ jobTypeId }, settings)
    expect(await rows('select type, jobid from uploadqueue order by id')).toEqual([
      ['PendingNewJob', id],
      ...(heard ? [['LiveStockTransaction', id]] : []),
    ])
    expect(await rows('select transactionType, jobId, transactionCount from livestock_transactions')).toEqual(
      heard ? [['AcceptInvoice', id, count]] : [],
    )
  },
)

test('all of a new job is queued, or nothing', async () => {
  device.set('wmsCurrentTransactionCount', '12')
  // The warehouse's row is the last one that queuing writes, so the trigger strikes when the new
  // job and its queue entry are already inserted. Both tables are empty afterwards only because
  // the whole transaction is rolled back.
  await rows(`create trigger refuse before insert on livestock_transactions begin select raise(abort, 'no'); end`)
  await expect(makeJob({}, liveStock)).rejects.toThrow('Failed to insert')
  expect(await rows('select id from pending_newjobs union all select id from uploadqueue')).toEqual([])
})

test('the server makes the job; what waits goes on under its id', async () => {
  const id = await makeJob()
  // This update is queued under the temporary id, so it shows whether waiting work is carried over
  // once the server has given the real one.
  await AddQueuedStatusUpdate(id, 8)
  await run()
  const [sent] = await calls('InitiateTabletJob')
  expect(sent).toMatchObject({
    jobTypeId: '1',
    location: 'Gate %22B%22',
    fleetId: '100',
    vehicleId: '10001',
    startedDate: '2026-01-02T00:00:00.000Z',
    jobCompositeId: id,
    transactionCount: '',
  })
  // The id is now the server's, while batchnumber still holds the temporary one, by which
  // inspections find their audit.
  const [[jobId, number, temporaryId]] = (await rows('select id, companyjobid, batchnumber from jobs')) as [
    [string, string, string],
  ]
  expect([Number(jobId) > 0, Number(number) > 0, temporaryId]).toEqual([true, true, id])
  expect(await rows('select jobid from uploadqueue union select jobid from queue_statusupdates')).not.toContainEqual([
    id,
  ])
  expect(await rows('select id from pending_newjobs')).toEqual([])
})

test.each([
  ["the server's copy", null, 'server'],
  ['the copy that alone is signed', 'data:sign', 'own'],
])(
  "of a job that came with the server's list too %s stays, with all work; its inspections find it",
  async (_, signature, kept) => {
    const id = await makeJob({ jobTypeId: 4 })
    // At this point the table holds just the device's own job, so the signature and the note 'own'
    // mark that copy. The server's copy is inserted afterwards for this reason.
    await rows(`update jobs set fittersignatureimage = ?, fitternotes = 'own'`, signature)
    await rows('insert into workitems (jobid) values (?)', id)
    await rows(`insert into jobs (id, fitternotes) values ('900', 'server')`)
    await answers('/TabletAPI/InitiateTabletJob', { KorvelUniqueJobId: 900, JobSeedId: 12 })
    await run()
    // One row is left in both cases. The temporary id and the number 12 from the reply are written
    // after the choice between the copies, so they are there whichever one stays.
    expect(await rows('select id, fitternotes, batchnumber, companyjobid from jobs')).toEqual([['900', kept, id, '12']])
    expect(await rows('select jobid from workitems')).toEqual([['900']])
  },
)

test('a job that the server did not make is tried again, and the others have their turn', async () => {
  const id = await makeJob()
  await makeJob()
  // The first request brings no job id and the second brings 900, so the first job stays queued,
  // not held, while the second one leaves.
  await answers('/TabletAPI/InitiateTabletJob', 0, { KorvelUniqueJobId: 900, JobSeedId: 12 })
  await run()
  expect(await rows('select jobid, holdinqueue from uploadqueue')).toEqual([[id, 'false']])
  const sent = await calls('InitiateTabletJob')
  await run()
  // The composite id must be the same on every attempt, since the server recognises by it a job
  // that it has made already.
  expect((await calls('InitiateTabletJob'))[0]!.jobCompositeId).toBe(sent[0]!.jobCompositeId)
})

test("an inspection is linked to its audit by the server's id; without one it goes alone", async () => {
  await rows(`insert into jobs (id, jobtypeid) values ('50013', 1)`)
  const audit = await makeJob({ jobTypeId: 4, vehicleId: '-1' })
  await makeJob({ jobTypeId: 5, parentJobId: audit })
  await makeJob({ jobTypeId: 5, parentJobId: 'D1_gone' })
  await makeJob({ jobTypeId: 5 })
  await run()
  // Ids are text, so the cast is needed to put 9 before 10. The audit comes first by its type,
  // then the inspections in the order in which they were made, so made[1] is the one that names
  // the audit.
  const made = await rows(`select id from jobs where jobtypeid > 1 order by jobtypeid, cast(id as integer)`)
  expect(await calls('SetParentJobId')).toEqual([{ jobId: made[1]![0], parentJobId: made[0]![0] }])
})

// In the second case the audit's request is the one that fails, so the inspection is made while
// its parent has no server id yet, and the link has to follow later.
test.each([
  ['/KorvelAPI/SetParentJobId', 'the link is lost'],
  ['/TabletAPI/InitiateTabletJob', 'its audit is made after it'],
])('%s breaks off once, and %s: the next run links the inspection', async path => {
  const audit = await makeJob({ jobTypeId: 4, vehicleId: '-1' })
  await rows(`update jobs set parentjobid = ? where id = ?`, audit, await makeJob({ jobTypeId: 5, parentJobId: audit }))
  await control('answers', { path, status: 0, times: 1 })
  await run()
  // Throws away the requests of the first run, so that the link found below must come from the
  // second.
  await asked()
  await run()
  const [[auditId], [inspectionId]] = (await rows('select id from jobs order by jobtypeid')) as [[string], [string]]
  expect([(await calls('SetParentJobId')).at(-1), await rows('select type from uploadqueue')]).toEqual([
    { jobId: inspectionId, parentJobId: auditId },
    [],
  ])
})

test('a job waits for its new vehicle, and for no other once the fitter has moved it', async () => {
  const vehicleId = await AddNewVehicleToUploadQueue(vehicle)
  const id = await makeJob({ vehicleId })
  const isHeld = async () => (await rows('select holdinqueue from pending_newjobs'))[0]?.[0]
  expect(await isHeld()).toBe('true')
  // With the vehicle itself held, the run does not send it, and the job must stay behind rather
  // than go with a temporary vehicle id.
  await rows(`update pending_newvehicles set holdinqueue = 'true'`)
  await run()
  expect(await calls('InitiateTabletJob')).toEqual([])
  const chosen: CurrentVehicle = {
    vehicleId: '10002',
    vrm: '',
    make: null,
    fleetId: 101,
    fleetNumber: null,
    isTrailer: 'false',
    osvAxleConfig: '',
    axles: [],
    wheelPositions: [],
  }
  // The last argument is the vehicle that the job had before, which here differs from the chosen
  // one by its id alone.
  await moveJobToVehicle(id, chosen, { ...chosen, vehicleId })
  expect(await isHeld()).toBe('false')
  await run()
  expect(await calls('InitiateTabletJob')).toMatchObject([{ vehicleId: '10002', fleetId: '101' }])
})

test('where the server refuses the job again and again the fitter gets it back as he has completed it, and once he cancels it nothing is left', async () => {
  const path = '/TabletAPI/InitiateTabletJob'
  device.set('wmsCurrentTransactionCount', '12')
  const id = await makeJob({ vehicleId: '10001' }, liveStock)
  await AddQueuedStatusUpdate(id, 8)
  await AddAncillaryStockToJob({ stockId: 5, stockCode: 'NUT', stockLongDescription: null, quantity: 1 }, id, 'A1')
  await UpdateJobLocalCopy(id, true, liveStock)
  await AddJobToUploadQueue(id, true)
  await control('answers', { path, status: 400 })
  // A refused job is held, so without the release the next run would pass it over and no further
  // refusal would be counted.
  const releaseAndRun = async () => {
    await UploadQueue_ReleaseAllItems()
    await run()
    return [
      (await rows('select status from jobs')).flat(),
      (await rows('select type from uploadqueue order by id')).flat(),
    ]
  }
  expect(await releaseAndRun()).toEqual([
    [11],
    ['PendingNewJob', 'LiveStockTransaction', 'status', 'LiveStockTransaction', 'complete'],
  ])
  // The second refused run gives the job back: its status goes from 11 to 9, and the completion
  // and the movement of the added part leave the queue. What was queued before them stays, so the
  // job can still be made later.
  expect(await releaseAndRun()).toEqual([[9], ['PendingNewJob', 'LiveStockTransaction', 'status']])
  expect(await rows('select transactionType from livestock_transactions')).toEqual([['AcceptInvoice']])

  await AddCancelledJobToUploadQueue(id)
  expect(await releaseAndRun()).toEqual([[], []])
  for (const table of [
    'pending_newjobs',
    'pending_newvehicles',
    'queue_statusupdates',
    'queue_jobs',
    'queue_cancellations',
    'livestock_transactions',
    'cache_vehiclestock',
  ]) {
    // Selecting the table's name instead of a column makes a failing comparison say which table
    // still has rows.
    expect(await rows(`select '${table}' from ${table}`)).toEqual([])
  }
})

test('a job whose vehicle was refused goes as soon as the fitter has chosen another; the refused one is gone', async () => {
  const vehicleId = await AddNewVehicleToUploadQueue(vehicle)
  const id = await makeJob({ vehicleId })
  await control('answers', { path: '/TabletAPI/CreateVehicle', status: 400 })
  await run()
  const chosen = {
    vehicleId: '10002',
    vrm: '',
    make: null,
    fleetId: 101,
    fleetNumber: null,
    axles: [],
    wheelPositions: [],
  }
  await moveJobToVehicle(id, chosen, { ...chosen, vehicleId })
  // There is no release before this run, so the job can go only if choosing another vehicle has
  // lifted its hold.
  await run()
  expect(await rows('select id from pending_newjobs')).toEqual([])
  // CreateVehicle still answers 400 here, so the empty table below means that the vehicle was
  // dropped, not that it was made.
  await UploadQueue_ReleaseAllItems()
  await run()
  expect(await rows('select id from pending_newvehicles')).toEqual([])
})
