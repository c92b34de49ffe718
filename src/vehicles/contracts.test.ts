/*
 * Looks up vehicles by registration or fleet number within one fleet. The same rows serve the list
 * shown to the fitter and the check that gives one known id. They share a registration across
 * fleets and companies, so a wrong filter shows up as an extra id.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { session } from '@/device/stores'
import { findInFleet, isOwnCompany } from './contracts'
import { CheckIfVehicleExists } from './entry'

beforeEach(async () => {
  session.set('usercompanyid', '3')
  await rows(`insert into cache_companydata (id, name) values (3, 'Dunley%27s')`)
  await rows(`insert into cache_fleetdata (id, name, fullname) values (10, 'Corley', 'Corley [CO]')`)
  // Vehicle 8 has a company that the device does not know, so its own `companyname` must serve; T1
  // has neither.
  await rows(`insert into cache_vehicledata (id, vrm, fleetnumber, fleetid, companyid, companyname) values
    ('0', 'AB 1', 'F1', 10, 3, ''), ('T1', 'AB 1', '', 10, null, null), ('7', 'ab 1', 'F2', '10', 3, ''), ('8', 'AB 1', '', 10, 5, 'Westmark'),
    ('9', 'AB 1', 'F1', 11, 3, ''), ('10', 'O%27N', 'F1', 11, 3, '')`)
})

test('of the vehicles with a name those of the fleet are found, with the names of who holds them', async () => {
  const { vehicles } = await findInFleet('AB 1', true, '10')
  expect(
    vehicles.map(({ id, fullfleetname, companyDataName, companyname }) => [
      id,
      fullfleetname,
      companyDataName ?? companyname,
    ]),
  ).toEqual([
    ['7', 'Corley [CO]', `Dunley's`],
    ['8', 'Corley [CO]', 'Westmark'],
    ['T1', 'Corley [CO]', null],
  ])
  expect(vehicles.map(({ companyid }) => isOwnCompany(companyid))).toEqual([true, false, false])
})

// Only fleet 11 has `O'N`, as a registration, so the search by fleet number does not find it
// elsewhere either.
test.each([
  [`O'N`, true, 10, true],
  [`O'N`, false, 10, false],
  ['AB 1', true, null, true],
])('%s is not in the fleet', async (typed, byRegistration, fleetId, elsewhere) => {
  expect(await findInFleet(typed, byRegistration, fleetId)).toEqual({ vehicles: [], elsewhere })
})

// A typed registration decides alone: F9 does not rule out 9, and F2 does not rescue AB 2. In
// fleet 10 only vehicle 0 has F1, and that one does not count.
test.each([
  ['AB 1', '', 10, '7'],
  ['AB 1', 'F9', 11, '9'],
  ['', 'F1', 10, null],
  ['', 'F2', 10, '7'],
  [`O'N`, '', 11, '10'],
  ['AB 2', 'F2', 10, null],
])('the registration %j and the fleet number %j in fleet %i', async (vrm, fleetNumber, fleetId, known) => {
  expect(await CheckIfVehicleExists({ vrm, fleetNumber, make: '', isTrailer: false }, fleetId, 'changevehicle')).toBe(
    known,
  )
})
