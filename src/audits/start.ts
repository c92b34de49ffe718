import type { ScreenName } from '@/device/page'
import { database, transaction, type Queries } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { decodeText, isSet, wholeNumber } from '@/database/text'
import { currentJob, openAudit, openJob } from '@/jobs/currentJob'
import { CreateNewJob } from '@/jobs/newJob'
import type { RiskAnswers } from '@/jobs/riskAssessment'
import { markOpened } from '@/jobs/steps'
import { SetInspectionType } from '@/jobs/updates'
import { newTemporaryJobId } from '@/upload/newJobs'
import { GetVehicleDetailsById, type TabletVehicleRecord } from '@/vehicles/cache'
import { setCurrentVehicle } from '@/vehicles/current'
import { vehicleOf } from '@/vehicles/record'
import { canResume, CheckForChildJobs, vehicleByInspection } from './inspections'

/** The first values of audits and inspections. */
const firstValues = { drivername: '', quickinspectcomplete: 'false', fullinspectcomplete: 'false' } as const

interface AuditPlace {
  fleetId: number
  locationId: number
  location: string
}

/** Makes the audit of a fleet at one location and opens it. An audit is its own parent job. */
export async function NewParentJobCall(
  { fleetId, locationId, location }: AuditPlace,
  answers: RiskAnswers,
): Promise<ScreenName> {
  const id = newTemporaryJobId()
  const job = {
    id,
    jobTypeId: JobType.FleetAudit,
    fleetId,
    vehicleId: '-1',
    location,
    startedDate: Date.now(),
    locationId,
  }
  await CreateNewJob(job, answers, {
    ...firstValues,
    vehiclevrm: 'null',
    parentjobid: id,
    locationid: String(locationId),
    isFleetAuditParent: 'true',
    isFullInspect: 'false',
    isQuickInspect: 'false',
  })
  return openAudit(id)
}

/** Makes the inspection's vehicle the current one, at the location of the audit. */
export async function SetVehicleDetails(
  vehicle: TabletVehicleRecord,
  axleConfig: string | null,
  locationid: string | null,
) {
  const osvaxleconfig = axleConfig || vehicle.osvaxleconfig
  setCurrentVehicle({
    ...(await vehicleOf({ ...vehicle, osvaxleconfig })),
    locationid: isSet(locationid) ? locationid : null,
  })
}

/** Null means that the vehicle or the audit is no longer on the device, so the screen is out of date. */
export async function startInspection(
  vehicleId: string,
  screen: 'job-main' | 'quickinspect',
  on: Queries = database,
): Promise<ScreenName | null> {
  const started = await transaction(async tx => {
    const { audit } = await CheckForChildJobs(currentJob().audit ?? '', tx)
    const vehicle = await GetVehicleDetailsById(vehicleId, tx)
    if (!audit || !vehicle) return null
    const { id: parentJobId, location, locationid } = audit
    const job = {
      jobTypeId: JobType.FleetInspection,
      fleetId: vehicle.fleetid,
      vehicleId: vehicle.id,
      vrm: vehicle.vrm,
      location: decodeText(location ?? ''),
      startedDate: Date.now(),
      parentJobId,
      locationId: wholeNumber(locationid),
    }
    const id = await CreateNewJob(
      job,
      [],
      {
        ...firstValues,
        parentjobid: parentJobId,
        locationid,
        isFleetAuditParent: 'false',
        osvaxleconfig: vehicle.osvaxleconfig,
        isFullInspect: screen === 'job-main' ? 'true' : 'false',
        isQuickInspect: screen === 'quickinspect' ? 'true' : 'false',
      },
      tx,
    )
    return { id, vehicle, locationid }
  }, on)
  if (!started) return null
  openJob(started.id, JobType.FleetInspection)
  await SetVehicleDetails(started.vehicle, null, started.locationid)
  return screen
}

/**
 * Opens the last inspection of the vehicle that the fitter can go on with, or gives null. If it was complete, it counts
 * as unfinished until it is completed again.
 */
export async function ResumeInspection(vehicleId: string): Promise<ScreenName | null> {
  const resumed = await transaction(async tx => {
    const vehicle = await GetVehicleDetailsById(vehicleId, tx)
    const { audit, inspections } = await CheckForChildJobs(currentJob().audit ?? '', tx)
    const ofVehicle = inspections.filter(job => String(job.vehicleid) === (vehicle?.id ?? vehicleId))
    const inspection = ofVehicle.findLast(canResume)
    if (!audit || !inspection) return null
    await SetInspectionType(inspection.id, false, false, tx)
    await markOpened(inspection.id, tx)
    return { vehicle, audit, inspection }
  })
  if (!resumed) return null
  const { vehicle, audit, inspection } = resumed
  openJob(inspection.id, JobType.FleetInspection)
  await SetVehicleDetails(vehicle ?? vehicleByInspection(inspection), inspection.osvaxleconfig, audit.locationid)
  return inspection.isQuickInspect !== 'true' && inspection.isFullInspect === 'true' ? 'job-main' : 'quickinspect'
}
