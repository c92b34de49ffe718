import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { AddNewVehicleToUploadQueue } from './newVehicles'

test('a new vehicle waits under the number after the highest', async () => {
  const vehicle = { vrm: `O'N 1`, fleetId: 4, fleetNumber: '', isTrailer: true, make: 'Strand' }
  expect(await AddNewVehicleToUploadQueue(vehicle)).toBe('T1')
  await rows(`insert into pending_newvehicles (id) values ('T10'), ('T9')`)
  expect(await Promise.all([AddNewVehicleToUploadQueue(vehicle), AddNewVehicleToUploadQueue(vehicle)])).toEqual(['T11', 'T12'])
  expect(await rows(`select id, vrm, fleetid, fleetnumber, istrailer, make, holdinqueue from pending_newvehicles where id = 'T12'`))
    .toEqual([['T12', 'O%27N 1', 4, '', 'true', 'Strand', 'false']])
})
