/*
 * Runs `bringJobToDevice` against a simulated back office for jobs that the device lacks, and
 * checks both the requests and the stored rows. The job is stored last, after its fleet and
 * vehicle, so a hindrance on the way must leave `jobs` empty.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { JobType } from '@/database/kinds'
import { LoadJobDetails } from '@/server/jobs'
import { bringJobToDevice } from './download'
import { SaveJobDetailsLocally } from './saveLocally'

beforeEach(() => useBackOffice())

const breakdown = '50001'
const supply = '50003'
const heartbeat = '/TabletAPI/SignalHeartbeat'
const details = '/TabletAPI/GetJobDetails_ForJobId'
const vehicle = '/KorvelAPI/GetVehicleDetails'
const fleet = '/KorvelFleetAPI/LoadFleetDetails'

test('a job comes with its fleet and its vehicle, each fetched once', async () => {
  expect(await bringJobToDevice(breakdown, JobType.Breakdown)).toMatchObject({ jobId: 50_001 })
  // The comparison is exact, so a second fetch of the fleet or the vehicle while the job is being
  // stored would fail here, as would another order.
  expect((await asked()).map(({ path }) => path)).toEqual([heartbeat, details, fleet, vehicle])
  expect(
    await rows(
      `select (select count(*) from jobs), (select count(*) from cache_vehicledata), (select count(*) from cache_fleetdata)`,
    ),
  ).toEqual([[1, 1, 1]])
})

// A vehicle answer of 200 with an empty body hinders as much as a 500. The supply-only job skips
// the download of fleet and vehicle, so the fleet's 500 does not keep it from being stored.
test.each([
  [breakdown, heartbeat, 0, 'notDownloaded'],
  [breakdown, details, 403, 'notAllocated'],
  [breakdown, details, 500, 'notDownloaded'],
  [breakdown, fleet, 503, 'notDownloaded'],
  [breakdown, vehicle, 500, 'noVehicle'],
  [breakdown, vehicle, 200, 'noVehicle'],
  [supply, fleet, 500, null],
])('job %s, where %s answers %i: %s', async (jobId, path, status, hindrance) => {
  await control('answers', { path, status, body: null })
  const outcome = await bringJobToDevice(jobId, jobId === supply ? JobType.SupplyOnly : JobType.Breakdown)
  if (hindrance) expect(outcome).toBe(hindrance)
  expect(await rows('select id from jobs')).toEqual(hindrance ? [] : [[jobId]])
  expect(prompts).toEqual([])
})

test('a job of the office without a vehicle comes without one', async () => {
  const job = { ...(await LoadJobDetails(breakdown)), vehicleId: 0, vehicleVRM: 'NEW 1' }
  await control('answers', { path: details, body: job })
  await asked()
  expect(await bringJobToDevice(breakdown, JobType.Breakdown)).toMatchObject({ vehicleId: 0 })
  // Saving the same record again must leave a single row, keep the registration that came with the
  // job, and ask for no vehicle with the id 0.
  await SaveJobDetailsLocally(job)
  expect((await asked()).map(({ path }) => path)).not.toContain(vehicle)
  expect([await rows('select vehicleid, vehiclevrm from jobs'), prompts]).toEqual([[[0, 'NEW 1']], []])
})
