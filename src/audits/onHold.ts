/*
 * Copies the fitter's paused audits from the server to the device, one after another. A reported
 * failure is handed back as a value instead of thrown, so the loop can go on to the next audit and
 * count the silences in a row.
 */
import { localDateTimeText } from '@/device/clock'
import { database } from '@/database/connection'
import { CreateLogEntry, Reported } from '@/database/log'
import { progress } from '@/database/progress'
import { run } from '@/database/query'
import { SaveJobDetailsLocally } from '@/jobs/saveLocally'
import { claimJob } from '@/jobs/updates'
import { GetAllFleetAuditJobs_Count, GetKorvelPausedFleetAuditJobs, type FleetAuditJobRecord } from '@/server/audits'
import { CallFailed, isSilence, mostSilences } from '@/server/failures'
import { LoadJobDetails } from '@/server/jobs'

/** A vehicle stands at the location where it is being inspected. */
async function UpdateVehicleLocations(locationId: number | null, vehicleId: number) {
  // A null location counts as not greater than 0, so null, zero and negative ids leave the vehicle
  // as it is.
  if (!(locationId! > 0 && vehicleId > 0)) return
  const alert = `Failed to update locationid for vehicleId ${vehicleId}`
  await run(
    database.updateTable('cache_vehicledata').set({ locationid: locationId }).where('id', '=', String(vehicleId)),
    {
      file: 'index',
      location: 'UpdateVehicleLocations',
      description: alert,
      code: 202,
      alert,
    },
  )
}

/** Gives the failure that kept the audit from being stored, if any. */
async function storeAudit({ jobId, InspectionLocationId, vehicleId }: FleetAuditJobRecord) {
  // The first step to fail skips the rest: an audit that could not be loaded or saved is not
  // claimed, and its vehicle stays put.
  try {
    await SaveJobDetailsLocally(await LoadJobDetails(jobId))
    await claimJob(String(jobId), database)
    await UpdateVehicleLocations(InspectionLocationId, vehicleId)
  } catch (error) {
    // An error that is not Reported ends the whole run. A Reported one that is no failed call is
    // returned without a further log entry here.
    if (!(error instanceof Reported)) throw error
    if (!(error instanceof CallFailed)) return error
    await CreateLogEntry({
      file: 'index',
      location: 'CacheAllAuditJobs',
      isApiCall: true,
      description: 'Failed to load Fleet Audit jobs from Korvel',
      details: `Time stamp = ${localDateTimeText()}|   Error Status = ${error.status}`,
      code: error.status,
    })
    return error
  }
}

/** Downloads the fitter's paused audits with their inspections. Those that fail are left out. */
export async function CacheFleetAuditsOnHold() {
  if (!((await GetAllFleetAuditJobs_Count()) > 0)) return
  progress.value = 'Downloading Fleet Audits On Hold...'
  const { paused } = await GetKorvelPausedFleetAuditJobs()
  if (!paused.all.length) return
  progress.value = 'Fleet Audits On Hold Downloaded...'
  let silences = 0
  for (const [place, audit] of paused.all.entries()) {
    // The place starts at 0 and so counts the audits already tried, failed ones included: three
    // audits show 0/3, 1/3 and 2/3.
    progress.value = `Caching Fleet Audits On Hold...(${place}/${paused.all.length} Items Cached)`
    // Another outcome resets the count, so silence, success, silence gives 1, 0, 1. On reaching
    // the limit the remaining audits are not tried, while those stored stay.
    silences = isSilence(await storeAudit(audit)) ? silences + 1 : 0
    if (silences === mostSilences) return
  }
}
