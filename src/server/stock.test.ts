/*
 * Runs the stock calls against a simulated back office and checks what they send, give back, store
 * and log. A test lines up answers for a path, makes the calls in the same order, and then looks
 * at the requests, the device store or the log table. The order of calls matters, since each call
 * uses up the next answer. The last table needs no server: it builds failures by hand and checks
 * the text shown for them.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { CallFailed, NoList, type FailedRequest } from './failures'
import * as stock from './stock'

// The arrow function returns the result of useBackOffice, so if that is a promise, vitest waits
// for it before the test starts.
beforeEach(() => useBackOffice())

/**
 * Gives each entry as a pair of location and error code, the shape that the expectations below
 * compare with.
 */
const log = () => rows('select location, errorcode from log')
/**
 * "as const" keeps the keys as literals, so that device.get accepts them where it takes known keys
 * only.
 */
const van = ['employeeRef', 'currentVehicleContainer', 'depotId', 'currentWmsVehicleId'] as const
const heldVan = () => van.map(key => device.get(key))

// Three logins in turn: one that names a van, one answered by null, and one refused with 401.
test('the van that has signed in is kept; a refusal, or an answer that names none, leaves it', async () => {
  const path = '/LiveStockAPI/LiveStockLogin'
  await answers(path, { Employee: 'E7', VehicleContainer: 'VAN 12', DepotId: 12, VehicleId: 31 }, null)
  await stock.LiveStockLogin('VN12 ABC')
  expect((await asked())[0]).toMatchObject({ method: 'GET', path, query: { vanVrm: 'VN12 ABC' } })
  await expect(stock.LiveStockLogin('VN99 XYZ')).rejects.toThrow(CallFailed)
  await control('answers', { path, status: 401 })
  await expect(stock.LiveStockLogin('VN99 XYZ')).rejects.toMatchObject({ status: 401 })
  // Read after both failures, so it shows that neither has overwritten the first van. The ids 12
  // and 31 were sent as numbers but come back from the store as text.
  expect(heldVan()).toEqual(['E7', 'VAN 12', '12', '31'])
  expect(await log()).toEqual([])
})

test.each([
  [
    'GetAllItemsByContainer',
    () => stock.GetAllItemsByContainer('VAN 12'),
    { depotId: '12', containerName: 'VAN 12' },
    'GetAllItemsByContainer',
  ],
  [
    'GetAllItemsByContainer',
    () => stock.GetAllItemsByContainerAndDepot('R1', '14'),
    { depotId: '14', containerName: 'R1' },
    'GetAllItemsByContainer',
  ],
  [
    'GetItemsByContainer',
    () => stock.GetItemsByContainer('R1', 14),
    { depotId: '14', containerName: 'R1' },
    'GetItemsByContainer',
  ],
  ['GetAddOnItems', stock.GetAncillaryStockItemsFromWms, {}, null],
  ['GetCasingSizes', stock.GetWmsCasingStockIds, {}, 'GetWmsCasingStockIds'],
  ['GetCasingDestinationIds', stock.GetWmsCasingDestinations, {}, 'GetWmsCasingDestinations'],
  ['GetAllCustomers', stock.GetOstivCustomerDetails, {}, 'GetOstivCustomerDetails'],
])('%s answers a list, or fails', async (name, get: () => Promise<unknown>, query, location) => {
  // The first answer is a list and the second an object with a message, so the second call must
  // fail although the request itself went through.
  const path = `/LiveStockAPI/${name}`
  // The first case passes no depot, so its expected depotId of '12' can come only from the store.
  // The next two pass 14 and must not be given the stored one.
  device.set('depotId', '12')
  await answers(path, [5], { Message: 'Busy' })
  expect(await get()).toEqual([5])
  expect(await asked()).toMatchObject([{ path, query }])
  await expect(get()).rejects.toThrow(CallFailed)
  await control('answers', { path, status: 500 })
  await expect(get()).rejects.toMatchObject({ status: 500 })
  // Entries with code 0 are left out. What remains is 200 for the object that was no list and 500
  // for the server error. A case whose location is null must leave no such entry.
  expect((await log()).filter(([, code]) => code !== 0)).toEqual(
    location
      ? [
          [location, 200],
          [location, 500],
        ]
      : [],
  )
})

// The same null answer is a CallFailed for the van's stock and a NoList for the add-on items, so
// callers can tell the two apart.
test('null is no stock of the van, and of a short list it leaves the stored one; no content is an empty van', async () => {
  await answers('/LiveStockAPI/GetAllItemsByContainer', null)
  await answers('/LiveStockAPI/GetAddOnItems', null)
  await expect(stock.GetAllItemsByContainer('VAN 12')).rejects.toThrow(CallFailed)
  await expect(stock.GetAncillaryStockItemsFromWms()).rejects.toThrow(NoList)
  // Status 204 has no body, and here it means an empty list, in contrast to the null above.
  await control('answers', { path: '/LiveStockAPI/GetAllItemsByContainer', status: 204 })
  expect(await stock.GetAllItemsByContainer('VAN 12')).toEqual([])
})

test("the van's transaction count, where no value is not 0", async () => {
  device.set('currentWmsVehicleId', '31')
  // 0 comes first because a test for truth in the code would wrongly reject it. The null and the
  // empty text must not turn into 0, which Number() would make of both.
  await answers('/LiveStockAPI/GetVehicleTransactionCount', 0, 41, null, '')
  // The awaits inside the array run one after the other, so the answers 0 and 41 arrive in that
  // order.
  expect([await stock.GetVehicleTransactionCount(), await stock.GetVehicleTransactionCount()]).toEqual([0, 41])
  expect((await asked())[0]!.query).toEqual({ vehicleId: '31' })
  await expect(stock.GetVehicleTransactionCount()).rejects.toThrow(CallFailed)
  await expect(stock.GetVehicleTransactionCount()).rejects.toThrow(CallFailed)
})

test.each([
  ['ContainerExists', () => stock.CheckContainerExists('R1', 14)],
  ['IsWmsAcceptanceSet', () => stock.IsWmsAcceptanceSet('50001')],
])('%s is answered by yes or no; all else is no answer', async (name, ask) => {
  // Flags sent as text count in any case, so 'True' is yes and 'false' is no, though a non-empty
  // text would be truthy. Null and empty text reject and do not pass for no.
  await answers(`/LiveStockAPI/${name}`, true, 'false', 'True', null, '')
  expect([await ask(), await ask(), await ask()]).toEqual([true, false, true])
  await expect(ask()).rejects.toThrow(CallFailed)
  await expect(ask()).rejects.toThrow(CallFailed)
})

const unheard = 'Unable to connect to server!'

// A Message in the body is shown whatever the status, so 503 with one gives its text, while 502
// with HTML gives the general sentence. Plain text after a 400 is shown behind its status. Status
// 0 and an unreadable answer with status 200 also give the general sentence.
test.each<[string, Partial<FailedRequest>]>([
  ['No such van', { responseText: '{"Message":"No such van"}' }],
  ['No such van Try again', { responseText: '{"Message":"No such van","ExceptionMessage":"Try again"}' }],
  ['Closed for the night', { status: 503, responseText: '{"Message":"Closed for the night"}' }],
  ['Not Found - null', { statusText: 'Not Found', responseText: 'null' }],
  ['400 - No such van', { responseText: 'No such van' }],
  [unheard, { kind: 'timeout', status: 0 }],
  [unheard, { status: 0 }],
  [unheard, { status: 502, statusText: 'Bad Gateway', responseText: '<html>' }],
  [unheard, { kind: 'parsererror', status: 200, responseText: '<!doctype html>' }],
  [unheard, { kind: 'parsererror', status: 200, responseText: 'null' }],
])('a failure is shown as %s: %j', (text, request) => {
  // The case is spread last, so it overrides the defaults. One that gives only a responseText is
  // thus a 400 of kind 'error'.
  const failure = new CallFailed({ kind: 'error', status: 400, statusText: '', responseText: '', ...request })
  expect(stock.stockFailureText(failure)).toBe(text)
})
