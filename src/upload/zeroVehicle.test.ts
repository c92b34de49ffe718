/*
 * Uploads one queued job whose vehicle was entered on the device, and checks both the requests
 * that go out and the rows that change. The setup gives two jobs the entered vehicle T4 and adds
 * three more entered vehicles that resemble it in part. A test then sets the answer to the repair
 * request or changes rows, uploads, and compares. Two calls mean that the repair was asked for as
 * well as the completion, one that the job went without it.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { UploadQueuedJob } from './push'

const path = '/TabletAPI/FixCompletedJobWithZeroVehicleId'
const jobId = '50001'
const axle = { axleConfigId: 1, axleOrder: 0, numTyres: 2, axleType: { AxleTypeName: 'axle_steer' }, vehicleId: 900 }
/**
 * The server gives the registration as plain text, while the rows below hold it encoded as O%27N
 * 1. The apostrophe makes a missed conversion visible on either side.
 */
const vehicle = {
  vehicleId: 900,
  vrm: `O'N 1`,
  fleetId: 4,
  companyId: 3,
  companyName: 'Dunley',
  fleetNumber: 'F7',
  make: null,
  isTrailer: true,
  locationId: null,
  axles: [axle],
}

beforeEach(async () => {
  useBackOffice()
  await control('answers', { path: '/TabletAPI/CompleteOrPauseJob', body: '{}' })
  // D_8 is not uploaded, but it names the same entered vehicle, so it shows whether the repair
  // reaches other jobs too.
  await rows(
    `insert into jobs (id, jobtypeid, vehicleid, vehiclevrm, fleetid, status) values (?, 2, 'T4', 'O%27N 1', 4, 11), ('D_8', 2, 'T4', 'O%27N 1', 4, 9)`,
    jobId,
  )
  await rows(`insert into queue_jobs (id, jobid, vehicleid, hasVehicleChanged) values (1, ?, 'T4', 'false')`, jobId)
  await rows(
    `insert into queue_workitems (jobqueueid, jobid, workitemid, workitemtypeid, wheelposition)
    values (1, ?1, 1, 1, 'A1'), (1, ?1, 2, 1, 'A1'), (1, ?1, 3, 1, null), (1, ?1, 4, 1, 'B2')`,
    jobId,
  )
  // Against an answer with O'N 1, F7 and fleet 4, T4 matches by registration and T5 by fleet
  // number. T6 has neither name and T7 belongs to fleet 5, so both must stay.
  await rows(
    `insert into pending_newvehicles (id, vrm, fleetid, fleetnumber) values ('T4', 'O%27N 1', 4, ''), ('T5', '', 4, 'F7'), ('T6', '', 4, ''), ('T7', 'O%27N 1', 5, '')`,
  )
})

const upload = (isComplete = true) =>
  UploadQueuedJob({ id: 1, jobid: jobId, vehicleid: '', itemid: 1, waited: 0 }, isComplete)
/**
 * Leaves out other requests, so that the counts below cover just the repair and the completion.
 */
const calls = async () => (await asked()).filter(call => [path, '/TabletAPI/CompleteOrPauseJob'].includes(call.path))
const state = async () => ({
  jobs: (await rows('select vehicleid from jobs')).flat(),
  snapshot: (await rows('select vehicleid from queue_jobs')).flat(),
  entered: (await rows('select id from pending_newvehicles')).flat(),
})
const asBefore = { jobs: ['T4', 'T4'], snapshot: ['T4'], entered: ['T4', 'T5', 'T6', 'T7'] }

test('a completed job gets its vehicle from the server, and whatever names the entered one goes with it', async () => {
  // Config 1 names vehicle 0 and has to go, with its axle and its queue entry. Config 2 names T4
  // and has to move to vehicle 900.
  await rows(`insert into queue_axleconfigs (id, vehicleid) values (1, '0'), (2, 'T4')`)
  await rows(`insert into queue_axles (axleconfigqueueid) values (1), (2)`)
  await rows(`insert into uploadqueue (type, vehicleid, itemid) values ('axleconfig', '0', 1), ('axleconfig', 'T4', 2)`)
  await answers(path, vehicle)
  await upload()
  // The repair comes before the completion. The four work items give four positions: A1 is sent
  // twice, and the null one leaves an empty place between two commas.
  expect(await calls()).toMatchObject([
    { query: { jobId, vrmOrFleetNumber: `O'N 1`, fleetId: '4', workpositions: 'A1,A1,,B2' } },
    { body: { vehicleId: '0' } },
  ])
  expect(await state()).toEqual({ jobs: ['900', '900'], snapshot: ['900'], entered: ['T6', 'T7'] })
  // The registration is encoded again for storage, and a make of null becomes an empty text.
  expect(await rows('select id, vrm, fleetid, companyname, make, istrailer from cache_vehicledata')).toEqual([
    ['900', 'O%27N 1', 4, 'Dunley', '', 'true'],
  ])
  expect(await rows('select vehicleid, axleType, numWheels from cache_vehicleaxledata')).toEqual([
    ['900', 'axle_steer', 2],
  ])
  // The three tables are joined without a condition, so a single row proves that each of them has
  // exactly one row left.
  expect(
    await rows('select q.vehicleid, axleconfigqueueid, type from queue_axleconfigs q, queue_axles, uploadqueue'),
  ).toEqual([['900', 2, 'axleconfig']])
})

// Without a registration in the answer T4 no longer matches. F7 then removes only T5, and an empty
// fleet number removes nothing: T6 is not a match just because both lack a name.
test.each([
  ['F7', ['T4', 'T6', 'T7']],
  ['', ['T4', 'T5', 'T6', 'T7']],
])('a vehicle without a registration goes by its fleet number "%s"', async (fleetNumber, entered) => {
  await answers(path, { ...vehicle, vrm: '', fleetNumber })
  await upload()
  expect((await state()).entered).toEqual(entered)
})

// The insert does nothing on a conflict and returns no id, which also skips the axles. The job
// must still get the vehicle.
test('a vehicle that the device holds keeps its row and its axles', async () => {
  await rows(`insert into cache_vehicledata (id, vrm) values ('900', 'OWN')`)
  await answers(path, vehicle)
  await upload()
  expect(await rows('select vrm from cache_vehicledata union all select vehicleid from cache_vehicleaxledata')).toEqual(
    [['OWN']],
  )
  expect((await state()).jobs).toEqual(['900', '900'])
})

test.each([
  ['the server has none', { body: null }],
  ['the answer names none', { body: { ...vehicle, vehicleId: 0 } }],
])('where %s the job goes without a vehicle', async (_, answer) => {
  await control('answers', { path, ...answer })
  await upload()
  expect([(await calls()).length, await state()]).toEqual([2, asBefore])
})

// The trigger stops the repair after the vehicle has been inserted. An empty vehicle cache at the
// end shows that the whole transaction was rolled back, not just its last step.
test('a repair that can not be stored leaves all as it was, and the job goes', async () => {
  await answers(path, vehicle)
  await rows(`create trigger refuse before delete on pending_newvehicles begin select raise(abort, 'no'); end`)
  await upload()
  expect([(await calls()).length, await state()]).toEqual([2, asBefore])
  expect(await rows('select count(*) from cache_vehicledata')).toEqual([[0]])
})

// The last case has no server id either, but it stops before the request because it has no
// registration to ask with.
test.each([
  ['a paused job', '', false],
  ['a supply', 'jobtypeid = 3', true],
  ['an audit', 'jobtypeid = 4', true],
  ['a job with a vehicle', 'vehicleid = 10007', true],
  ['a job whose vehicle has no name', `vehicleid = '0', vehiclevrm = ''`, true],
])('%s needs no repair', async (_, change, isComplete) => {
  if (change) await rows(`update jobs set ${change}`)
  await upload(isComplete)
  expect(await calls()).toHaveLength(1)
})
