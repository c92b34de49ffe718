// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { setVehicle } from '~test/fitter'
import { close, found, press, show, type } from '~test/page'
import { page } from '@/device/page'
import { session } from '@/device/stores'
import { forgetIds } from '@/database/presentIds'
import { UpdateVehicleId_All } from '@/jobs/ids'
import { chosenVehicle } from '@/vehicles/current'
import ChangeVehicle from './ChangeVehicle.vue'

/**
 * Reads the registration that the page displays, or null where the label is absent.
 */
const chosen = () => document.querySelector('#label_selected_regnumber')?.textContent ?? null

test('the vehicle that was chosen outlives the page, unless the device no longer has it', async () => {
  page.value = { screen: 'changevehicle', visit: 1 }
  session.set('currentjobid', '7')
  await rows(
    `insert into cache_vehicledata (id, vrm, fleetid, companyid, osvaxleconfig) values ('88', 'OLD 1', 4, 3, '2S;'), ('T1', 'NEW 1', 4, 3, '2S;')`,
  )
  // The job starts on vehicle 88, so T1 can only come from the fitter's choice.
  await rows(`insert into jobs (id, vehicleid) values ('7', '88')`)
  setVehicle({ vehicleId: '88', vrm: 'OLD 1' })
  show(ChangeVehicle)
  await found('#all.shown')
  await press('#btn_new_search_vehicle')
  // Typed in lower case, while the stored registration is 'NEW 1'.
  type(await found<HTMLInputElement>('#input_newsearch_reg'), 'new 1')
  await press('#button_newsearch_reg')
  await press('.holder')
  await vi.waitFor(() => expect(chosenVehicle()?.vehicleId).toBe('T1'))
  // The draft must be in the database before the next step, which takes away the copy in the
  // session.
  await vi.waitFor(async () => expect(await rows('select field from drafts')).toEqual([['chosen']]))

  // From here only the stored draft can tell the page which vehicle was chosen.
  session.remove('chosenVehicleDetails')
  show(ChangeVehicle)
  await vi.waitFor(() => expect([chosen(), chosenVehicle()?.vehicleId]).toEqual(['NEW 1', 'T1']))

  // The server makes the vehicle, and another one gets the number, before the page comes back.
  close()
  session.remove('chosenVehicleDetails')
  // The chosen vehicle goes from T1 to 10200, and the draft has to follow it.
  await UpdateVehicleId_All('T1', '10200')
  forgetIds()
  // T1 now belongs to a different vehicle. A draft that still held the old id would bring up
  // 'OTHER 1'.
  await rows(`insert into cache_vehicledata (id, vrm, fleetid) values ('T1', 'OTHER 1', 4)`)
  show(ChangeVehicle)
  await vi.waitFor(() => expect([chosen(), chosenVehicle()?.vehicleId]).toEqual(['NEW 1', '10200']))

  // With the row gone, the draft points to nothing, and the page must open without a choice
  // instead of failing.
  await rows(`delete from cache_vehicledata where id = '10200'`)
  show(ChangeVehicle)
  await found('#all.shown')
  expect([chosen(), chosenVehicle()]).toEqual([null, null])
})
