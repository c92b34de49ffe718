/*
 * Covers loading stock onto the van, from finding an item or request to telling the warehouse, and
 * the refresh of the requests that wait at the depots. The search functions are tested on plain
 * lists made by two small builders. Loading and refreshing run against prepared server answers,
 * and their results are read from the cache tables, the log and the recorded requests. Where an
 * answer is set for one time only, it goes before the lasting one, and of several such answers the
 * one set last is used first.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import type { WarehouseItem } from '@/server/stock'
import { UpdateTabletRequest_ItemPicked } from '@/stock/requests'
import { RefreshRequests } from './collections'
import {
  findRequest,
  findScanned,
  findStockCodes,
  isFull,
  LoadVehicle,
  findMismatches,
  type RequestedStock,
} from './load'

/**
 * The barcode is built from the stock id and the unique id, so item 2 carries STK:7:102.
 */
const item = (ItemId: number, StockCode = 'T1', given: Partial<WarehouseItem> = {}): WarehouseItem => ({
  ItemId,
  UniqueId: ItemId + 100,
  StockId: 7,
  StockCode,
  StockLongDescription: null,
  Barcode: `STK:7:${ItemId + 100}`,
  StockType: null,
  OtcReference: 0,
  VantroID: 0,
  ...given,
})
const request = (requestId: number, quantity = 1, stockId = 7) =>
  ({ requestId, quantity, stockId, stockCode: `T${stockId}`, jobId: '5' }) as RequestedStock

// The vehicle, its container and the transaction count go into what is sent to the warehouse, so
// they are set before each test.
beforeEach(async () => {
  useBackOffice()
  device.set('currentWmsVehicleId', '301')
  device.set('currentVehicleContainer', 'VAN301')
  setCompany(liveStock)
  await answers('/LiveStockAPI/GetVehicleTransactionCount', 41)
})

test('a stock code is found by its text, whatever its letters, and stays itself', () => {
  // Items 1 and 2 have the same code and description and give one choice. The text is in capitals
  // for the search, while the value keeps the code as the warehouse wrote it.
  const items = [
    item(1, 'a(1)b', { StockLongDescription: 'Flap' }),
    item(2, 'a(1)b', { StockLongDescription: 'Flap' }),
    item(3, 'A9'),
    ...Array.from({ length: 20 }, (_, n) => item(n, `N${n}`)),
  ]
  expect(findStockCodes(items, ' fl')).toEqual([{ value: 'a(1)b', text: 'A(1)B(FLAP)' }])
  // All 21 items without a description match 'N/A', but the list stops at 15: A9 and the first 14
  // of the others.
  expect(findStockCodes(items, 'n/a').map(({ value }) => value)).toEqual([
    'A9',
    ...Array.from({ length: 14 }, (_, n) => `N${n}`),
  ])
  expect(findStockCodes(items, '  ')).toEqual([])
})

// A stock label that fits no item finds nothing, without trying other fields. The text 55 is both
// the stock code of item 3 and the barcode of item 4, and the stock code wins.
test.each([
  ['STK:7:102', 2],
  ['STK:7:999', undefined],
  ['55', 3],
  ['T9', 4],
  ['880', 5],
])('a scan of "%s" finds item %s', async (code, found) => {
  const items = [item(1), item(2), item(3, '55'), item(4, 'T9', { Barcode: '55' }), item(5, 'T8', { BarcodeId: 880 })]
  expect((await findScanned(items, code))?.ItemId).toBe(found)
})

test('a scan collects for the first request that names its stock', async () => {
  // For a label only the stock id counts, not the unit. Requests 2 and 3 both want stock 7, so the
  // earlier one in the list is taken.
  const open = [request(1, 1, 8), request(2), request(3)]
  expect([await findRequest(open, 'STK:7:1'), await findRequest(open, 'T7')]).toEqual([open[1], open[1]])
  expect([await findRequest(open, 'STK:9:1'), await findRequest(open, 'T9')]).toEqual([
    'Unable to Find Stock Matching Barcode STK:9:1',
    'Unable to Find Stock Matching Stock Code T9',
  ])
  // A free item has nothing to compare with and one of one is right, so only one of three remains.
  expect(
    findMismatches([
      { item: item(1), collected: 1 },
      { item: item(1), request: request(1), collected: 1 },
      { item: item(1), request: request(2, 3), collected: 1 },
    ]),
  ).toHaveLength(1)
})

test('a request without a quantity is never full, and always as asked for', () => {
  const entry = { item: item(1), request: { ...request(1), quantity: null }, collected: 2 }
  expect([isFull(entry), findMismatches([entry])]).toEqual([false, []])
})

test('what the van takes is stored under its new number, a request is picked; a refusal stops neither', async () => {
  await rows(`insert into cache_requeststock (requestId, jobId) values (1, '5'), (2, '5')`)
  await control('answers', { path: '/LiveStockAPI/LoadItem', body: 900, times: 1 })
  // Set last, this refusal meets item 1, and item 2 then gets the new number 900.
  await control('answers', { path: '/LiveStockAPI/LoadItem', status: 500, body: { Message: 'No' }, times: 1 })
  await answers('/LiveStockAPI/MoveItemByRequest', true)
  // Not awaited yet, because the prompt about the refused item has to be answered while the
  // loading is under way.
  const load = LoadVehicle(
    [1, 2]
      .map(id => ({ item: item(id), collected: 1 }))
      .concat({ item: item(3), request: request(2, 4), collected: 3 } as never),
    '12',
  )
  await vi.waitFor(() => expect(prompts).toMatchObject([{ text: 'No' }]))
  prompts[0]!.answer(undefined as never)
  expect((await load).map(({ item }) => item.ItemId)).toEqual([2, 3])
  // The unique id 102 shows that the row belongs to item 2, stored under the number from the
  // answer instead of its old one.
  expect(await rows('select itemId, uniqueId, jobId from cache_vehiclestock')).toEqual([[900, 102, null]])
  expect(await rows('select requestId, hasStockBeenPicked from cache_requeststock')).toEqual([
    [1, 'false'],
    [2, 'true'],
  ])
  // The quantity sent is the 3 units collected, not the 4 requested.
  expect((await asked()).at(-1)!.body).toEqual({
    ContainerName: 'VAN301',
    UniqueId: '103',
    RequestId: '2',
    EmployeeCode: '',
    DepotId: '12',
    VehicleId: '301',
    Quantity: '3',
    TransactionCount: '41',
  })
})

test('requests that are listed no more are forgotten, but not where the jobs or a depot could not be asked about', async () => {
  const held = async () => (await rows('select requestId from cache_requeststock order by requestId')).flat()
  await rows(`insert into cache_requeststock (requestId) values (1), (2)`)
  // Only job 7 may be asked about: job 8 has a status that does not count, job 9 a type that is
  // left out, and the last id was made on the device.
  await rows(
    `insert into jobs (id, status, jobtypeid) values ('7', 9, 1), ('8', 11, 1), ('9', 4, 4), ('4fb1_12_1', 9, 1)`,
  )
  const listed = {
    RequestId: 2,
    VantroID: 7,
    Origin: 'R1',
    StockCode: 'T1',
    StockLongDescription: null,
    StockId: 7,
    Quantity: 1,
  }
  await answers('/LiveStockAPI/GetInvoiceRequestDepots', [{ Id: 12, BranchName: 'Northgate' }])
  await answers('/LiveStockAPI/GetRequestsByVehicle', [listed])
  // Without the list of jobs the refresh cannot know that request 1 is gone, so both requests
  // stay.
  await control('answers', { path: '/TabletAPI/GetAvailableJobs_ForFitterId', status: 500, times: 1 })
  await RefreshRequests()
  expect(await held()).toEqual([1, 2])
  // Job 7 is on the device as well and is asked about once. Job 6 is known only to the server, and
  // the status of job 5 does not count as accepted.
  await answers('/TabletAPI/GetAvailableJobs_ForFitterId', [
    { jobId: 7, jobStatusId: 23 },
    { jobId: 6, jobStatusId: 25 },
    { jobId: 5, jobStatusId: 1 },
  ])
  // Reading the requests here sets those of the first refresh aside, so the check below sees the
  // second alone.
  await asked()
  await RefreshRequests()
  expect((await asked()).flatMap(({ query }) => query.jobId ?? [])).toEqual(['7', '6'])
  expect(await held()).toEqual([2])
})

test('the late answer of a refresh lists nothing again that was loaded meanwhile; the next refresh waits for it', async () => {
  const path = '/LiveStockAPI/GetRequestsByVehicle'
  const held = () => rows('select requestId, hasStockBeenPicked from cache_requeststock')
  const listed = {
    RequestId: 1,
    VantroID: 7,
    Origin: 'R1',
    StockCode: 'T1',
    StockLongDescription: null,
    StockId: 7,
    Quantity: 1,
  }
  await rows(`insert into jobs (id, status, jobtypeid) values ('7', 4, 1)`)
  await rows(`insert into cache_requeststock (requestId, jobId) values (1, '7')`)
  await answers('/TabletAPI/GetAvailableJobs_ForFitterId', [])
  await answers('/LiveStockAPI/GetInvoiceRequestDepots', [{ Id: 12, BranchName: 'Northgate' }])
  // This empty list is for the second refresh; the first one is held and gets its own answer
  // later.
  await answers(path, [])
  const warehouse = await hold(path)
  const late = RefreshRequests()
  await warehouse.isAsked()
  // The request is picked after the first refresh has asked and before it is answered, so the
  // answer is out of date when it comes.
  await UpdateTabletRequest_ItemPicked(1)
  const next = RefreshRequests()
  await warehouse.answer({ body: [listed] })
  await late
  // The late answer still lists request 1, but must not reset its picked mark.
  expect(await held()).toEqual([[1, 'true']])
  await next
  expect(await held()).toEqual([])
})

test('a depot and a job that can not be asked about stand in the log of this screen', async () => {
  await rows(`insert into jobs (id, status, jobtypeid) values ('7', 4, 1), ('8', 4, 1)`)
  await answers('/TabletAPI/GetAvailableJobs_ForFitterId', [])
  await control('answers', { path: '/LiveStockAPI/GetInvoiceRequestDepots', status: 500 })
  // This single answer serves job 7, which gives a depot whose requests then fail. Job 8 meets the
  // lasting failure, so each of the two log places gets one entry.
  await control('answers', {
    path: '/LiveStockAPI/GetInvoiceRequestDepots',
    body: [{ Id: 12, BranchName: 'Northgate' }],
    times: 1,
  })
  await control('answers', { path: '/LiveStockAPI/GetRequestsByVehicle', status: 500 })
  await RefreshRequests()
  expect(await rows(`select file, location from log where iserror = 'true'`)).toEqual([
    ['stockmanagement', 'LoadRequests/ProcessRequests/GetJobStockDepots Job: 8'],
    ['stockmanagement', 'GetRequestsToProcess/GetRequests'],
  ])
})
