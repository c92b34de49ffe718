/*
 * Checks that the warehouse makes each valve and each casing once, whatever becomes of the call
 * that asks for it. A test queues work on the device, lets onNextCall spoil one call in the way
 * that a fate describes, and uploads again until both sides should agree. It then compares the
 * warehouse's items with the device's rows, and expects an empty queue and no prompts. A request
 * that is delayed passes from one attempt to the next through the shared variable `late`.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { hold } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { upload } from '~test/upload'
import { jobId, useVan } from '~test/van'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { markJobRejected } from '@/jobs/rejection'
import { SaveJobDetailsLocally } from '@/jobs/saveLocally'
import { LoadJobDetails } from '@/server/jobs'
import { GetAllItemsByContainerAndDepot } from '@/server/stock'
import { InsertMultipleAncillaryItems } from '@/stock/addOnItems'
import { UpdateWMSWheelPositions } from '@/stock/positions'
import { InsertQueuedCasing, type RemovedCasing } from '@/stock/queuedCasings'
import { CancelLiveStock } from '@/stock/returns'
import { CreateCasingTransaction, InsertLiveStockTransactions, callOffCompletion } from '@/stock/transactions'

const valve = { stockId: 50_170, stockCode: 'AO17A', stockLongDescription: null, quantity: 1 }

beforeEach(useVan)

/**
 * Adds the valve on the device first, since the queued movement refers to that row by its newId.
 * The itemId is 0 because the warehouse has yet to make the item.
 */
async function addValve(wheelPosition: string) {
  const [added] = await InsertMultipleAncillaryItems([valve], jobId, wheelPosition)
  await InsertLiveStockTransactions('MoveItem_Job_NonStock', [
    { itemId: 0, uniqueId: 0, jobId, vehicleStockId: added!.newId, wheelPosition, quantity: 1 },
  ])
}

async function removeTyre(wheelPosition: string, casingBarcode: string) {
  const casing = { casingStockId: 30_001, casingBarcode, casingSerialNumber: 'S1', itemId: 0 } as RemovedCasing
  await InsertQueuedCasing(jobId, wheelPosition, casing)
}
/**
 * Queues a movement for each casing that is not marked as sent. Calling it again before an upload
 * therefore queues the same casings a second time.
 */
async function completeCasings() {
  for (const [id] of await rows(`select id from queue_casings where sent = 'false'`))
    await CreateCasingTransaction(id as number, jobId)
}

/** What the other end does with the next call of an endpoint. */
function onNextCall(endpoint: string, act: (carryOut: () => Promise<Response>) => Promise<Response>) {
  // Keeps whatever fetch is in place now. A second onNextCall thus wraps the first, which lets
  // calls through once its own turn is over.
  const { fetch } = globalThis
  let isOver = false
  vi.stubGlobal('fetch', (address: string, init: RequestInit) => {
    // A call that was given up is still on its way.
    const carryOut = () => fetch(address, { ...init, signal: null })
    if (isOver || !address.includes(endpoint)) return carryOut()
    // Set before `act` runs, so that a call made while this one is still pending goes through
    // normally.
    isOver = true
    return act(carryOut)
  })
}
/**
 * A TypeError is what fetch itself rejects with when the network fails.
 */
const broken = () => Promise.reject(new TypeError('No signal'))

/** Another device of the same van tells the warehouse of something. */
async function moveOfAnother(endpoint: string, fields: Record<string, string>) {
  const address = (name: string) => `${device.get('connectionstring')}/LiveStockAPI/${name}`
  const token = session.get('sessiontoken')
  const TransactionCount = await (
    await fetch(`${address('GetVehicleTransactionCount')}?token=${token}&vehicleId=301`, { method: 'GET' })
  ).text()
  const body = new URLSearchParams({ ...fields, VehicleId: '301', TransactionCount })
  // Stops the test here if the other device's change was not accepted, as the checks that follow
  // would otherwise prove nothing.
  expect((await fetch(`${address(endpoint)}?token=${token}`, { method: 'POST', body })).ok).toBe(true)
}

/**
 * Leaves out the stock that the van had from the start, such as item 10007, so that only items
 * made during the test count.
 */
const inWarehouse = async () =>
  (await GetAllItemsByContainerAndDepot('VAN301', 12)).filter(({ ItemId }) => ItemId > 90_000)
const valves = async () => (await inWarehouse()).map(({ WheelPosition, ItemId }) => [WheelPosition, ItemId])
const valvesHere = () => rows(`select wheelPosition, itemId from cache_vehiclestock where isAncillaryStock = 'true'`)
const waiting = () => rows('select id from uploadqueue')

/**
 * The request that the last of the fates holds back. It outlives a test, so tests that may use it
 * first reset it to do nothing.
 */
let late: () => Promise<unknown>

/** What can become of the call that makes an item. */
const fates: Record<string, (carryOut: () => Promise<Response>) => Promise<Response>> = {
  'is carried out': carryOut => carryOut(),
  'is refused': async () => new Response('{}', { status: 500 }),
  'does not arrive': broken,
  'is carried out, and its answer lost': carryOut => carryOut().then(broken),
  'is carried out, and its answer cut off': carryOut => carryOut().then(() => new Response('{')),
  'is carried out once the next attempt has begun': carryOut => {
    late = carryOut
    return broken()
  },
}

/**
 * Six fates, each with and without other devices at work, make twelve cases.
 */
const both = Object.keys(fates).flatMap(fate => [[fate, false] as const, [fate, true] as const])

test.each(both)(
  'the first call %s, other devices of the van at work: %s. Two valves are two',
  async (fate, hasOthers) => {
    await addValve('A1')
    await addValve('B1')
    late = async () => {}
    onNextCall('MoveAddOnItem', fates[fate]!)
    await upload()
    // Something else changes on the van between the two attempts, so a change alone must not be
    // taken as proof that the first call was carried out.
    if (hasOthers) await moveOfAnother('MoveItem', { ItemId: '10007', ContainerName: 'VAN302' })
    // A request held back by the first attempt reaches the warehouse just ahead of the new one.
    // For the other fates `late` resolves at once and changes nothing.
    onNextCall('MoveAddOnItem', carryOut => late().then(carryOut))
    await upload()
    await upload()
    expect((await valves()).map(([wheel]) => wheel)).toEqual(['A1', 'B1'])
    expect([await valvesHere(), await waiting(), prompts]).toEqual([await valves(), [], []])
  },
)

test("a colleague's valve on the same job is not taken for the fitter's own", async () => {
  await addValve('B1')
  // Same stock, job and quantity as the fitter's valve. Only the wheel differs, A1 against B1, so
  // both must exist afterwards.
  await moveOfAnother('MoveAddOnItem', { StockId: '50170', VantroID: jobId, WheelPosition: 'A1', Quantity: '1' })
  await upload()
  expect((await valves()).map(([wheel]) => wheel)).toEqual(['A1', 'B1'])
})

test('a valve whose making was not heard of follows its wheel, and can be taken off', async () => {
  await addValve('A1')
  onNextCall('MoveAddOnItem', fates['is carried out, and its answer lost']!)
  await upload()
  await UpdateWMSWheelPositions(jobId, [{ from: 'A1', to: 'C1' }], liveStock)
  await upload()
  expect((await valves()).map(([wheel]) => wheel)).toEqual(['C1'])
  await UpdateWMSWheelPositions(jobId, [{ from: 'C1', to: null }], liveStock)
  await upload()
  expect([await valves(), await valvesHere()]).toEqual([[], []])
})

test('a valve that is moved while the warehouse is told of it ends up at its wheel there too', async () => {
  await addValve('A1')
  const making = await hold('/LiveStockAPI/MoveAddOnItem')
  // The upload is not awaited yet, since it cannot finish before the answer is released. Waiting
  // for the request ensures that the warehouse was asked for A1 before the valve moves to C1.
  const running = upload()
  await making.isAsked()
  await UpdateWMSWheelPositions(jobId, [{ from: 'A1', to: 'C1' }], liveStock)
  await making.answer()
  await running
  await upload()
  expect([await valves(), await waiting(), prompts]).toEqual([await valvesHere(), [], []])
  expect((await valves()).map(([wheel]) => wheel)).toEqual(['C1'])
})

test.each([
  ['cancelled', () => CancelLiveStock(jobId)],
  ['rejected', () => markJobRejected(jobId, null, liveStock)],
] as const)('a job is %s before its valve was heard of: none stays in the warehouse', async (_, end) => {
  // In the first round the warehouse has made the valve without the device knowing; in the second
  // it has made none. The device cannot tell them apart, and both must end with nothing left.
  for (const fate of ['is carried out, and its answer lost', 'does not arrive']) {
    // The previous round ended the job, so each round saves it afresh.
    await SaveJobDetailsLocally(await LoadJobDetails(jobId))
    await addValve('A1')
    onNextCall('MoveAddOnItem', fates[fate]!)
    await upload()
    await end()
    await upload()
    await upload()
    expect([await valves(), await valvesHere(), await waiting(), prompts]).toEqual([[], [], [], []])
  }
})

test('a job that is completed twice, by the office and here, has each casing made once', async () => {
  await removeTyre('A1', '71')
  await completeCasings()
  // The second completion comes before anything is uploaded. Once the casing is marked as sent,
  // ProcessItemCreateCasing finds nothing to send for the other item.
  await completeCasings()
  await upload()
  expect(await inWarehouse()).toHaveLength(1)
})

test.each(Object.keys(fates))('the first call %s. Each removed tyre becomes one casing', async fate => {
  await removeTyre('A1', '71')
  await removeTyre('B1', '72')
  await completeCasings()
  late = async () => {}
  onNextCall('CreateCasingItem', fates[fate]!)
  await upload()
  // The server refuses the job, and the fitter completes it again.
  await callOffCompletion(jobId)
  await completeCasings()
  onNextCall('CreateCasingItem', carryOut => late().then(carryOut))
  await upload()
  await upload()
  const casings = (await inWarehouse()).map(({ Barcode, ItemId }) => [Barcode, ItemId])
  expect(casings.map(([barcode]) => barcode)).toEqual(['71', '72'])
  // The device must hold the same ids as the warehouse, not just as many casings. Matching pairs
  // show that a casing found after a lost answer was tied to the right barcode.
  expect(await rows('select casingBarcode, itemId from cache_casings where itemId > 90000 order by itemId')).toEqual(
    casings,
  )
  expect([await waiting(), prompts]).toEqual([[], []])
})
