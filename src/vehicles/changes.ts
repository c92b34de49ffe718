import { database, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { one, run } from '@/database/query'
import { pushOsvAxleConfig } from '@/server/vehicles'

export const UpdateOsvAxleConfigString = (vehicleId: string | number, configString: string, on: Queries = database) =>
  run(
    on.updateTable('cache_vehicledata').set({ osvaxleconfig: configString }).where('id', '=', String(vehicleId)),
    failure('UpdateOsvAxleConfigString', 'Failed to update osvaxleconfig string', 202),
  )

/**
 * Sends the text that describes the axles, and gives what stores it once the server has it. If the fitter has changed
 * the axles again since `sentChange`, the newer text on the device stays.
 */
export async function UpdateVehicleOsvAxleConfig(vehicleId: string | number, configString: string, sentChange = 0) {
  await pushOsvAxleConfig(vehicleId, configString)
  return async (tx: Queries) => {
    const later = tx
      .selectFrom('queue_axleconfigs')
      .select('id')
      .where('vehicleid', '=', String(vehicleId))
      .where('id', '>', sentChange)
    if (await one(later, failure('UpdateVehicleOsvAxleConfig', 'Failed to get later axle changes', 203))) return
    await UpdateOsvAxleConfigString(vehicleId, configString, tx)
  }
}

/** Call it once the server knows that the job has another vehicle. */
export const VehicleChange_PostProcessing = (jobId: string | number, on: Queries = database) =>
  run(
    on.updateTable('jobs').set({ hasVehicleChanged: 'false' }).where('id', '=', String(jobId)),
    timedFailure('VehicleChange_PostProcessing', `Failed to update hasVehicleChanged field for job ${jobId}`),
  )
