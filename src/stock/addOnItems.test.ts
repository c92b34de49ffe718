/*
 * Checks how add-on items are offered, put on a job, changed and removed, by reading the stored
 * rows back. Before each test the van's stock gets one ordinary item on job 7, so the rows that a
 * test adds start at id 2, and a write can be checked for its effect on both kinds of item.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import {
  DeleteAncillaryItemsByJobId,
  GetAncillaryItemWorkTypes,
  GetAncillaryStockByWorkItemTypes,
  GetAncillaryWorktypeByStockId,
  InsertMultipleAncillaryItems,
  UpdateCreatedAncillaryItem,
} from './addOnItems'
import {
  DeleteJobStockByJobId,
  DeleteVehicleStock,
  DeleteVehicleStockByItemId,
  UpdateAddedAncillaryStock,
  UpdateVehicleStockJobIdAndPositionByJobId,
  UpdateWorkItemIdByVehicleStockId,
} from './uncalled'
import { DeleteVehicleStockById } from './vanStock'

const item = (stockId: number, quantity = 1) => ({
  stockId,
  stockCode: `A${stockId}`,
  stockLongDescription: null,
  quantity,
})
/**
 * Gives each row as an array in the order of the selected columns. The expected rows below match
 * by position, so a change to this list shifts them.
 */
const held = () =>
  rows(
    'select id, itemId, stockId, jobId, wheelPosition, workitemId, quantity, isAncillaryStock from cache_vehiclestock order by id',
  )

beforeEach(() =>
  rows(
    `insert into cache_vehiclestock (id, itemId, stockId, jobId, wheelPosition, quantity) values (1, 501, 5, '7', 'A1', 1)`,
  ),
)

test('the catalogue offers items for the kinds of work that need one', async () => {
  await rows(`insert into cache_ancillarystock (stockId, workItemTypeId) values (1, 9), (2, 9), (3, 10)`)
  expect((await GetAncillaryStockByWorkItemTypes([9, 11])).map(({ stockId }) => stockId)).toEqual([1, 2])
  // An empty list of work types matches nothing; it doesn't mean all of them.
  expect(await GetAncillaryStockByWorkItemTypes([])).toEqual([])
  expect(await GetAncillaryItemWorkTypes()).toEqual([{ workItemTypeId: 9 }, { workItemTypeId: 10 }])
  expect([await GetAncillaryWorktypeByStockId(3), await GetAncillaryWorktypeByStockId(4)]).toEqual([
    { workItemTypeId: 10, stockId: 3 },
    null,
  ])
})

test('add-on items stand at the wheel before the warehouse has made them', async () => {
  expect(await InsertMultipleAncillaryItems([item(9), item(9, 2)], '7', 'A1')).toEqual([
    { newId: 2, stockId: 9 },
    { newId: 3, stockId: 9 },
  ])
  await UpdateCreatedAncillaryItem(3, 700)
  expect((await held()).slice(1)).toEqual([
    [2, 0, 9, '7', 'A1', null, 1, 'true'],
    [3, 700, 9, '7', 'A1', null, 2, 'true'],
  ])
  // The trigger refuses stock 11 alone, so item 10 is already inserted when the call fails. The
  // count of three afterwards shows that the transaction took item 10 back as well.
  await rows(
    `create trigger refuse before insert on cache_vehiclestock when new.stockId = 11 begin select raise(abort, 'no'); end`,
  )
  await expect(InsertMultipleAncillaryItems([item(10), item(11)], '7', 'A1')).rejects.toThrow()
  expect(await held()).toHaveLength(3)
})

const van = [1, 501, 5, '7', 'A1', null, 1, 'false']
const addOn = [2, 0, 9, '7', 'A1', null, 1, 'true']
// Each case starts from the rows van and addOn and lists what is left. DeleteJobStockByJobId keeps
// both rows and only empties their job and position. UpdateWorkItemIdByVehicleStockId takes the
// work item first: (4, 1) puts work item 4 on row 1.
test.each<[() => Promise<void>, unknown[]]>([
  [() => UpdateAddedAncillaryStock({ id: 2, quantity: 3 }, 'B1', '8', 4), [van, [2, 0, 9, '8', 'B1', 4, 3, 'true']]],
  [() => DeleteAncillaryItemsByJobId('7'), [van]],
  [() => DeleteVehicleStockById(2), [van]],
  [() => DeleteVehicleStockByItemId(501), [addOn]],
  [() => DeleteVehicleStock(), []],
  [
    () => DeleteJobStockByJobId('7'),
    [
      [1, 501, 5, null, null, null, 1, 'false'],
      [2, 0, 9, null, null, null, 1, 'true'],
    ],
  ],
  [
    () => UpdateVehicleStockJobIdAndPositionByJobId('7', '8', null),
    [
      [1, 501, 5, '8', null, null, 1, 'false'],
      [2, 0, 9, '8', null, null, 1, 'true'],
    ],
  ],
  [() => UpdateWorkItemIdByVehicleStockId(4, 1), [[1, 501, 5, '7', 'A1', 4, 1, 'false'], addOn]],
])('%s', async (write, left) => {
  // Makes row 2, equal to addOn, beside the row from beforeEach.
  await InsertMultipleAncillaryItems([item(9)], '7', 'A1')
  await write()
  expect(await held()).toEqual(left)
})
