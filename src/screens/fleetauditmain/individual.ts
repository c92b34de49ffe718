import { deviceIdentifier } from '@/device/identity'
import type { ScreenName } from '@/device/page'
import { SetVehicleDetails } from '@/audits/start'
import { JobType } from '@/database/kinds'
import { isServerId, wholeNumber } from '@/database/text'
import { inspectOn, openJob } from '@/jobs/currentJob'
import { CreateNewJob } from '@/jobs/newJob'
import { isServerThere } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import { InitiateTabletJob, type NewJobReply } from '@/server/jobs'
import { GetVehicleDetailsById, type TabletVehicleRecord } from '@/vehicles/cache'

/**
 * Asks the server to make the job at once. Null means that this is left to the upload. 'lost' means that no answer
 * came, though the server can have made the job.
 */
async function initiateJob(
  vehicle: TabletVehicleRecord,
  location: string,
  started: number,
  jobCompositeId: string,
): Promise<NewJobReply | 'lost' | null> {
  // The server can't make a job for a vehicle that it does not know yet.
  if (!isServerId(vehicle.id) || !(await isServerThere())) return null
  try {
    return (
      (await InitiateTabletJob({
        jobTypeId: JobType.ScheduledWork,
        location,
        fleetId: vehicle.fleetid,
        vehicleId: wholeNumber(vehicle.id),
        startedDate: new Date(started).toISOString(),
        jobCompositeId,
      })) || null
    )
  } catch (error) {
    if (error instanceof CallFailed && error.isUnanswered) return 'lost'
    throw error
  }
}

/**
 * Makes a job to inspect one vehicle without an audit. Gives null if the device no longer has the vehicle, and rejects
 * if the server refuses the job.
 */
export async function NewIndividualInspection(
  vehicleId: string,
  { locationId, location }: { locationId: number; location: string },
): Promise<ScreenName | null> {
  const vehicle = await GetVehicleDetailsById(vehicleId)
  if (!vehicle) return null
  const startedDate = Date.now()
  const compositeId = `${deviceIdentifier()}_${startedDate}`
  const reply = await initiateJob(vehicle, location, startedDate, compositeId)
  const job = {
    jobTypeId: JobType.ScheduledWork,
    fleetId: vehicle.fleetid,
    vehicleId: vehicle.id,
    vrm: vehicle.vrm,
    location,
    startedDate,
    locationId,
    compositeId: reply === 'lost' ? compositeId : null,
  }
  const isMade = reply !== null && reply !== 'lost'
  const id = await CreateNewJob(job, [], {
    ...(isMade && { id: String(reply.KorvelUniqueJobId), companyjobid: reply.JobSeedId, batchnumber: 'null' }),
    drivername: '',
    quickinspectcomplete: 'false',
    fullinspectcomplete: 'false',
    isFleetAuditParent: 'false',
    isFullInspect: 'false',
    isQuickInspect: 'false',
    parentjobid: 'null',
    locationid: String(locationId),
    osvaxleconfig: vehicle.osvaxleconfig,
    isIndividualAudit: 'true',
  })
  const screen = openJob(id, JobType.ScheduledWork)
  inspectOn('job-main', 'individual')
  await SetVehicleDetails(vehicle, null, String(locationId))
  return screen
}
