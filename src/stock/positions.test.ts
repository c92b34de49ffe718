/*
 * Checks that stock follows the work of its wheel to another wheel, or returns to the van when
 * that work is deleted. Four kinds of stock are seeded at wheel A1: van stock, a fitted casing, a
 * removed tyre that waits to become a casing, and add-on items. `stock` and `casings` read where
 * things are now, and `told` reads what was queued for the warehouse. The last test makes a write
 * fail halfway and expects the rows unchanged.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { device } from '@/device/stores'
import { UpdateWMSWheelPositions } from './positions'

const stock = () => rows('select id, jobId, wheelPosition from cache_vehiclestock order by id')
/**
 * Joins fitted casings (6 and 61) and removed tyres (71 and 72) in one list, sorted by number, so
 * that one comparison covers both tables.
 */
const casings = () =>
  rows(
    `select itemId, jobId, wheelPosition from cache_casings union all select id, jobId, wheelPosition from queue_casings order by 1`,
  )
/**
 * Ids up to 3 are the seeded movements, left out so that only what the call itself records is
 * compared.
 */
const told = () =>
  rows(`select transactionType, itemId, uniqueId, vehicleStockId, wheelPosition, destination from livestock_transactions
  where id > 3 and jobId = '7' and id in (select itemid from uploadqueue where jobid = '7') order by id`)

/**
 * A tyre and a wheel, a casing, a removed tyre, and four add-on items: one that is made, one that is not yet, and one
 * of each that is removed.
 */
beforeEach(async () => {
  device.set('currentVehicleContainer', 'VAN-7')
  await rows(`insert into cache_vehiclestock (id, itemId, uniqueId, jobId, wheelPosition, isAncillaryStock) values
    (1, 501, 901, '7', 'A1', 'false'), (2, 502, 902, '7', 'A1', 'false'), (3, 503, 903, '7', 'B1', 'false'), (4, 504, 904, '8', 'A1', 'false'),
    (5, 505, 0, '7', 'A1', 'true'), (6, 0, 0, '7', 'A1', 'true'), (7, 507, 0, '7', 'A1', 'true'), (8, 508, 908, '7', null, 'false')`)
  // Casing 6 shares its number with van stock row 6 on purpose. Movements of casings keep the item
  // id in `vehicleStockId`, so that number alone doesn't tell the two apart.
  await rows(`insert into cache_casings (itemId, jobId, wheelPosition) values (6, '7', 'A1'), (61, null, null)`)
  await rows(`insert into queue_casings (id, jobId, wheelPosition) values (71, '7', 'A1'), (72, '7', 'B1')`)
  // Movement 1 waits to make add-on item 6, movement 2 belongs to casing 6, and movement 3 already
  // removes item 7.
  await rows(`insert into livestock_transactions (id, transactionType, jobId, vehicleStockId, wheelPosition) values
    (1, 'MoveItem_Job_NonStock', '7', 6, 'A1'), (2, 'MoveItem_Job_Casing', '7', 6, 'A1'), (3, 'MoveItem_Job_RemoveNonStock', '7', 7, null)`)
})

test('all stock of a wheel goes with its work, and the warehouse is told', async () => {
  await UpdateWMSWheelPositions('7', [{ from: 'A1', to: 'C2' }], liveStock)
  // Row 7 stays at A1 because its removal is already recorded, and row 8 has no wheel, so it
  // matches no move.
  expect(await stock()).toEqual([
    [1, '7', 'C2'],
    [2, '7', 'C2'],
    [3, '7', 'B1'],
    [4, '8', 'A1'],
    [5, '7', 'C2'],
    [6, '7', 'C2'],
    [7, '7', 'A1'],
    [8, '7', null],
  ])
  expect(await casings()).toEqual([
    [6, '7', 'C2'],
    [61, null, null],
    [71, '7', 'C2'],
    [72, '7', 'B1'],
  ])
  // Row 6 has no movement of its own here: its item id is 0, and the waiting movement 1 is
  // corrected instead. The order is van stock, casings, add-on items.
  expect(await told()).toEqual([
    ['MoveItem_WheelPosition', 501, 901, 1, 'C2', null],
    ['MoveItem_WheelPosition', 502, 902, 2, 'C2', null],
    ['MoveItem_Job_Casing', 6, null, 6, 'C2', null],
    ['MoveItem_WheelPosition', 505, 0, 5, 'C2', null],
  ])
  // The item that is yet to be made is made there; the casing of the same number is another thing.
  expect(await rows('select wheelPosition from livestock_transactions where id < 4 order by id')).toEqual([
    ['C2'],
    ['A1'],
    [null],
  ])
})

test('stock whose work is deleted is free on the van; what is being removed is not removed again', async () => {
  await UpdateWMSWheelPositions('7', [{ from: 'A1', to: null }], liveStock)
  // Only the tyre and the wheel are freed at once. Add-on items 5 and 6 keep job and position
  // although their removal is queued.
  expect(await stock()).toEqual([
    [1, null, null],
    [2, null, null],
    [3, '7', 'B1'],
    [4, '8', 'A1'],
    [5, '7', 'A1'],
    [6, '7', 'A1'],
    [7, '7', 'A1'],
    [8, '7', null],
  ])
  // Removed tyre 71 is deleted, not freed: its row existed only to have a casing made, and it was
  // not sent yet.
  expect(await casings()).toEqual([
    [6, null, null],
    [61, null, null],
    [72, '7', 'B1'],
  ])
  expect(await told()).toEqual([
    ['MoveItem_Job_Cancel', 501, 901, 1, null, 'VAN-7'],
    ['MoveItem_Job_Cancel', 502, 902, 2, null, 'VAN-7'],
    ['MoveItem_Job_Cancel', 6, null, 6, null, 'VAN-7'],
    ['MoveItem_Job_RemoveNonStock', 505, 0, 5, null, 'VAN-7'],
    ['MoveItem_Job_RemoveNonStock', 0, 0, 6, null, 'VAN-7'],
  ])
})

test('two wheels change places', async () => {
  // Were the stock read again after the first move, rows 1 and 2 would by then be at B1, and the
  // second move would take them back to A1. The third move also begins at B1 and is ignored, so
  // row 3 ends at A1 and not at D1.
  await UpdateWMSWheelPositions(
    '7',
    [
      { from: 'A1', to: 'B1' },
      { from: 'B1', to: 'A1' },
      { from: 'B1', to: 'D1' },
    ],
    liveStock,
  )
  expect((await stock()).slice(0, 4)).toEqual([
    [1, '7', 'B1'],
    [2, '7', 'B1'],
    [3, '7', 'A1'],
    [4, '8', 'A1'],
  ])
  expect(await casings()).toEqual([
    [6, '7', 'B1'],
    [61, null, null],
    [71, '7', 'B1'],
    [72, '7', 'A1'],
  ])
})

test.each([
  ['without live stock', { ...liveStock, LocationHasLiveStock: false }, ''],
  ['where a movement can not be recorded', liveStock, 'livestock_transactions'],
  ['where a casing can not be freed', liveStock, 'cache_casings'],
])('nothing changes %s', async (_, settings, refusing) => {
  const before = [await stock(), await casings()]
  // The trigger aborts the first matching write. In the `cache_casings` case removed tyre 71 has
  // been deleted by then, so the unchanged rows prove that the transaction undoes earlier steps
  // too.
  if (refusing)
    await rows(
      `create trigger refuse before ${refusing === 'cache_casings' ? 'update' : 'insert'} on ${refusing} begin select raise(abort, 'no'); end`,
    )
  // Not awaited yet, since the next line expects a rejection in two cases and a normal end in the
  // other.
  const moved = UpdateWMSWheelPositions('7', [{ from: 'A1', to: null }], settings)
  await (refusing ? expect(moved).rejects.toThrow() : moved)
  expect([await stock(), await casings()]).toEqual(before)
  expect(await told()).toEqual([])
})
