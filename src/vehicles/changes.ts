import { database, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { run } from '@/database/query'
import { pushOsvAxleConfig } from '@/server/vehicles'

export const UpdateOsvAxleConfigString = (vehicleId: string | number, configString: string, on: Queries = database) =>
  run(on.updateTable('cache_vehicledata').set({ osvaxleconfig: configString }).where('id', '=', String(vehicleId)),
    failure('UpdateOsvAxleConfigString', 'Failed to update osvaxleconfig string', 202))

/** The server comes first: the device keeps its own layout where the server did not take the new one. */
export async function UpdateVehicleOsvAxleConfig(vehicleId: string | number, configString: string) {
  await pushOsvAxleConfig(vehicleId, configString)
  await UpdateOsvAxleConfigString(vehicleId, configString)
}

/** The server knows of the job's other vehicle. */
export const VehicleChange_PostProcessing = (jobId: string | number, on: Queries = database) =>
  run(on.updateTable('jobs').set({ hasVehicleChanged: 'false' }).where('id', '=', String(jobId)),
    timedFailure('VehicleChange_PostProcessing', `Failed to update hasVehicleChanged field for job ${jobId}`))
