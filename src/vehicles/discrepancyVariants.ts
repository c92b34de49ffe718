/*
 * Compares a vehicle held on the device with the server's record and tells the caller which id to
 * go on with. The checks start a server lookup and hand it to `reconcile`, with a callback that
 * reads the device's vehicle and words the difference. `inPassing` wraps that call, and where no
 * outcome comes back, the result is the id that was passed in or null, depending on the check.
 */
import { localDateTimeText } from '@/device/clock'
import { database, type Queries } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { run } from '@/database/query'
import { encodeText, isServerId, type Id } from '@/database/text'
import { GetTabletJobById } from '@/jobs/lookups'
import { isServerThere } from '@/server/connection'
import { inPassing } from '@/server/failures'
import {
  CheckIfVehicleExists_ByRegOrFleetNumber_DiscrepancyCheck, GetKorvelVehicleByRegOrFleetNumber, GetKorvelVehicleDetailsById,
} from '@/server/vehicles'
import { GetVehicleDetailsById } from './cache'
import { hasNoVehicle, mismatchOf } from './discrepancy'
import { reconcile, log } from './reconciliation'
import { GetVehicleByRegOrFleetCode_Exact } from './search'

// The same comparison for other occasions. No screen has them yet.

interface JobVehicle {
  vrm: string | null
  fleetId: Id
  vehicleId: Id
  jobTypeId: number | null
}

/** Gives the id that the vehicle has from then on. */
export async function VehicleDiscrepancyCheck_FitterInitiated_WithoutJobId(
  { vrm, fleetId, vehicleId, jobTypeId }: JobVehicle, end = 'Discrepancy Check Complete',
): Promise<Id> {
  const check = { location: 'VehicleDiscrepancyCheck_FitterInitiated', end: `${end}. ` }
  // The connection is asked about last, so a missing registration or a job type without a vehicle
  // settles the matter before that.
  const isCompared = vrm && !hasNoVehicle(jobTypeId) && (await isServerThere())
  const outcome = isCompared
    ? await inPassing(reconcile(check, CheckIfVehicleExists_ByRegOrFleetNumber_DiscrepancyCheck(vehicleId, vrm, fleetId), async tx =>
      ({ vehicle: await GetVehicleDetailsById(vehicleId ?? '', tx), difference: mismatchOf(vrm) })))
    : null
  // With '17' on the device and 30 on the server the result is 30. Without an outcome it stays
  // '17'.
  const id = outcome?.vehicleId ?? vehicleId
  if (!outcome?.isTold) log(check, end, `Vehicle ID: ${id}`)
  return id
}

/** The same for what the device holds of the job, if there is one. */
export async function VehicleDiscrepancyCheck_FitterInitiated_WithJobId(jobId: string | null, vehicle: JobVehicle): Promise<Id> {
  if (!jobId) return VehicleDiscrepancyCheck_FitterInitiated_WithoutJobId(vehicle)
  const end = 'Discrepancy check complete'
  const job = await GetTabletJobById(jobId)
  // The flag is text, hence the comparison with 'false'. For a job that is not held, or whose
  // vehicle was changed, nothing is compared and the caller's id comes back as it was.
  if (job?.hasVehicleChanged === 'false') {
    const { vehiclevrm: vrm, fleetid: fleetId, vehicleid: vehicleId, jobtypeid: jobTypeId } = job
    return VehicleDiscrepancyCheck_FitterInitiated_WithoutJobId({ vrm, fleetId, vehicleId, jobTypeId }, end)
  }
  log({ location: 'VehicleDiscrepancyCheck_FitterInitiated', end }, end, `Vehicle ID: ${vehicle.vehicleId}`)
  return vehicle.vehicleId
}

const discrepancyOf = (what: string) => `Discrepancy found between Korvel and Tablet vehicle records for ${what}`

/**
 * Sets the id alone; the job's registration stays. Pass the transaction as `on`, or the write does
 * not stand or fall with the rest.
 */
const UpdateJobVehicleId = (newVehicleId: number, jobId: string, on: Queries = database) =>
  run(on.updateTable('jobs').set({ vehicleid: newVehicleId }).where('id', '=', jobId),
    failure('UpdateJobVehicleId', 'Failed to update Job vehicleid', 205))

/** Gives the job's new vehicle id, if it has one. */
export async function CheckForVehicleDiscrepancyByJob(jobId: string): Promise<number | null> {
  const location = 'CheckForVehicleDiscrepancyByJob'
  if (!(await isServerThere())) {
    void logInfo({
      file: 'datacommon', location, isApiCall: true, description: 'Failed to find connection',
      details: `Time Stamp = ${localDateTimeText()}|  Failed to connect to Korvel`,
    })
    return null
  }
  const job = await GetTabletJobById(jobId)
  // The assertions below rest on this test, which has to stop a job that is not held or has no
  // vehicle id.
  if (!isServerId(job?.vehicleid)) return null
  const vehicleId = job!.vehicleid!
  const outcome = await inPassing(reconcile({ location, end: '' }, GetKorvelVehicleDetailsById(vehicleId), async tx => ({
    vehicle: await GetVehicleDetailsById(vehicleId, tx),
    difference: discrepancyOf(`VRM ${encodeText(job!.vehiclevrm ?? '')}`),
    follow: record => UpdateJobVehicleId(record.vehicleId, jobId, tx),
  })))
  // Null stands for a failed lookup as well as for agreement, so it does not prove that the
  // records match.
  return outcome?.differed ? outcome.vehicleId : null
}

export async function CheckForVehicleDiscrepancy_ByVehicleId(vehicleId: string | number): Promise<Id> {
  // An id turned down here gives null, while a lookup that fails further on gives the id itself
  // back.
  if (!isServerId(vehicleId)) return null
  const check = { location: 'CheckForVehicleDiscrepancy_ByVehicleId', end: '' }
  const outcome = await inPassing(reconcile(check, GetKorvelVehicleDetailsById(vehicleId), async tx =>
    ({ vehicle: await GetVehicleDetailsById(vehicleId, tx), difference: discrepancyOf(`Vehicle ID ${vehicleId}`) })))
  return outcome?.vehicleId ?? vehicleId
}

/** By the registration, or by the fleet number in its place. */
export async function CheckForVehicleDiscrepancy_ByVrm(vehicleVrm: string, fleetId: Id, vehicleId: Id, getVehicleByFleetNum: boolean) {
  const check = { location: 'CheckForVehicleDiscrepancy_ByVrm', end: '' }
  const lookup = GetKorvelVehicleByRegOrFleetNumber(vehicleVrm, vehicleId, getVehicleByFleetNum, fleetId)
  // The two searches take the flag in opposite senses. With false, for a registration, the server
  // lookup gets false and the device's search gets true.
  const outcome = await inPassing(reconcile(check, lookup, async tx =>
    ({ vehicle: await GetVehicleByRegOrFleetCode_Exact(vehicleVrm, !getVehicleByFleetNum, fleetId, tx), difference: mismatchOf(vehicleVrm) })))
  // There is no falling back on `vehicleId` here, which serves the server lookup only.
  return outcome?.vehicleId ?? null
}
