/*
 * Follows vehicles that the fitter enters on the device until the server has them, together with
 * the jobs that name them. A test sets up a job with newJob or moveOfficeJob, uses control to make
 * the simulated server refuse, fail or answer with nothing, and then runs uploads. An answer has
 * to be set before the upload that should meet it. The results are read from the server's copy of
 * the job, from the device's tables and from the prompts shown to the fitter.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import { CreateNewJob } from '@/jobs/newJob'
import { SaveJobDetailsLocally } from '@/jobs/saveLocally'
import { UpdateJobLocalCopy } from '@/jobs/updates'
import { LoadJobDetails } from '@/server/jobs'
import { SendNewVehicleDetails } from '@/server/newVehicles'
import { GetKorvelVehicleDetailsById } from '@/server/vehicles'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { findAnywhere } from '@/vehicles/contracts'
import { moveJobToVehicle } from '@/vehicles/jobVehicle'
import { vehicleOf } from '@/vehicles/record'
import { createVehicle, enterVehicle } from './newVehicles'
import { UploadQueue_ReleaseAllItems } from './queue'
import { UploadCachedData } from './run'
import { AddJobToUploadQueue } from './snapshots'

const create = '/TabletAPI/CreateVehicle'
/**
 * The tests use this call as the last resort for a completed job whose vehicle got no id from the
 * create call.
 */
const repair = '/TabletAPI/FixCompletedJobWithZeroVehicleId'
const fleetId = 101
/**
 * Tests spread this and change single fields. One entered by its fleet number carries F41 both as
 * vrm and as fleetNumber.
 */
const entry = { vrm: 'F41', fleetNumber: '', make: '', isTrailer: false, fleetId }
/** A job of the office, at a vehicle of its own. */
const officeJob = '50013'

beforeEach(() => {
  useBackOffice()
  session.set('usercompanyid', '3')
})

/**
 * The callback takes the place of the timer's mayGoOn, so no screen holds the upload back.
 */
const upload = () => UploadCachedData(async () => true)
/**
 * Plays the next attempt after a refusal: what was put on hold is let go first, then everything is
 * tried again.
 */
async function releaseAndUpload() {
  await UploadQueue_ReleaseAllItems()
  await upload()
}
/**
 * Returns the temporary id of the job. The upload replaces it with the server's id, and the
 * temporary one can then be found in batchnumber.
 */
const newJob = (vehicleId: string, vrm = 'F41') =>
  CreateNewJob({ jobTypeId: 1, fleetId, vehicleId, vrm, location: 'Yard', startedDate: Date.now() }, [], {
    vehiclevrm: vrm,
  })

/**
 * The local copy has to be updated first, because the queue takes a snapshot of the job as it is
 * at that moment.
 */
async function leave(jobId: string, isComplete: boolean) {
  await UpdateJobLocalCopy(jobId, isComplete, {})
  await AddJobToUploadQueue(jobId, isComplete)
}
/**
 * Reading the requests also empties their record, so each count starts from the previous reading.
 */
const calls = async (path: string) => (await asked()).filter(call => call.path === path).length
/**
 * Mixes the types of queue items with the ids of pending new jobs, so an empty list means that
 * neither is left. Vehicles still to be made are not included; tests look for them in
 * pending_newvehicles.
 */
const waiting = async () => (await rows('select type from uploadqueue union all select id from pending_newjobs')).flat()

/** The fitter has the office's job on the device, and moves it to a vehicle that he enters. */
async function moveOfficeJob(fleetNumber = ''): Promise<{ former: number; entered: string }> {
  // The job is loaded and saved first, since the move works on the device's copy. The former
  // vehicle's id is returned as well, so that a test can prove the job has left it.
  const job = await LoadJobDetails(officeJob)
  await SaveJobDetailsLocally(job)
  const entered = await enterVehicle({ ...entry, fleetNumber })
  const read = async (id: string | number) => vehicleOf((await GetVehicleDetailsById(id))!)
  await moveJobToVehicle(officeJob, await read(entered), await read(job.vehicleId))
  return { former: job.vehicleId, entered }
}
/**
 * Asks the server, not the device, so it shows what the upload really achieved.
 */
const registrationThere = async (jobId: string) => (await LoadJobDetails(jobId)).vehicleVRM

test("a registration that is another vehicle's fleet number is a vehicle of its own, for the fitter and for each upload", async () => {
  const other = await SendNewVehicleDetails({ ...entry, vrm: 'OTHER 1', fleetNumber: 'F41' })
  const vehicleId = await createVehicle(entry, true)
  // A higher id means that a further vehicle was made, instead of the other one being taken for
  // its fleet number.
  expect(Number(vehicleId)).toBeGreaterThan(other)
  const jobId = await newJob(vehicleId)
  await upload()
  const [[present]] = (await rows('select id from jobs')) as [[string]]
  expect(present).not.toBe(jobId)
  await leave(present, false)
  await upload()
  expect([await registrationThere(present), await rows('select cast(vehicleid as text) from jobs')]).toEqual([
    'F41',
    [[vehicleId]],
  ])
})

test('the work stays at a vehicle that was entered by its fleet number, where another one has that as its registration', async () => {
  // This vehicle has F41 as its registration but another fleet number, so a match by registration
  // alone would pick the wrong one.
  await SendNewVehicleDetails({ ...entry, fleetNumber: 'F 7' })
  const vehicleId = await createVehicle({ ...entry, fleetNumber: 'F41' }, true)
  await newJob(vehicleId)
  await upload()
  const [[jobId]] = (await rows('select id from jobs')) as [[string]]
  await leave(jobId, true)
  await upload()
  expect([await waiting(), String((await LoadJobDetails(jobId)).vehicleId)]).toEqual([[], vehicleId])
})

test('a vehicle that was entered by its fleet number is the one that has it; else one that has no other name', async () => {
  const byFleetNumber = { ...entry, fleetNumber: 'F41' }
  // It has the registration F41 and no fleet number, so it is the best match until a vehicle with
  // that fleet number exists.
  const nameless = await SendNewVehicleDetails(entry)
  expect(await createVehicle(byFleetNumber, true)).toBe(String(nameless))
  // The same entry is looked up again, now with a better candidate: the fleet number wins over the
  // registration found before.
  const meant = await SendNewVehicleDetails({ ...byFleetNumber, vrm: 'OTHER 1' })
  expect(await createVehicle(byFleetNumber, true)).toBe(String(meant))
})

test('a vehicle that the server has, whatever capitals it is entered with, comes to the device as the server has it', async () => {
  const known = await GetKorvelVehicleDetailsById(10_001)
  // Lower case goes in, and the check below expects the server's own spelling in the cache.
  const vehicleId = await createVehicle({ ...entry, vrm: known!.vrm!.toLowerCase(), fleetId: known!.fleetId }, true)
  expect(vehicleId).toBe('10001')
  expect(await GetVehicleDetailsById(vehicleId)).toMatchObject({
    vrm: known!.vrm,
    make: known!.make,
    osvaxleconfig: known!.OsvAxleConfig,
  })
  expect(await rows(`select count(*) from cache_vehicleaxledata where vehicleid = '10001'`)).toEqual([
    [known!.axles.length],
  ])
})

test('a job made for a vehicle that the server refuses twice goes without it, and the server finds or makes the vehicle as the job is completed', async () => {
  const vehicleId = await enterVehicle(entry)
  const [first, second] = [await newJob(vehicleId), await newJob(vehicleId)]
  // Without times the refusal holds for every later call, so the second attempt meets it too.
  await control('answers', { path: create, status: 400 })
  await leave(first, true)
  await upload()
  // Each new job accounts for two entries, its queue item and its pending row, and the completion
  // adds one: 2 × 2 + 1 = 5.
  expect(await waiting()).toHaveLength(5)
  await releaseAndUpload()
  expect(await waiting()).toEqual([])
  const jobs = (await rows('select id, batchnumber, vehicleid from jobs')) as [string, string, string][]
  // The uploads have given the jobs new ids, so each is found by its temporary one.
  const [id] = jobs.find(([, temporary]) => temporary === first)!
  const [other] = jobs.find(([, temporary]) => temporary === second)!
  // One distinct vehicle id means that the open job was given the repaired vehicle along with the
  // completed one.
  expect(new Set(jobs.map(([, , vehicle]) => vehicle)).size).toBe(1)
  expect(await registrationThere(id)).toBe('F41')
  // The other job has it from now on, and tells the server.
  await leave(other, false)
  await upload()
  expect([await registrationThere(other), await rows('select id from pending_newvehicles')]).toEqual(['F41', []])
})

test('a completed job waits while the server does not say which vehicle it has for it', async () => {
  await newJob(await enterVehicle(entry))
  await control('answers', { path: create, body: 0 })
  // The repair fails once only. The first upload after the completion has to keep the item, and
  // the next one gets it through.
  await control('answers', { path: repair, status: 0, times: 1 })
  await upload()
  const [[jobId]] = (await rows('select id from jobs')) as [[string]]
  await leave(jobId, true)
  await upload()
  expect(await waiting()).toEqual(['complete'])
  // No release is needed in between: the completion was left waiting, not put on hold.
  await upload()
  expect([await registrationThere(jobId), await waiting()]).toEqual(['F41', []])
})

test('one fault of the server makes no vehicle twice, and leaves no completed job without its vehicle', async () => {
  const made = await SendNewVehicleDetails(entry)
  // The failed lookup must not be read as "no such vehicle", or a second one would be made.
  // Getting the same id back proves that it was not.
  await control('answers', { path: '/TabletAPI/GetVehicle_ForVrmAndFleetNumber', status: 500, times: 1 })
  expect(await createVehicle(entry, true)).toBe(String(made))

  await newJob(await enterVehicle({ ...entry, vrm: 'NEW 1' }), 'NEW 1')
  await control('answers', { path: create, body: 0 })
  // The repair fails once, yet a single upload after the completion has to be enough.
  await control('answers', { path: repair, status: 500, times: 1 })
  await upload()
  const [[jobId]] = (await rows('select id from jobs')) as [[string]]
  await leave(jobId, true)
  await upload()
  expect([await registrationThere(jobId), await waiting()]).toEqual(['NEW 1', []])

  await moveOfficeJob()
  // Now the change of vehicle is what fails once. The next line gives the create call its ordinary
  // answer back, since the empty one set above would otherwise still hold.
  await control('answers', { path: '/TabletAPI/ChangeJobVehicle', status: 500, times: 1 })
  await control('answers', { path: create })
  await leave(officeJob, true)
  await upload()
  expect([await registrationThere(officeJob), await waiting(), prompts]).toEqual(['F41', [], []])
})

test('a job whose vehicle was refused comes back to the fitter only after two refusals of its own', async () => {
  const jobId = await newJob(await enterVehicle(entry))
  await control('answers', { path: create, status: 400 })
  // Both the vehicle and the job are refused from here on. Refusals of the vehicle must not count
  // against the job: the status is still 11 after the second upload and becomes 9 only after the
  // third.
  await control('answers', { path: '/TabletAPI/InitiateTabletJob', status: 400 })
  await leave(jobId, true)
  await upload()
  await releaseAndUpload()
  expect(await rows('select status from jobs')).toEqual([[11]])
  await releaseAndUpload()
  expect(await rows('select status from jobs')).toEqual([[9]])
})

test.each([
  ['makes no vehicle of it', { path: create, body: 0 }],
  ['refuses it', { path: create, status: 400 }],
])(
  'where the server %s, a job that was moved to it gets it with the completion, and is never sent to its former one',
  async (_, answer) => {
    const { former } = await moveOfficeJob()
    await control('answers', answer)
    await leave(officeJob, true)
    await upload()
    expect([await registrationThere(officeJob), await waiting()]).toEqual(['F41', []])
    // The condition is part of the check: if the job still had its former vehicle, the query would
    // return no row.
    expect(await rows('select status from jobs where vehicleid != ?', String(former))).toEqual([[12]])
  },
)

test('a moved job gets a vehicle that was entered by its fleet number alone, too', async () => {
  // The fleet number is the only real name here; the registration F41 merely repeats it.
  await moveOfficeJob('F41')
  await control('answers', { path: create, body: 0 })
  await leave(officeJob, true)
  await upload()
  expect([await registrationThere(officeJob), await waiting(), prompts]).toEqual(['F41', [], []])
})

test('where the repair finds no vehicle either, the moved job is on hold again at once, and the fitter is told', async () => {
  await moveOfficeJob()
  await control('answers', { path: create, body: 0 })
  // With 0 from the create call and null from the repair, no vehicle id can be had from either.
  await control('answers', { path: repair, body: null })
  await leave(officeJob, true)
  await upload()
  // The job must not reach the server at all, as it could only be sent there with its former
  // vehicle.
  expect(await calls('/TabletAPI/CompleteOrPauseJob')).toBe(0)
  expect(await rows('select status, synced from jobs')).toEqual([[9, 'false']])
  // Not every prompt has a text, hence the test for it. Only the second line of the text is
  // compared.
  expect(prompts.map(prompt => 'text' in prompt && prompt.text.split('\n')[1])).toEqual([
    'This job has been placed on hold. Please check the job details and try resending.',
  ])
})

test('a paused job waits for its new vehicle while that can still be made, and is not sent to the former one after', async () => {
  await moveOfficeJob()
  await control('answers', { path: create, status: 400 })
  await leave(officeJob, false)
  await upload()
  // After one refusal the vehicle may still be made, so the pause stays in the queue.
  expect(await waiting()).toEqual(['pause'])
  // The second refusal ends the wait. The job is then back on hold and not synced, and no request
  // for it has gone out.
  await releaseAndUpload()
  expect([await calls('/TabletAPI/CompleteOrPauseJob'), await rows('select status, synced from jobs')]).toEqual([
    0,
    [[9, 'false']],
  ])
  await upload()
  expect(await waiting()).toEqual([])
})

test('a vehicle that the server has refused for good is found once somebody else has it made, and is not asked for in vain', async () => {
  await moveOfficeJob()
  await control('answers', { path: create, status: 400 })
  await upload()
  await releaseAndUpload()
  // Restores the ordinary answer, so that the vehicle can be made for somebody else on the next
  // line.
  await control('answers', { path: create })
  const made = await SendNewVehicleDetails(entry)
  // Empties the record of requests, so the counts below leave out the refused attempts and the
  // vehicle just made.
  await asked()
  // This job names another vehicle, so its upload gives no reason to look for the refused one.
  await newJob('10001')
  await upload()
  expect(await calls('/TabletAPI/GetVehicle_ForVrmAndFleetNumber')).toBe(0)
  // Only now does a job that needs the vehicle go out. The lookup finds it, and the count of 0
  // below shows that it was not made again.
  await leave(officeJob, false)
  await upload()
  expect([(await LoadJobDetails(officeJob)).vehicleId, await waiting(), prompts.length]).toEqual([made, [], 1])
  expect([await calls(create), await rows('select id from pending_newvehicles')]).toEqual([0, []])
})

test('a pause that waits for a refused vehicle does not hold up the completion after it', async () => {
  await moveOfficeJob()
  await control('answers', { path: create, status: 400 })
  await leave(officeJob, false)
  await upload()
  // The completion is queued behind the waiting pause. The empty queue at the end shows that one
  // upload settled both.
  await leave(officeJob, true)
  await upload()
  expect([await registrationThere(officeJob), await waiting()]).toEqual(['F41', []])
})

test('a job that is held with its refused vehicle goes when the vehicle comes by another entry', async () => {
  await newJob(await enterVehicle(entry))
  // Only the first call is refused. The job stays held until the same vehicle is entered again,
  // and then goes without being released.
  await control('answers', { path: create, status: 400, times: 1 })
  await upload()
  expect(await waiting()).toHaveLength(2)
  await enterVehicle(entry)
  await upload()
  const [[jobId]] = (await rows('select id from jobs')) as [[string]]
  expect([await registrationThere(jobId), await waiting()]).toEqual(['F41', []])
})

test('a refused vehicle that nothing names leaves the search; the number of one that something names is not given again', async () => {
  const [unneeded, needed] = [await enterVehicle(entry), await enterVehicle({ ...entry, vrm: 'F42' })]
  const jobId = await newJob(needed)
  await control('answers', { path: create, status: 400 })
  await upload()
  await releaseAndUpload()
  // Counts the hits for each registration: F41 is named by no job, F42 by one.
  const inSearch = async () => [
    (await findAnywhere('F41', true)).vehicles.length,
    (await findAnywhere('F42', true)).vehicles.length,
  ]
  // The values are worked out in order, so the search runs before the third vehicle is entered. T3
  // shows that T2 is not given again while a job still names it.
  expect([unneeded, needed, await inSearch(), await enterVehicle({ ...entry, vrm: 'F43' })]).toEqual([
    'T1',
    'T2',
    [0, 1],
    'T3',
  ])
  // Once the job is gone, nothing names T2 any more, and the next upload clears it from the search
  // as well.
  await rows('delete from jobs where batchnumber = ?', jobId)
  await upload()
  expect(await inSearch()).toEqual([0, 0])
})
