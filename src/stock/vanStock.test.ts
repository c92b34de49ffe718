/*
 * Checks how the van's two tables, stock and casings, are rebuilt from the warehouse's list, and
 * which rows outlive a rebuild: those with a waiting movement and those fitted on a job. Row ids
 * matter throughout, because movements name stock by them. The refresh tests hold back the
 * warehouse's answer, change something on the device and then let the answer come, to show that an
 * outdated list is dropped. The rest covers single inserts, duplicates and a rebuild that fails
 * halfway.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import type { WarehouseItem } from '@/server/stock'
import { UnloadItem } from '@/server/stockWrites'
import { UpdateCache_AncillaryStock } from './addOnItems'
import { ReloadVan } from './vanReload'
import { InsertVehicleStock, RefreshVehicleContainer, UpdateCache_VehicleStock } from './vanStock'

/**
 * The unique id follows from the item id, so item(1) has 1001. A test that overrides UniqueId gets
 * a different item in the eyes of the rebuild, which matches rows on both ids.
 */
const item = (ItemId: number, given: Partial<WarehouseItem> = {}): WarehouseItem => ({
  ItemId,
  UniqueId: ItemId + 1000,
  StockId: 7,
  StockCode: 'T-7',
  StockLongDescription: `Tyre 22.5" O'Dell`,
  Barcode: null,
  StockType: null,
  OtcReference: 0,
  ...given,
})
const TyreLink = { b: 3, p: 4, s: 5, l: '154', v: 'M', r: false, o: true }

const van = () => rows('select * from cache_vehiclestock order by id')
const casings = () => rows('select * from cache_casings order by rowid')
/**
 * What TyreLink becomes in the columns after otcRef: numbers stay numbers, while the two booleans
 * are stored as the texts 'false' and 'true'.
 */
const product = [3, 4, 5, '154', 'M', 'false', 'true']
const none = Array<null>(7).fill(null)

test("the van's stock and casings become what the warehouse has", async () => {
  await rows(`insert into cache_vehiclestock (itemId, jobId, isAncillaryStock) values (0, 'D_1', 'true')`)
  await rows('insert into cache_casings (itemId) values (99)')
  // Items 3 to 5 try the empty values. For stock, a VantroID of 0 and an empty WheelPosition
  // become null; for casings a VantroID of -1 means no job as well, but an empty WheelPosition
  // stays an empty text. A missing LedgerFleetId falls back to CustomerFleetId, and 0 counts as
  // missing in both.
  await UpdateCache_VehicleStock([
    item(1, { StockType: 'T', OtcReference: 88, TyreLink, VantroID: 57, WheelPosition: 'A1' }),
    item(2, {
      IsCasing: true,
      BarcodeId: 900,
      Serial: 'S1',
      OtcReference: 88,
      TyreLink,
      VantroID: 57,
      WheelPosition: '',
      Customer: { CustomerFleetId: 12, LedgerFleetId: null },
    }),
    item(3, { VantroID: 0, WheelPosition: '', TyreLink: { b: 3 } }),
    item(4, { IsCasing: true, VantroID: -1, Customer: { CustomerFleetId: 12, LedgerFleetId: 13 } }),
    item(5, { IsCasing: true, Customer: { CustomerFleetId: 0, LedgerFleetId: 0 } }),
  ])
  // A barcode of null is stored as the text 'null', unlike otcRef, which becomes a real null.
  const texts = ['T-7', `Tyre 22.5" O'Dell`, 'null']
  // The ids start at 2 because the new rows go in while the old row 1 is still there; it is
  // deleted afterwards.
  expect(await van()).toEqual([
    [2, 1, 1001, 7, ...texts, '88', 'T', ...product, '57', 'A1', 'true', null, 1, 'false', null],
    [3, 3, 1003, 7, ...texts, null, null, 3, ...none.slice(1), null, null, null, null, 1, 'false', null],
  ])
  expect(await casings()).toEqual([
    [2, 7, ...texts, '900', 'S1', 12, 12, '57', '', ...product, '88', null],
    [4, 7, ...texts, 'null', 'null', 12, 13, null, null, ...none, null, null],
    [5, 7, ...texts, 'null', 'null', null, null, null, null, ...none, null, null],
  ])
  expect(await rows('select file, location, description, errorcode, iserror from log')).toEqual([
    ['datacommon', 'UpdateCache_VehicleStock', 'Queuing Vehicle Stock Deletion', 0, 'false'],
  ])
  // An empty list is a valid answer and clears both tables.
  await UpdateCache_VehicleStock([])
  expect([await van(), await casings()]).toEqual([[], []])
})

test('what waits for the warehouse stays as the device has it: with its row, or gone', async () => {
  await rows(`insert into cache_vehiclestock (itemId, jobId, wheelPosition, isAncillaryStock) values
    (8, '7', 'A1', 'false'), (0, '7', 'A1', 'true'), (0, '7', 'A1', 'true'), (9, '7', 'A1', 'false'), (10, null, null, 'false')`)
  await rows(`insert into cache_casings (itemId, jobId) values (20, '7'), (21, '7')`)
  // Only unsent movements protect an item. Those of add-on items carry itemId 0, so they protect
  // the row in vehicleStockId instead: row 2 stays, and row 3 goes because its movement was sent.
  // CreateCasing is left out of the waiting types, so item 10 is replaced, and AcceptInvoice names
  // neither item nor row.
  await rows(`insert into livestock_transactions (transactionType, itemId, vehicleStockId, sent) values
    ('MoveItem_Job', 8, 1, 'false'), ('MoveItem_Job_NonStock', 0, 2, 'false'), ('MoveItem_Job_NonStock', 0, 3, 'true'), ('MoveItem_Job', 9, 4, 'true'),
    ('MoveItem_UnloadVehicle', 11, 6, 'false'), ('CreateCasing', 10, null, 'false'), ('MoveItem_Job_Casing', 20, 20, 'false'), ('AcceptInvoice', null, null, 'false')`)
  await UpdateCache_VehicleStock(
    [8, 9, 10, 11].map(id => item(id)).concat([20, 21, 22].map(id => item(id, { IsCasing: true }))),
  )
  // Item 9 gets the new id 6, since its old row had no unique id to match 1009. Item 11 is listed
  // but absent: its unloading still waits, so the rebuild must not bring it back.
  expect(await rows('select id, itemId, jobId from cache_vehiclestock order by id')).toEqual([
    [1, 8, '7'],
    [2, 0, '7'],
    [6, 9, null],
    [7, 10, null],
  ])
  expect(await rows('select itemId, jobId from cache_casings order by itemId')).toEqual([
    [20, '7'],
    [21, null],
    [22, null],
  ])
})

test('an item that the warehouse lists twice is one on the van, in its row', async () => {
  await UpdateCache_VehicleStock([item(1), item(2)])
  // The second record of item 1 has the same unique id, so it replaces the first and brings job 7
  // into row 1. The one with unique id 5 is a separate item and gets row 3.
  await UpdateCache_VehicleStock([item(1), item(2), item(1, { VantroID: 7 }), item(1, { UniqueId: 5 })])
  expect(await rows('select id, itemId, uniqueId, jobId from cache_vehiclestock order by id')).toEqual([
    [1, 1, 1001, '7'],
    [2, 2, 1002, null],
    [3, 1, 5, null],
  ])
})

test('what was put on a job stays with it until it is rejected or cancelled, though it is no longer on this van', async () => {
  // Job 8 is the one whose status lets its items go. D_1 has no status at all, which needs its own
  // condition in the query, because in SQL a null is never "not in" a list.
  await rows(`insert into jobs (id, status) values ('7', 9), ('8', 15), ('9', 12), ('D_1', null)`)
  // Items 4 and 5 go because they are at no wheel or on no job. Item 6 is fitted too, but the
  // warehouse lists it, so the list's record replaces it and it becomes free.
  await rows(`insert into cache_vehiclestock (itemId, jobId, wheelPosition) values
    (1, '7', 'A1'), (2, '8', 'A1'), (3, 'D_1', 'N/A'), (4, '7', null), (5, null, null), (6, '7', 'B1'), (7, '9', 'A1')`)
  await rows(
    `insert into cache_casings (itemId, jobId, wheelPosition) values (11, '7', 'C1'), (12, '8', 'C1'), (13, '7', 'D1')`,
  )
  await UpdateCache_VehicleStock([item(6), item(13, { IsCasing: true })])
  expect(await rows('select itemId, jobId, wheelPosition from cache_vehiclestock order by itemId')).toEqual([
    [1, '7', 'A1'],
    [3, 'D_1', 'N/A'],
    [6, null, null],
    [7, '9', 'A1'],
  ])
  expect(await rows('select itemId, jobId, wheelPosition from cache_casings order by itemId')).toEqual([
    [11, '7', 'C1'],
    [13, null, null],
  ])
})

test('each rebuild and each new catalogue says what is an add-on item', async () => {
  const flags = () => rows('select stockId, isAncillaryStock from cache_vehiclestock order by id')
  const addOn = (StockId: number) => ({ StockId, StockCode: 'N', StockDescription: 'Nuts', WorkTypeId: 21 })
  await UpdateCache_AncillaryStock([addOn(5)])
  await UpdateCache_VehicleStock([5, 6, 7].map(StockId => item(StockId, { StockId })))
  expect(await flags()).toEqual([
    [5, 'true'],
    [6, 'false'],
    [7, 'false'],
  ])
  // The new catalogue alone must turn the flag of stock 6, with no rebuild in between.
  await UpdateCache_AncillaryStock([addOn(5), addOn(6)])
  expect(await flags()).toEqual([
    [5, 'true'],
    [6, 'true'],
    [7, 'false'],
  ])
})

describe('the refresh from the warehouse', () => {
  const held = () => rows('select itemId from cache_vehiclestock')
  const queue = `insert into uploadqueue (type, holdinqueue) values ('status', 'true')`
  // The device holds item 8 and the warehouse lists item 9, so the item found afterwards tells
  // whether the list was stored. The movement for item 70 is there to be marked as sent later.
  beforeEach(async () => {
    useBackOffice()
    device.set('currentVehicleContainer', 'VAN301')
    await answers('/LiveStockAPI/GetAllItemsByContainer', [item(9)])
    await rows('insert into cache_vehiclestock (itemId) values (8)')
    await rows(`insert into livestock_transactions (id, transactionType, itemId) values (1, 'MoveItem_Job', 70)`)
  })

  test('brings what the van has there', async () => {
    expect(await RefreshVehicleContainer()).toBe(true)
    expect(await held()).toEqual([[9]])
  })

  // The empty list from asked shows that the queue is checked before any request goes out.
  test('is not asked for while anything waits for upload', async () => {
    await rows(queue)
    expect([await RefreshVehicleContainer(), await held(), await asked()]).toEqual([false, [[8]], []])
  })

  // The two cases meet different checks made after the list has come: the first fills the upload
  // queue, the second raises the count of accepted movements from 0 to 1.
  test.each([
    ['recorded', queue],
    ['sent', `update livestock_transactions set sent = 'true'`],
  ])('leaves what the fitter has %s while it came', async (_, change) => {
    const warehouse = await hold('/LiveStockAPI/GetAllItemsByContainer')
    const refreshed = RefreshVehicleContainer()
    // The change has to come after the request has reached the warehouse. Any earlier, it could
    // already be part of the state that the refresh compares with.
    await warehouse.isAsked()
    await rows(change)
    await warehouse.answer()
    expect([await refreshed, await held()]).toEqual([false, [[8]]])
  })

  // UnloadItem goes to the warehouse at once and leaves nothing in the queue, so only the count
  // from writesTaken can show that the list is outdated.
  test('leaves what was unloaded while it came', async () => {
    const warehouse = await hold('/LiveStockAPI/GetAllItemsByContainer')
    await answers('/LiveStockAPI/GetVehicleTransactionCount', 5)
    await answers('/LiveStockAPI/UnloadItem', true)
    const refreshed = RefreshVehicleContainer()
    await warehouse.isAsked()
    await UnloadItem({ ItemId: 9 })
    await warehouse.answer()
    expect([await refreshed, await held()]).toEqual([false, [[8]]])
  })

  test('is one at a time; who asks meanwhile gets the next', async () => {
    const warehouse = await hold('/LiveStockAPI/GetAllItemsByContainer')
    const first = ReloadVan()
    await warehouse.isAsked()
    // Both calls come while the first reload runs, so they share one promise for the next. That
    // one does its own work: it meets the queue row and gives a reason, where the first gave null.
    const [second, third] = [ReloadVan(), ReloadVan()]
    await warehouse.answer()
    expect([await first, await held()]).toEqual([null, [[9]]])
    await rows(queue)
    expect(await second).toMatch('Until the Upload Queue has Processed')
    expect(third).toBe(second)
    await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 0 })
    expect(await ReloadVan()).toBe('Unable to connect to server!')
  })

  // The call fails before the transaction opens, so the old row is untouched and the error reaches
  // the caller.
  test('leaves all where it fails', async () => {
    await control('answers', { path: '/LiveStockAPI/GetAllItemsByContainer', status: 500 })
    await expect(RefreshVehicleContainer()).rejects.toThrow()
    expect(await held()).toEqual([[8]])
  })
})

// Rows 3 and 4 hold the same item, and the one read last, row 4, keeps its id. Item 2 has another
// unique id than the row held, so it counts as new. New ids go on from 10, as row 9 is deleted
// only after the inserts; a movement that names row 9 can't come to mean another item.
test('a row keeps its number while its item is the same', async () => {
  await rows(
    `insert into cache_vehiclestock (id, itemId, uniqueId, jobId) values (3, 1, 1001, '7'), (4, 1, 1001, null), (5, 2, 1, null), (9, 6, 1006, null)`,
  )
  await UpdateCache_VehicleStock([item(1), item(2), item(3), item(1, { UniqueId: 5 })])
  expect(await rows('select id, itemId, uniqueId, jobId from cache_vehiclestock order by id')).toEqual([
    [4, 1, 1001, null],
    [10, 2, 1002, null],
    [11, 3, 1003, null],
    [12, 1, 5, null],
  ])
})

// The list's wheel A1 is dropped and jobInitiated stays null, though a rebuild would store both.
// The 1 is the id of the new row.
test('loaded stock is free, or for its job, but never fitted', async () => {
  expect(await InsertVehicleStock(item(1, { StockType: 'T', TyreLink, VantroID: 57, WheelPosition: 'A1' }))).toBe(1)
  expect(
    await rows('select itemId, brandid, jobId, wheelPosition, jobInitiated, quantity from cache_vehiclestock'),
  ).toEqual([[1, 3, '57', null, null, 1]])
})

test('of a casing that is listed twice the later record holds', async () => {
  await UpdateCache_VehicleStock([item(6, { IsCasing: true, Serial: 'S1' }), item(6, { IsCasing: true, Serial: 'S2' })])
  expect(await rows('select itemId, casingSerialNumber from cache_casings')).toEqual([[6, 'S2']])
})

test('a rebuild that fails leaves both tables', async () => {
  await UpdateCache_VehicleStock([item(1), item(2, { IsCasing: true })])
  const before = [await van(), await casings()]
  // The trigger stops the batch at its last step, when the stock has been inserted and the old
  // rows of both tables deleted. All of that has to be rolled back.
  await rows(`create trigger refuse before insert on cache_casings begin select raise(abort, 'no'); end`)
  await expect(UpdateCache_VehicleStock([item(5), item(6, { IsCasing: true })])).rejects.toThrow(
    'Batch transaction query failed',
  )
  expect([await van(), await casings()]).toEqual(before)
})
