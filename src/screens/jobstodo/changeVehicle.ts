import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { logInfo } from '@/database/log'
import { downloadJob, isHindrance } from '@/jobs/download'
import { GetTabletJobById } from '@/jobs/lookups'
import { isServerThere } from '@/server/connection'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { setCurrentVehicle } from '@/vehicles/current'
import { ZeroVehicleIdCheck } from '@/vehicles/placeholder'
import { vehicleOf } from '@/vehicles/record'

/** The server's record counts, also for a job that the device does not have. Offline the device's copy has to do. */
async function findVehicle(jobId: string) {
  if (!(await isServerThere())) {
    const held = await GetTabletJobById(jobId)
    return held && { id: held.vehicleid, vrm: held.vehiclevrm, fleetId: held.fleetid }
  }
  const job = await downloadJob(jobId)
  return isHindrance(job) ? null : { id: job.vehicleId, vrm: job.vehicleVRM, fleetId: job.fleetId }
}

/**
 * Makes a job and its vehicle the current ones for the screen `changevehicle`. Gives false if the device does not have
 * the vehicle.
 */
export async function prepareVehicleChange(jobId: string): Promise<boolean> {
  const vehicle = await findVehicle(jobId)
  if (vehicle) await ZeroVehicleIdCheck(vehicle.id, vehicle.vrm, vehicle.fleetId)
  const row = vehicle && (await GetVehicleDetailsById(vehicle.id ?? ''))
  if (!row) {
    void logInfo({
      file: 'jobstodo',
      location: 'GetDetailsForVehicleChange',
      description: 'Unable to convert vehicle record to session storage variable.',
      details: `Time Stamp = ${localDateTimeText()}|   Details = Job ${jobId}, vehicle ${vehicle?.id}`,
    })
    return false
  }
  setCurrentVehicle(await vehicleOf(row))
  session.set('currentjobid', jobId)
  session.set('previousPage', 'jobstodo')
  return true
}
