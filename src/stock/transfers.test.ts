/*
 * Plays the handover of stock between two vans: codes are made and read back, items are taken in,
 * and the rows and movements that result are checked. Text that is no proper code must give
 * nothing. The last test runs the whole path as both vans, keeping one database for each, and
 * uploads them in either order to show that the order doesn't change where the items end up.
 */
import { beforeEach, expect, test } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { keep, rows, useCreated, useMemory } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { upload } from '~test/upload'
import { device } from '@/device/stores'
import { GetAllItemsByContainerAndDepot } from '@/server/stock'
import { ProcessJobStockCancellation } from './returns'
import { InsertLiveStockTransaction } from './transactions'
import {
  casingGoods,
  makeCodes,
  GenerateRecipientCode,
  readItems,
  readRecipient,
  receiveItems,
  sendItems,
  stockGoods,
  type CasingCode,
  type StockCode,
} from './transfers'

const tyre: StockCode = {
  iId: 10007,
  sId: 40001,
  uId: 710007,
  sT: 'W',
  sC: 'WH2275',
  sD: 'Räd "22.5"',
  bC: 'S10007',
  dId: '12',
}
const casing: CasingCode = {
  cId: 10015,
  sId: 30001,
  sC: '295/80R22.5',
  sD: 'Casing',
  bC: '880009',
  bCId: '5009',
  sN: 'CS 841',
  dId: '12',
  f: 108,
  lF: 108,
  tL: '55',
}

/**
 * Place 0 is VAN301 and place 1 is VAN302. Both belong to depot 12, so receiveItems takes what the
 * other one sends.
 */
function useVan(place: 0 | 1) {
  const van = {
    currentVehicleContainer: `VAN30${place + 1}`,
    currentWmsVehicleId: `30${place + 1}`,
    depotId: '12',
    employeeRef: 'E7',
    wmsCurrentTransactionCount: '1',
  }
  for (const [key, value] of Object.entries(van)) device.set(key as 'depotId', value)
}

beforeEach(() => {
  useBackOffice()
  setCompany(liveStock)
  useVan(1)
})

test('a code carries three items by short names, in their order', () => {
  expect(GenerateRecipientCode()).toBe('{"depotId":"12","destination":"VAN302"}')
  const codes = makeCodes([casing, casing, casing, { ...casing, cId: 7 }])
  expect(codes.map(({ items }) => items.length)).toEqual([3, 1])
  expect(codes[1]!.text).toBe(
    '[{"cId":7,"sId":30001,"sC":"295/80R22.5","sD":"Casing","bC":"880009","bCId":"5009","sN":"CS 841","dId":"12","f":108,"lF":108,"tL":"55"}]',
  )
  expect(readItems(casingGoods, codes[1]!.text)).toEqual([{ ...casing, cId: 7 }])
})

// The last text is an array, which passes isRecord but has no depotId, so it fails in the same way
// as {}.
test.each([
  '',
  'STK:1:2',
  'null',
  '7',
  '{}',
  '{"depotId":12,"destination":"V"}',
  '{"depotId":"12","destination":""}',
  makeCodes([tyre])[0]!.text,
])('no van is read from %s', text => expect(readRecipient(text)).toBeNull())

// A casing's code lacks iId and uId. 1e300 is whole but beyond the safe integers, and an iId of 0
// passes the number check and falls only to the test that itemId is above 0.
test.each([
  '',
  'null',
  '[null, 7]',
  '{"depotId":"12","destination":"V"}',
  makeCodes([casing])[0]!.text,
  '[{"iId":"7","sId":1,"uId":1}]',
  '[{"iId":1e300,"sId":1,"uId":1}]',
  '[{"iId":0,"sId":1,"uId":1}]',
  '[{"iId":7,"sId":1,"uId":1.5}]',
])('no stock is read from %s', text => expect(readItems(stockGoods, text)).toEqual([]))

// The second casing is skipped by isOnVan. The stranger's depot 14 ends the loop, so item 4 is
// never reached, yet the first casing stays: returning false doesn't roll the transaction back.
test('what was read twice counts once, and what is from another depot ends it', async () => {
  await rows(`insert into cache_otclinks (id, brandid, isRemould) values (55, 3, 'true')`)
  const stranger = { ...casing, cId: 3, dId: '14' }
  expect(await receiveItems(casingGoods, [casing, casing, stranger, { ...casing, cId: 4 }])).toBe(false)
  expect(
    await rows('select itemId, casingSerialNumber, ledgerFleetId, brandid, isRemould, jobId from cache_casings'),
  ).toEqual([[10015, 'CS 841', 108, 3, 'true', null]])
  // One movement only, since the repeated casing is skipped before its movement is written.
  // Casings have uniqueId 0 from idsOf.
  expect(await rows('select transactionType, itemId, uniqueId, destination from livestock_transactions')).toEqual([
    ['MoveItem_LoadVehicle', 10015, 0, 'VAN302'],
  ])
})

const uploadAll = async () => {
  await upload()
  expect(await rows('select * from uploadqueue')).toEqual([])
}

async function fit(jobId: string) {
  await rows('insert into jobs (id) values (?)', jobId)
  for (const itemId of [10007, 10015]) {
    await InsertLiveStockTransaction({
      type: itemId === 10007 ? 'MoveItem_Job' : 'MoveItem_Job_Casing',
      itemId,
      jobId,
      wheelPosition: 'A1',
    })
  }
}

test.each([
  ['the van that sends', 0],
  ['the van that receives', 1],
] as const)('%s uploads first: the items are on the job on which they were fitted last', async (_, first) => {
  // Has to be read before useVan(0), while the device is still VAN302; afterwards the code would
  // name the sender itself.
  const recipient = readRecipient(GenerateRecipientCode())!
  useVan(0)
  // Item 10008 isn't handed over, so its row 5 must be all that is left on the sender.
  await rows(
    `insert into cache_vehiclestock (id, itemId, uniqueId, jobId, wheelPosition) values (4, 10007, 710007, '50001', 'A1'), (5, 10008, 710008, null, null)`,
  )
  await rows(`insert into cache_casings (itemId, jobId, wheelPosition) values (10015, '50001', 'B1')`)
  await fit('50001')
  for (const itemId of [10007, 10015]) await ProcessJobStockCancellation({ itemId }, '50001')
  await sendItems(stockGoods, [tyre], recipient)
  await sendItems(casingGoods, [casing], recipient)
  expect(await rows('select id from cache_vehiclestock union all select itemId from cache_casings')).toEqual([[5]])
  const sender = keep()

  useCreated()
  useVan(1)
  // Goes through the text of a code, so the quotation mark and the umlaut in the description are
  // tested on the way.
  await receiveItems(stockGoods, readItems(stockGoods, makeCodes([tyre])[0]!.text))
  await receiveItems(casingGoods, [casing])
  expect(await rows('select itemId, uniqueId, stockLongDescription, jobId from cache_vehiclestock')).toEqual([
    [10007, 710007, 'Räd "22.5"', null],
  ])
  await fit('50008')
  const receiver = keep()

  // With first = 1 the places run 1, 0. The van's settings and its database have to change
  // together, or movements would go up under the wrong van.
  for (const place of [first, 1 - first] as (0 | 1)[]) {
    useVan(place)
    useMemory(place ? receiver : sender)
    await uploadAll()
  }
  // Job 50008 must win even where the sender uploads its older movements for 50001 last.
  const there = await GetAllItemsByContainerAndDepot('VAN302', 12)
  expect(there.filter(({ ItemId }) => ItemId < 20_000).map(({ ItemId, VantroID }) => [ItemId, VantroID])).toEqual([
    [10007, 50008],
    [10015, 50008],
  ])
})
