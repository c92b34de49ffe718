/*
 * Runs each of the five checks twice against a simulated back office: first with the lookups
 * failing, then with a server record for the same registration under id 30. The first run shows
 * what a caller gets without an answer, the second that the server's record reaches the device's
 * cache.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import * as checks from './discrepancyVariants'

const vehicle = { vrm: 'AB12 CDE', fleetId: 100, vehicleId: '17', jobTypeId: 2 }
/**
 * The last item is the result when the lookup fails. The second row passes '18' but expects the
 * number 17, because the job's own row takes the place of what the caller gives.
 */
const members: [string, () => Promise<unknown>, unknown][] = [
  ['a vehicle', () => checks.VehicleDiscrepancyCheck_FitterInitiated_WithoutJobId(vehicle), '17'],
  ['the vehicle of a job', () => checks.VehicleDiscrepancyCheck_FitterInitiated_WithJobId('70', { ...vehicle, vehicleId: '18' }), 17],
  ['a job', () => checks.CheckForVehicleDiscrepancyByJob('70'), null],
  ['a vehicle by its id', () => checks.CheckForVehicleDiscrepancy_ByVehicleId('17'), '17'],
  ['a vehicle by its registration', () => checks.CheckForVehicleDiscrepancy_ByVrm('ab12 cde', 100, '17', false), null],
]

beforeEach(async () => {
  useBackOffice()
  await rows(`insert into cache_vehicledata (id, vrm, fleetid) values ('17', 'AB12 CDE', 100)`)
  await rows(`insert into jobs (id, vehicleid, vehiclevrm, fleetid) values ('70', 17, 'AB12 CDE', 100)`)
})

test.each(members)('for %s the device takes what the server has, and the id is told', async (_, check, otherwise) => {
  const paths = ['/KorvelAPI/GetVehicleDetails', '/TabletAPI/GetVehicle_ForVrmAndFleetNumber', '/TabletAPI/GetVehicle_ForVrmOrFleetNumber']
  for (const path of paths) await control('answers', { path, status: 500, times: 1 })
  expect(await check()).toEqual(otherwise)
  for (const path of paths) await answers(path, { vehicleId: 30, vrm: 'AB12 CDE', make: 'Strand', fleetId: 100, companyId: 3 })
  expect(await check()).toBe(30)
  expect(await rows(`select make from cache_vehicledata where id = '30'`)).toEqual([['Strand']])
})
