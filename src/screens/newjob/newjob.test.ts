/*
 * Creates jobs from a found or an entered vehicle and checks what the device stores and what is
 * set aside for the server. A vehicle is first chosen through `chooseFound` or `chooseEntered`,
 * and `ProcessStart` then writes the job, its queue entries and, where needed, the new vehicle.
 * The rows put in before each test supply the awkward cases: encoded names, a registration used
 * twice and leftovers of an earlier job. Later tests make single statements fail to show that a
 * start is stored as a whole or not at all.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import type { Choice } from '@/database/query'
import type { RiskAnswers } from '@/jobs/riskAssessment'
import { UpdateVehicleId_All } from '@/jobs/ids'
import { findAnywhere, isOwnCompany } from '@/vehicles/contracts'
import { findFleetsForNewVehicle } from '@/vehicles/lists'
import { chooseEntered, chooseFound, ProcessStart, type ChosenVehicle } from './start'

const fleet: Choice = { value: 100, text: "O'Dell" }
/**
 * Has no registration, so the fleet number must serve instead. The leading space and the
 * apostrophe in the make show whether the text is kept and encoded exactly.
 */
const entry = { vrm: '', fleetNumber: 'F7', make: " D'Arc", isTrailer: true }
const answers: RiskAnswers = [{ questionId: 1, questionType: 1, questionIsParent: true, isYesSelected: true }]

beforeEach(async () => {
  device.set('deviceidentifier', 'D1')
  device.set('userid', '77')
  session.set('usercompanyid', '3')
  await rows(`insert into cache_fleetdata (id, name, fullname, companyid, allowVehicleCreation) values
    (100, 'B', 'O%27Dell', 3, 'true'), (101, 'A', 'Odell Süd', 3, 'true'), (102, 'C', 'Odell closed', 3, 'false'), (103, 'D', 'Odell other', 4, 'true')`)
  // 'AB 12' is in two fleets, so a registration alone does not settle the vehicle. The text 'NULL'
  // and a real null are different axle values, and both must reach the job unchanged.
  await rows(`insert into cache_vehicledata (id, vrm, fleetid, companyid, fleetnumber, osvaxleconfig) values
    ('10001', 'AB 12', 100, 4, '', '2S;4D;'), ('10002', '', 100, 3, 'F8', 'NULL'), ('T3', 'AB 12', 101, null, '', null)`)
  // A leftover that a successful start has to clear, and a failed one has to keep.
  await rows(`insert into currentjob_latesttyrevalues (wheelposition) values ('A1')`)
})

const find = async (typed: string, byRegistration = true) =>
  chooseFound((await findAnywhere(typed, byRegistration)).vehicles[0]!)
/**
 * `more` is spread last, so a test replaces just the defaults it names.
 */
const start = (vehicle: ChosenVehicle, more: { answers?: RiskAnswers; vehicleType?: Choice | null } = {}) =>
  ProcessStart({ jobTypeId: 1, location: `Gate "4"`, vehicle, vehicleType: null, answers: [], ...more })
const job = () =>
  rows('select vehicleid, fleetid, vehiclevrm, osvaxleconfig, vehicleTypeId, location, drivername, status from jobs')
const pending = () => rows('select vehicleid, fleetid, vehiclevrm, location from pending_newjobs')
/** Gives the vehicle as the job has it, then as the server gets it. */
const vehicles = () =>
  rows(`select job.vehicleid, job.fleetid, job.vehiclevrm, job.osvaxleconfig, made.vehicleid as sentid, made.fleetid as sentfleet, made.vehiclevrm as sentvrm
  from jobs as job join pending_newjobs as made using (id)`)

test('a job for a vehicle that the device holds, with what its risk assessment says', async () => {
  expect(await start(await find('AB 12'), { answers, vehicleType: { value: 2, text: 'Van' } })).toBe('job-main')
  // Quotes are stored encoded, so Gate "4" becomes Gate %224%22, both here and in the row for the
  // server.
  expect(await job()).toEqual([['10001', 100, 'AB 12', '2S;4D;', 2, 'Gate %224%22', '', null]])
  expect(await pending()).toEqual([['10001', 100, 'AB 12', 'Gate %224%22']])
  const [[id]] = (await rows('select id from jobs where id = batchnumber and starteddate > 0')) as [[string]]
  expect(id).toMatch(/^D1_77_.*_1$/)
  expect(await rows('select type, jobid from uploadqueue order by id')).toEqual([
    ['PendingNewJob', id],
    ['riskAssessmentAnswers', id],
  ])
  // One query covers both tables: the single row is the saved answer, and a remaining wheel
  // position would add a second.
  expect(
    await rows(
      'select jobId from cache_riskassessmentanswers union all select wheelposition from currentjob_latesttyrevalues',
    ),
  ).toEqual([[id]])
  expect((['currentjobid', 'currentVehicleType'] as const).map(key => session.get(key))).toEqual([
    id,
    '{"vehicleTypeId":2,"vehicleTypeName":"Van"}',
  ])
})

test('without a registration the server gets the fleet number, the job what its vehicle has', async () => {
  await start(await find('F8', false))
  // The job keeps the empty registration of its vehicle, while the server's row gets 'F8' in that
  // place.
  expect(await vehicles()).toEqual([['10002', 100, '', 'NULL', '10002', 100, 'F8']])
})

test('a vehicle that the server makes meanwhile is still the one', async () => {
  await rows(`insert into pending_newvehicles (id) values ('T3')`)
  const chosen = (await findAnywhere('AB 12', true)).vehicles.map(chooseFound)[1]!
  // The id changes between choice and start, so a choice that kept 'T3' as fixed text would store
  // an id that is out of date.
  await UpdateVehicleId_All('T3', '900')
  await start(chosen)
  expect(await vehicles()).toEqual([['900', 101, 'AB 12', null, '900', 101, 'AB 12']])
})

test('an entered vehicle is the one that the fleet has already, or is made with the job', async () => {
  expect((await chooseEntered({ ...entry, vrm: 'AB 12' }, fleet)).is).toBe('10001')
  expect(typeof (await chooseEntered({ ...entry, vrm: 'AB 12' }, { value: 101, text: '' })).is).toBe('object')
  await start(await chooseEntered(entry, fleet))
  // The new id follows on from T3, and 'F7' takes the place of the missing registration.
  expect(await vehicles()).toEqual([['T4', 100, 'F7', null, 'T4', 100, 'F7']])
  for (const table of ['pending_newvehicles', 'cache_vehicledata']) {
    expect(await rows(`select vrm, fleetid, fleetnumber, make, istrailer from ${table} where id = 'T4'`)).toEqual([
      ['F7', 100, 'F7', ' D%27Arc', 'true'],
    ])
  }
  expect((await findAnywhere('F7', false)).vehicles.map(({ companyid }) => isOwnCompany(companyid))).toEqual([true])
})

test.each([
  'insert on pending_newvehicles',
  'insert on cache_vehicledata',
  'insert on pending_newjobs',
  'insert on jobs',
  'delete on currentjob_latesttyrevalues',
  'insert on cache_riskassessmentanswers',
  "insert on uploadqueue when new.type = 'riskAssessmentAnswers'",
])('nothing of a start is kept when one statement fails: %s', async what => {
  // The trigger aborts just the named statement. With the last case the new job's own queue entry
  // can still be written, so the test shows that it is taken back too.
  await rows(`create trigger refuse before ${what} begin select raise(abort, 'no'); end`)
  await expect(start(await chooseEntered(entry, fleet), { answers })).rejects.toThrow()
  const tables = ['pending_newvehicles', 'pending_newjobs', 'jobs', 'uploadqueue', 'cache_riskassessmentanswers']
  for (const table of tables) expect(await rows(`select * from ${table}`)).toEqual([])
  // The three vehicles and the one tyre row from the setup are still there, so neither an insert
  // nor the clearing has stayed.
  expect(
    await rows(`select (select count(*) from cache_vehicledata), (select count(*) from currentjob_latesttyrevalues)`),
  ).toEqual([[3, 1]])
  // Of these failures, only the one in clearing the old tyre values shows the fitter a text.
  expect([session.get('currentjobid'), prompts.map(prompt => 'text' in prompt && prompt.text)]).toEqual([
    null,
    what.includes('latest') ? ['Failed to clear down existing job details'] : [],
  ])
  // The same entry works once the trigger is gone, so the failed attempt has left nothing that
  // blocks a second one.
  await rows('drop trigger refuse')
  await start(await chooseEntered(entry, fleet), { answers })
  expect(await job()).toHaveLength(1)
})

test('only fleets of the own company that take new vehicles are offered, by their short names', async () => {
  // Fleet 102 takes no new vehicles and 103 is of company 4. The short names A and B put 'Odell
  // Süd' first, whereas sorting by the texts shown would begin with "O'Dell".
  expect((await findFleetsForNewVehicle('DELL', 'newjob')).map(({ text }) => text)).toEqual(['Odell Süd', "O'Dell"])
})
