// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp } from 'vue'
import { expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { session } from '@/device/stores'
import { setCurrentVehicle } from '@/vehicles/current'
import WheelPosition from './WheelPosition.vue'

test('photos of a wheel that is left without work go with it', async () => {
  vi.stubGlobal('scrollTo', () => {})
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }))
  useBackOffice()
  session.set('currentjobid', '7')
  session.set('currentwheelpos', 'A1')
  setCurrentVehicle({ vehicleId: '3', vrm: 'A 1', make: null, fleetId: 4, fleetNumber: null, axles: [], wheelPositions: ['A1', 'B1'] })
  await rows(`insert into jobs (id, jobtypeid, status, vehicleid) values ('7', 1, 8, '3')`)
  await rows(`insert into photos (jobid, position, type) values ('7', 'A1', 'Damage'), ('7', 'B1', 'Damage')`)
  const app = createApp(WheelPosition).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
  await vi.waitFor(() => document.querySelector<HTMLElement>('#all.shown #button_cancel')!.click(), 10_000)
  await vi.waitFor(() => expect(page.value.screen).toBe('job-main'), 10_000)
  expect(await rows('select position from photos')).toEqual([['B1']])
  app.unmount()
})
