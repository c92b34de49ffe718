/*
 * Checks against real tables that a job changes its vehicle together with its queued copies, or
 * not at all. Job 7 is moved, while job 8 has the same vehicle and must stay untouched. Whole
 * tables are compared before and after where a move is refused or fails.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import type { CurrentVehicle } from './current'
import { moveJobToVehicle, UpdateJobVehicleData, UpdateQueue_JobsTable } from './jobVehicle'

/**
 * The apostrophe in the registration shows whether it was encoded: O'N 200 has to be stored as
 * O%27N 200.
 */
const vehicle = (vehicleId: string, more: Partial<CurrentVehicle> = {}): CurrentVehicle => ({
  vehicleId,
  vrm: `O'N ${vehicleId}`,
  make: null,
  fleetId: 4,
  fleetNumber: null,
  isTrailer: 'true',
  osvAxleConfig: '2S;',
  axles: [],
  wheelPositions: [],
  ...more,
})
const job = async () =>
  (
    await rows(`select vehicleid, vehiclevrm, osvaxleconfig, istrailer, fleetid, originalVehicleId, originalVehicleVrm,
  hasVehicleChanged, timestamp_vehicleChanged from jobs where id = '7'`)
  )[0]
const everything = () => Promise.all(['jobs', 'uploadqueue', 'queue_jobs'].map(table => rows(`select * from ${table}`)))

beforeEach(async () => {
  await rows(`insert into jobs (id, vehicleid, vehiclevrm) values ('7', 100, 'O%27N 100'), ('8', 100, '')`)
  await rows(
    `insert into uploadqueue (jobid, vehicleid, holdinqueue) values ('7', '', 'true'), ('7', '100', 'false'), ('8', '100', 'false')`,
  )
  await rows(
    `insert into queue_jobs (jobid, vehicleid, osvaxleconfig) values ('7', '100', '4D;'), ('7', '100', '4D;'), ('8', '100', '4D;')`,
  )
})

test('a job remembers the vehicle that it had first, whatever comes after', async () => {
  // Only `Date` is faked, so timers that asynchronous work may wait for keep running.
  vi.useFakeTimers({ now: 0, toFake: ['Date'] })
  expect(await moveJobToVehicle('7', vehicle('200'), vehicle('100'))).toBe(true)
  const first: unknown[] = ['100', 'O%27N 100', 'true', expect.stringMatching(/^Thu Jan 01 1970 .* GMT/)]
  expect(await job()).toEqual(['200', 'O%27N 200', '2S;', 'true', 4, ...first])
  // One day in milliseconds, which moves the stamp from Thursday to Friday.
  vi.setSystemTime(86_400_000)
  // The former vehicle is now 200, yet the note of the first must still say 100, since it is
  // written only while the column holds 'NULL'. An empty registration is accepted, and an empty
  // axle configuration is stored as null.
  await moveJobToVehicle('7', vehicle('T1', { vrm: '', osvAxleConfig: '' }), vehicle('200'))
  expect(await job()).toEqual(['T1', '', null, 'true', 4, ...first.slice(0, 3), expect.stringMatching(/^Fri/)])
  vi.useRealTimers()
})

test('what waits for upload goes with the job, held or not, and tells of the change until the server knows', async () => {
  await moveJobToVehicle('7', vehicle('200'), vehicle('100'))
  expect(await rows('select jobid, vehicleid from uploadqueue')).toEqual([
    ['7', '200'],
    ['7', '200'],
    ['8', '100'],
  ])
  const snapshots = () => rows('select jobid, vehicleid, osvaxleconfig, hasVehicleChanged from queue_jobs')
  const other = ['8', '100', '4D;', 'false']
  expect(await snapshots()).toEqual([['7', '200', '2S;', 'true'], ['7', '200', '2S;', 'true'], other])
  // Settling turns the flag back to 'false' and leaves the axle configuration alone.
  await UpdateQueue_JobsTable('7', '200')
  expect(await snapshots()).toEqual([['7', '200', '2S;', 'false'], ['7', '200', '2S;', 'false'], other])
})

test('nothing changes for a job that is not held here, or for a vehicle without a registration', async () => {
  const before = await everything()
  expect(await moveJobToVehicle('9', vehicle('200'), vehicle('100'))).toBe(false)
  // Null is refused where an empty text is not. The registrations are encoded before the update is
  // built, so the job's row is never reached.
  await expect(UpdateJobVehicleData('7', vehicle('200', { vrm: null }), vehicle('100'))).rejects.toThrow(
    'Failed to update job record',
  )
  expect(await everything()).toEqual(before)
  // Code 0 comes from the encoding step; a failed update would carry 205. The single row also
  // shows that the move of the unknown job 9 logged nothing.
  expect(await rows('select location, errorcode from log')).toEqual([['UpdateJobVehicleData', 0]])
})

test.each(['jobs', 'uploadqueue', 'queue_jobs'])('where %s can not be written, all stays', async table => {
  const before = await everything()
  // The trigger makes one table refuse updates. With `queue_jobs`, the last of the three to be
  // written, the changes to the other two are already made and have to be rolled back.
  await rows(`create trigger refuse before update on ${table} begin select raise(abort, 'no'); end`)
  await expect(moveJobToVehicle('7', vehicle('200'), vehicle('100'))).rejects.toThrow('Failed to update Job')
  expect(await everything()).toEqual(before)
})
