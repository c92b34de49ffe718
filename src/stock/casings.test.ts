/*
 * Checks the cached lists of the warehouse, the choice of casings for a fleet, and the queued
 * casings of removed tyres. One table of cases puts four list writers through the same steps:
 * replace, fail on insert, fail on delete, and receive an empty list. The remaining tests each
 * fill the tables they need and read the result back through the functions under test.
 */
import { expect, test } from 'vitest'
import { watch } from 'vue'
import { rows } from '~test/database'
import { progress } from '@/database/progress'
import { UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { UpdateCache_AncillaryStock } from './addOnItems'
import {
  GetCasingsToFit,
  InsertCasingStockIds,
  InsertOstivCustomerDetails,
  InsertWmsCasingDestinations,
} from './casings'
import {
  DeleteQueuedCasingById,
  changeQueuedCasing,
  GetQueuedCasingByJobId,
  GetQueuedCasingByJobIdAndWheelPosition,
  InsertQueuedCasing,
  type RemovedCasing,
} from './queuedCasings'

/**
 * The description has both kinds of quotation mark, so it would break a writer that pasted values
 * into its SQL.
 */
const addOn = (StockId: number, StockDescription = `Valve 3" O'Dell`) => ({
  StockId,
  StockCode: 'V-1',
  StockDescription,
  WorkTypeId: 19,
})
const line = (StockId: number, Description = 'Casing') => ({ StockId, Code: '295/80R22.5', Description })
const customer = (CustomerFleetId: number, CustomerId = 5) => ({ CustomerFleetId, CustomerId, CustomerCode: 'HX1' })
const ledger = { LedgerFleetId: 101, LedgerCustomerId: 6, LedgerCustomerCode: 'HX9' }
/**
 * A ledger id of 0 or null counts as none, and the customer's own id is stored instead: fleet 103
 * becomes its own ledger, while fleet 102 above keeps ledger 101.
 */
const noLedger = { LedgerFleetId: 0, LedgerCustomerId: null, LedgerCustomerCode: '' }

/**
 * Each case has the table, its writer, the records given, the rows expected, and the messages
 * logged for a failed insert and a failed delete. The records repeat an id, and the later one
 * wins: stock 1 loses the description "Old". "Batch transaction query failed" belongs to the two
 * writers that set no storeFailure of their own.
 */
const lists = [
  [
    'cache_ancillarystock',
    UpdateCache_AncillaryStock,
    [addOn(1, 'Old'), addOn(2), addOn(1)],
    [
      [1, 19, 'V-1', `Valve 3" O'Dell`],
      [2, 19, 'V-1', `Valve 3" O'Dell`],
    ],
    'Batch transaction query failed',
    'Failed to clear cache_ancillarystock',
  ],
  [
    'cache_casingstockids',
    InsertCasingStockIds,
    [line(1, 'Old'), line(2), line(1)],
    [
      [1, '295/80R22.5', 'Casing'],
      [2, '295/80R22.5', 'Casing'],
    ],
    'Failed to insert casing stock ids',
    'Failed to delete casing stock ids',
  ],
  [
    'cache_wmscasingdestinations',
    InsertWmsCasingDestinations,
    [3, 4, 3],
    [[3], [4]],
    'Failed to insert wms casing destination',
    'Failed to delete wms casing destinations',
  ],
  [
    'cache_ostivcustomerdetail',
    InsertOstivCustomerDetails,
    [customer(100, 4), { ...customer(102), ...ledger }, { ...customer(103), ...noLedger }, customer(100)],
    [
      [100, 5, 'HX1', 100, 5, 'HX1'],
      [102, 5, 'HX1', 101, 6, 'HX9'],
      [103, 5, 'HX1', 103, 5, 'HX1'],
    ],
    'Batch transaction query failed',
    'Failed to delete ostiv customer detail',
  ],
] as const

test.each(lists)(
  '%s is replaced whole, or left',
  async (table, write, records, stored, storeFailure, deleteFailure) => {
    const replace = write as (records: readonly unknown[]) => Promise<void>
    const held = () => rows(`select * from ${table} order by 1`)
    // Puts a stale row 77 in the table, under whatever its first column is called, so that the
    // replacement has something to remove.
    await rows(
      `insert into ${table} (${(await rows(`select name from pragma_table_info('${table}')`))[0]![0]}) values (77)`,
    )
    await replace(records)
    expect(await held()).toEqual(stored)
    // The insert trigger stays when the delete trigger joins it. The second round still logs the
    // delete failure, since the writer clears the table before it fills it. After both rounds the
    // old rows must be back.
    for (const event of ['insert', 'delete']) {
      await rows(`create trigger no_${event} before ${event} on ${table} begin select raise(abort, 'no'); end`)
      await expect(replace(records)).rejects.toThrow()
      expect(await held()).toEqual(stored)
    }
    expect((await rows(`select description from log where iserror = 'true'`)).flat()).toEqual([
      storeFailure,
      deleteFailure,
    ])
    // The insert trigger is still there, but an empty list inserts nothing. It clears every table
    // except cache_casingstockids, whose writer ignores an empty answer.
    await rows('drop trigger no_delete')
    await replace([])
    expect(await held()).toEqual(table === 'cache_casingstockids' ? stored : [])
  },
)

test('a long list says how far it has come', async () => {
  const shown: string[] = []
  // Without the sync flush Vue would batch the changes, and the steps in between would be lost.
  const stop = watch(progress, text => shown.push(text), { flush: 'sync' })
  await UpdateCache_AncillaryStock(Array.from({ length: 620 }, (_, place) => addOn(place)))
  await InsertOstivCustomerDetails([customer(1)])
  stop()
  // Progress shows the first item and the 500th, with no closing 620/620.
  expect(shown).toEqual([
    'Caching Ancillary Stock...1/620',
    'Caching Ancillary Stock...500/620',
    'Caching Ostiv Customer Details...1/1',
  ])
  expect(await rows('select count(*) from cache_ancillarystock')).toEqual([[620]])
})

test('a fleet is offered the free casings of its ledger, and of the ledger of the other fleet that it names', async () => {
  // Fleet 100 has ledger 100, fleet 102 has ledger 101 and fleet 103 has ledger 103. Casing 3 has
  // the right ledger for fleet 102 but is on a job, and casing 5 has no ledger, so neither is
  // offered below.
  await InsertOstivCustomerDetails([customer(100), { ...customer(102), ...ledger }, customer(103)])
  await rows(
    `insert into cache_casings (itemId, ledgerFleetId, jobId) values (1, 100, null), (2, 101, null), (3, 101, '7'), (4, 103, null), (5, null, null)`,
  )
  const offered = async (...fleets: Parameters<typeof GetCasingsToFit>) =>
    (await GetCasingsToFit(...fleets)).map(({ itemId }) => itemId)
  expect(await offered(102, null)).toEqual([2])
  // The fleet id may be text. Ledgers 100 and 101 are combined here, which gives casings 1 and 2.
  expect(await offered('100', 102)).toEqual([1, 2])
  expect(await offered(999, 103)).toEqual([4])
  // An unknown fleet adds no ledger, and an empty list of ledgers matches no casing, not even the
  // one without a ledger.
  expect(await offered(999, null)).toEqual([])
})

test("the casing of a removed tyre is corrected, and follows its job to the server's id", async () => {
  const removed: RemovedCasing = {
    casingStockId: 9,
    casingBarcode: '121',
    casingSerialNumber: 'D1_7',
    brandid: 1,
    patternid: null,
    itemId: 0,
    companyId: 3,
    casingDestinationId: 2,
    removalReasonId: 14,
    otcRef: null,
    treadDepthInner: null,
    treadDepthMiddle: 4.5,
    treadDepthOuter: null,
  }
  await InsertQueuedCasing('D1_7', 'A1', removed)
  await InsertQueuedCasing('D1_7', 'B1', removed)
  // Changes row 1 only; the row for B1 must keep company 3, which the last check confirms.
  await changeQueuedCasing(1, { companyId: 4, casingDestinationId: 3, removalReasonId: 5 })
  // Takes the new id first. The serial number was the job's temporary id, so it has to change to
  // 900 together with jobId.
  await UpdateJobWithNewJobId_All('900', 'D1_7')
  expect(await GetQueuedCasingByJobIdAndWheelPosition('900', 'A1')).toMatchObject({
    ...removed,
    jobId: '900',
    casingSerialNumber: '900',
    companyId: 4,
    casingDestinationId: 3,
    removalReasonId: 5,
  })
  await DeleteQueuedCasingById(1)
  expect(await GetQueuedCasingByJobId('900')).toMatchObject([
    { ...removed, casingSerialNumber: '900', wheelPosition: 'B1' },
  ])
})
