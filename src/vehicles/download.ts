import type { Updateable } from 'kysely'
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
 * Stores the server's record of a vehicle, with the other columns that are given. Axles and inspections that the fitter
 * has entered stay until the server has them. Gives whether there are such axles.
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

export const axleRows = (vehicleid: string, axles: KorvelVehicleRecord['axles']) =>
  (axles ?? []).map(({ axleOrder, axleType, numTyres }) => ({
    vehicleid,
    axleOrder,
    axleType: axleType?.AxleTypeName ?? '',
    numWheels: numTyres,
  }))

/** Stores the server's record of a vehicle with its axles. */
export async function storeVehicleWithAxles(id: string, record: KorvelVehicleRecord, failed: Failure, tx: Queries) {
  // Some answers lack the company's name. The row then keeps its own.
  const company =
    record.companyName === null || record.companyName === undefined ? {} : { companyname: encoded(record.companyName) }
  const axles = axleRows(id, record.axles)
  const hasOwnAxles = await storeVehicle(id, record, company, failed, tx)
  if (!axles.length || hasOwnAxles) return
  await run(tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', id), failed)
  await run(tx.insertInto('cache_vehicleaxledata').values(axles), failed)
}

/**
 * Fetches a vehicle with its axles, and its fleet if the device lacks that. Where the server does not know the vehicle,
 * the caller has to tell the fitter.
 */
export async function DownloadAndStoreVehicleDetails_ForVehicleId(vehicleId: string | number) {
  const record = await pullVehicle(vehicleId)
  if (!record?.vehicleId) throw new Reported(`The server has no vehicle ${vehicleId}`)
  const id = String(vehicleId)
  const failed = failure('DownloadAndStoreVehicleDetails_ForVehicleId', `Failed to store vehicle ${id}`, 201)
  await transaction(tx => storeVehicleWithAxles(id, record, failed, tx))
  try {
    await CheckIfFleetExists(record.fleetId)
  } catch (error) {
    // Callers take a `CallFailed` for a vehicle that could not be fetched. This one is here, only its fleet is not.
    throw error instanceof CallFailed
      ? new Reported(`The fleet of vehicle ${id} could not be fetched`, false, error)
      : error
  }
}
