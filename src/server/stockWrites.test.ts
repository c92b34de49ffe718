/*
 * Runs the warehouse writes against a fake back office and checks the requests it received, the
 * count kept on the device and the log. A table takes each write through one success and one 409.
 * The other tests cover a count that can't be read, calls that must send nothing, and writes
 * started together. The setup before each test gives the device a count that differs from the
 * warehouse's, so a write that used the device's own would show.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { setCompany } from '~test/fitter'
import { device, session } from '@/device/stores'
import * as writes from './stockWrites'

const settings = (companyHas = true) => setCompany({ CompanyHasLiveStock: companyHas, LocationHasLiveStock: true })

beforeEach(() => {
  useBackOffice()
  // The plus sign shows how the token travels: written straight into an address it is read back as
  // a space, "T 1", while an encoded field keeps "T+1".
  session.set('sessiontoken', 'T+1')
  device.set('currentWmsVehicleId', '301')
  device.set('wmsCurrentTransactionCount', '7')
  settings()
})

interface Asked {
  path: string
  query: object
  body: object | null
}
const asked = () => control<Asked[]>('requests')
const countPath = '/LiveStockAPI/GetVehicleTransactionCount'
const stored = () => device.get('wmsCurrentTransactionCount')

/**
 * Form fields arrive as text, so the numbers 5 and 9 are expected as strings.
 */
const inAddress = { query: { token: 'T 1' }, body: { ItemId: '5', TransactionCount: '9' } }
/**
 * The caller's own count of 7 must lose: the write puts the warehouse's count over it, so 9 goes
 * out.
 */
const item = { ItemId: 5, TransactionCount: 7 }

// Each row has the endpoint, the name its failure is logged under, the call, the request expected,
// the server's reply and what the caller gets.
test.each<[string, string, () => Promise<unknown>, Omit<Asked, 'path'>, unknown, unknown]>([
  ['MoveItem', 'MoveItem', () => writes.MoveItem(item), inAddress, true, true],
  ['LoadItem', 'LoadItem', () => writes.LoadItem(item), inAddress, '88', 88],
  ['UnloadItem', 'UnloadItem', () => writes.UnloadItem(item), inAddress, true, true],
  [
    'MoveItemByRequest',
    'MoveItemByRequestIdDirect',
    () => writes.MoveItemByRequestIdDirect({ ItemId: 5 }),
    inAddress,
    true,
    true,
  ],
  [
    'UpdateWheelPosition',
    'UpdateLiveStockWheelPosition',
    () => writes.UpdateLiveStockWheelPosition(item),
    inAddress,
    true,
    true,
  ],
  ['MoveAddOnItem', 'MoveAncillaryItem', () => writes.MoveAncillaryItem(item), inAddress, '88', 88],
  // It says that this is done, and nothing of an item with the number 1.
  ['MoveAddOnItem', 'MoveAncillaryItem', () => writes.MoveAncillaryItem(item), inAddress, true, undefined],
  ['DeleteAddOnItem', 'DeleteAncillaryItem', () => writes.DeleteAncillaryItem(item), inAddress, true, true],
  ['CreateCasingItem', 'CreateCasing', () => writes.CreateCasing(item), inAddress, null, null],
  [
    'CompleteInvoice',
    'CompleteInvoice',
    () => writes.CompleteInvoice('4', 2),
    { query: { token: 'T 1' }, body: { VantroID: '4', TransactionCount: '9' } },
    true,
    undefined,
  ],
  [
    'AcceptInvoice',
    'AcceptInvoice',
    () => writes.AcceptInvoice('4', null),
    { query: {}, body: { Token: 'T+1', JobId: '4', TransactionCount: '9' } },
    true,
    undefined,
  ],
  [
    'RejectLiveStockInvoice',
    'RejectInvoice',
    () => writes.RejectInvoice('4', 1),
    { query: {}, body: { Token: 'T+1', JobId: '4', VehicleId: '301', TransactionCount: '9' } },
    true,
    undefined,
  ],
])(
  '%s goes out with the count that the warehouse has just given',
  async (path, location, write, sent, reply, answer) => {
    path = `/LiveStockAPI/${path}`
    await answers(countPath, '9')
    await answers(path, reply)
    expect(await write()).toEqual(answer)
    expect((await asked()).map(({ path, query, body }) => ({ path, query, body }))).toEqual([
      { path: countPath, query: { token: 'T+1', vehicleId: '301' }, body: null },
      { path, ...sent },
    ])
    // One past the count that was sent: 9 + 1, not 7 + 1.
    expect(stored()).toBe('10')
    await control('answers', { path, status: 409 })
    // The count is read afresh and is still 9; the error carries it, which tells a refused write
    // from one never sent.
    await expect(write()).rejects.toMatchObject({ status: 409, count: 9 })
    expect(stored()).toBe('10')
    expect(await rows('select location, errorcode from log')).toEqual([[location, 409]])
  },
)

test('without a count nothing is sent', async () => {
  await control('answers', { path: countPath, status: 500 })
  await expect(writes.MoveItem(item)).rejects.toMatchObject({ status: 500, count: null })
  expect((await asked()).map(({ path }) => path)).toEqual([countPath])
  expect(stored()).toBe('7')
})

test('an invoice is told of only where stock is in use', async () => {
  // The job type may be a number or text, since it is converted before it is compared.
  for (const jobType of [4, 5, '4']) await writes.CompleteInvoice('4', jobType)
  settings(false)
  // Job type 1 does have an invoice, so only the company's setting holds this call back.
  await writes.AcceptInvoice('4', 1)
  expect(await asked()).toEqual([])
  expect(stored()).toBe('7')
})

test('no two writes go out with the same count, whoever sends them; a failure holds nobody up', async () => {
  useBackOffice()
  // The delay keeps the first write open while the others are already asked for; without turns
  // they would read the count too early.
  await control('answers', { path: '/LiveStockAPI/MoveItem', delay: 20, times: 1 })
  await control('answers', { path: '/LiveStockAPI/DeleteAddOnItem', status: 500, times: 1 })
  const taken = { ItemId: 10_003, VantroID: 50_001, VehicleId: 301 }
  const ended = await Promise.allSettled([
    writes.MoveItem(taken),
    writes.DeleteAncillaryItem({ itemId: 1 }),
    writes.UpdateLiveStockWheelPosition({ ...taken, WheelPosition: 'A1' }),
  ])
  expect(ended.map(({ status }) => status)).toEqual(['fulfilled', 'rejected', 'fulfilled'])
  // The last write went out with 42, so the first one was counted and the failed one was not.
  expect(stored()).toBe('43')
})
