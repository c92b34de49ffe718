/*
 * Checks how a job is opened for the main screen, against a database that the tests fill and read
 * with plain SQL. The setup stores one job and its vehicle; each test that opens a job then
 * changes rows, settings or session entries around the call. The tests look at what readOpenJob
 * returns and at what it leaves in the session, the current vehicle, the prompts and the log.
 * Failures are provoked by emptying or renaming a table.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { UpdateTabletSetting } from '@/database/settings'
import { currentVehicle, plateOf, setCurrentVehicle } from '@/vehicles/current'
import { namesOf, readOpenJob } from './job'

// The job and the cached vehicle are tied by the id 900. Registrations are stored percent-encoded,
// so 'O%27N 1' has to come back as O'N 1.
beforeEach(async () => {
  device.set('deviceidentifier', 'D1')
  session.set('currentjobid', '7')
  await rows(`insert into jobs (id, companyjobid, vehicleid, fleetid, vehiclevrm) values ('7', 77, 900, 12, 'O%27N 1')`)
  await rows(
    `insert into cache_vehicledata (id, vrm, fleetnumber, osvaxleconfig) values ('900', 'O%27N 1', 'F1', '2S;4D;')`,
  )
  await rows('insert into cache_workitemtypes (id, classificationid) values (1, 1)')
})

/**
 * Split at the underscores, this gives D1, 4, the time and 7, and the fourth part is the name
 * expected below.
 */
const temporary = 'D1_4_2026-12-20T08:00:00.000Z_7'

// In the last case the job has its server id already, while companyjobid still holds the temporary
// one: the name stays 7, but the server id is 812.
test.each([
  [{ id: '812', companyjobid: 77 }, '77', '812'],
  [{ id: '812', companyjobid: null }, '812', '812'],
  [{ id: temporary, companyjobid: temporary }, '7', null],
  [{ id: '812', companyjobid: temporary }, '7', '812'],
])('%j is called %s, on the server %s', (job, name, serverId) => expect(namesOf(job)).toEqual({ name, serverId }))

// A blank or missing text is left out, and a fleet number equal to the registration is shown once.
test.each([
  ['AB12CDE', 'F100', ['AB12CDE', 'F100']],
  ['AB12CDE', 'AB12CDE', ['AB12CDE']],
  [' ', 'F100', ['F100']],
  [null, '', []],
])('a vehicle %j %j shows %j', (vrm, fleetNumber, plate) => expect(plateOf({ vrm, fleetNumber })).toEqual(plate))

// The axles '2S;4D;' give the wheels A1, A2 and B1 to B4. C1 is not among them and UNASSIGNED is
// no wheel, so two of the four items count.
test('work that has no wheel on the vehicle is counted once', async () => {
  const wheels = ['A1', 'B4', 'C1', 'UNASSIGNED']
  for (const wheel of wheels)
    await rows(
      `insert into workitems (jobid, wheelposition, workitemtypeid, isparent) values ('7', ?, 1, 'true')`,
      wheel,
    )
  expect(await readOpenJob('7')).toMatchObject({
    name: '77',
    serverId: '7',
    plate: ["O'N 1", 'F1'],
    unassigned: 2,
    isTabletInitiated: false,
  })
})

test("the vehicle in the session is kept as it is, but for the job's own axles", async () => {
  await readOpenJob('7')
  expect(currentVehicle()).toMatchObject({ vehicleId: '900', wheelPositions: ['A1', 'B1', 'B2', 'B4', 'B3', 'A2'] })
  await UpdateTabletSetting('wheelpositionorder', 'alpha')
  await rows(`update cache_vehicledata set osvaxleconfig = '2S;'`)
  // The id becomes a number here, while the job row leads to the text '900'. The two must still be
  // seen as the same vehicle.
  setCurrentVehicle({ ...currentVehicle()!, vehicleId: 900 as never })
  await readOpenJob('7')
  // The cached axles and the order setting have both changed, so the old wheels show that the
  // current vehicle was kept and not read again.
  expect(currentVehicle()!.wheelPositions).toEqual(['A1', 'B1', 'B2', 'B4', 'B3', 'A2'])
  // The job's own axles replace those of the vehicle, now in the order 'alpha'. The text 'NULL' is
  // not empty, so it counts as a configuration, one without axles.
  for (const [own, axles, wheels] of [
    ['2S;2D;', ['axle_steer', 'axle_drive'], ['A1', 'A2', 'B1', 'B2']],
    ['NULL', [], []],
  ] as const) {
    await rows('update jobs set osvaxleconfig = ?', own)
    await readOpenJob('7')
    expect(currentVehicle()!.axles.map(({ axleType }) => axleType)).toEqual(axles)
    expect(currentVehicle()!.wheelPositions).toEqual(wheels)
  }
})

test('jobs without a vehicle share one, each with its own registration', async () => {
  await rows(
    `insert into jobs (id, vehicleid, fleetid, vehiclevrm) values ('8', '0', 12, 'O%27N 8'), ('9', 0, 13, 'ON 9')`,
  )
  expect((await readOpenJob('8')).plate).toEqual(["O'N 8"])
  // Only the shared row is marked with axles. If job 9 shows them, its opening has renewed the
  // registration in that row without replacing the rest.
  await rows(`update cache_vehicledata set osvaxleconfig = '2S;' where id = '0'`)
  expect(await readOpenJob('9')).toMatchObject({ plate: ['ON 9'], axles: [{ axleType: 'axle_steer' }] })
  expect(await rows(`select vrm, fleetid, fleetnumber from cache_vehicledata where id = '0'`)).toEqual([
    ['ON 9', 13, 'ON 9'],
  ])
})

const notOpened = 'An error occured while opening job 7. Returning to Home screen...'

// Each case gives the fault, the text shown and the log entry. A step that reports its own failure
// keeps its own text; the others get the general one.
test.each([
  ['alter table jobs rename to away', 'Unable to load details for job - 7', 'Failed to find record with jobId: 7'],
  ['delete from jobs', notOpened, 'Error occured while loading page.'],
  ['delete from cache_vehicledata', notOpened, 'Error occured while loading page.'],
  [
    'alter table cache_vehicledata rename to away',
    'Failed to read vehicle details!',
    'Failed to find tablet vehicle data',
  ],
  ['alter table workitems rename to away', notOpened, 'Error occured while loading page.'],
])('after %j the fitter is told once, and the log knows', async (fault, text, entry) => {
  await rows(fault)
  await expect(readOpenJob('7')).rejects.toMatchObject({ shown: true })
  expect(prompts).toEqual([expect.objectContaining({ text })])
  // The log entry is written without being awaited, so it can arrive after the rejection.
  await vi.waitFor(async () =>
    expect((await rows(`select description from log where iserror = 'true'`)).flat()).toEqual([entry]),
  )
})

// The first case shows that a leftover individualAudit is cleared by a job that is no inspection.
// In the third, type 1 is no inspection even with the individual flag set.
test.each([
  [2, 'false', 'true', null, null, null],
  [2, 'true', null, 'individual', 'true', 'fullInspect'],
  [1, 'true', null, null, null, null],
  [5, 'false', 'true', 'audit', null, 'fullInspect'],
])(
  'a job of type %s, individual %s, opened after one that left %j',
  async (type, isIndividual, left, inspection, individualAudit, auditType) => {
    if (left) session.set('individualAudit', left)
    await rows(`update jobs set jobtypeid = ?, isIndividualAudit = ? where id = '7'`, type, isIndividual)
    expect((await readOpenJob('7')).inspection).toBe(inspection)
    expect([session.get('individualAudit'), session.get('auditType')]).toEqual([individualAudit, auditType])
  },
)

// Fleet 12 belongs to company 5. Policy 2 is linked to the fleet and comes first, policy 1 comes
// through the company, and policy 3 of company 6 stays out. Policy 2 names company 5 too, yet is
// listed once.
test("the vehicle type is the job's own or the device's; policies of the fleet come before those of its company", async () => {
  device.set('DefaultVehicleType', '2')
  await rows(`insert into cache_vehicletypes (vehicleTypeId, vehicleTypeName) values (2, 'Van'), (3, 'O%27Truck')`)
  await rows(`insert into cache_fleetdata (id, companyid) values (12, 5)`)
  await rows(
    `insert into cache_policydetails (PolicyId, FleetId, CompanyId, PolicyName) values (1, 0, 5, 'all'), (2, 12, 5, 'own'), (3, 0, 6, 'other')`,
  )
  await rows('insert into cache_policyfleetlinks (id, policyId, fleetId) values (1, 2, 12)')
  const { vehicleTypes, policies } = await readOpenJob('7', { EnableVehicleTypes: true })
  expect([vehicleTypes.chosen, policies.map(({ PolicyName }) => PolicyName)]).toEqual([
    { value: 2, text: 'Van' },
    ['own', 'all'],
  ])
  // The job now has a type of its own, which wins over the device's default of 2.
  await rows('update jobs set vehicleTypeId = 3')
  await readOpenJob('7', { EnableVehicleTypes: true })
  expect(JSON.parse(session.get('currentVehicleType')!)).toEqual({ vehicleTypeId: 3, vehicleTypeName: "O'Truck" })
})
