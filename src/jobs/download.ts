import { StatementFailed } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { Reported } from '@/database/log'
import { isServerId } from '@/database/text'
import { CheckIfFleetExists } from '@/reference/fleets'
import { CheckConnectionToServer } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import { CheckJobAllocation, LoadJobDetails, type ServerJobRecord } from '@/server/jobs'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { DownloadAndStoreVehicleDetails_ForVehicleId } from '@/vehicles/download'
import { storeJob } from './saveLocally'

/** What keeps a job of the server from the device. Each screen has its own words for it. */
export type Hindrance =
  /** The server refuses it to this fitter. */
  | 'notAllocated'
  /** The job or its fleet could not be fetched. */
  | 'notDownloaded'
  | 'noVehicle'

export const isHindrance = (outcome: ServerJobRecord | Hindrance): outcome is Hindrance => typeof outcome === 'string'

/** Null where the job is still the fitter's: only the server's own no says that it has gone. Its silence is as no connection. */
export async function hindranceOfAllocation(jobId: string): Promise<'gone' | 'notDownloaded' | null> {
  try {
    return (await CheckJobAllocation(jobId)) === true ? null : 'gone'
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.unanswered ? null : 'notDownloaded'
  }
}

/** Stores nothing. */
export async function downloadJob(jobId: string): Promise<ServerJobRecord | Hindrance> {
  try {
    return await LoadJobDetails(jobId)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.status === 403 ? 'notAllocated' : 'notDownloaded'
  }
}

/**
 * Fetches the job's fleet where the device does not hold it, and its vehicle in any case, unless an older copy will do. Supplies and
 * audits are for no vehicle.
 */
export async function downloadFleetAndVehicle(
  { fleetId, vehicleId, jobTypeId }: Pick<ServerJobRecord, 'fleetId' | 'vehicleId' | 'jobTypeId'>, isOlderCopyFine = false,
): Promise<Hindrance | null> {
  let missing: Hindrance = 'notDownloaded'
  try {
    await CheckIfFleetExists(fleetId)
    if (jobTypeId === JobType.SupplyOnly || jobTypeId === JobType.FleetAudit) return null
    // Worked on without one, and given its vehicle as it is completed.
    if (!isServerId(vehicleId)) return null
    if (isOlderCopyFine && (await GetVehicleDetailsById(vehicleId))) return null
    missing = 'noVehicle'
    await DownloadAndStoreVehicleDetails_ForVehicleId(vehicleId, false)
    return null
  } catch (error) {
    if (!(error instanceof Reported) || error.cause instanceof StatementFailed) throw error
    // The vehicle can be there, and its own fleet not.
    return error.cause instanceof CallFailed ? 'notDownloaded' : missing
  }
}

/** Brings a job onto the device with all that the work needs. The type is that of the list, whatever the record says. */
export async function holdJob(jobId: string, jobTypeId: number): Promise<ServerJobRecord | Hindrance> {
  if ((await CheckConnectionToServer()).quality === 'none') return 'notDownloaded'
  const job = await downloadJob(jobId)
  if (isHindrance(job)) return job
  const hindrance = jobTypeId === JobType.SupplyOnly ? null : await downloadFleetAndVehicle({ ...job, jobTypeId })
  if (hindrance) return hindrance
  await storeJob(job)
  return job
}
