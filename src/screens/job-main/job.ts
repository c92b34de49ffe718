/*
 * Gathers what the main job screen shows and leaves the session and the current vehicle matching
 * the opened job. The row is read first, then the inspection state is set, and the vehicle is
 * settled before its work is counted, since the count depends on its wheel positions. Errors end
 * in one reporter, which uses the Reported type to avoid a second log entry or prompt.
 */
import { localDateTimeText } from '@/device/clock'
import { deviceIdentifier } from '@/device/identity'
import { session } from '@/device/stores'
import { CreateLogEntry, message, Reported, alertFailure } from '@/database/log'
import { GetCountOfUnassignedWorkItems } from '@/jobs/counts'
import { inspectOn } from '@/jobs/currentJob'
import { GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy } from '@/jobs/inspections'
import { inspectionOf } from '@/jobs/kind'
import { UpdateCurrentTyreDetails_All } from '@/jobs/latestTyres'
import { GetTabletJobById } from '@/jobs/lookups'
import { GetMileagePhotoDetailsByJob, GetRegPhotoDetailsByJob } from '@/jobs/photos'
import { GetWheelWork } from '@/jobs/wheelWork'
import { GetFleetRecord_ByFleetId } from '@/reference/fleets'
import { GetCompanyPolicies_ByFleetCompanyId, GetTabletPolicyDetails_ByFleetId } from '@/reference/policies'
import type { CompanySettings } from '@/server/companySettings'
import { nullIfFailed } from '@/server/failures'
import { plateOf } from '@/vehicles/current'
import { ZeroVehicleIdCheck } from '@/vehicles/placeholder'
import { readVehicleTypes } from '@/vehicles/type'
import { detailsOf } from './details'
import { FindVehicleDetails } from './vehicle'

interface Named {
  id: string | null
  companyjobid: string | number | null
}

/**
 * Gives the name that the fitter knows the job by, and the server's id where it has one. A job that was made on the
 * device goes by the last part of its temporary id.
 */
export function namesOf({ id, companyjobid }: Named) {
  const isMadeHere = (name: string) => name.includes(deviceIdentifier())
  // Only null or undefined falls back to the id. The text is needed because companyjobid can be a
  // number, such as 77.
  const name = String(companyjobid ?? id)
  // Name and id are judged apart, since the id can be the server's while companyjobid is still
  // temporary. The fourth part is the last one only if the device identifier has no underscore:
  // 'D1_4_2026-12-20T08:00:00.000Z_7' gives '7'.
  return { name: isMadeHere(name) ? name.split('_')[3]! : name, serverId: isMadeHere(id!) ? null : id }
}

/**
 * The plain count is awaited first and handed on with the wheel positions, so that work at a wheel
 * the vehicle lacks is counted too. With one item at C1, one UNASSIGNED and no third axle, the
 * result is 2.
 */
export const UpdateUnassignedWorkItemsCounter = async (jobId: string, wheelPositions: readonly string[]) =>
  GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy(
    wheelPositions,
    jobId,
    await GetCountOfUnassignedWorkItems(jobId),
  )

/**
 * Excludes the empty result of a job that the device does not hold; readOpenJob rules that out
 * before it passes the row on.
 */
type Job = NonNullable<Awaited<ReturnType<typeof readJob>>>

/** A photo that can't be read does not keep the job from opening. */
async function readRegistrationPhoto(jobId: string): Promise<string | null> {
  const photo = await nullIfFailed(GetRegPhotoDetailsByJob(jobId))
  return photo?.image ?? null
}

async function readJob(jobId: string) {
  try {
    // The await matters: without it a rejection would pass by the catch, and the fitter would not
    // get this text.
    return await GetTabletJobById(jobId)
  } catch (error) {
    throw alertFailure(`Unable to load details for job - ${jobId}`, error)
  }
}

async function readWork(jobId: string, job: Job) {
  // Has to come before the vehicle is read. Jobs without a vehicle share one cached row, which
  // would otherwise still show the registration of the job opened before.
  await ZeroVehicleIdCheck(job.vehicleid, job.vehiclevrm, job.fleetid)
  const vehicle = await FindVehicleDetails(job.vehicleid, job.osvaxleconfig)
  // A plain error is enough, since the catch in readOpenJob logs it and tells the fitter.
  if (!vehicle) throw new Error(`The device does not hold vehicle ${job.vehicleid}`)
  const { axles, wheelPositions } = vehicle
  await UpdateCurrentTyreDetails_All(wheelPositions)
  return {
    vehicle,
    plate: plateOf(vehicle),
    axles,
    work: await GetWheelWork(jobId, 'job-main'),
    unassigned: await UpdateUnassignedWorkItemsCounter(jobId, wheelPositions),
  }
}

/** Gives the policies of the fleet, then those of the company that it belongs to. */
async function readPolicies({ fleetid }: Job) {
  // Without a fleet record the company is unknown, and only the fleet's own policies are given.
  const fleet = await GetFleetRecord_ByFleetId(fleetid)
  return [
    ...((await GetTabletPolicyDetails_ByFleetId(fleetid)) ?? []),
    ...(fleet ? await GetCompanyPolicies_ByFleetCompanyId(fleet.companyid) : []),
  ]
}

/** Logs why the job can't be opened, and tells the fitter. It does only what has not been done yet. */
function reportNotOpened(jobId: string, reason: string, error: unknown): Reported {
  // An error already shown goes back as it is. One that is Reported but not shown is only shown,
  // and any other is both logged and shown.
  if (error instanceof Reported && error.shown) return error
  if (!(error instanceof Reported)) {
    const details = `Time Stamp = ${localDateTimeText()}|   ${reason}|   Stack Trace: ${(error as Error).stack}`
    // Not awaited, so the message to the fitter does not wait for the log.
    void CreateLogEntry({
      file: 'job-main',
      location: 'OnDeviceReady()',
      description: 'Error occured while loading page.',
      details,
      code: 0,
    })
  }
  return alertFailure(`An error occured while opening job ${jobId}. Returning to Home screen...`, error)
}

/** Reads all that the screen shows of the job. Before it rejects, the fitter is told. */
export async function readOpenJob(jobId: string, settings: CompanySettings = {}) {
  // Stands outside the try because readJob has already told the fitter when it rejects.
  const job = await readJob(jobId)
  if (!job)
    throw reportNotOpened(
      jobId,
      `Failed to get job details for job ${jobId}.`,
      new Error('The device does not hold it'),
    )
  try {
    const inspection = inspectionOf(job)
    // Also called when the job is no inspection, so that the session does not keep the state of an
    // inspection opened earlier.
    inspectOn('job-main', inspection)
    const vehicleTypes = await readVehicleTypes(job.vehicleTypeId, settings)
    const work = await readWork(jobId, job)
    const isTabletInitiated = job.tabletinitiated === 'true'
    session.set('isTabletInitiated', String(isTabletInitiated))
    const takesRegistrationPhoto = settings.AdditionalPhotosEnabled && !inspection
    // A mileage photo or wheel work that can't be read stops the opening. The registration photo
    // and the policies do not: they become null and an empty list.
    return {
      ...namesOf(job),
      ...work,
      isTabletInitiated,
      inspection,
      vehicleTypes,
      row: job,
      details: detailsOf(job),
      mileagePhoto: (await GetMileagePhotoDetailsByJob(jobId))?.image ?? null,
      registrationPhoto: takesRegistrationPhoto ? await readRegistrationPhoto(jobId) : null,
      policies: (await nullIfFailed(readPolicies(job))) ?? [],
    }
  } catch (error) {
    throw reportNotOpened(jobId, `Error Message: ${message(error)}`, error)
  }
}

export type OpenJob = Awaited<ReturnType<typeof readOpenJob>>
