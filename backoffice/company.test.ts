import { expect, test } from 'vitest'
import { Refusal } from './backOffice.ts'
import { sampleToken } from './company.ts'
import { sampleCompany } from './endpoints.ts'
import { products } from './sample/catalogue.ts'
import { locations } from './sample/fleets.ts'
import type { SampleJob } from './sample/jobs.ts'
import { sampleVehicles } from './sample/vehicles.ts'

function company() {
  const endpoints = sampleCompany(200)
  return (path: string, fields: Record<string, unknown> = {}) => {
    const sent = { token: sampleToken, ...Object.fromEntries(Object.entries(fields).map(([name, value]) => [name, String(value)])) }
    try {
      return endpoints[path]!({ method: '', path, query: sent, body: sent })
    } catch (error) {
      return (error as Refusal).status
    }
  }
}
const details = '/TabletAPI/GetJobDetails_ForJobId'
const sampleJobIds = Array.from({ length: 72 }, (_, place) => 50_001 + place)

test('a job, its fleet, its vehicle, its place and its tyres belong together', () => {
  const ask = company()
  const vehicles = sampleVehicles(200)
  for (const jobId of sampleJobIds) {
    const job = ask(details, { jobId }) as SampleJob
    const yard = locations.find(({ FleetId, LocationName, City }) => FleetId === job.fleetId && `${LocationName}, ${City}` === job.location)!
    const vehicle = vehicles.find(({ VehicleId }) => VehicleId === job.vehicleId)
    if (vehicle) expect([vehicle.LocationId, vehicle.FleetId]).toEqual([yard.FleetLocationId, job.fleetId])
    if (job.InspectionLocationId !== -1) expect(job.InspectionLocationId).toBe(yard.FleetLocationId)
    if (job.referralParentJobId) {
      const { fleetId, location } = ask(details, { jobId: job.referralParentJobId }) as SampleJob
      expect([fleetId, location]).toEqual([job.fleetId, job.location])
    }
    for (const { TyreBrandId, TyrePatternId, TyreSizeId } of job.workItemList as unknown as Record<string, number>[]) {
      if (TyreBrandId !== -1) expect(products.some(({ b, p, s }) => b === TyreBrandId && p === TyrePatternId && s === TyreSizeId)).toBe(true)
    }
  }
})

test('a status is kept, and a rejected job is no longer the fitter\'s', () => {
  const ask = company()
  const push = (statusId: number) => ask('/TabletAPI/PushStatusUpdate_JSON', { jobId: 50_001, statusId })
  const listed = () => (ask('/TabletAPI/GetCountOfAvailableJobs') as number[]).includes(50_001)
  const allocated = () => ask('/KorvelAPI/JobAllocationCheck', { jobId: 50_001 })
  expect([4, 24, 8, 10, 6].map(status => [push(status), listed(), allocated()])).toEqual([
    [true, true, true], [true, true, true], [true, false, true], [true, false, true], [true, false, false],
  ])
  expect([push(4), ask(details, { jobId: 50_001 })]).toEqual([403, 403])
})

test('the counts are as long as the lists', () => {
  const ask = company()
  const length = (path: string) => (ask(path) as unknown[]).length
  expect(length('/TabletAPI/GetCountOfAvailableJobs')).toBe(length('/TabletAPI/GetAvailableJobs_ForFitterId'))
  const audits = (ask('/TabletAPI/GetAllFleetAuditJobs_ForFitter') as SampleJob[]).filter(({ jobTypeId, jobStatusId }) => jobTypeId === 4 && [1, 9].includes(jobStatusId))
  expect(ask('/KorvelAPI/GetAllFleetAuditJobs_COUNT')).toBe(audits.length)
})

test('a vehicle that a job lacks is made once, with the wheels worked at', () => {
  const ask = company()
  const repair = (workpositions: string) =>
    ask('/TabletAPI/FixCompletedJobWithZeroVehicleId', { jobId: 50_001, vrmOrFleetNumber: 'NEW 1', fleetId: 101, workpositions }) as Record<string, unknown>
  const made = repair('A4,,UNASSIGNED,C1')
  expect(made).toMatchObject({ vrm: 'NEW 1', fleetId: 101, companyId: 4, fleetNumber: null, OsvAxleConfig: '4S;2D;2D;' })
  expect(repair('A1')).toEqual(made)
  expect(ask(details, { jobId: 50_001 })).toMatchObject({ vehicleId: made.vehicleId, vehicleVRM: 'NEW 1' })
})

test('a job made on a device has nothing of another', () => {
  const ask = company()
  const { KorvelUniqueJobId: jobId } = ask('/TabletAPI/InitiateTabletJob', { jobTypeId: 2, fleetId: 100, vehicleId: 10_000, jobCompositeId: 'D_1' }) as { KorvelUniqueJobId: number }
  expect(ask(details, { jobId })).toMatchObject({ driverName: null, orderNumber: null, scheduledDate: null, externalJobId: null, workItemList: [] })
})

test('a token is refused from sign-out to the next sign-in', () => {
  const ask = company()
  const signIn = () => ask('/TabletAPI/KorvelTabletLogin_WithLocking', { userName: 'sam.hartley', password: 'tyres', deviceUUID: 'D' })
  const beat = () => ask('/TabletAPI/SignalHeartbeat')
  expect([beat(), ask('/TabletAPI/KorvelTabletUserLogout'), beat(), signIn(), beat()]).toEqual([true, true, 401, sampleToken, true])
})
