/*
 * Checks the last upload and the sign-out that follows it, against a simulated back office, the
 * upload queue and the device's stores. The upload tests fill the queue or the table of waiting
 * vehicles and look at whether uploadEverything reports that nothing is left. The sign-out tests
 * look at three things together: which log-out calls reached the server and in what order, whether
 * the van's data is still on the device, and whether the session token is gone. The warehouse
 * comes before the session ends, so its refusal must leave both van and token in place.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { device, session } from '@/device/stores'
import { CallFailed } from '@/server/failures'
import { itemTypes } from '@/upload/itemTypes'
import { keep, remove } from '@/upload/outcome'
import { duringUpload } from '@/upload/run'
import { countToHandle, Signout, uploadEverything, warehouseRefusalText } from './signOut'

/**
 * These are the five keys that a successful log-out at the warehouse removes. The depot is set
 * apart from them in beforeEach because it has to survive.
 */
const van = {
  currentVehicleReg: 'VN12ABC',
  employeeRef: 'E1',
  currentVehicleContainer: 'VAN1',
  currentWmsVehicleId: '3',
  wmsCurrentTransactionCount: '9',
}

beforeEach(() => {
  // Some tests replace handle on the shared itemTypes object; without this the replacement would
  // reach later tests.
  vi.restoreAllMocks()
  useBackOffice()
  for (const [key, value] of Object.entries({ ...van, depotId: '5' })) device.set(key as keyof typeof van, value)
})

const queue = (type = 'fitterStatus', held = 'false') =>
  rows('insert into uploadqueue (type, jobid, itemid, holdinqueue) values (?, 7, 1, ?)', type, held)
/**
 * Reduces the requests to the last part of their paths and keeps the log-outs, in the order in
 * which they were asked.
 */
const ended = async () =>
  (await asked()).map(({ path }) => path.split('/').at(-1)).filter(path => /log-?out/i.test(path!))

// Three rows are written but 2 is expected: the queue item and its pending_newjobs row are the
// same job, and the vehicle is the second thing to handle.
test('a job made on the device is one to handle, not two', async () => {
  await queue('PendingNewJob')
  await rows(`insert into pending_newjobs (id) values ('4fb1')`)
  await rows(`insert into pending_newvehicles (id) values ('T4')`)
  expect(await countToHandle()).toBe(2)
})

test('the last upload takes what was held, after the one under way', async () => {
  const handle = vi.spyOn(itemTypes.fitterStatus, 'handle').mockResolvedValue(remove())
  await queue('fitterStatus', 'true')
  let end = () => {}
  // Occupies the upload until end is called, since the promise's resolver is stored there. The 20
  // milliseconds give the last upload time to start too early, if it could.
  const underWay = duringUpload(() => new Promise<void>(done => (end = done)))
  const last = uploadEverything()
  await new Promise(passed => setTimeout(passed, 20))
  expect(handle).not.toHaveBeenCalled()
  end()
  await underWay
  expect([await last, handle.mock.calls.length]).toEqual([true, 1])
})

test('what another run has sent meanwhile needs no upload', async () => {
  expect(await uploadEverything()).toBe(true)
  expect(await asked()).toEqual([])
})

// The first run keeps the item and gives false, the second removes it and gives true. Job 7 still
// has synced 'false' then, which shows that the result depends on what waits and not on that
// column.
test('it is complete when nothing waits, though a job that was given up is not synced', async () => {
  vi.spyOn(itemTypes.fitterStatus, 'handle').mockResolvedValueOnce(keep).mockResolvedValue(remove())
  await rows(`insert into jobs (id, status, synced) values ('7', 9, 'false')`)
  await queue()
  expect([await uploadEverything(), await uploadEverything()]).toEqual([false, true])
})

// The vehicle is held, so the run has to release it before it can meet the 503. Once refusals
// stands at 2, the same answer no longer keeps the upload incomplete.
test('it is not complete while a new vehicle waits, until the server has refused it again', async () => {
  await control('answers', { path: '/TabletAPI/CreateVehicle', status: 503 })
  await rows(`insert into pending_newvehicles (id, vrm, fleetid, holdinqueue) values ('T4', 'NEW 1', 100, 'true')`)
  expect(await uploadEverything()).toBe(false)
  await rows('update pending_newvehicles set refusals = 2')
  expect(await uploadEverything()).toBe(true)
})

// Renaming the table makes a statement throw, which uploadEverything turns into false. The second
// run proves that the failure did not leave duringUpload occupied.
test('a statement that fails leaves the upload incomplete, and the next can run', async () => {
  await rows('alter table pending_newvehicles rename to gone')
  expect(await uploadEverything()).toBe(false)
  await rows('alter table gone rename to pending_newvehicles')
  expect(await uploadEverything()).toBe(true)
})

test('the van is logged out before the fitter, and forgotten but for its depot', async () => {
  await Signout(liveStock, false)
  expect(await ended()).toEqual(['LiveStockLogout', 'KorvelTabletUserLogout'])
  expect(Object.keys(van).map(key => device.get(key as keyof typeof van))).toEqual([null, null, null, null, null])
  expect([device.get('depotId'), session.get('sessiontoken')]).toEqual(['5', null])
  expect(await rows('select file, description, details, errorcode from log')).toEqual([
    ['home', 'WMS Logout', '%22Vehicle Reg: VN12ABC%22', 0],
  ])
})

// CompanyHasLiveStock alone does not satisfy usesLiveStock, so the warehouse is not asked and the
// van's keys stay. The failed log-out of the user is swallowed after the session has already
// ended.
test('without live stock the van stays, and a server that does not answer keeps nobody', async () => {
  await control('answers', { path: '/TabletAPI/KorvelTabletUserLogout', status: 500 })
  await Signout({ CompanyHasLiveStock: true }, false)
  expect(await ended()).toEqual(['KorvelTabletUserLogout'])
  expect([device.get('currentVehicleReg'), session.get('sessiontoken')]).toEqual(['VN12ABC', null])
})

// Without an answer the user's log-out is simply given up, as the session is over by then. The
// warehouse's silence counts as a refusal with status 0, thrown before van or session are touched.
test.each([
  ['/TabletAPI/KorvelTabletUserLogout', null, null],
  ['/LiveStockAPI/LiveStockLogout', 'Error 0: Unable to connect to server!', 'VN12ABC'],
])('%s without an answer ends the sign-out after 10 seconds', async (path, told, van) => {
  await control('answers', { path, delay: 10_000_000 })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Both outcomes are handled at once, so a rejection while the clock is moved does not go
  // unhandled.
  const ended = Signout(liveStock, false).then(
    () => null,
    (refusal: CallFailed) => warehouseRefusalText(refusal),
  )
  // The request must be under way before the clock moves; otherwise its time limit might not have
  // started yet.
  await vi.waitFor(async () => expect((await asked()).at(-1)?.path).toBe(path))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await ended).toBe(told)
  vi.useRealTimers()
  expect(device.get('currentVehicleReg')).toBe(van)
  expect(session.get('sessiontoken') === null).toBe(van === null)
})

// Message is what the fitter reads, not ExceptionMessage. An answer without a body has no Message,
// so the text comes from stockFailureText.
test.each([
  [500, { Message: 'The van is locked.', ExceptionMessage: 'at Van.LogOut' }, 'Error 500: The van is locked.'],
  [0, undefined, 'Error 0: Unable to connect to server!'],
])('a warehouse that answers %s keeps the fitter signed in', async (status, body, told) => {
  await control('answers', { path: '/LiveStockAPI/LiveStockLogout', status, body })
  const refusal = (await Signout(liveStock, false).catch((error: unknown) => error)) as CallFailed
  expect(warehouseRefusalText(refusal)).toBe(told)
  expect([await ended(), device.get('currentVehicleReg')]).toEqual([['LiveStockLogout'], 'VN12ABC'])
  expect(session.get('sessiontoken')).not.toBeNull()
})

// A waiting stock movement still needs the van, so the warehouse is not asked at all. With another
// item it is asked, but its 500 is swallowed, and the van's keys stay because they are removed
// only after WmsLogout succeeds.
test.each([
  ['LiveStockTransaction', ['KorvelTabletUserLogout']],
  ['status', ['LiveStockLogout', 'KorvelTabletUserLogout']],
])('the way out leaves all as it is: with a %s waiting the server hears of %s', async (type, heard) => {
  await control('answers', { path: '/LiveStockAPI/LiveStockLogout', status: 500 })
  await queue(type)
  await Signout(liveStock, true)
  expect(await ended()).toEqual(heard)
  expect([device.get('currentVehicleReg'), session.get('sessiontoken')]).toEqual(['VN12ABC', null])
  expect(await rows('select type from uploadqueue')).toEqual([[type]])
})
