import type { Updateable } from 'kysely'
import { alert } from '@/device/prompts'
import { transaction, type Queries } from '@/database/connection'
import { failure, Reported, type Failure } from '@/database/log'
import { run } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { encodeText, flagOf } from '@/database/text'
import { CheckIfFleetExists } from '@/reference/fleets'
import { CallFailed } from '@/server/failures'
import { pullVehicle, type KorvelVehicleRecord } from '@/server/vehicles'
import { GetVehicleIdsWithOwnAxles } from './axles'
import { GetVehicleIdsWithOwnInspection } from './cache'

const encoded = (text: string | null | undefined) => encodeText(text ?? '')

type VehicleRow = Updateable<Schema['cache_vehicledata']>

/**
 * Writes the server's record over the device's, with the other columns given. The fitter's own inspection and axles hold until the server
 * has heard of them: gives whether there are such axles.
 */
export async function storeVehicle(
  id: string,
  record: KorvelVehicleRecord,
  others: VehicleRow,
  failed: Failure,
  tx: Queries,
): Promise<boolean> {
  const hasOwnAxles = (await GetVehicleIdsWithOwnAxles(tx)).has(id)
  const inspection: VehicleRow = { locationid: record.locationId ?? null, lastinspected: encoded(record.lastInspected) }
  const row: VehicleRow = {
    vrm: encoded(record.vrm ?? record.vehicleVRM),
    fleetid: record.fleetId,
    companyid: record.companyId,
    fleetnumber: encoded(record.fleetNumber),
    make: encoded(record.make),
    istrailer: flagOf(record.isTrailer),
    ...(hasOwnAxles ? {} : { osvaxleconfig: record.OsvAxleConfig ?? '' }),
    ...others,
  }
  const update = (await GetVehicleIdsWithOwnInspection(tx)).has(id) ? row : { ...inspection, ...row }
  await run(
    tx
      .insertInto('cache_vehicledata')
      .values({ id, ...inspection, ...row })
      .onConflict(held => held.column('id').doUpdateSet(update)),
    failed,
  )
  return hasOwnAxles
}

/** What the server knows of the vehicle, its axles too, under the id that is given. */
export async function storeVehicleWithAxles(id: string, record: KorvelVehicleRecord, failed: Failure, tx: Queries) {
  // Not every answer names the company; the row then keeps its own.
  const company =
    record.companyName === null || record.companyName === undefined ? {} : { companyname: encoded(record.companyName) }
  const axles = (record.axles ?? []).map(({ axleOrder, axleType, numTyres }) => ({
    vehicleid: id,
    axleOrder,
    axleType: axleType?.AxleTypeName ?? '',
    numWheels: numTyres,
  }))
  const hasOwnAxles = await storeVehicle(id, record, company, failed, tx)
  if (!axles.length || hasOwnAxles) return
  await run(tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', id), failed)
  await run(tx.insertInto('cache_vehicleaxledata').values(axles), failed)
}

/**
 * Fetches the vehicle with its axles and stores it under the id that was asked for, and its fleet where that is missing. Of one that
 * the server does not know the fitter is told, unless the caller does that.
 */
export async function DownloadAndStoreVehicleDetails_ForVehicleId(vehicleId: string | number, isTold = true) {
  const record = await pullVehicle(vehicleId)
  if (!record?.vehicleId) {
    if (isTold) void alert('No fleet data for vehicle id')
    throw new Reported(`The server has no vehicle ${vehicleId}`, isTold)
  }
  const id = String(vehicleId)
  const failed = failure('DownloadAndStoreVehicleDetails_ForVehicleId', `Failed to store vehicle ${id}`, 201)
  await transaction(tx => storeVehicleWithAxles(id, record, failed, tx))
  try {
    await CheckIfFleetExists(record.fleetId)
  } catch (error) {
    // Only a vehicle that could not be fetched is a failed call.
    throw error instanceof CallFailed
      ? new Reported(`The fleet of vehicle ${id} could not be fetched`, false, error)
      : error
  }
}
