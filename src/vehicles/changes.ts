import { database, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { run } from '@/database/query'
import { pushJobVehicle, pushOsvAxleConfig } from '@/server/vehicles'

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

/** Once the server has taken the change, a flag that can't be cleared is only logged. */
export async function ChangeVehicleOnKorvel(jobId: string | number, vehicleId: string | number): Promise<unknown> {
  const answer = await pushJobVehicle(jobId, vehicleId)
  await VehicleChange_PostProcessing(jobId).catch(() => {})
  return answer
}
