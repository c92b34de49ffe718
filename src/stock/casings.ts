import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { all, allDecoded, count, one, run } from '@/database/query'
import { requiredId, wholeWriter } from '@/database/rows'
import { GetOtcProductByOtcRef } from '@/reference/products'
import type { CasingSize, WarehouseCustomer } from '@/server/stock'
import { forgetSold } from './sold'

const replaceStockIds = wholeWriter({
  location: 'InsertCasingStockIds',
  deleteFailure: timedFailure('DeleteCasingStockIds', 'Failed to delete casing stock ids'),
  storeFailure: timedFailure('InsertCasingStockIds', 'Failed to insert casing stock ids'),
  table: 'cache_casingstockids',
  columns: ['stockId', 'size', 'description'],
  row: (size: CasingSize) => [requiredId(size.StockId), size.Code, size.Description],
})

/** Replaces the list of the warehouse's casings for each tyre size. An empty answer changes nothing. */
export async function InsertCasingStockIds(sizes: readonly CasingSize[]) {
  if (sizes.length) await replaceStockIds(sizes)
}

/** Replaces the list of destinations. Only for a tyre that goes to one of them the warehouse makes a casing. */
export const InsertWmsCasingDestinations = wholeWriter({
  location: 'InsertWmsCasingDestinations',
  deleteFailure: timedFailure('DeleteWmsCasingDestinations', 'Failed to delete wms casing destinations'),
  storeFailure: timedFailure('InsertWmsCasingDestinations', 'Failed to insert wms casing destination'),
  table: 'cache_wmscasingdestinations',
  columns: ['casingDestinationId'],
  row: (destinationId: number) => [requiredId(destinationId)],
})

/** Replaces the warehouse's customers, one for each fleet. One that the warehouse names no ledger for is its own. */
export const InsertOstivCustomerDetails = wholeWriter({
  location: 'InsertOstivCustomerDetails',
  deleteFailure: timedFailure('DeleteOstivCustomerDetails', 'Failed to delete ostiv customer detail'),
  label: 'Caching Ostiv Customer Details...',
  table: 'cache_ostivcustomerdetail',
  columns: [
    'korvelFleetId',
    'ostivCustomerId',
    'fleetCode',
    'ostivLedgerFleetId',
    'ostivLedgerCustomerId',
    'ledgerFleetCode',
  ],
  row: (customer: WarehouseCustomer) => [
    requiredId(customer.CustomerFleetId),
    customer.CustomerId,
    customer.CustomerCode,
    customer.LedgerFleetId || customer.CustomerFleetId,
    customer.LedgerCustomerId || customer.CustomerId,
    customer.LedgerCustomerCode || customer.CustomerCode,
  ],
})

/** Gives all casings of the van, also those that a job has. Those that are sold with a job are not on the van. */
export const GetCasings = (on: Queries = database) =>
  allDecoded(
    on.selectFrom('cache_casings').selectAll().where('isSold', 'is not', 'true'),
    timedFailure('GetCasings', 'Failed to get casings'),
  )

export const GetFreeCasings = async (on: Queries = database) =>
  (await GetCasings(on)).filter(({ jobId }) => jobId === null)

export type Casing = Awaited<ReturnType<typeof GetCasings>>[number]

/** Adds the names of the owner's fleet and company, or "N/A" for both where the device lacks one of them. */
export async function PopulateCasingsToDisplay(casings: readonly Casing[], on: Queries = database) {
  const fleetIds = casings.map(({ fleetId }) => Number(fleetId))
  const owners = await allDecoded(
    on
      .selectFrom('cache_fleetdata')
      .innerJoin('cache_companydata', 'cache_companydata.id', 'cache_fleetdata.companyid')
      .select(['cache_fleetdata.id', 'fullname as fleetName', 'cache_companydata.name as companyName'])
      .where('cache_fleetdata.id', 'in', fleetIds),
    timedFailure('PopulateCasingsToDisplay', 'Failed to get the owners of the casings'),
  ).catch(() => [])
  return casings.map(casing => {
    const { fleetName, companyName } = owners.find(({ id }) => id === Number(casing.fleetId)) ?? {}
    return { ...casing, fleetName: fleetName ?? 'N/A', companyName: companyName ?? 'N/A' }
  })
}

export type ShownCasing = Awaited<ReturnType<typeof PopulateCasingsToDisplay>>[number]

type ReceivedCasing = Pick<
  Casing,
  | 'itemId'
  | 'casingStockId'
  | 'casingStockCode'
  | 'casingDescription'
  | 'casingBarcode'
  | 'casingBarcodeId'
  | 'casingSerialNumber'
  | 'fleetId'
  | 'ledgerFleetId'
  | 'otcRef'
>

/** Stores a casing from another van. Its code names only the product, which says what tyre it is. */
export async function InsertCasing(casing: ReceivedCasing, on: Queries = database) {
  const { brandid, patternid, sizeid, loadIndex, speedRating, isRemould, isObsolete } =
    (await GetOtcProductByOtcRef(casing.otcRef, on)) ?? {}
  await forgetSold(Number(casing.itemId), on)
  await run(
    on
      .insertInto('cache_casings')
      .values({ ...casing, brandid, patternid, sizeid, loadIndex, speedRating, isRemould, isObsolete }),
    timedFailure('InsertCasing', 'Failed to insert casing'),
  )
}

export const GetCasingByItemId = (itemId: number, on: Queries = database) =>
  one(
    on.selectFrom('cache_casings').selectAll().where('itemId', '=', itemId),
    timedFailure('GetCasingByItemId', `Failed to get casing for Item ID ${itemId}`),
  )

export const DeleteCasingByItemId = (itemId: number, on: Queries = database) =>
  run(
    on.deleteFrom('cache_casings').where('itemId', '=', itemId),
    timedFailure('DeleteCasingByItemId', 'Failed to delete casing'),
  )

/** Counts the casings that no job has. */
export const GetCasingsCount = (on: Queries = database) =>
  count('cache_casings', timedFailure('GetCasingsCount', 'Failed to get casing count'), on, sql`jobId is null`)

export const GetFittedCasingsByJobId = (jobId: string, on: Queries = database) =>
  all(
    on.selectFrom('cache_casings').selectAll().where('jobId', '=', jobId),
    timedFailure('GetFittedCasingsByJobId', `Failed to get casings for job ${jobId}`),
  )

/** A casing without a job and a position is free on the van. */
export const UpdateFittedCasingJobIdAndPosition = (
  jobId: string | null,
  itemId: string | number,
  position: string | null,
  on: Queries = database,
) =>
  run(
    on.updateTable('cache_casings').set({ jobId, wheelPosition: position }).where('itemId', '=', itemId),
    timedFailure('UpdateFittedCasingJobIdAndPosition', 'Failed to update job id and wheel position for casing stock'),
  )

export const GetFittedCasingByJobAndPosition = (jobId: string, position: string, on: Queries = database) =>
  one(
    on
      .selectFrom('cache_casings')
      .selectAll()
      .where('jobId', '=', jobId)
      .where('wheelPosition', '=', position)
      .limit(1),
    timedFailure(
      'GetFittedCasingByJobAndPosition',
      `Failed to get fitted casing for job ${jobId} against wheel position ${position}`,
    ),
  )

const GetOstivCustomerDetailByFleet = (fleetId: number | string, on: Queries = database) =>
  one(
    on.selectFrom('cache_ostivcustomerdetail').selectAll().where('korvelFleetId', '=', Number(fleetId)),
    timedFailure('GetOstivCustomerDetailByFleet', `Failed to get ostiv customer detail for fleet ID ${fleetId}`),
  )

/**
 * Gives the free casings that can be fitted to the fleet's vehicles: those of its own ledger, and those of the ledger
 * of its third-party fleet.
 */
export async function GetCasingsToFit(
  fleetId: number | string,
  thirdPartyFleetId: number | string | null,
  on: Queries = database,
) {
  const customers = [
    await GetOstivCustomerDetailByFleet(fleetId, on),
    thirdPartyFleetId ? await GetOstivCustomerDetailByFleet(thirdPartyFleetId, on) : null,
  ]
  const ledgers = customers.flatMap(customer => customer?.ostivLedgerFleetId ?? [])
  return all(
    on.selectFrom('cache_casings').selectAll().where('jobId', 'is', null).where('ledgerFleetId', 'in', ledgers),
    failure('GetCasingsToFit', `Failed to get casings to fit for fleet ${fleetId}`, 203),
  )
}

export const GetCasingDestinations = (on: Queries = database) =>
  all(
    on.selectFrom('cache_wmscasingdestinations').selectAll(),
    timedFailure('GetCasingDestinations', 'Failed to get wms casing destinations'),
  )

export const GetCasingStockIdsBySize = (size: string, on: Queries = database) =>
  all(
    on.selectFrom('cache_casingstockids').selectAll().where('size', '=', size),
    timedFailure('GetCasingStockIdsBySize', 'Failed to get casing stock ids'),
  )
