import { alert } from '@/device/prompts'
import { transaction } from '@/database/connection'
import { failure, Reported } from '@/database/log'
import { run } from '@/database/query'
import { encodeText, flagOf } from '@/database/text'
import { CheckIfFleetExists } from '@/reference/fleets'
import { CallFailed } from '@/server/failures'
import { pullVehicle } from '@/server/vehicles'
import { GetVehicleIdsWithOwnAxles } from './axles'

const encoded = (text: string | null) => encodeText(text ?? '')

/** Fetches the vehicle with its axles and stores it under the id that was asked for, and its fleet where that is missing. */
export async function DownloadAndStoreVehicleDetails_ForVehicleId(vehicleId: string | number) {
  const record = await pullVehicle(vehicleId)
  if (!record?.vehicleId) {
    void alert('No fleet data for vehicle id')
    throw new Reported(`The server has no vehicle ${vehicleId}`, true)
  }
  const id = String(vehicleId)
  const failed = failure('DownloadAndStoreVehicleDetails_ForVehicleId', `Failed to store vehicle ${id}`, 201)
  const vehicle = {
    vrm: encoded(record.vrm),
    fleetid: record.fleetId,
    companyid: record.companyId,
    fleetnumber: encoded(record.fleetNumber),
    make: encoded(record.make),
    istrailer: flagOf(record.isTrailer),
    locationid: record.locationId,
    lastinspected: encoded(record.lastInspected),
    // Not every answer names the company; the row then keeps its own.
    ...(record.companyName === null || record.companyName === undefined ? {} : { companyname: encoded(record.companyName) }),
  }
  const axles = (record.axles ?? []).map(({ axleOrder, axleType, numTyres }) => ({
    vehicleid: id, axleOrder, axleType: axleType?.AxleTypeName ?? '', numWheels: numTyres,
  }))
  await transaction(async tx => {
    const hasOwnAxles = (await GetVehicleIdsWithOwnAxles(tx)).has(id)
    const row = hasOwnAxles ? vehicle : { ...vehicle, osvaxleconfig: record.OsvAxleConfig ?? '' }
    await run(tx.insertInto('cache_vehicledata').values({ id, ...row }).onConflict(held => held.column('id').doUpdateSet(row)), failed)
    if (!axles.length || hasOwnAxles) return
    await run(tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', id), failed)
    await run(tx.insertInto('cache_vehicleaxledata').values(axles), failed)
  })
  try {
    await CheckIfFleetExists(record.fleetId)
  } catch (error) {
    // Only a vehicle that could not be fetched is a failed call.
    throw error instanceof CallFailed ? new Reported(`The fleet of vehicle ${id} could not be fetched`, false, error) : error
  }
}
