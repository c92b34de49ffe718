/*
 * Checks how a vehicle entered on the device gets a temporary number and how an upload swaps it
 * for the server's id. An upload looks the vehicle up first, makes it if it is not found, and
 * looks again when the making fails, so many tests script the answers to both calls and then count
 * the requests. Jobs of a new vehicle depend on that outcome: they go with the server's id or wait
 * with the vehicle. Where two answers are set for one path, the one limited by times is used first
 * and the lasting one after it.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { UpdateVehicleId_All } from '@/jobs/ids'
import { SendNewVehicleDetails } from '@/server/newVehicles'
import { AddNewJobToUploadQueue } from './newJobs'
import { AddNewVehicleToUploadQueue, enterVehicle } from './newVehicles'
import { uploadProgress } from './progress'
import { UploadCachedData } from './run'

beforeEach(() => useBackOffice())

const vehicle = { vrm: `O'N 1`, fleetId: 4, fleetNumber: '', isTrailer: true, make: 'Strand' }

test('a new vehicle waits under the number after the highest', async () => {
  expect(await AddNewVehicleToUploadQueue(vehicle)).toBe('T1')
  // T9 sorts after T10 as text, so comparing the ids as text would give T10 a second time. The two
  // calls made at once show that they do not get the same number.
  await rows(`insert into pending_newvehicles (id) values ('T10'), ('T9')`)
  expect(await Promise.all([AddNewVehicleToUploadQueue(vehicle), AddNewVehicleToUploadQueue(vehicle)])).toEqual([
    'T11',
    'T12',
  ])
  expect(
    await rows(
      `select id, vrm, fleetid, fleetnumber, istrailer, make, holdinqueue from pending_newvehicles where id = 'T12'`,
    ),
  ).toEqual([['T12', 'O%27N 1', 4, '', 'true', 'Strand', 'false']])
})

// A draft can name a vehicle in three places: vehicleId or is within its value, or its position.
// T99 and T98 stand in free text and must not count, or the next number would be T100 instead of
// T5.
test.each([
  ['changevehicle', '', { vehicleId: 'T4', vrm: 'T99' }],
  ['newjob', '', { is: 'T4', vrm: 'T99' }],
  ['schema', 'T4', null],
])(
  'a number that a draft of %s names is not given again, until the draft has the id of the server',
  async (screen, position, chosen) => {
    await rows(
      `insert into drafts (id, screen, position, field, value) values ('1', ?, ?, 'chosen', ?), ('2', 'newjob', '', 'location', '"T98"')`,
      screen,
      position,
      JSON.stringify(chosen),
    )
    expect(await AddNewVehicleToUploadQueue(vehicle)).toBe('T5')
    // Once the draft names 900, it refers to the vehicle by the id that the server knows,
    // whichever of the three places held T4.
    await UpdateVehicleId_All('T4', '900')
    expect(
      await rows(`select id from drafts where '900' in (position, value ->> 'vehicleId', value ->> 'is')`),
    ).toEqual([['1']])
  },
)

const job = { jobTypeId: 1, fleetId: 4, location: '', startedDate: 5 }
const run = () => UploadCachedData(async () => true)
/**
 * Taking the requests empties the record, so a later call in the same test sees just the newer
 * ones.
 */
const calls = async (name: string) =>
  (await asked()).filter(({ path }) => path.endsWith(`/${name}`)).map(({ query }) => query)
const create = '/TabletAPI/CreateVehicle'
const lookUp = '/TabletAPI/GetVehicle_ForVrmAndFleetNumber'

test('the server makes the vehicle before its jobs, which go with its id', async () => {
  const vehicleId = await AddNewVehicleToUploadQueue(vehicle)
  await rows('insert into cache_vehicledata (id) values (?)', vehicleId)
  await AddNewJobToUploadQueue({ ...job, vehicleId })
  // The progress is shared by all tests in the file, so the number is copied before the run and
  // the difference is checked: one for the vehicle and one for its job.
  const { done } = uploadProgress
  await run()
  const requests = (await asked()).filter(({ path }) => path === create || path.endsWith('/InitiateTabletJob'))
  const [[id]] = (await rows('select id from cache_vehicledata')) as [[string]]
  expect(requests.map(({ query }) => query)).toMatchObject([
    { vrm: `O'N 1`, fleetId: '4', isTrailer: 'true', make: 'Strand' },
    { vehicleId: id },
  ])
  expect(await rows('select id from pending_newvehicles union all select id from uploadqueue')).toEqual([])
  expect(uploadProgress.done).toBe(done + 2)
})

// The registration is the name to look for, unless it is empty or the text 'null'; then the fleet
// number takes its place.
test.each([
  [`O'N 1`, '', `O'N 1`],
  ['', 'F 7', 'F 7'],
  ['null', 'F 7', 'F 7'],
])('a vehicle that the server made without saying so is found: %s %s', async (vrm, fleetNumber, name) => {
  await AddNewVehicleToUploadQueue({ ...vehicle, vrm, fleetNumber })
  await rows(`insert into cache_vehicledata (id) values ('T1')`)
  await control('answers', { path: create, status: 500 })
  await control('answers', { path: lookUp, body: { vehicleId: 10_900, vrm: name, fleetNumber: name } })
  // The first search finds nothing, so the vehicle is sent. That fails with 500, and the second
  // search finds it, which explains the two equal requests below.
  await control('answers', { path: lookUp, body: null, times: 1 })
  await run()
  expect(await calls('GetVehicle_ForVrmAndFleetNumber')).toEqual(
    Array(2).fill({ vehicleVrmOrFleetNumber: name, fleetId: '4' }),
  )
  expect(await rows('select id from cache_vehicledata union all select id from pending_newvehicles')).toEqual([
    ['10900'],
  ])
  expect(prompts).toEqual([])
})

test('a number that nothing names any more is given again', async () => {
  // The elements are evaluated in order, so the run comes between the two entries. It replaces T1
  // by the server's id, which leaves the number free for the second vehicle.
  expect([await enterVehicle(vehicle), await run(), await enterVehicle({ ...vehicle, vrm: 'N 2' })]).toEqual([
    'T1',
    true,
    'T1',
  ])
})

test('a vehicle that somebody else has entered meanwhile is not made again', async () => {
  // This goes straight to the server, past the queue, and accounts for the one CreateVehicle
  // request expected below. The upload itself finds that vehicle and takes over its id.
  const made = await SendNewVehicleDetails(vehicle)
  const vehicleId = await AddNewVehicleToUploadQueue(vehicle)
  await AddNewJobToUploadQueue({ ...job, vehicleId })
  await run()
  expect([await calls('CreateVehicle'), await rows('select id from cache_vehicledata')]).toMatchObject([
    [{ vrm: vehicle.vrm }],
    [[String(made)]],
  ])
})

test('a vehicle whose making was not heard of is looked for before it is made again', async () => {
  await AddNewVehicleToUploadQueue(vehicle)
  for (const path of [create, lookUp]) await control('answers', { path, status: 0 })
  // The first run finds nothing and sends the vehicle, but the answer is lost. In the second run
  // the search fails too, and without its result the vehicle must not be sent again, so two runs
  // make one CreateVehicle request.
  await control('answers', { path: lookUp, body: null, times: 1 })
  await run()
  await run()
  expect(await calls('CreateVehicle')).toHaveLength(1)
  await control('answers', { path: lookUp, body: { vehicleId: 10_900, vrm: `O'N 1` } })
  await run()
  expect([await calls('CreateVehicle'), await rows('select id from pending_newvehicles')]).toEqual([[], []])
})

test('a vehicle whose making was not heard of is not made again where the search for it is refused', async () => {
  await AddNewVehicleToUploadQueue(vehicle)
  await control('answers', { path: create, status: 0, times: 1 })
  await control('answers', { path: lookUp, status: 500 })
  await control('answers', { path: lookUp, body: null, times: 1 })
  await run()
  // The vehicle is not held either, so a later run can search for it again.
  expect([await calls('CreateVehicle'), await rows('select holdinqueue from pending_newvehicles')]).toMatchObject([
    [{ vrm: vehicle.vrm }],
    [['false']],
  ])
})

// After a failed making, a 503 leaves open whether the vehicle exists, so it is not sent again and
// simply waits. A 404 counts as not found, so it is sent up to three times and then held together
// with its job.
test.each([
  [503, 1, 'false', false],
  [404, 3, 'true', true],
])(
  'where the search for a vehicle is answered by %i it is made %i times, and held: %s; jobs of others go',
  async (status, times, held, suspends) => {
    await AddNewJobToUploadQueue({ ...job, vehicleId: await AddNewVehicleToUploadQueue(vehicle) })
    // No new vehicle is waiting under T9, so this job does not depend on the failing one and
    // leaves the queue in both cases.
    await AddNewJobToUploadQueue({ ...job, vehicleId: 'T9' })
    await control('answers', { path: create, status: 500 })
    await control('answers', { path: lookUp, status })
    await control('answers', { path: lookUp, body: null, times: 1 })
    await run()
    expect(await calls('CreateVehicle')).toHaveLength(times)
    // The two values are the vehicle and its own job. A third would mean that the job for T9 had
    // stayed behind.
    expect(
      (await rows('select holdinqueue from pending_newvehicles union all select holdinqueue from uploadqueue')).flat(),
    ).toEqual([held, held])
    // The pattern ends in 1 like the id of the first job, so a line about the second job, whose id
    // ends in 2, would not be counted.
    expect(
      await rows(`select id from log where description like 'Suspending uploads of data relating to jobs %_1'`),
    ).toHaveLength(suspends ? 1 : 0)
  },
)
