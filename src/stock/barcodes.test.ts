/*
 * Checks what a scanned text is taken to mean, first by the readers that need only the text, then
 * by the lookup and the matcher that also consult the van's stock. The cutting of a list into
 * slices is covered at the end.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import {
  ChunkArray,
  matcherForScan,
  TranslateCasingBarcode,
  TranslateContainerBarcode,
  TranslateDepotBarcode,
  TranslateStockBarcode,
  TranslateVehicleBarcode,
} from './barcodes'
import { GetUnassignedVehicleStock } from './vanStockReads'

const readers = {
  container: TranslateContainerBarcode,
  van: TranslateVehicleBarcode,
  depot: TranslateDepotBarcode,
  casing: TranslateCasingBarcode,
}

// A prefix must match in case and from the first character, and only one is removed. A number ends
// at the first character that can't belong to it, so "12AB" is 12. Only a casing's number must
// also be above 0.
test.each<[keyof typeof readers, string, string | number | null]>([
  ['van', 'VEH:AB12CDE', 'AB12CDE'],
  ['van', 'VEH:', null],
  ['van', 'veh:AB12', null],
  ['van', 'BIN:AB12', null],
  ['van', '', null],
  ['container', 'BIN:BIN:7', 'BIN:7'],
  ['container', 'BIN: a ', ' a '],
  ['container', ' BIN:7', null],
  ['depot', 'DEP:42B', 42],
  ['depot', 'DEP:0x1A', 26],
  ['depot', 'DEP: 7', 7],
  ['depot', 'DEP:B', null],
  ['depot', '42', null],
  ['casing', '12AB', 12],
  ['casing', '0x10', 16],
  ['casing', '0', null],
  ['casing', '-5', null],
  ['casing', '', null],
])('as a %s, "%s" is %s', (label, text, meant) => expect(readers[label](text)).toBe(meant))

test('a stock label names its item, and so does the barcode of an item on the van; a stock code does not', async () => {
  // Two items have the barcode S1. The lookup sorts by job and SQLite puts null first, so S1 gives
  // 902, which has no job, and not 901 on job 7.
  await rows(`insert into cache_vehiclestock (stockId, uniqueId, stockCode, barcode, jobId) values
    (17, 901, 'T17', 'S1', '7'), (17, 902, 'T17', 'S1', null), (18, 903, 'T18', 'S3', null)`)
  const meant = await Promise.all(
    ['STK:17:901', 'S1', 'S3', 'T18', 'STK:17', 'DEP:4', '880001'].map(text => TranslateStockBarcode(text)),
  )
  expect(meant).toEqual([
    { stockId: 17, uniqueId: 901 },
    { stockId: 17, uniqueId: 902 },
    { stockId: 18, uniqueId: 903 },
    null,
    null,
    null,
    null,
  ])
})

test.each([
  ['STK:17:902', [2]],
  ['STK:17:904', [4]],
  ['S1', [1, 2]],
  ['T17', [1, 2, 3]],
  ['S9', []],
])('the scan of "%s" means items %j', async (text, ids) => {
  // The fourth row gets its ids as text, and the matcher compares them as numbers, so "STK:17:904"
  // finds it. S1 resolves to one item but matches two, because an equal barcode is enough.
  await rows(`insert into cache_vehiclestock (stockId, uniqueId, stockCode, barcode) values (17, 901, 'T17', 'S1'), (17, 902, 'T17', 'S1'), (17, 903, 'T17', 'S3'),
    ('17', '904', 'T18', null)`)
  const isMeant = await matcherForScan(text)
  expect((await GetUnassignedVehicleStock()).filter(isMeant).map(({ id }) => id)).toEqual(ids)
})

test('a list is cut into slices, the last with the rest', () => {
  expect([ChunkArray([1, 2, 3, 4, 5, 6, 7], 3), ChunkArray([1, 2, 3], 3), ChunkArray([], 3)]).toEqual([
    [[1, 2, 3], [4, 5, 6], [7]],
    [[1, 2, 3]],
    [],
  ])
})
