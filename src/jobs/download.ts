import { StatementFailed } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { Reported } from '@/database/log'
import { isServerId } from '@/database/text'
import { CheckIfFleetExists } from '@/reference/fleets'
import { askForServer, nullIfSlow, isServerThere } from '@/server/connection'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { CheckJobAllocation, LoadJobDetails, type ServerJobRecord } from '@/server/jobs'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { DownloadAndStoreVehicleDetails_ForVehicleId } from '@/vehicles/download'
import { hasEnded } from './lists'
import { CheckIfJobExists } from './lookups'
import { takeServersCopy } from './serversCopy'
import { forgetGivenAway } from './serversLists'

/** Why a job of the server can't be brought to the device. Each screen has its own texts for these. */
export type Hindrance =
  /** The job belongs to somebody else. */
  'notAllocated' | 'notDownloaded' | 'noVehicle'

export const isHindrance = (outcome: object | Hindrance | null): outcome is Hindrance => typeof outcome === 'string'

/**
 * Null means that the job is still the fitter's. A server that does not answer is treated like no connection: the work
 * goes on.
 */
export async function hindranceOfAllocation(jobId: string): Promise<'gone' | 'notDownloaded' | null> {
  try {
    return (await CheckJobAllocation(jobId)) === true ? null : 'gone'
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.isUnanswered ? null : 'notDownloaded'
  }
}

/** Fetches a job and stores nothing. */
export async function downloadJob(jobId: string): Promise<ServerJobRecord | Hindrance> {
  try {
    return await LoadJobDetails(jobId)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.status === 403 ? 'notAllocated' : 'notDownloaded'
  }
}

/**
 * Fetches the job's fleet if the device lacks it, and its vehicle even if the device has it, unless an older copy is
 * fine. Supply-only jobs and audits have no vehicle.
 */
export async function downloadFleetAndVehicle(
  { fleetId, vehicleId, jobTypeId }: Pick<ServerJobRecord, 'fleetId' | 'vehicleId' | 'jobTypeId'>,
  isOlderCopyFine = false,
): Promise<Hindrance | null> {
  let missing: Hindrance = 'notDownloaded'
  try {
    await CheckIfFleetExists(fleetId)
    if (jobTypeId === JobType.SupplyOnly || jobTypeId === JobType.FleetAudit) return null
    // The fitter works without a vehicle, and the job gets one when it is completed.
    if (!isServerId(vehicleId)) return null
    if (isOlderCopyFine && (await GetVehicleDetailsById(vehicleId))) return null
    missing = 'noVehicle'
    await DownloadAndStoreVehicleDetails_ForVehicleId(vehicleId)
    return null
  } catch (error) {
    if (!(error instanceof Reported) || error.cause instanceof StatementFailed) throw error
    // The vehicle can have come while its own fleet could not be fetched.
    return error.cause instanceof CallFailed ? 'notDownloaded' : missing
  }
}

const needsVehicle = (job: ServerJobRecord, jobTypeId: number) =>
  !hasEnded(job.jobStatusId) && jobTypeId !== JobType.SupplyOnly

/** Fetches a job that the device lacks, and stores its fleet and vehicle unless the job has ended. */
async function fetchJob(jobId: string, jobTypeId: number): Promise<ServerJobRecord | Hindrance> {
  const job = await downloadJob(jobId)
  if (isHindrance(job) || !needsVehicle(job, jobTypeId)) return job
  return (await downloadFleetAndVehicle({ ...job, jobTypeId })) ?? job
}

/**
 * Null means that the server has not answered in time. The work goes on with the device's copy. Others can have changed
 * the vehicle's axles too, so it is fetched anew, but an older copy will do.
 */
async function renewHeldJob(jobId: string, jobTypeId: number): Promise<ServerJobRecord | Hindrance | null> {
  if (!(await isServerThere())) return null
  const job = await nullIfSlow(nullIfFailed(downloadJob(jobId)))
  if (job === 'notAllocated' && (await forgetGivenAway(jobId))) return job
  if (job === null || isHindrance(job)) return null
  if (needsVehicle(job, jobTypeId)) await nullIfSlow(nullIfFailed(downloadFleetAndVehicle({ ...job, jobTypeId })))
  if (!hasEnded(job.jobStatusId)) await nullIfFailed(takeServersCopy(job))
  return job
}

/**
 * Brings a job to the device with all that the work needs, or brings the device's copy up to date. Gives the server's
 * record, or null where the server does not know the job yet or did not answer. A job that has ended on the server is
 * not stored. `jobTypeId` is the type in the list that the fitter saw, which counts even if the record has another.
 */
export async function bringJobToDevice(jobId: string, jobTypeId: number): Promise<ServerJobRecord | Hindrance | null> {
  if (!isServerId(jobId)) return null
  if (await CheckIfJobExists(jobId)) return renewHeldJob(jobId, jobTypeId)
  if (!(await askForServer())) return 'notDownloaded'
  const job = await fetchJob(jobId, jobTypeId)
  if (!isHindrance(job) && !hasEnded(job.jobStatusId)) await takeServersCopy(job)
  return job
}
