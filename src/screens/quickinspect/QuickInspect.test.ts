// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { setVehicle } from '~test/fitter'
import { found, press, show } from '~test/page'
import { session } from '@/device/stores'
import QuickInspect from './QuickInspect.vue'

test('on a tablet a ticked follow-up shows at once what is to be said of it', async () => {
  useBackOffice()
  session.set('currentjobid', '7')
  setVehicle({ vehicleId: '3', vrm: 'A 1', wheelPositions: ['A1', 'B1'] })
  await rows(`insert into jobs (id, jobtypeid, status, vehicleid) values ('7', 1, 8, '3')`)
  show(QuickInspect)
  await press('#all.shown #checkbox_followupworkrequired_B1')
  await found('#select_worktodo_B1')
  // This is checked once the choice for B1 has appeared, so its absence at A1 cannot come from a
  // page that is still being drawn. Ticking one wheel must not open the choice at another.
  expect(document.querySelector('#select_worktodo_A1')).toBeNull()
})
