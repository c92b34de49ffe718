/*
 * Runs the server operations against a simulated back office and checks both ends: what the caller
 * gets or catches, and what was sent. `answers` and `control` set replies beforehand, `asked`
 * hands out the requests made since it was last read, and the `log` table shows which failures
 * were recorded. Many expectations therefore depend on the order of calls within a test. Reading
 * `asked` or emptying the log between two steps is what separates the requests and entries of one
 * step from those of the next.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { progress } from '@/database/progress'
import { device, session } from '@/device/stores'
import { AuthenticateLogin, LogOutKorvelUser } from './account'
import { GetAllFleetAudits, GetAllFleetAuditsToDo, GetKorvelPausedFleetAuditJobs } from './audits'
import { CallFailed, NoList } from './failures'
import {
  CheckJobAllocation,
  GetNumberOfJobsOnHold,
  InitiateTabletJob,
  LoadJobPhotos_ForJobId,
  LoadJobsOnHold,
  LoadJobsToDo,
  type NewJob,
} from './jobs'
import { SendNewVehicleDetails } from './newVehicles'
import * as pulls from './pulls'
import { BatchStatusUpdate_RecievedByTablet, PushStatusUpdate } from './statusUpdates'
import {
  GetKorvelVehicleIdByReg,
  InitiateTabletFleetAudit,
  PasswordRefused,
  UpdateKorvelStock,
  UpdateUserPasword,
} from './uncalled'
import { CacheChunkDataPull_Vehicles, CheckIfVehicleExists_ByRegOrFleetNumber, FixVehicleOnKorvel } from './vehicles'

beforeEach(() => useBackOffice())

/**
 * Each row is an array in the order of the selected columns, so an expected entry reads as
 * description, status code and whether it is an error, the last as text.
 */
const log = () => rows('select description, errorcode, iserror from log')

test('signing in, refusals, and signing out on the server', async () => {
  const token = await AuthenticateLogin('sam.hartley', 'tyres', 'D1', '3.5.13.0')
  // The middle of the three parts of the token, separated by dots, is its payload in base64.
  expect(JSON.parse(atob(token.split('.')[1]!))).toEqual({ userId: 1 })
  expect(await asked()).toMatchObject([
    { method: 'POST', body: { userName: 'sam.hartley', password: 'tyres', deviceUUID: 'D1', appVersion: '3.5.13.0' } },
  ])
  // The rejection has to carry the status itself. `SignedOut`, which other calls throw after a
  // 401, has no `status` and would not match.
  await expect(AuthenticateLogin('sam.hartley', 'no', 'D1', '')).rejects.toMatchObject({ status: 401 })
  // The user is still signed in on D1, so the right password is refused on D2, and the text of the
  // answer names the device that holds the session.
  await expect(AuthenticateLogin('sam.hartley', 'tyres', 'D2', '')).rejects.toMatchObject({
    status: 409,
    request: { responseText: 'D1' },
  })
  await LogOutKorvelUser(token)
  // This is the sign-in that was refused with 409 above. It goes through only because the sign-out
  // has released D1.
  await AuthenticateLogin('sam.hartley', 'tyres', 'D2', '')
  expect(await log()).toEqual([])
})

test('a refused password says why', async () => {
  const token = session.get('sessiontoken')!
  const change = UpdateUserPasword(token, 'wrong', 'a', 'a')
  await expect(change).rejects.toThrow(new PasswordRefused('Error: 400. The old password is wrong.'))
  await UpdateUserPasword(token, 'tyres', 'a', 'a')
})

test('the id of a registration, 0 where the server does not know it', async () => {
  // The replies are used up in order, the first by the first call and the second by the next.
  await answers('/KorvelAPI/GetVehicleDetails_ForVRM', { vehicleId: 12 }, { vehicleId: 0 })
  expect([await GetKorvelVehicleIdByReg('AB12 CDE'), await GetKorvelVehicleIdByReg('NONE')]).toEqual([12, 0])
})

const dated = new Set(['syncDate', 'lastUpdateDateTime', 'policyCreatedOrLastUpdateDateTime'])

// The table is built from the exports of `./pulls`, so a pull added there is tested without a
// change here. Each gets 0 for both arguments, and the date 0 must arrive as the start of 1970 in
// ISO form.
test.each(Object.entries({ ...pulls, UpdateKorvelStock }))('%s is answered', async (name, pull) => {
  const answer = await (pull as (date: number, last: number) => Promise<unknown>)(0, 0)
  const { query } = (await asked())[0]!
  const date = Object.entries(query).find(([parameter]) => dated.has(parameter))
  if (date) expect(date[1]).toBe('1970-01-01T00:00:00.000Z')
  expect(answer).toBeDefined()
  expect(await log()).toEqual([])
  // Only `GetKorvelRejectionReasons` has its query compared, and it must send no parameters. For
  // the others this compares two empty objects.
  expect(name === 'GetKorvelRejectionReasons' ? query : {}).toEqual({})
})

test('an answer that is no list is a failure, no value is no list, and the own company is left out', async () => {
  // Two kinds of bad answer follow each other. An object in place of the list is a logged failure,
  // although its status is 200. Null gives `NoList` instead, which tells the caller to keep the
  // stored list.
  await answers('/KorvelAPI/GetExtensionTypes', { Message: 'Busy' }, null)
  await expect(pulls.GetExtensionTypes()).rejects.toThrow(CallFailed)
  expect(await log()).toEqual([['parsererror', 200, 'true']])
  await expect(pulls.GetExtensionTypes()).rejects.toThrow(NoList)
  // Here no value means that nothing is new, so null in `Data` and a 204 both give an empty list
  // and no `NoList`.
  await answers('/TabletAPI/GetBulkTyreBrands', { Data: null })
  expect(await pulls.CacheDataPull_TyreBrands(0)).toEqual([])
  await control('answers', { path: '/TabletAPI/GetBulkTyreBrands', status: 204 })
  await control('answers', { path: '/TabletAPI/LoadDeactiveFleets', status: 204 })
  expect([await pulls.CacheDataPull_TyreBrands(0), await pulls.GetDeactivatedFleets(0)]).toEqual([[], []])
  session.set('usercompanyid', '3')
  expect((await pulls.CacheDataPull_AccessibleCompanies()).map(({ companyId }) => companyId)).toEqual([4, 5, 6])
})

/**
 * Type 5 is an inspection that belongs to an audit, and '50004' counts as an id of the server.
 * `linkToParent` needs both before it sends `SetParentJobId`.
 */
const job: NewJob = {
  jobTypeId: 5,
  location: 'Yard',
  fleetId: 100,
  vehicleId: 10_001,
  startedDate: '2026-12-22T08:00:00.000Z',
  jobCompositeId: 'D_1_x',
  parentjobid: '50004',
}

test('a job made on the device becomes one of the server, once, and is linked to its audit', async () => {
  device.set('app_version', '3.5.13.0')
  const reply = await InitiateTabletJob(job, 12)
  if (!reply) throw new Error('No job')
  // The composite id is the same, so the server gives the first job back although the type
  // differs. Type 1 is not linked to an audit, which is why only three requests are expected
  // below.
  const again = await InitiateTabletJob({ ...job, jobTypeId: 1 })
  expect(again).toEqual(reply)
  const requests = await asked()
  expect(requests.map(({ path }) => path.split('/').at(-1))).toEqual([
    'InitiateTabletJob',
    'SetParentJobId',
    'InitiateTabletJob',
  ])
  // Comparing the keys as an array also fixes their order. `parentjobid` is not among them, as it
  // travels only in the request that links the job.
  expect(Object.keys(requests[0]!.query)).toEqual([
    'jobTypeId',
    'location',
    'fleetId',
    'vehicleId',
    'startedDate',
    'jobCompositeId',
    'transactionCount',
    'tabletVersionNumberAtInitiation',
  ])
  expect(requests[1]!.query).toEqual({ jobId: String(reply.KorvelUniqueJobId), parentJobId: '50004' })
  // Takes the first entry, the one written before the job is sent. Its text is stored with the
  // quotation marks encoded as %22.
  const [[details]] = (await rows('select details from log')) as [[string]]
  expect(details).toMatch(
    /^%22Time Stamp = .*\| Details = Job Type ID: 5 \| Location: Yard .* \| Transaction Count: 12\.%22$/,
  )
})

test('a link that fails does not undo the job; a failed job says its status', async () => {
  await control('answers', { path: '/KorvelAPI/SetParentJobId', status: 500 })
  // `linkToParent` catches the `CallFailed` of the link, so the ids of the new job still reach the
  // caller.
  expect(await InitiateTabletFleetAudit(job, 3)).toHaveProperty('KorvelUniqueJobId')
  await control('answers', { path: '/TabletAPI/InitiateTabletJob', status: 417, body: 'No' })
  await expect(InitiateTabletJob(job)).rejects.toMatchObject({ status: 417 })
  // The operation's own `failed` entry comes before the general one for the call. Only the last
  // two rows count, since the earlier steps have logged as well.
  expect((await log()).slice(-2)).toEqual([
    ['Initiation of Job FAILED', 0, 'false'],
    ['error', 417, 'true'],
  ])
})

test('an audit that the server does not know yet is not linked', async () => {
  // This parent id is a temporary one from the device, so the job is created and no second request
  // follows.
  await InitiateTabletJob({ ...job, parentjobid: '8f3c2a10_1_2026' })
  expect(await asked()).toHaveLength(1)
})

test('the allocation of a job: kept without a connection, unknown when the check fails', async () => {
  expect([await CheckJobAllocation(50_001), await CheckJobAllocation(50_025)]).toEqual([true, false])
  // Null is neither yes nor no. `recordOf` turns it into a failure, so that a job is not taken
  // from the fitter by mistake.
  await control('answers', { path: '/KorvelAPI/JobAllocationCheck', body: null, times: 1 })
  await expect(CheckJobAllocation(50_001)).rejects.toThrow(CallFailed)
  await control('answers', { path: '/KorvelAPI/JobAllocationCheck', status: 500 })
  await expect(CheckJobAllocation(50_001)).rejects.toThrow(CallFailed)
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
  // The server said no for this same job above. Without a heartbeat `CheckJobAllocation` does not
  // ask and answers yes.
  expect(await CheckJobAllocation(50_025)).toBe(true)
})

test('the lists of jobs', async () => {
  await answers('/TabletAPI/GetAllJobIDsOfPausedJobs', [101, 202])
  expect(await GetNumberOfJobsOnHold()).toEqual(['101', '202'])
  expect((await LoadJobsOnHold()).every(({ jobTypeId }) => jobTypeId !== 4 && jobTypeId !== 5)).toBe(true)
  // Drops the requests made so far, so that the first one read below is that of `LoadJobsToDo`.
  await asked()
  await LoadJobsToDo()
  expect((await asked())[0]!.query).toEqual({ showPaused: 'false' })
  expect(await LoadJobPhotos_ForJobId(50_001)).toEqual([])
})

test("the fitter's audits by status", async () => {
  const list = [
    [1, 9, 4],
    [2, 9, 5],
    [3, 1, 4],
    [4, 4, 5],
  ].map(([jobId, jobStatusId, jobTypeId]) => ({ jobId, jobStatusId, jobTypeId }))
  await answers('/TabletAPI/GetAllFleetAuditJobs_ForFitter', list)
  const ids = (jobs: { jobId: number }[]) => jobs.map(({ jobId }) => jobId)
  const { paused, toDo } = await GetKorvelPausedFleetAuditJobs()
  // Status 9 counts as paused, and type 4 is a parent. Jobs 1 and 2 are paused with 1 as the
  // parent, and job 3 is to do. Job 4 has status 4 and is in neither group, yet
  // `GetAllFleetAudits` still returns it.
  expect([paused.parents, paused.all, toDo.parents, toDo.all].map(ids)).toEqual([[1], [1, 2], [3], [3]])
  expect(ids((await GetAllFleetAuditsToDo()).all)).toEqual([3])
  expect(await GetAllFleetAudits()).toHaveLength(4)
})

// The status decides where the `eta` goes: 25 keeps it, 23 moves it to `etaToSite` even when given
// as text, and 4 drops it. A comment 'null' is emptied but 'NULL' is kept, and a `rejectionTypeId`
// of 0 gives way to `rejectionid`.
test.each([
  [
    { statusId: 25, eta: '2026-12-22T10:00' },
    { eta: '2026-12-22T10:00', etaToSite: '' },
  ],
  [
    { statusId: '23', eta: '2026-12-22T10:00' },
    { eta: '', etaToSite: '2026-12-22T10:00' },
  ],
  [
    { statusId: 4, eta: 'x', comments: 'null' },
    { eta: '', etaToSite: '', comments: '' },
  ],
  [
    { statusId: 6, comments: 'NULL', rejectionTypeId: 0, rejectionid: 7 },
    { comments: 'NULL', rejectionTypeId: '7' },
  ],
])('the status update %j', async (update, sent) => {
  await PushStatusUpdate({ jobId: 50_001, createdDate: 0, ...update })
  const { body } = (await asked())[0]!
  expect(body).toMatchObject({ ...sent, createdDate: '1970-01-01T00:00:00.000Z', longitude: '0', lattitude: '0' })
  expect(await rows('select description from log')).toEqual([['N/A WMS']])
})

test('a rejection with a stock count is logged with it, and receipts go as parts', async () => {
  await PushStatusUpdate({ jobId: 50_001, statusId: 6, transactionCount: 12 })
  // The rejection raises the count by one, so 12 is logged as 12 before and 13 after.
  expect((await rows('select details from log'))[0]![0]).toMatch(/^%22Before: 12 After: 13 \| \{/)
  await BatchStatusUpdate_RecievedByTablet([1, 2, 3])
  expect((await asked())[1]!.body).toEqual({ 'jobIdList[]': ['1', '2', '3'] })
})

// Each request names the last id received, and only an empty chunk ends the pull. The ids start at
// 10,000, so 25,000 vehicles come as 10,000, 10,000 and 5,000, with last ids 19999, 29999 and
// 34999, and a fourth request finds nothing.
test.each([
  [0, ['0']],
  [10_000, ['0', '19999']],
  [25_000, ['0', '19999', '29999', '34999']],
])('%i vehicles come in chunks', async (count, last) => {
  useBackOffice(Math.max(count, 1))
  if (!count) await answers('/TabletAPI/CacheVehicleData_Chunk', [])
  expect(await CacheChunkDataPull_Vehicles('Vehicles ')).toHaveLength(count)
  expect((await asked()).map(({ body }) => (body as { lastVehicleId: string }).lastVehicleId)).toEqual(last)
  if (count) expect(progress.value).toBe(`Vehicles ${count}`)
})

test('a chunk without content is the last; one that is no list fails the whole pull', async () => {
  const path = '/TabletAPI/CacheVehicleData_Chunk'
  await control('answers', { path, status: 204 })
  // The reply that holds for one call is served first, and the 204 set before it then ends the
  // pull.
  await control('answers', { path, body: [{ VehicleId: 1 }], times: 1 })
  expect(await CacheChunkDataPull_Vehicles('')).toEqual([{ VehicleId: 1 }])
  // Null in place of the second chunk must not pass for the end, or a partial list of vehicles
  // would look complete.
  await answers(path, [{ VehicleId: 1 }], null)
  await expect(CacheChunkDataPull_Vehicles('')).rejects.toThrow(CallFailed)
})

test('a vehicle is looked up by its decoded names; a repair sends the stored one', async () => {
  const path = '/TabletAPI/GetVehicle_ForVrmAndFleetNumber'
  await answers(path, null)
  expect(await CheckIfVehicleExists_ByRegOrFleetNumber('O%27N 1', 100)).toBeNull()
  expect((await asked())[0]!.query.vehicleVrmOrFleetNumber).toBe("O'N 1")
  // The stored name keeps its %27 here, while the lookup above sent a plain apostrophe. The three
  // wheel positions lie on two axles, A and B.
  const fixed = await FixVehicleOnKorvel(50_001, 'O%27N 1', 100, 'A1,A2,B1')
  expect([fixed.vrm, fixed.axles.length]).toEqual(['O%27N 1', 2])
})

test('a new vehicle goes to the server in plain words, and is known by the id that comes back', async () => {
  session.set('currentPage', 'changevehicle')
  const vehicle = { vrm: 'O%27N 1', fleetId: 100, fleetNumber: '', isTrailer: true, make: ' Strand' }
  expect(await SendNewVehicleDetails(vehicle)).toBe(10_200)
  expect((await asked()).at(-1)).toMatchObject({
    method: 'GET',
    query: { vrm: "O'N 1", fleetId: '100', fleetNumber: '', isTrailer: 'true', make: ' Strand' },
  })
  // An answer that holds no number gives 0 rather than an error, while the text '12' is read as
  // the id 12.
  await answers('/TabletAPI/CreateVehicle', '', '12', 'none', 0)
  expect([
    await SendNewVehicleDetails(vehicle),
    await SendNewVehicleDetails(vehicle),
    await SendNewVehicleDetails(vehicle),
  ]).toEqual([0, 12, 0])
  await control('answers', { path: '/TabletAPI/CreateVehicle', status: 500 })
  await rows('delete from log')
  await expect(SendNewVehicleDetails(vehicle)).rejects.toThrow(CallFailed)
  // The measured ping differs from run to run, so it is cut from the description before comparing.
  expect((await log()).map(([description, ...told]) => [String(description).replace(/Ping: .*/, ''), ...told])).toEqual(
    [
      ['Creating new vehicle. Current page: changevehicle| Connection Quality: ok| ', 0, 'false'],
      ['Vehicle Creation Failed. Current page: changevehicle', 0, 'false'],
      ['error', 500, 'true'],
    ],
  )
})
