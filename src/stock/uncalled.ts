// Nothing calls these today. They stay because the company's people know them by name; each works and is tested.
// One that gets a caller moves to the file that has its like.

import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { database, type Queries } from '@/database/connection'
import { logInfo, timedFailure } from '@/database/log'
import { allDecoded, run } from '@/database/query'
import { callOffMovements } from './transactions'
import { GetVehicleStockById, vanStockRows } from './vanStockReads'

/** The free stock, one row for each stock code. */
export const GetUnassignedGroupedVehicleStock = (on: Queries = database) =>
  allDecoded(
    on
      .selectFrom('cache_vehiclestock')
      .select([
        'stockCode',
        'stockLongDescription',
        'brandid',
        'barcode',
        ({ fn }) => fn.count<number>('stockCode').as('quantity'),
      ])
      .where('jobId', 'is', null)
      .groupBy('stockCode'),
    timedFailure('GetUnassignedGroupedVehicleStock', 'Failed to get vehicle stock'),
  )

/** What any job has that is at no wheel yet. */
export const GetUnassignedAllocatedStock = (on: Queries = database) =>
  allDecoded(
    vanStockRows(on)
      .where('jobId', 'is not', null)
      .where('wheelPosition', 'is', null)
      .where('isSold', 'is not', 'true'),
    timedFailure('GetUnassignedAllocatedStock', 'Failed to get stock with requests'),
  )

/** Takes the id of the row, whatever the name says. */
export const GetVehicleStockByStockId = GetVehicleStockById

/** Gives all that a job has to another job, or to none, at one position. */
export const UpdateVehicleStockJobIdAndPositionByJobId = (
  jobId: string,
  newJobId: string | null,
  position: string | null,
  on: Queries = database,
) =>
  run(
    on.updateTable('cache_vehiclestock').set({ jobId: newJobId, wheelPosition: position }).where('jobId', '=', jobId),
    timedFailure('UpdateVehicleStockJobIdAndPositionByJobId', 'Failed to update job id and wheel position by job ID'),
  )

/** Takes everything off the job, add-on items included. No movement tells the warehouse. */
export const DeleteJobStockByJobId = (jobId: string, on: Queries = database) =>
  run(
    on
      .updateTable('cache_vehiclestock')
      .set({ jobId: null, wheelPosition: null, jobInitiated: null })
      .where('jobId', '=', jobId),
    timedFailure('DeleteJobStockByJobId', `Failed to delete job stock for job id ${jobId}`),
  )

export const UpdateWorkItemIdByVehicleStockId = (workitemId: number, id: number, on: Queries = database) =>
  run(
    on.updateTable('cache_vehiclestock').set({ workitemId }).where('id', '=', id),
    timedFailure('UpdateWorkItemIdByVehicleStockId', `Failed to update work item id for stockID ${id}`),
  )

export const DeleteVehicleStockByItemId = (itemId: number, on: Queries = database) =>
  run(
    on.deleteFrom('cache_vehiclestock').where('itemId', '=', itemId),
    timedFailure('DeleteVehicleStockByItemId', `Failed to delete vehicle stock by ItemId. ID: ${itemId}`),
  )

export async function DeleteVehicleStock(on: Queries = database) {
  void logInfo({
    file: 'datacommon',
    location: 'DeleteVehicleStock',
    description: 'Clearing Vehicle Stock',
    details: `Time Stamp = ${localDateTimeText()}`,
  })
  await run(on.deleteFrom('cache_vehiclestock'), timedFailure('DeleteVehicleStock', 'Failed to delete vehicle stock'))
}

export const UpdateAddedAncillaryStock = (
  { id, quantity }: { id: number; quantity: number },
  wheelPosition: string | null,
  jobId: string | null,
  workitemId: number | null,
  on: Queries = database,
) =>
  run(
    on.updateTable('cache_vehiclestock').set({ jobId, wheelPosition, workitemId, quantity }).where('id', '=', id),
    timedFailure('UpdateAddedAncillaryStock', 'Failed to update ancillary stock in cache_vehiclestock'),
  )

/**
 * Calls off what still waits for these rows of the van's stock. The movements of casings have no unique id, and their
 * `vehicleStockId` is no row's id.
 */
export const ProcessLiveStockTransactionCancellation = (stock: readonly { id: number }[], on: Queries = database) =>
  callOffMovements(sql`vehicleStockId in (${sql.join(stock.map(({ id }) => id))}) and uniqueId is not null`, on)
