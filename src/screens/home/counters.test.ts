import { beforeEach, expect, test, vi } from 'vitest'
import { answers, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import {
  newCounters,
  UpdateCasingsCounter,
  UpdateCompletedJobsCounter,
  UpdateJobsOnHoldCounter,
  UpdateJobsToDoCounter,
} from './counters'

/**
 * Vitest moves vi.mock above the imports, so its factory can use this function only because
 * vi.hoisted creates it just as early.
 */
const beep = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('@/device/beep', () => ({ beep }))

const onHold = '/TabletAPI/GetAllJobIDsOfPausedJobs'
const toDo = '/TabletAPI/GetCountOfAvailableJobs'
const audits = '/KorvelAPI/GetAllFleetAuditJobs_COUNT'
const fails = (path: string, status = 500) => control('answers', { path, status })
/**
 * Status 0 on the heartbeat makes isServerThere give false, which sends the updates down their
 * offline branch. A failing list, by contrast, leaves the server reachable and makes the call
 * itself fail.
 */
const offline = () => fails('/TabletAPI/SignalHeartbeat', 0)
/**
 * Inserts all rows with one statement by unpacking a JSON array. A tuple without a third element
 * yields null there, and coalesce turns that into type 1.
 */
const jobs = (...held: [id: string, status: number, type?: number][]) =>
  rows(
    `insert into jobs (id, status, jobtypeid) select value ->> 0, value ->> 1, coalesce(value ->> 2, 1) from json_each(?)`,
    JSON.stringify(held),
  )

let counters = newCounters()

beforeEach(async () => {
  counters = newCounters()
  beep.mockClear()
  useBackOffice()
  await answers(onHold, [7, 8, 12, 13, 14])
  await answers(audits, 3)
  await jobs(['7', 9], ['4fb1', 9], ['31', 9, 4], ['32', 9, 5], ['8', 11], ['12', 15], ['13', 6], ['20', 4], ['21', 12])
  // Job 14 has no row in jobs and is queued twice, so it must be recognised as ended from the
  // queue alone. The update queued for job 7 does not end it.
  await rows(`insert into queue_statusupdates (jobid, statusid) values ('14', 6), ('14', 6), ('7', 8)`)
})

// The server lists 7, 8, 12, 13 and 14, and the device adds 4fb1. Once 8, 12, 13 and 14 are struck
// out as ended here, 7 and 4fb1 remain, which makes 2. Job 7 is known to both sides but counts
// once.
test('a job is on hold where the server or the device says so, and has not been ended here since', async () => {
  await UpdateJobsOnHoldCounter(counters)
  expect(counters).toMatchObject({ onHold: 2, fleetAudits: 3, onHoldOffline: false })
})

test('without the server the device counts what it holds itself', async () => {
  await offline()
  await UpdateJobsOnHoldCounter(counters)
  await UpdateJobsToDoCounter(counters, true)
  expect(counters).toMatchObject({ onHold: 2, fleetAudits: 1, onHoldOffline: true, toDo: 1, toDoOffline: true })
})

// Job 20 moves from one badge to the other: 7, 4fb1 and 20 are on hold, and of the server's 20 and
// 40 just 40 is left to do. Offline, 40 is unknown to the device, so nothing is to do.
test('a job whose work was cut short is on hold, not to do', async () => {
  await rows(`update jobs set begun = 'true' where id = '20'`)
  await answers(toDo, [20, 40])
  const counted = async () => {
    await UpdateJobsOnHoldCounter(counters)
    await UpdateJobsToDoCounter(counters, false)
    return [counters.onHold, counters.toDo]
  }
  expect(await counted()).toEqual([3, 1])
  await offline()
  expect(await counted()).toEqual([3, 0])
})

// The device has rows for both jobs, yet one counts: ids with JobStatus.Rejected are taken out of
// the exclusions again, while the other job stays excluded.
test('a job that the warehouse has refused the fitter is to do where the server gives it to him', async () => {
  await answers(toDo, [12, 13])
  await UpdateJobsToDoCounter(counters, false)
  expect(counters.toDo).toBe(1)
})

test('a list that does not come leaves its badge; without their count, the audits show none', async () => {
  Object.assign(counters, { onHold: 5, fleetAudits: 6, toDo: 7, onHoldOffline: true })
  await fails(onHold)
  await fails(toDo)
  await expect(UpdateJobsOnHoldCounter(counters)).rejects.toThrow()
  await expect(UpdateJobsToDoCounter(counters, true)).rejects.toThrow()
  // The offline flag is written before the lists are fetched, so it turns false although the
  // counts keep their old values.
  expect(counters).toMatchObject({ onHold: 5, fleetAudits: 6, toDo: 7, onHoldOffline: false })
  await answers(onHold, [])
  await fails(audits)
  await UpdateJobsOnHoldCounter(counters)
  expect(counters).toMatchObject({ onHold: 2, fleetAudits: 0 })
})

// Step by step: 7 and 8 are left out, and the first count is silent because there was none before.
// Going from 2 to 3 beeps, from 3 to 2 does not. The unwanted beep stays away from 2 to 3, and 0
// to 1 is silent again.
test('what was begun here is not to do; more than before is heard, where it is wanted', async () => {
  const heard = async (wanted: boolean, ...ids: number[]) => {
    await answers(toDo, ids)
    beep.mockClear()
    await UpdateJobsToDoCounter(counters, wanted)
    return [counters.toDo, beep.mock.calls.length]
  }
  expect(await heard(true, 7, 8, 20, 40)).toEqual([2, 0])
  expect(await heard(true, 20, 40, 41)).toEqual([3, 1])
  expect(await heard(true, 20, 41)).toEqual([2, 0])
  expect(await heard(false, 20, 40, 41)).toEqual([3, 0])
  expect(await heard(true)).toEqual([0, 0])
  expect(await heard(true, 40)).toEqual([1, 0])
  // The fitter has rejected this job, and the server has yet to hear of it.
  await rows(`insert into queue_statusupdates (jobid, statusid) values ('41', 6)`)
  expect(await heard(true, 40, 41)).toEqual([1, 0])
})

test('what others have done counts: a completed job that was opened again is to do, and one that was ended is not on hold', async () => {
  await answers(toDo, [21])
  await UpdateJobsToDoCounter(counters, false)
  await rows(`insert into jobs (id, status, jobtypeid, begun, resting, synced) values
    ('51', 9, 1, 'true', 'true', 'true'), ('52', 9, 1, 'true', 'true', 'true')`)
  // Neither job is in the server's list of jobs on hold. After the answers 13 and 4, job 51
  // becomes 12 and leaves the count, while 52 stays beside 7 and 4fb1, which makes 3.
  await answers('/TabletAPI/GetJobDetails_ForJobId', { jobId: 51, jobStatusId: 13 }, { jobId: 52, jobStatusId: 4 })
  await UpdateJobsOnHoldCounter(counters)
  expect(counters).toMatchObject({ toDo: 1, onHold: 3 })
  expect(await rows(`select cast(status as text) from jobs where id = '51'`)).toEqual([['12']])
})

test('the signal that comes back brings no new jobs', async () => {
  await answers(toDo, [20, 40, 41])
  await UpdateJobsToDoCounter(counters, true)
  await offline()
  await UpdateJobsToDoCounter(counters, true)
  await control('answers', { path: '/TabletAPI/SignalHeartbeat' })
  await UpdateJobsToDoCounter(counters, true)
  expect([counters.toDo, beep.mock.calls.length]).toEqual([3, 0])
  await answers(toDo, [20, 40, 41, 42])
  await UpdateJobsToDoCounter(counters, true)
  expect(beep).toHaveBeenCalledTimes(1)
})

// With job 8 three jobs have status 11; unsent takes all three, completed just one. Casing 3 is
// tied to a job and is not counted. Without its table the casings count falls back to 0 instead of
// failing.
test('completed jobs of every type, and casings that are free on the van', async () => {
  await jobs(['50', 11, 4], ['51', 11, 3])
  await rows(`insert into cache_casings (itemId, jobId) values (1, null), (2, null), (3, '7')`)
  await UpdateCompletedJobsCounter(counters)
  await UpdateCasingsCounter(counters)
  expect(counters).toMatchObject({ completed: 1, unsent: 3, casings: 2 })
  await rows('drop table cache_casings')
  await UpdateCasingsCounter(counters)
  expect(counters.casings).toBe(0)
})
