/*
 * Runs the comparison of a job's vehicle with the server's record against a test database and a
 * back office with prepared answers. When a job is paused or completed, the server is asked by
 * registration and fleet number, and the job, its queued snapshots and the session can move to
 * another vehicle id. When a job is started, the server is asked by id, and the job keeps its row.
 * The common setup already holds one discrepancy, the device's 17 against the server's 30, which
 * the tests then vary. Results are read back from the tables and from the log, whose last line
 * tells how the check ended.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import { LoadJobDetails, type ServerJobRecord } from '@/server/jobs'
import { SignedOut } from '@/server/failures'
import type { KorvelVehicleRecord } from '@/server/vehicles'
import { ProcessUploadQueue } from '@/upload/pass'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import type { TabletVehicleRecord } from './cache'
import { currentVehicle, setCurrentVehicle } from './current'
import { VehicleDiscrepancyCheck_JobsToDo, VehicleDiscrepancyCheck_PauseOrComplete } from './discrepancy'
import { CompareDbVehicleToKorvelVehicle } from './reconciliation'

/**
 * The server's form of a vehicle: plain text, where the device stores `O%27N 1`. It sends three
 * axles, one more than the device has rows for under vehicle 30.
 */
const vehicle = (vehicleId: number, changes: Partial<KorvelVehicleRecord> = {}): KorvelVehicleRecord => ({
  vehicleId,
  vrm: `O'N 1`,
  make: 'Strand',
  fleetId: 100,
  companyId: 3,
  companyName: 'Dunley',
  fleetNumber: null,
  isTrailer: false,
  locationId: null,
  lastInspected: null,
  OsvAxleConfig: '2S;4D;',
  axles: [0, 1, 2].map(axleOrder => ({
    axleConfigId: 1,
    axleOrder,
    numTyres: 4,
    axleType: { AxleTypeName: 'axle_drive' },
    vehicleId,
  })),
  ...changes,
})
/**
 * The server's job names vehicle 30 under the same registration that the device's job row has with
 * 17.
 */
const job = { jobId: 70, jobTypeId: 2, vehicleId: 30, vehicleVRM: `O'N 1`, fleetId: 100 } as ServerJobRecord

/**
 * The first path tells which vehicle the server has under a name. The second is asked about one
 * known id: the vehicle of a job that is started, or a second row with the same name.
 */
const byName = '/TabletAPI/GetVehicle_ForVrmAndFleetNumber'
const byId = '/KorvelAPI/GetVehicleDetails'
/**
 * The short `2S;` marks a row that still has the device's data, as the server sends `2S;4D;`. The
 * mileage of 5 shows whether a row was written anew, because it is null afterwards.
 */
const store = (id: string, vrm = 'O%27N 1', fleet = 100) =>
  rows(
    `insert into cache_vehicledata (id, vrm, make, fleetid, companyid, companyname, istrailer, osvaxleconfig, mileage)
    values (?, ?, 'Strand', ?, 3, 'Dunley', 'false', '2S;', 5)`,
    id,
    vrm,
    fleet,
  )

const vehicles = async () =>
  Object.fromEntries((await rows('select id, osvaxleconfig from cache_vehicledata')) as [string, string][])
const axles = () => rows('select vehicleid, axleOrder, axleType, numWheels from cache_vehicleaxledata order by 1, 2')
const jobs = () => rows('select cast(vehicleid as text), vehiclevrm, hasVehicleChanged from jobs order by id')
const told = async () => (await rows('select description from log order by id')).flat()

/**
 * The check gets the job as the server has it now, so a test changes that answer before it calls
 * this.
 */
const compare = async () => VehicleDiscrepancyCheck_PauseOrComplete('70', await LoadJobDetails('70'))

beforeEach(async () => {
  useBackOffice()
  await answers('/TabletAPI/GetJobDetails_ForJobId', job)
  await answers(byName, vehicle(30))
  await answers(byId, null)
  // `hasVehicleChanged` is left to the default of its column: an explicit null would stop the
  // check, as a case further down shows.
  await rows(`insert into jobs (id, status, vehicleid, vehiclevrm) values ('70', 9, 17, 'O%27N 1')`)
  // Vehicle 30 has axle rows although no test has stored the vehicle yet, because the correction
  // updates axle rows that exist.
  await rows(`insert into cache_vehicleaxledata (vehicleid, axleOrder, axleType, numWheels) values
    ('17', 0, 'axle_steer', 2), ('30', 0, 'axle_steer', 2), ('30', 1, '', 2)`)
})

describe('a device row and the record of the server', () => {
  // The base pair agrees, so a case differs only by what it changes. The id is text here and a
  // number on the server, and that alone makes no difference.
  const held = {
    id: '30',
    vrm: `O'N 1`,
    make: '',
    fleetid: 100,
    companyid: 3,
    companyname: 'Dunley',
    fleetnumber: null,
    istrailer: 'false',
    osvaxleconfig: '2s;4d;',
  } as TabletVehicleRecord
  // A null make on the server agrees with the empty one on the device. An empty make from the
  // server does not, so the two sides are not treated alike.
  const record = vehicle(30, { make: null })
  test.each<[string, Partial<TabletVehicleRecord>, Partial<KorvelVehicleRecord>, boolean]>([
    ['agree whatever the capitals of the axles, and where neither has a make', {}, {}, false],
    ['differ by the id: one made here has none', { id: 'T30' }, {}, true],
    ['differ by the capitals of the registration', { vrm: `o'n 1` }, {}, true],
    ['agree on a registration under its other name', {}, { vrm: null, vehicleVRM: `O'N 1` }, false],
    ['differ where the server has an empty make', {}, { make: '' }, true],
    ['differ without a fleet', { fleetid: null }, { fleetId: null }, true],
    ['differ by an empty company name', { companyname: '' }, { companyName: null }, true],
    ['agree without a company name', { companyname: null }, { companyName: null }, false],
    ['differ where the server does not know whether it is a trailer', {}, { isTrailer: null as never }, true],
    ['agree without axles', { osvaxleconfig: null }, { OsvAxleConfig: null }, false],
    ['differ by the mark for no axles', { osvaxleconfig: 'NULL' }, { OsvAxleConfig: null }, true],
  ])('%s', (_, own, sent, differ) => {
    expect(CompareDbVehicleToKorvelVehicle({ ...held, ...own }, { ...record, ...sent })).toBe(differ)
  })
})

test('a paused job waits without a call; it is sent with the vehicle that the server has for it, which the device then has too', async () => {
  await store('17')
  await store('30')
  session.set('currentjobid', '70')
  setCurrentVehicle({ vehicleId: '17' } as never)
  // The job is queued twice, as paused and then as completed, to show that a correction reaches
  // both snapshots and not just the one being sent.
  await AddJobToUploadQueue('70', false)
  await AddJobToUploadQueue('70', true)
  expect([await asked(), await rows('select vehicleid from queue_jobs')]).toEqual([[], [['17'], ['17']]])

  const push = '/TabletAPI/CompleteOrPauseJob'
  // One refused push leaves both snapshots in the queue, where their corrected vehicle can be
  // read. The body that was refused already has vehicle 30, so the check runs before the job is
  // sent.
  await control('answers', { path: push, status: 503, times: 1 })
  await ProcessUploadQueue(async () => true)
  expect((await asked()).find(({ path }) => path === push)!.body).toMatchObject({ vehicleId: '30', completed: 'false' })
  expect(await rows('select vehicleid, hasVehicleChanged from queue_jobs')).toEqual([
    ['30', 'false'],
    ['30', 'false'],
  ])
  expect(await jobs()).toEqual([['30', 'O%27N 1', 'false']])
  expect(currentVehicle()).toMatchObject({ vehicleId: '30' })
  // The old row was a second one of the same vehicle, which the server no longer knows.
  expect(await rows('select id, vrm, osvaxleconfig, companyname, mileage from cache_vehicledata')).toEqual([
    ['30', 'O%27N 1', '2S;4D;', 'Dunley', null],
  ])
  // The server's third axle is not added, since only the two rows of vehicle 30 are updated. The
  // axle row of 17 has gone together with its vehicle.
  expect(await axles()).toEqual([
    ['30', 0, 'axle_drive', 4],
    ['30', 1, 'axle_drive', 4],
  ])
  const checked = await rows(
    `select description from log where location = 'VehicleDiscrepancyCheck_PauseOrComplete' order by id`,
  )
  // The fourth line is the reason for the deletion: asked for 17 by id, the server answered null.
  expect(checked.flat()).toEqual([
    'Vehicle Discrepancy found for vehicle reg O%27N 1',
    'Updated vehicle ID 30',
    'Vehicle ID 17 has the same VRM and FleetId as the updated record (Vehicle ID 30)',
    'Failed to find duplicate ID in Korvel',
    'Discrepancy Check Complete.',
  ])
})

test('a second row that the server knows takes its data; the last one alone is looked at', async () => {
  for (const id of ['17', '21', 'T4']) await store(id)
  await store('22', 'O%27N 1', 101)
  // Rows 17, 21 and T4 share registration and fleet with the corrected vehicle, but only 21 takes
  // the server's `6X;`. Row 22 is in fleet 101 and so is no match. Row 17 stays even though the
  // job has left it.
  await answers(byId, vehicle(21, { OsvAxleConfig: '6X;' }))
  await compare()
  expect(await vehicles()).toEqual({ 17: '2S;', 21: '6X;', 22: '2S;', 30: '2S;4D;', T4: '2S;' })
  expect((await told()).at(-1)).toBe(
    'Discrepancy Check Complete. Vehicle ID 21 has been updated to have the latest Korvel data.',
  )
})

test.each(['17', '30'])(
  'where and when vehicle %s was inspected last stays as the inspection has just noted it',
  async id => {
    await store(id)
    // Both ids must end in the same row. With 30 the row keeps its own location and date; with 17
    // they move to the new row 30 before the old one goes, as the registration is the same. The
    // server's location 4 must not win in either case.
    await rows(`update cache_vehicledata set make = 'Old', locationid = 12, lastinspected = 'Tue Jul 07 2026 10:00:00'`)
    await rows('update jobs set vehicleid = ?', id)
    await answers(byName, vehicle(30, { locationId: 4, lastInspected: '2026-01-01T00:00:00' }))
    await compare()
    expect(await rows('select id, make, locationid, lastinspected from cache_vehicledata')).toEqual([
      ['30', 'Strand', 12, 'Tue Jul 07 2026 10:00:00'],
    ])
  },
)

test('a job that the office has given another vehicle leaves all that belongs to the former one with that', async () => {
  await store('17')
  await rows(`update cache_vehicledata set locationid = 12, lastinspected = 'Here'`)
  await rows(`update jobs set osvaxleconfig = '2S;6D;'`)
  session.set('currentjobid', '70')
  setCurrentVehicle({ vehicleId: '17' } as never)
  await AddJobToUploadQueue('70', false)
  // The other registration makes 30 a different vehicle and not a new id for the same one.
  // Location 12 and its date therefore stay with 17, and row 30 takes the server's values.
  await answers('/TabletAPI/GetJobDetails_ForJobId', { ...job, vehicleVRM: 'OTHER 3' })
  await answers(byName, vehicle(30, { vrm: 'OTHER 3', locationId: 4, lastInspected: '2026' }))
  await compare()
  expect(await rows('select id, locationid, lastinspected from cache_vehicledata order by id')).toEqual([
    ['17', 12, 'Here'],
    ['30', 4, '2026'],
  ])
  // The axle text on the job described the former vehicle, so it is cleared in the job and in the
  // snapshot that waits.
  expect(
    await rows(`select cast(vehicleid as text), osvaxleconfig from jobs
      union all select vehicleid, osvaxleconfig from queue_jobs`),
  ).toEqual([
    ['30', null],
    ['30', null],
  ])
  // Six wheel positions fit the 2 and 4 in `2S;4D;`; two axles with the four tyres of the server's
  // axle records would give eight.
  expect(currentVehicle()).toMatchObject({ vehicleId: '30', vrm: 'OTHER 3', wheelPositions: { length: 6 } })
})

test.each<[string, () => Promise<unknown>]>([
  [
    'a job that is still to be sent has it',
    () => rows(`insert into jobs (id, status, vehicleid) values ('71', 9, '17')`),
  ],
  [
    'neither has a registration',
    async () => {
      // Both registrations are empty here, and that must not count as the same name.
      await answers(byName, vehicle(30, { vrm: null, fleetNumber: `O'N 1` }))
      await rows(`update cache_vehicledata set vrm = ''`)
    },
  ],
  ['the server does not say whether it knows it', () => control('answers', { path: byId, status: 500 })],
])('another row is not deleted where %s', async (_, given) => {
  await store('17')
  // This comes after the row is stored, because one case rewrites the registration of that row. A
  // status of 500 differs from the null answer of the setup: it leaves open whether the server
  // knows 17.
  await given()
  await compare()
  expect(await vehicles()).toEqual({ 17: '2S;', 30: '2S;4D;' })
  expect((await told()).at(-1)).toBe('Discrepancy Check Complete.')
})

test(`axles that the fitter has changed stay until the server has heard of them`, async () => {
  await store('30')
  await rows(`update jobs set vehicleid = '30'`)
  // The waiting change protects the axle text and the axle rows only. The make is still corrected
  // from `Old` to `Strand`.
  await rows(`insert into queue_axleconfigs (vehicleid) values ('30')`)
  await rows(`update cache_vehicledata set make = 'Old'`)
  const before = await axles()
  await compare()
  expect(await rows('select make, osvaxleconfig from cache_vehicledata')).toEqual([['Strand', '2S;']])
  expect(await axles()).toEqual(before)
})

// All but the last case lack something that the check needs before it can compare or correct. The
// last one gets as far as the comparison, so it ends with a log line of its own.
test.each<[string, () => Promise<unknown>, string?]>([
  ['the fitter has chosen the vehicle', () => rows(`update jobs set hasVehicleChanged = 'true'`)],
  ['nothing is known of a change', () => rows('update jobs set hasVehicleChanged = null')],
  ['the job is a fleet audit', () => answers('/TabletAPI/GetJobDetails_ForJobId', { ...job, jobTypeId: 4 })],
  ['the job is supply only', () => answers('/TabletAPI/GetJobDetails_ForJobId', { ...job, jobTypeId: 3 })],
  ['the server has no registration', () => answers('/TabletAPI/GetJobDetails_ForJobId', { ...job, vehicleVRM: null })],
  ['the server has no such vehicle', () => answers(byName, null)],
  ['the device has no such vehicle', () => rows(`update jobs set vehicleid = '18'`)],
  ['the server does not say which vehicle it has', () => control('answers', { path: byName, status: 500 })],
  ['both agree', () => answers(byName, vehicle(17, { OsvAxleConfig: '2S;' })), 'No discrepancy detected'],
])('nothing changes where %s', async (_, given, end = 'Discrepancy Check Complete.') => {
  await store('17')
  await given()
  // Read after the case is set up, since some cases change the job itself.
  const before = [await jobs(), await vehicles(), await axles()]
  await compare()
  expect([await jobs(), await vehicles(), await axles()]).toEqual(before)
  expect((await told()).at(-1)).toBe(end)
})

test.each([
  ['insert', 'cache_vehicledata', 'Failed to update vehicle data'],
  ['update', 'cache_vehicleaxledata', 'Failed to update axles for vehicle id: 30'],
  ['update', 'jobs', 'Failed to update vehicle ID and VRM for job 70'],
])(
  'where the %s of %s fails, nothing is half corrected, and the job is sent or started all the same',
  async (verb, table, description) => {
    await store('17')
    const before = [await jobs(), await vehicles(), await axles()]
    // The trigger makes one of three writes fail: the vehicle row, its axles or the job. When the
    // job fails, the other two must be undone as well, while the logged error has to remain.
    await rows(`create trigger refuse before ${verb} on ${table} begin select raise(abort, 'no'); end`)
    await compare()
    expect([await jobs(), await vehicles(), await axles()]).toEqual(before)
    expect(await rows(`select description, errorcode from log where iserror = 'true'`)).toEqual([[description, 205]])
    // The trigger is still there for the start. The server's `2S;4D;` differs from the stored
    // `2S;`, so a correction is due, and the call must still not throw.
    await answers(byId, vehicle(17))
    await VehicleDiscrepancyCheck_JobsToDo({ ...job, vehicleId: 17 })
  },
)

test('a session that the server has ended stops a start', async () => {
  await control('answers', { path: byId, status: 401 })
  // Other failures of the server let the job go on, but an ended session has to reach the caller.
  await expect(VehicleDiscrepancyCheck_JobsToDo(job)).rejects.toThrow(SignedOut)
  // The loop walks a copy, so answering an alert may change the list of prompts meanwhile.
  for (const prompt of [...prompts]) if (prompt.kind === 'alert') prompt.answer()
})

test('a job that is started keeps its own row, whatever the server says of the vehicle', async () => {
  await store('30')
  const before = await jobs()
  // One answer for each of the two starts. The first corrects the row; the second finds nothing to
  // do and logs just its end.
  await answers(byId, vehicle(30), vehicle(30))
  await VehicleDiscrepancyCheck_JobsToDo(job)
  expect([await jobs(), await vehicles()]).toEqual([before, { 30: '2S;4D;' }])
  await VehicleDiscrepancyCheck_JobsToDo(job)
  expect(await told()).toEqual([
    'Vehicle Discrepancy found for vehicle reg O%27N 1',
    'Updated vehicle ID 30',
    'Discrepancy Check Complete.',
    'Discrepancy Check Complete.',
  ])
})
