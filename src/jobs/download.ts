import { StatementFailed } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { Reported } from '@/database/log'
import { isServerId } from '@/database/text'
import { CheckIfFleetExists } from '@/reference/fleets'
import { findServer, inTime, isServerThere } from '@/server/connection'
import { CallFailed, inPassing } from '@/server/failures'
import { CheckJobAllocation, LoadJobDetails, type ServerJobRecord } from '@/server/jobs'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { DownloadAndStoreVehicleDetails_ForVehicleId } from '@/vehicles/download'
import { hasEnded } from './lists'
import { judgeCopy, takeServersCopy } from './serversCopy'

/** What keeps a job of the server from the device. Each screen has its own words for it. */
export type Hindrance =
  /** The server refuses it to this fitter. */
  | 'notAllocated'
  /** The job or its fleet could not be fetched. */
  | 'notDownloaded'
  | 'noVehicle'

export const isHindrance = (outcome: ServerJobRecord | Hindrance | null): outcome is Hindrance =>
  typeof outcome === 'string'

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
  { fleetId, vehicleId, jobTypeId }: Pick<ServerJobRecord, 'fleetId' | 'vehicleId' | 'jobTypeId'>,
  isOlderCopyFine = false,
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

/** With its fleet and vehicle, unless it has ended there. Stores nothing of the job itself. */
async function fetchJob(
  jobId: string,
  jobTypeId: number,
  isOlderVehicleFine: boolean,
): Promise<ServerJobRecord | Hindrance> {
  const job = await downloadJob(jobId)
  if (isHindrance(job) || hasEnded(job.jobStatusId) || jobTypeId === JobType.SupplyOnly) return job
  return (await downloadFleetAndVehicle({ ...job, jobTypeId }, isOlderVehicleFine)) ?? job
}

/** Null where the server does not say in time: the work goes on with what the device has. */
async function renewHeldJob(jobId: string, jobTypeId: number): Promise<ServerJobRecord | null> {
  if (!(await isServerThere())) return null
  const job = await inTime(inPassing(fetchJob(jobId, jobTypeId, true)))
  if (job === null || isHindrance(job)) return null
  if (!hasEnded(job.jobStatusId)) await inPassing(takeServersCopy(job))
  return job
}

/**
 * Has the device hold a job with all that the work needs, up to date where the server's copy counts. Gives what the server says of it, null
 * where it was not asked or did not answer. One that has ended there is not stored. The type is that of the list, whatever the record says.
 */
export async function holdJob(jobId: string, jobTypeId: number): Promise<ServerJobRecord | Hindrance | null> {
  const copy = await judgeCopy(jobId)
  if (copy === 'own') return null
  if (copy !== 'none') return renewHeldJob(jobId, jobTypeId)
  if (!(await findServer())) return 'notDownloaded'
  const job = await fetchJob(jobId, jobTypeId, false)
  if (!isHindrance(job) && !hasEnded(job.jobStatusId)) await takeServersCopy(job)
  return job
}
