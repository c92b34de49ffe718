/*
 * Checks what the details dialog is given for a job and how a change of vehicle is prepared, both
 * with and without the server. LoadDetails turns the server's work items into rows for the dialog,
 * or falls back to the device's copy, or names the hindrance. prepareVehicleChange finds the job's
 * vehicle and leaves it in the session for the next screen. The answers set for the details path
 * drive both, while a heartbeat with status 0 puts them offline.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { currentVehicle } from '@/vehicles/current'
import { session } from '@/device/stores'
import { prepareVehicleChange } from './changeVehicle'
import { LoadDetails } from './details'

const path = '/TabletAPI/GetJobDetails_ForJobId'
const item = (WorkItemId: number, WorkItemTypeId: number, over: object = {}) => ({
  WorkItemId,
  WorkItemTypeId,
  ParentWorkItemId: 0,
  ...over,
})
const job = (over: object) => ({
  jobId: 7,
  fleetName: 'Marlow',
  vehicleVRM: 'AB12',
  externalJobId: null,
  workItemList: [],
  ...over,
})

beforeEach(async () => {
  useBackOffice()
  // The third value sorts the types: 1 is work on a tyre, 3 a service and 2 goods. The test below
  // relies on this split.
  await rows(
    `insert into cache_workitemtypes values (1, 'Tyre%27s fit', 1), (9, 'Balance', 3), (10, 'Turn', 3), (17, 'Valve', 2)`,
  )
})

test('the work at each wheel has the services and goods that belong to it', async () => {
  const supplied = (id: number, type: number, parent: number, WorkItemType_Display: string) =>
    item(id, type, { ParentWorkItemId: parent, WorkItemType_Display })
  // Item 11 comes before its parent 1 and must still be found. Item 14 belongs to wheel 3, which
  // is marked DELETE, so both vanish; item 4 has a type that is not in the table and is left out
  // too.
  await answers(
    path,
    job({
      jobTypeId: 6,
      externalJobId: 'EX/7',
      workItemList: [
        supplied(11, 9, 1, 'Balance'),
        item(1, 1, { WheelPosition: 'a1', TyreSize_Display: '295/80', TyreBrand_Display: 'null', Comments: 'Soft' }),
        supplied(12, 10, 1, 'Turn'),
        supplied(13, 17, 1, 'Valve'),
        supplied(14, 17, 3, 'Valve'),
        item(2, 1),
        item(3, 1, { WheelPosition: 'DELETE' }),
        item(4, 99),
      ],
    }),
  )
  // What a wheel shows when nothing is known. The text 'null' in the brand of item 1 counts as
  // nothing as well.
  const plain = { size: 'NONE', brand: 'NONE', pattern: 'NONE', services: [], goods: [], comments: '' }
  expect(await LoadDetails('7', true)).toEqual({
    dialog: 'modal_details',
    jobId: '7',
    heading: 'ScheduledWork',
    fleetName: 'Marlow',
    registration: 'AB12',
    externalJobId: 'EX/7',
    canAccept: false,
    work: [
      {
        ...plain,
        wheelPosition: 'A1',
        tyre: "Tyre's fit",
        size: '295/80',
        services: ['Balance', 'Turn'],
        goods: ['Valve'],
        comments: 'Soft',
      },
      { ...plain, wheelPosition: '', tyre: "Tyre's fit" },
    ],
  })
})

// A null status means that the device has no row for the job. Status 26 leaves the job open to
// acceptance although 25 does not, so a plain comparison of numbers would be wrong.
test.each([
  [1, true],
  [4, false],
  [25, false],
  [26, true],
  [null, true],
])('supplies of a job that is here in status %s: accept %s', async (status, canAccept) => {
  await answers(path, job({ jobTypeId: 3, workItemList: [item(1, 24, { TyreSize_Display: '295/80', Quantity: 2 })] }))
  if (status) await rows(`insert into jobs (id, status) values ('7', ?)`, status)
  // Missing texts are empty here, not 'NONE' as for wheels, and the quantity 2 becomes text. Type
  // 24 is not in the table of types, yet the item is listed.
  expect(await LoadDetails('7', false)).toEqual({
    dialog: 'modal_supplyonly_details',
    jobId: '7',
    fleetName: 'Marlow',
    canAccept,
    supplies: [{ size: '295/80', brand: '', pattern: '', quantity: '2', serialNumber: '' }],
  })
})

test("without the server's answer the device tells what it knows, but not of a job that is refused", async () => {
  await control('answers', { path, status: 503 })
  expect(await LoadDetails('7', false)).toBe('notDownloaded')
  await rows(`insert into jobs (id, jobtypeid, vehiclevrm) values ('7', 1, 'O%27N')`)
  // The row has neither fleet nor status, which gives 'Unknown' and a job that can be accepted.
  // Work items come only from the server.
  expect(await LoadDetails('7', false)).toMatchObject({
    heading: 'Breakdown',
    fleetName: 'Unknown',
    registration: "O'N",
    work: [],
    canAccept: true,
  })
  await control('answers', { path, status: 403 })
  // A refusal is an answer, so the device's copy must not be shown in its place.
  expect(await LoadDetails('7', false)).toBe('notAllocated')
  await asked()
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
  expect(await LoadDetails('7', false)).toMatchObject({ heading: 'Breakdown' })
  // The one request is the heartbeat: without a connection the details are not asked for, and the
  // refusal set above does not come into play.
  expect(await asked()).toHaveLength(1)
})

test('the fitter waits 10 s for the details of a job that the device has', async () => {
  await rows(`insert into jobs (id, jobtypeid) values ('7', 1)`)
  await control('answers', { path, delay: 60_000 })
  // Only setTimeout is faked, and before LoadDetails starts, so that its time limit runs on the
  // fake clock.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const details = LoadDetails('7', true)
  // The clock may move only after the request has gone out; moved earlier, it could pass before
  // the limit is set.
  await vi.waitFor(async () => expect((await asked()).at(-1)?.path).toBe(path))
  await vi.advanceTimersByTimeAsync(10_000)
  vi.useRealTimers()
  expect(await details).toMatchObject({ heading: 'Breakdown' })
})

test("a change of vehicle begins with the server's vehicle of the job; offline with the device's", async () => {
  await rows(
    `insert into cache_vehicledata (id, vrm, osvaxleconfig) values ('5', 'O%27N 5', '2S;4D;'), ('6', 'SIX', 'NULL')`,
  )
  await rows(`update settings set value = 'alpha' where id = 'wheelpositionorder'`)
  await rows(`insert into jobs (id, vehicleid) values ('7', 6)`)
  // The two answers are used in turn. Vehicle 5 is in the cache and vehicle 4 is not, while the
  // device's own row names vehicle 6.
  await answers(path, job({ jobTypeId: 1, vehicleId: 5 }), job({ jobTypeId: 1, vehicleId: 4 }))
  expect(await prepareVehicleChange('7')).toBe(true)
  expect([session.get('currentjobid'), session.get('previousPage')]).toEqual(['7', 'jobstodo'])
  // The axles '2S;4D;' give two positions on A and four on B.
  expect(currentVehicle()).toMatchObject({
    vehicleId: '5',
    vrm: "O'N 5",
    wheelPositions: ['A1', 'A2', 'B1', 'B2', 'B3', 'B4'],
  })
  // The server's vehicle 4 counts even though the device could offer 6, so the change is refused.
  expect(await prepareVehicleChange('7')).toBe(false)
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
  expect(await prepareVehicleChange('7')).toBe(true)
  expect(currentVehicle()).toMatchObject({ vehicleId: '6', axles: [], wheelPositions: [] })
  // Offline, a job that the device does not have leads to no vehicle at all.
  expect(await prepareVehicleChange('8')).toBe(false)
})

test('a job that has no vehicle yet can be given one', async () => {
  await answers(path, job({ jobTypeId: 1, vehicleId: 0, vehicleVRM: "O'N 9", fleetId: 4 }))
  // No vehicle row is inserted here: ZeroVehicleIdCheck has to run before the lookup, so that id 0
  // finds a vehicle with the job's registration and fleet.
  expect(await prepareVehicleChange('7')).toBe(true)
  expect(currentVehicle()).toMatchObject({ vehicleId: '0', vrm: "O'N 9", fleetId: 4 })
})
