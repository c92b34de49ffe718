import { expect, test } from 'vitest'
import { rows } from '~test/database'
import type { WarehouseItem } from '@/server/stock'
import { UpdateCache_VehicleStock } from './vanStock'

const item = (ItemId: number, given: Partial<WarehouseItem> = {}): WarehouseItem => ({
  ItemId, UniqueId: ItemId + 1000, StockId: 7, StockCode: 'T-7', StockLongDescription: `Tyre 22.5" O'Dell`, Barcode: null,
  StockType: null, OtcReference: 0, ...given,
})
const TyreLink = { b: 3, p: 4, s: 5, l: '154', v: 'M', r: false, o: true }

const van = () => rows('select * from cache_vehiclestock order by id')
const casings = () => rows('select * from cache_casings order by rowid')
const product = [3, 4, 5, '154', 'M', 'false', 'true']
const none = Array<null>(7).fill(null)

test('the van\'s stock and casings become what the warehouse has', async () => {
  await rows(`insert into cache_vehiclestock (itemId, jobId, isAncillaryStock) values (0, 'D_1', 'true')`)
  await rows('insert into cache_casings (itemId) values (99)')
  await UpdateCache_VehicleStock([
    item(1, { StockType: 'T', OtcReference: 88, TyreLink, VantroID: 57, WheelPosition: 'A1' }),
    item(2, {
      IsCasing: true, BarcodeId: 900, Serial: 'S1', OtcReference: 88, TyreLink, VantroID: 57, WheelPosition: '',
      Customer: { CustomerFleetId: 12, LedgerFleetId: null },
    }),
    item(3, { VantroID: 0, WheelPosition: '', TyreLink: { b: 3 } }),
    item(4, { IsCasing: true, VantroID: -1, Customer: { CustomerFleetId: 12, LedgerFleetId: 13 } }),
    item(5, { IsCasing: true, Customer: { CustomerFleetId: 0, LedgerFleetId: 0 } }),
  ])
  const texts = ['T-7', `Tyre 22.5" O'Dell`, 'null']
  expect(await van()).toEqual([
    [2, 1, 1001, 7, ...texts, '88', 'T', ...product, '57', 'A1', 'true', null, 1, 'false'],
    [3, 3, 1003, 7, ...texts, null, null, 3, ...none.slice(1), null, null, null, null, 1, 'false'],
  ])
  expect(await casings()).toEqual([
    [2, 7, ...texts, '900', 'S1', 12, 12, '57', '', ...product, '88'],
    [4, 7, ...texts, 'null', 'null', 12, 13, null, null, ...none, null],
    [5, 7, ...texts, 'null', 'null', null, null, null, null, ...none, null],
  ])
  expect(await rows('select file, location, description, errorcode, iserror from log')).toEqual([
    ['datacommon', 'UpdateCache_VehicleStock', 'Queuing Vehicle Stock Deletion', 0, 'false'],
  ])
  await UpdateCache_VehicleStock([])
  expect([await van(), await casings()]).toEqual([[], []])
})

test('what waits for the warehouse is not taken for other stock, nor lost', async () => {
  await rows(`insert into cache_vehiclestock (itemId, isAncillaryStock) values (8, 'false'), (0, 'true'), (0, 'true')`)
  await rows(`insert into livestock_transactions (vehicleStockId, sent) values (1, 'false'), (2, 'false'), (3, 'true'), (null, 'false')`)
  await UpdateCache_VehicleStock([item(8)])
  expect(await rows('select id, itemId from cache_vehiclestock order by id')).toEqual([[2, 0], [4, 8]])
})

test('of a casing that is listed twice the later record holds', async () => {
  await UpdateCache_VehicleStock([item(6, { IsCasing: true, Serial: 'S1' }), item(6, { IsCasing: true, Serial: 'S2' })])
  expect(await rows('select itemId, casingSerialNumber from cache_casings')).toEqual([[6, 'S2']])
})

test('a rebuild that fails leaves both tables', async () => {
  await UpdateCache_VehicleStock([item(1), item(2, { IsCasing: true })])
  const before = [await van(), await casings()]
  await rows(`create trigger refuse before insert on cache_casings begin select raise(abort, 'no'); end`)
  await expect(UpdateCache_VehicleStock([item(5), item(6, { IsCasing: true })])).rejects.toThrow('Batch transaction query failed')
  expect([await van(), await casings()]).toEqual(before)
})
