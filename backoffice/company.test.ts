/*
 * Calls the endpoints of a sample company directly, without a server or HTTP, and checks that its
 * data hangs together and remembers what is sent. Each test builds a company of its own, so a
 * status, vehicle or sign-out from one test can't reach another. Within a test the calls share
 * that company and build on each other, so their order matters, also inside an array, whose items
 * are evaluated from left to right. Refusals come back as plain status numbers, which lets a test
 * compare answers and failures in one list.
 */
import { expect, test } from 'vitest'
import { Refusal } from './backOffice.ts'
import { sampleCompany } from './endpoints.ts'
import { products } from './sample/catalogue.ts'
import { lastChange } from './sample/chance.ts'
import { locations } from './sample/fleets.ts'
import type { SampleJob } from './sample/jobs.ts'
import { casingSizes, customers, stock, vans } from './sample/stock.ts'
import { sampleToken, sampleUsers } from './sample/users.ts'
import { sampleVehicles } from './sample/vehicles.ts'

/**
 * Gives a function that asks one fresh company. The fields go out as query and as body alike, so a
 * test needn't know which of the two an endpoint reads.
 */
function company() {
  const endpoints = sampleCompany(200)
  return (path: string, fields: Record<string, unknown> = {}) => {
    // Values become text, as in a real query or form: `true` arrives as "true" and `null` as
    // "null". The fields come after the default token, so a test can ask as another user by giving
    // a `token`.
    const sent = {
      token: sampleToken,
      ...Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, String(value)])),
    }
    try {
      return endpoints[path]!({ method: '', path, query: sent, body: sent })
    } catch (error) {
      // An error that isn't a `Refusal` has no status and gives `undefined`, so a crash in an
      // endpoint shows up as a wrong answer and not as an exception.
      return (error as Refusal).status
    }
  }
}
const details = '/TabletAPI/GetJobDetails_ForJobId'
/**
 * Gives 50001 to 50072. The loops below need each of these jobs to exist and not to be rejected,
 * since otherwise `ask` gives a number instead of a job.
 */
const sampleJobIds = Array.from({ length: 72 }, (_, place) => 50_001 + place)

test('a job, its fleet, its vehicle, its place and its tyres belong together', () => {
  const ask = company()
  // This is a second set beside the company's own, so the checks hold only while `sampleVehicles`
  // gives equal vehicles for an equal count.
  const vehicles = sampleVehicles(200)
  for (const jobId of sampleJobIds) {
    const job = ask(details, { jobId }) as SampleJob
    const yard = locations.find(
      ({ FleetId, LocationName, City }) => FleetId === job.fleetId && `${LocationName}, ${City}` === job.location,
    )!
    const vehicle = vehicles.find(({ VehicleId }) => VehicleId === job.vehicleId)
    if (vehicle) expect([vehicle.LocationId, vehicle.FleetId]).toEqual([yard.FleetLocationId, job.fleetId])
    // -1 stands for no inspection location, as in `createJob`.
    if (job.InspectionLocationId !== -1) expect(job.InspectionLocationId).toBe(yard.FleetLocationId)
    if (job.referralParentJobId) {
      const { fleetId, location } = ask(details, { jobId: job.referralParentJobId }) as SampleJob
      expect([fleetId, location]).toEqual([job.fleetId, job.location])
    }
    for (const { TyreBrandId, TyrePatternId, TyreSizeId } of job.workItemList as unknown as Record<string, number>[]) {
      // A brand of -1 has no product to look for. Otherwise one product has to match all three
      // ids, as a brand, a pattern and a size that exist only separately would not belong
      // together.
      if (TyreBrandId !== -1)
        expect(products.some(({ b, p, s }) => b === TyreBrandId && p === TyrePatternId && s === TyreSizeId)).toBe(true)
    }
  }
})

test("a status is kept, and a rejected job is no longer the fitter's", () => {
  const ask = company()
  const push = (statusId: number) => ask('/TabletAPI/PushStatusUpdate_JSON', { jobId: 50_001, statusId })
  const listed = () => (ask('/TabletAPI/GetCountOfAvailableJobs') as number[]).includes(50_001)
  const allocated = () => ask('/KorvelAPI/JobAllocationCheck', { jobId: 50_001 })
  // The pushes add up on one job. 4 and 24 are still to do, so the job is listed; 8 and 10 are
  // begun, so it is only allocated; 6 is neither. The push of 6 itself still succeeds, because the
  // job is looked up before its status changes.
  expect([4, 24, 8, 10, 6].map(status => [push(status), listed(), allocated()])).toEqual([
    [true, true, true],
    [true, true, true],
    [true, false, true],
    [true, false, true],
    [true, false, false],
  ])
  // There is no way back from status 6: the lookup refuses the job before a new status can be set.
  expect([push(4), ask(details, { jobId: 50_001 })]).toEqual([403, 403])
})

test('the counts are as long as the lists', () => {
  const ask = company()
  const length = (path: string) => (ask(path) as unknown[]).length
  // The endpoint named a count answers with the ids of the jobs, so its length is compared and not
  // its value.
  expect(length('/TabletAPI/GetCountOfAvailableJobs')).toBe(length('/TabletAPI/GetAvailableJobs_ForFitterId'))
  // The list also holds inspections and audits in other statuses, while the count takes only
  // audits in status 1 or 9. The filter brings the list down to the same jobs.
  const audits = (ask('/TabletAPI/GetAllFleetAuditJobs_ForFitter') as SampleJob[]).filter(
    ({ jobTypeId, jobStatusId }) => jobTypeId === 4 && [1, 9].includes(jobStatusId),
  )
  expect(ask('/KorvelAPI/GetAllFleetAuditJobs_COUNT')).toBe(audits.length)
})

test('a vehicle that a job lacks is made once, with the wheels worked at', () => {
  const ask = company()
  const repair = (workpositions: string) =>
    ask('/TabletAPI/FixCompletedJobWithZeroVehicleId', {
      jobId: 50_001,
      vrmOrFleetNumber: 'NEW 1',
      fleetId: 101,
      workpositions,
    }) as Record<string, unknown>
  // The empty entry and UNASSIGNED name no wheel and must not upset the layout. It has three parts
  // here, although only A4 and C1 are given.
  const made = repair('A4,,UNASSIGNED,C1')
  expect(made).toMatchObject({
    vrm: 'NEW 1',
    fleetId: 101,
    companyId: 4,
    fleetNumber: null,
    OsvAxleConfig: '4S;2D;2D;',
  })
  // The second call finds "NEW 1" in fleet 101 and so ignores its wheel positions. A second
  // vehicle would differ in its id, and a changed one in its layout.
  expect(repair('A1')).toEqual(made)
  expect(ask(details, { jobId: 50_001 })).toMatchObject({ vehicleId: made.vehicleId, vehicleVRM: 'NEW 1' })
})

test('a vehicle made on a device is known from then on', () => {
  const ask = company()
  const vehicleId = ask('/TabletAPI/CreateVehicle', {
    vrm: "O'N 1",
    fleetId: 101,
    fleetNumber: 'F-7',
    isTrailer: true,
    make: 'Strand',
  })
  // The trailer flag survives only because the endpoint compares the text with "true". The axles
  // are empty, as a vehicle made this way starts without a layout.
  expect(ask('/KorvelAPI/GetVehicleDetails', { vehicleId })).toMatchObject({
    vrm: "O'N 1",
    fleetId: 101,
    companyId: 4,
    fleetNumber: 'F-7',
    isTrailer: true,
    make: 'Strand',
    axles: [],
  })
  // The job keeps its own copy of the registration, so both the id and the name have to change.
  ask('/TabletAPI/ChangeJobVehicle', { jobId: 50_001, vehicleId })
  expect(ask(details, { jobId: 50_001 })).toMatchObject({ vehicleId, vehicleVRM: "O'N 1" })
})

test('a job made on a device has nothing of another', () => {
  const ask = company()
  const { KorvelUniqueJobId: jobId } = ask('/TabletAPI/InitiateTabletJob', {
    jobTypeId: 2,
    fleetId: 100,
    vehicleId: 10_000,
    jobCompositeId: 'D_1',
  }) as { KorvelUniqueJobId: number }
  expect(ask(details, { jobId })).toMatchObject({
    driverName: null,
    orderNumber: null,
    scheduledDate: null,
    externalJobId: null,
    workItemList: [],
  })
})

const login = '/TabletAPI/KorvelTabletLogin_WithLocking'
const beat = '/TabletAPI/SignalHeartbeat'
const signOut = '/TabletAPI/KorvelTabletUserLogout'
/**
 * The password has to be the one that all sample accounts start with. The default token goes along
 * too, but signing in doesn't look at it.
 */
const signIn = (ask: ReturnType<typeof company>, userName: string, deviceUUID = 'D') =>
  ask(login, { userName, password: 'tyres', deviceUUID })

// The first sample user is signed in from the start without having logged in here, so the first
// beat succeeds. Signing in again gives the same token as before.
test('a token is refused from sign-out to the next sign-in', () => {
  const ask = company()
  expect([ask(beat), ask(signOut), ask(beat), signIn(ask, 'sam.hartley'), ask(beat)]).toEqual([
    true,
    true,
    401,
    sampleToken,
    true,
  ])
})

test('users are signed in side by side, each with settings and a device of their own', () => {
  const ask = company()
  // The capitals are deliberate input: the name is put in lower case before it is compared.
  const token = signIn(ask, 'Una.Pell') as string
  const [reasons, settings] = ['/KorvelAPI/GetAllStatusReasons', '/TabletAPI/GetCompanySettings']
  expect([ask(settings, { token }), ask(reasons, { token })]).toEqual([{}, []])
  expect([ask(settings), ask(reasons)]).not.toEqual([{}, []])
  // Una is still on device D, so E is refused with 409. Signing out frees the device, and E then
  // gets in with the same token.
  expect([signIn(ask, 'una.pell', 'E'), ask(signOut, { token }), signIn(ask, 'una.pell', 'E')]).toEqual([
    409,
    true,
    token,
  ])
  expect([ask(signOut, { token }), ask(beat, { token }), ask(beat)]).toEqual([true, 401, true])
})

test('each sample user has the answer of its case', () => {
  const ask = company()
  // A token is text that isn't a number, so `filter(Number)` drops it and leaves the refusals, in
  // the order of the sample users.
  expect(sampleUsers.map(({ name }) => signIn(ask, name)).filter(Number)).toEqual([402, 403, 403, 409, 500])
  // The password is checked before a user's own refusal, so a wrong one gives 401 whatever the
  // user's case is.
  expect(ask(login, { userName: 'max.orrin', password: 'no' })).toBe(401)
})

test('one user always has news, and every count is as long as its list', () => {
  const ask = company()
  const token = signIn(ask, 'zoe.bozek')
  // The token needs three parts between dots, with a hyphen and an underscore from the second part
  // on. These are the two characters by which base64url differs from plain base64.
  expect(token).toMatch(/^[^.]+\.(?=.*-)(?=.*_)[\w-]+\.[^.]+$/)
  // One millisecond after the last change, `since` no longer gives the whole list but only its
  // news.
  const date = new Date(lastChange + 1).toISOString()
  const links = '/KorvelAPI/GetPolicyFleetDetailsLastUpdatedOrCreatedAfterProvidedDateTime'
  const deactivatedLinks = '/KorvelAPI/GetDeactivatedPolicyFleetsAfterProvidedDateTime'
  for (const [counted, list] of [
    ['/TabletAPI/LoadFleets_Count', '/KorvelFleetAPI/LoadOwnedAndAccessibleNetworkFleets'],
    ['/TabletAPI/LoadDeactiveFleets_Count', '/TabletAPI/LoadDeactiveFleets'],
    ['/TabletAPI/GetBulkTyreSizes_Count', '/TabletAPI/GetBulkTyreSizes'],
    ['/KorvelAPI/GetUpdatedAndNewTyreProductCount', '/KorvelAPI/GetUpdatedAndNewTyreProducts'],
    [
      '/KorvelAPI/GetPolicyDataLastUpdatedOrCreatedAfterProvidedDateTime',
      '/TabletAPI/GetPolicyDataCreatedAfterProvidedDatetimeChunk',
    ],
    [`${links}Count`, links],
    [`${deactivatedLinks}Count`, deactivatedLinks],
  ] as const) {
    // Starting after policy 0 with a large chunk keeps the paged list from being cut, so that its
    // length can equal the count. The other lists ignore these two fields.
    const fields = { syncDate: date, lastPolicyId: 0, chunkSize: 10_000 }
    const rows = ask(list, { ...fields, token }) as unknown[] | { Data: unknown[] }
    const { length } = 'Data' in rows ? rows.Data : rows
    // The same date gives the first user a count of 0, since that account has no news. The path is
    // passed as the message, to tell which pair failed.
    expect([length > 0, ask(counted, { ...fields, token }), ask(counted, fields)], list).toEqual([true, length, 0])
  }
})

test('the vans hold what the catalogue, the customers and the jobs know', () => {
  const ask = company()
  const van = ask('/LiveStockAPI/LiveStockLogin', { vanVrm: 'VN12ABC' }) as (typeof vans)[number]
  const load = ask('/LiveStockAPI/GetAllItemsByContainer', {
    containerName: van.VehicleContainer,
    depotId: van.DepotId,
  }) as typeof stock
  const held = load.filter(({ VantroID }) => VantroID)
  // `VantroID` is used as a job id here. Exactly two items are held, and both of their jobs have
  // status 4.
  expect(held.map(({ VantroID }) => (ask(details, { jobId: VantroID }) as SampleJob).jobStatusId)).toEqual([4, 4])
  // An item with an `OtcReference` must match the product with that very id; without one, any
  // product with the same link will do.
  for (const { TyreLink, OtcReference, IsCasing, StockId, Customer } of stock) {
    if (TyreLink)
      expect(products).toContainEqual(
        expect.objectContaining(OtcReference ? { Id: OtcReference, ...TyreLink } : TyreLink),
      )
    if (!IsCasing) continue
    expect(casingSizes).toContainEqual(expect.objectContaining({ StockId }))
    expect(customers).toContainEqual(expect.objectContaining(Customer))
  }
  expect(ask('/LiveStockAPI/LiveStockLogin', { vanVrm: '' })).toBe(400)
})

test('jobs that were worked at are signed, and some are awkward to store', () => {
  const ask = company()
  const jobs = sampleJobIds.map(jobId => ask(details, { jobId }) as SampleJob)
  for (const { jobStatusId, signatureImage_Fitter } of jobs)
    expect(Boolean(signatureImage_Fitter)).toBe([9, 13].includes(jobStatusId))
  const paused = jobs.filter(({ jobStatusId }) => jobStatusId === 9).flatMap(({ workItemList }) => workItemList)
  expect(paused.some(({ WheelPosition }) => WheelPosition === 'DELETE')).toBe(true)
  // `place` counts through the joined work of all paused jobs. A parent that isn't there has index
  // -1 and never counts as later.
  const parentComesLater = ({ ParentWorkItemId }: { ParentWorkItemId: number }, place: number) =>
    paused.findIndex(({ WorkItemId }) => WorkItemId === ParentWorkItemId) > place
  expect(paused.some(parentComesLater)).toBe(true)
})

test('the id of deleted work is never given to other work', () => {
  const ask = company()
  const push = (work?: object) => {
    // Without work `list` is undefined, and spreading that adds no field, so the push goes out
    // without a work list.
    const list = work && { 'workItemList[]': JSON.stringify({ WorkItemTypeId: 1, WheelPosition: 'A1', ...work }) }
    const answer = ask('/TabletAPI/CompleteOrPauseJob', { jobId: 50_013, sigImage_Fitter: null, ...list })
    // The answer is JSON whose first key is read as the id of the work. The push without work is
    // made for its effect, and its result isn't used.
    return Number(Object.keys(JSON.parse(answer as string) as object)[0])
  }
  const first = push({ Tablet_WorkItemId: 1 })
  push()
  // The company's counter only goes up. An id taken from the highest one left could be `first`
  // again after the push in between.
  expect(push({ Tablet_WorkItemId: 2 })).toBe(first + 1)
})
