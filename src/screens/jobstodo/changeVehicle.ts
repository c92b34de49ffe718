import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { logInfo } from '@/database/log'
import { downloadJob, isHindrance } from '@/jobs/download'
import { GetTabletJobById } from '@/jobs/lookups'
import { isServerThere } from '@/server/connection'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { setCurrentVehicle } from '@/vehicles/current'
import { vehicleOf } from '@/vehicles/record'
import { anticlockwise } from '@/vehicles/wheelPositions'

/** The server's word counts while it can be asked, also for a job that the device does not hold. */
async function vehicleIdOf(jobId: string) {
  if (!(await isServerThere())) return (await GetTabletJobById(jobId))?.vehicleid ?? null
  const job = await downloadJob(jobId)
  return isHindrance(job) ? null : job.vehicleId
}

/** Gets a job and its vehicle ready for the screen `changevehicle`. False where the device does not know the vehicle. */
export async function prepareVehicleChange(jobId: string): Promise<boolean> {
  const vehicleId = await vehicleIdOf(jobId)
  const row = vehicleId === null ? null : await GetVehicleDetailsById(vehicleId)
  if (!row) {
    void logInfo({
      file: 'jobstodo', location: 'GetDetailsForVehicleChange', description: 'Unable to convert vehicle record to session storage variable.',
      details: `Time Stamp = ${localDateTimeText()}|   Details = Job ${jobId}, vehicle ${vehicleId}`,
    })
    return false
  }
  setCurrentVehicle(await vehicleOf(row, anticlockwise))
  session.set('currentjobid', jobId)
  session.set('previousPage', 'jobstodo')
  return true
}
