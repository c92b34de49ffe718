/*
 * Seeds the van's stock table with rows whose ids encode their situation, then checks which ids
 * each read gives back and in what order. The table of cases covers free stock, stock at a wheel,
 * stock for a job without a wheel, and add-on items. The later tests change single rows on top of
 * the same seed to check lookup by id, grouping with quantities, and sorting by brand.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { GetUnassignedAllocatedStock, GetUnassignedGroupedVehicleStock, GetVehicleStockByStockId } from './uncalled'
import * as reads from './vanStockReads'

// Ids 1 to 4 are free, 11 to 15 are at wheel A1 of job 7, and 21 to 24 belong to job 7 without a
// wheel. 31 and 32 carry the text 'N/A', which is not null and so counts as a position. 41 belongs
// to another job and must not turn up for job 7.
beforeEach(async () => {
  await rows(`insert into cache_vehiclestock (id, stockType, jobId, wheelPosition, isAncillaryStock, stockCode, brandid) values
    (1, 'T', null, null, 'false', 'T1', 5), (2, 'W', null, null, 'false', 'W1', null), (3, 'M', null, null, 'false', 'M1', 7), (4, null, null, null, 'false', 'N1', null),
    (11, 'T', '7', 'A1', 'false', 'T1', 5), (12, 'W', '7', 'A1', 'false', 'W1', null), (13, 'M', '7', 'A1', 'false', 'M1', null),
    (14, null, '7', 'A1', 'true', 'A1', null), (15, null, '7', 'A1', 'true', 'A2', null),
    (21, 'T', '7', null, 'false', 'T1', 9), (22, 'W', '7', null, 'false', 'W1', null), (23, 'M', '7', null, 'false', 'M1', null), (24, null, '7', null, 'false', 'N1', null),
    (31, 'T', '7', 'N/A', 'false', 'T1', null), (32, 'W', '7', 'N/A', 'false', 'W1', null), (41, 'T', '8', 'A1', 'false', 'T1', null)`)
  // Item 15 has a removal that is not sent, so the job's reads leave it out. Item 14 stays: its
  // removal is sent, and what still waits for it is no removal.
  await rows(`insert into livestock_transactions (transactionType, vehicleStockId, sent) values
    ('MoveItem_Job_RemoveNonStock', 15, 'false'), ('MoveItem_Job_RemoveNonStock', 14, 'true'), ('MoveItem_Job_NonStock', 14, 'false')`)
})

test.each<[() => Promise<{ id: number }[]>, number[]]>([
  [() => reads.GetUnassignedVehicleStock(), [1, 2, 3, 4]],
  [() => reads.GetUnassignedVehicleStockByType('M'), [3]],
  [() => reads.GetUnassignedNonTyreVehicleStock(), [3, 4]],
  [() => reads.GetUnassignedWheelStock(), [2]],
  [() => reads.GetFreeTyreStock(), [1]],
  [() => reads.GetJobStockByJobId('7'), [11, 12, 13, 21, 22, 23, 24, 31, 32]],
  [() => reads.GetJobStockByJobIdAndWheelPosition('7', 'A1'), [11, 12, 13]],
  [() => reads.GetNonTyreJobStockByWheelPosition('7', 'A1'), [12, 13, 14]],
  [() => reads.GetNonTyreJobStockByWheelPosition('7', 'N/A'), [32]],
  [() => reads.GetAddedAncillaryStockByJobId('7'), [14]],
  [() => reads.GetAddedAncillaryStockByJobIdAndWheelPosition('A1', '7'), [14]],
  [() => reads.GetAssignedAllocatedTyreStockByJobId('7'), [11, 31]],
  [() => reads.GetUnassignedAllocatedTyreStockByJobId('7'), [21]],
  [() => reads.GetUnassignedAllocatedWheelStockByJobId('7'), [22]],
  [() => reads.GetUnassignedAllocatedNonTyreStockByJobId('7'), [23]],
  [() => GetUnassignedAllocatedStock(), [21, 22, 23, 24]],
])('%s', async (read, ids) => {
  // The order of the ids is compared too.
  expect((await read()).map(({ id }) => id)).toEqual(ids)
})

// Tyre 21 of job 7 has no wheel, while the one tyre of job 8, row 41, is at A1.
test.each([
  ['7', true],
  ['8', false],
])('job %s has tyres that are not fitted: %s', async (jobId, has) =>
  expect(await reads.CheckUnallocatedVehicleStockByJobId(jobId)).toBe(has),
)

test('a row is found by its own id, not by that of its stock', async () => {
  // 11 is now both the stockId of row 1 and the id of another row. Asking for 1 must still give
  // row 1, and 99 is the id of no row.
  await rows('update cache_vehiclestock set stockId = 11 where id = 1')
  for (const read of [reads.GetVehicleStockById, GetVehicleStockByStockId]) {
    expect([(await read(11))?.stockCode, (await read(1))?.id, await read(99)]).toEqual(['T1', 1, null])
  }
})

test('the table of stock has a row for each stock code that is free, and for each that a job has', async () => {
  const table = await reads.GetAllVehicleStockForStockTable()
  // The wheel does not split a group: 11, 21 and 31 make the 3 of job 7.
  expect(table.filter(({ stockCode }) => stockCode === 'T1').map(({ jobId, quantity }) => [jobId, quantity])).toEqual([
    [null, 1],
    ['7', 3],
    ['8', 1],
  ])
  // Rows 21 and 31 join row 1 as free, so T1 counts 3, although their brands differ.
  await rows('update cache_vehiclestock set jobId = null where id in (21, 31)')
  expect((await GetUnassignedGroupedVehicleStock()).map(({ stockCode, quantity }) => [stockCode, quantity])).toEqual([
    ['M1', 1],
    ['N1', 1],
    ['T1', 3],
    ['W1', 1],
  ])
})

test('stock is listed brand by brand; that of a brand that the device does not know can be picked too', async () => {
  // Names are stored percent-encoded and come back decoded.
  await rows(`insert into cache_tyrebranddata (id, name) values (7, 'O%27Dell'), (5, 'Arden')`)
  // `place` keeps the original position, which shows that items without a known brand stay in
  // their given order behind brands 5 and 7.
  const items = [3, 9, null, 5, 7].map((brandid, place) => ({ place, brandid }))
  expect(await reads.GetBrandNamesForMultipleStockItems(items)).toEqual([
    { place: 3, brandid: 5, brandName: 'Arden' },
    { place: 4, brandid: 7, brandName: "O'Dell" },
    { place: 0, brandid: 3, brandName: null },
    { place: 1, brandid: 9, brandName: null },
    { place: 2, brandid: null, brandName: null },
  ])
})
