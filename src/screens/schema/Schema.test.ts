// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { found, press, show } from '~test/page'
import { page } from '@/device/page'
import { session } from '@/device/stores'
import { axlesOf } from '@/vehicles/axleConfig'
import { setCurrentVehicle } from '@/vehicles/current'
import Schema from './Schema.vue'

const axles = () => document.querySelectorAll('.editbutton').length
/**
 * Polls, since the draft need not be stored yet when the click returns. A row is an array of its
 * columns, so one stored draft reads as [[json]].
 */
const areKept = (list: unknown) =>
  vi.waitFor(async () => expect(await rows(`select value from drafts where field = 'list'`)).toEqual(list))

async function open(vehicleId: string) {
  const vehicle = {
    vehicleId,
    vrm: 'AB1',
    make: null,
    fleetId: 4,
    fleetNumber: null,
    wheelPositions: ['A1', 'B1', 'B2', 'A2'],
  }
  setCurrentVehicle({ ...vehicle, axles: axlesOf('2S;2D;') })
  show(Schema)
  await found('#all.shown')
}

beforeEach(async () => {
  page.value = { screen: 'schema', visit: 1 }
  session.set('currentjobid', '7')
  await rows(`insert into jobs (id, vehicleid) values ('7', '88')`)
})

test('axles that are not saved yet outlive the page, for their vehicle; a new one never passes for one that went', async () => {
  await open('88')
  document.querySelectorAll<HTMLElement>('.removebutton')[1]!.click()
  await vi.waitFor(() => expect(axles()).toBe(1))
  await areKept([['[{"id":0,"axleType":"axle_steer","numWheels":2}]']])

  // The job is still 7 and only the vehicle is another, so two axles here mean that the draft of
  // 88 is not applied to 89. Back at 88, the one axle that was left returns.
  await open('89')
  expect(axles()).toBe(2)
  await open('88')
  expect(axles()).toBe(1)
  await press('#button_addaxle')
  await press('#axletype_drive')
  await press('#numberoftyres_2')
  await press('#button_axle_add')
  // The stored axles had ids 0 and 1, and 1 was removed. The counter outlives the page with the
  // list, so the new axle gets 2. With id 1 at place 1 it would pass for the removed axle.
  await areKept([['[{"id":0,"axleType":"axle_steer","numWheels":2},{"id":2,"axleType":"axle_drive","numWheels":2}]']])

  await press('#button_cancel')
  await vi.waitFor(() => expect(page.value.screen).toBe('job-main'))
  expect(await rows('select field from drafts')).toEqual([])
})
