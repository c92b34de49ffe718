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

/** What the server makes of it: the job, or nothing yet. It can have made it, and its answer been lost. */
async function initiate(
  vehicle: TabletVehicleRecord,
  location: string,
  started: number,
  jobCompositeId: string,
): Promise<NewJobReply | 'lost' | null> {
  // A vehicle that the server does not know yet comes first.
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
    if (error instanceof CallFailed && error.unanswered) return 'lost'
    throw error
  }
}

/**
 * One vehicle, without an audit. Null where the device does not hold it any more; a refusal of the server is a failed
 * call.
 */
export async function NewIndividualInspection(
  vehicleId: string,
  { locationId, location }: { locationId: number; location: string },
): Promise<ScreenName | null> {
  const vehicle = await GetVehicleDetailsById(vehicleId)
  if (!vehicle) return null
  const startedDate = Date.now()
  const compositeId = `${deviceIdentifier()}_${startedDate}`
  const made = await initiate(vehicle, location, startedDate, compositeId)
  const job = {
    jobTypeId: JobType.ScheduledWork,
    fleetId: vehicle.fleetid,
    vehicleId: vehicle.id,
    vrm: vehicle.vrm,
    location,
    startedDate,
    locationId,
    compositeId: made === 'lost' ? compositeId : null,
  }
  const id = await CreateNewJob(job, [], {
    ...(made &&
      made !== 'lost' && { id: String(made.KorvelUniqueJobId), companyjobid: made.JobSeedId, batchnumber: 'null' }),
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
