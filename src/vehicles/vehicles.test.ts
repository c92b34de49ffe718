import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { database } from '@/database/connection'
import { UpdateVehicleOsvAxleConfig } from './changes'
import { DownloadAndStoreVehicleDetails_ForVehicleId as download } from './download'

const path = '/KorvelAPI/GetVehicleDetails'
const axle = (axleOrder: number, name: string | null) => ({
  axleOrder,
  numTyres: 2,
  axleType: name && { AxleTypeName: name },
})
/**
 * The id here is 5, yet the tests that download 77 expect a row 77: the row goes under the id that
 * was asked for.
 */
const record = {
  vehicleId: 5,
  vrm: `O'N 1`,
  make: null,
  fleetId: 100,
  companyId: 3,
  fleetNumber: 'F1',
  isTrailer: false,
  locationId: null,
  lastInspected: null,
  OsvAxleConfig: '2S;2D;',
  axles: [axle(0, 'axle_steer'), axle(1, null)],
}
const vehicle = () =>
  rows('select id, vrm, make, companyname, locationid, lastinspected, osvaxleconfig from cache_vehicledata')
const axles = () => rows('select vehicleid, axleOrder, axleType, numWheels from cache_vehicleaxledata')

beforeEach(() => useBackOffice())

test('a vehicle is stored with its axles and its fleet, and downloaded again without doubling them', async () => {
  await answers(path, { ...record, companyName: "Dunley's" }, { ...record, axles: [] })
  await download(77)
  await download('77')
  // The second answer has no axles and no company name, yet the values from the first remain. Text
  // is stored encoded, and a null make becomes an empty string while a null location stays null.
  expect(await vehicle()).toEqual([['77', 'O%27N 1', '', 'Dunley%27s', null, '', '2S;2D;']])
  expect(await axles()).toEqual([
    ['77', 0, 'axle_steer', 2],
    ['77', 1, '', 2],
  ])
  // The fleet is requested after the first download only.
  expect((await asked()).map(({ path }) => path.split('/').at(-1))).toEqual([
    'GetVehicleDetails',
    'LoadFleetDetails',
    'GetVehicleDetails',
  ])
})

test('where and when a vehicle was inspected last stays until the server has heard of it', async () => {
  await rows(`insert into jobs (id, jobtypeid, vehicleid, status) values ('i', 5, 77, 9)`)
  await rows(`insert into cache_vehicledata (id, locationid, lastinspected) values ('77', 12, 'Here')`)
  const seen = () => rows('select vrm, locationid, lastinspected from cache_vehicledata')
  await answers(path, { ...record, locationId: 4, lastInspected: '2026' })
  await download(77)
  // With the job at status 9 the registration is updated, but location 12 and 'Here' stay. At
  // status 12 the server's values replace them.
  expect(await seen()).toEqual([['O%27N 1', 12, 'Here']])
  await rows('update jobs set status = 12')
  await download(77)
  expect(await seen()).toEqual([['O%27N 1', 4, '2026']])
})

test('a vehicle without a fleet is done at once; one that the server does not know is a failure', async () => {
  await answers(path, { ...record, fleetId: null }, null)
  await download(5)
  expect(await vehicle()).toHaveLength(1)
  await expect(download(5)).rejects.toThrow('The server has no vehicle 5')
  // An answer with vehicle id 0 counts as unknown, just like null, and must not overwrite the row
  // stored earlier.
  await answers(path, { ...record, vehicleId: 0, vrm: '' })
  await expect(download(5)).rejects.toThrow('The server has no vehicle 5')
  expect(await rows('select vrm from cache_vehicledata')).toEqual([['O%27N 1']])
})

test('axles are changed on the device once the server has taken them', async () => {
  await rows(`insert into cache_vehicledata (id, osvaxleconfig) values ('10001', '2S;')`)
  const axles = () => rows('select osvaxleconfig from cache_vehicledata')
  await control('answers', { path: '/KorvelAPI/UpdateVehicleOsvAxleConfig', status: 500, times: 1 })
  await expect(UpdateVehicleOsvAxleConfig(10_001, '2S;2D;')).rejects.toMatchObject({ status: 500 })
  expect(await axles()).toEqual([['2S;']])
  // The call resolves to a function that writes the layout through the connection it is given, so
  // the row is checked after that has run.
  const store = await UpdateVehicleOsvAxleConfig(10_001, '2S;2D;')
  await store(database)
  expect(await axles()).toEqual([['2S;2D;']])
})
