/*
 * Checks the searches by registration or fleet number against one small set of vehicles, stored
 * anew before each test. The rows differ in letter case, fleet and company, so each search must
 * leave some of them out.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { GetVehicleByRegOrFleetCode, GetVehiclesForFleetAudit } from './search'
import { GetVehicleByRegOrFleetCode_Exact, GetVehiclesByLocationId } from './uncalled'

beforeEach(async () => {
  await rows(`insert into cache_companydata (id, name) values (3, 'Ours'), (4, 'Theirs')`)
  await rows(`insert into cache_fleetdata (id, companyid) values (10, 3), (11, 3), (20, 4)`)
  // Vehicle 7 names company 4 but its fleet 10 belongs to company 3, and vehicle 8 is the reverse.
  // Fleet 99 of vehicle 11 has no row.
  await rows(`insert into cache_vehicledata (id, vrm, fleetnumber, fleetid, companyid) values
    ('0', 'ab12 cde', '', 10, null), ('T1', 'AB12 CDE', 'F1', 10, 3), ('7', 'Ab12 cDe', 'F1', 10, 4), ('8', 'AB12 CDE', 'F2', 20, 3),
    ('9', 'O%27N 1', 'ab12 cde', 11, 3), ('10', 'AB12 CDE F', null, 11, 3), ('11', 'AB12 CDE', '', 99, 3)`)
})
const ids = (vehicles: { id: string | null }[] | null) => vehicles?.map(({ id }) => id) ?? null

// Case and spaces do not matter, the apostrophe matches its stored form %27, and a typed % is no
// wildcard. T1 comes last and row 0 never appears.
test.each<[string, boolean, string[] | null]>([
  ['ab12 cde', true, ['7', '8', '11', 'T1']],
  ['AB12 CDE', false, ['9']],
  [`o'n 1`, true, ['9']],
  ['AB12CDE', true, ['7', '8', '11', 'T1']],
  ['AB12%', true, null],
])('%j, by registration: %s', async (typed, byVrm, found) => {
  expect(ids(await GetVehicleByRegOrFleetCode(typed, byVrm))).toEqual(found)
})

test('in one fleet a name has to be the only one', async () => {
  expect(await GetVehicleByRegOrFleetCode_Exact('ab12 cde', true, '20')).toMatchObject({ id: '8' })
  expect(await GetVehicleByRegOrFleetCode_Exact('ab12 cde', true, 11)).toBeNull()
  // Both T1 and 7 are F1 in fleet 10, so the result is null and an entry is logged. The plain miss
  // above logs nothing.
  expect(await GetVehicleByRegOrFleetCode_Exact('f1', false, 10)).toBeNull()
  expect(await rows('select description, details from log')).toEqual([
    ['Multiple results returned for Fleet Number: F1', expect.stringContaining('|   Result Count = 2')],
  ])
})

test('the vehicles of a location', async () => {
  await rows(`update cache_vehicledata set locationid = 5 where id in ('7', '8')`)
  expect(ids(await GetVehiclesByLocationId('5'))).toEqual(['7', '8'])
})

test('an audit searches all fleets of the company that has its fleet', async () => {
  // Fleet 11 leads to company 3 and so to fleets 10 and 11. Vehicle 7 counts through its fleet,
  // despite its own company id.
  expect(ids(await GetVehiclesForFleetAudit(11, 'ab12 cde', true))).toEqual(['7', 'T1'])
  expect(await GetVehiclesForFleetAudit(20, 'f1', false)).toBeNull()
  expect(await GetVehiclesForFleetAudit(99, 'ab12 cde', true)).toBeNull()
})
