import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { SetMultipleAuditsToPaused, CheckForAcceptedAudits, GetAllAuditJobs } from '@/audits/jobs'
import { database } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { allDecoded } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { isAuditOnHold } from '@/jobs/lists'
import { GetIdsOfJobsEndedHere } from '@/jobs/lookups'
import {
  GetAllFleetAudits,
  GetAllFleetAuditsToDo,
  GetKorvelPausedFleetAuditJobs,
  withParents,
  type FleetAuditJobRecord,
} from '@/server/audits'
import { isServerThere, nullIfSlow } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { isJobAllocated, timeOrNull, serverTime } from '@/server/jobs'

export interface AuditRow {
  jobId: string
  fleetName: string
  location: string
  /** The words of the server for an audit to do, and those of the screen for one on hold. */
  status: string
  /** Empty if no time was set. */
  scheduled: string
  isMadeHere: boolean
  /** The office has given the audit to somebody else. What he has not sent stays here until he deletes it. */
  isGivenAway?: boolean
}

export interface AuditToDo extends AuditRow {
  record: FleetAuditJobRecord
  /** Inspections of the audit that the office has planned. */
  planned: FleetAuditJobRecord[]
}

interface ListedAudit {
  jobId: string
  fleetId: Id
  locationId: Id
  status: string
  scheduled: number | null
  isMadeHere: boolean
  /** An audit that the device has is listed even if its fleet is unknown. */
  isOnDevice: boolean
}

const namesNotRead = failure('FleetQuery', 'Failed to read the fleets and locations of audits', 203, 'fleetaudithome')

async function nameAudits(audits: readonly ListedAudit[]): Promise<AuditRow[]> {
  const fleets = await allDecoded(
    database
      .selectFrom('cache_fleetdata')
      .select(['id', 'fullname'])
      .where(
        'id',
        'in',
        audits.map(({ fleetId }) => wholeNumber(fleetId)),
      ),
    namesNotRead,
  )
  const locations = await allDecoded(
    database
      .selectFrom('cache_locations')
      .select(['id', 'locationname'])
      .where(
        'id',
        'in',
        audits.map(({ locationId }) => wholeNumber(locationId)),
      ),
    namesNotRead,
  )
  return audits.flatMap(({ jobId, fleetId, locationId, status, scheduled, isMadeHere, isOnDevice }) => {
    const fleet = fleets.find(({ id }) => id === wholeNumber(fleetId))
    if (!fleet && !isOnDevice) return []
    const location = locations.find(({ id }) => id === wholeNumber(locationId))
    const time = timeOrNull(scheduled)
    return {
      jobId,
      status,
      isMadeHere,
      fleetName: fleet?.fullname ?? '',
      location: location?.locationname ?? 'Location Not Found',
      scheduled: time ? localDateTimeText(new Date(time)) : '',
    }
  })
}

const toListedAudit = (job: FleetAuditJobRecord, status: string): ListedAudit => ({
  jobId: String(job.jobId),
  fleetId: job.fleetId,
  locationId: job.InspectionLocationId,
  status,
  scheduled: serverTime(job.scheduledDate),
  // The server also sends this flag as a text.
  isMadeHere: String(job.TabletInitiatedJob) === 'true',
  isOnDevice: false,
})

/** The audits that were deleted in this session. The server's list can still have them. */
const deletedAudits = () => JSON.parse(session.get('deletedAuditId') ?? '[]') as string[]
export const hideAudit = (auditId: string) =>
  session.set('deletedAuditId', JSON.stringify([...deletedAudits(), auditId]))

/**
 * Gives the audits that have ended for the fitter, though the server may still list them. Call it before the server is
 * asked: an upload that ends meanwhile removes them from here, while the server's answer can be older.
 */
const readEndedAudits = async () => new Set([...(await GetIdsOfJobsEndedHere()), ...deletedAudits()])

/** Gives null without a connection. Audits that were accepted are on hold, so they are not missed here. */
export async function PopulateAuditsToDo(): Promise<AuditToDo[] | null> {
  const ended = await readEndedAudits()
  if (!(await isServerThere())) return null
  const { parents, all } = await CheckForAcceptedAudits((await GetAllFleetAuditsToDo()).all)
  const waiting = parents.filter(({ jobId }) => !ended.has(String(jobId)))
  const records = new Map(waiting.map(job => [String(job.jobId), job]))
  const rows = await nameAudits([...records.values()].map(job => toListedAudit(job, job.jobStatus_Display ?? '')))
  return rows.map(row => ({
    ...row,
    record: records.get(row.jobId)!,
    planned: all.filter(
      job => Number(job.jobTypeId) === JobType.FleetInspection && String(job.referralParentJobId) === row.jobId,
    ),
  }))
}

async function readOnHold(paused: string): Promise<ListedAudit[]> {
  const jobs = await allDecoded(
    database
      .selectFrom('jobs')
      .select(['id', 'fleetid', 'locationid', 'scheduleddate', 'tabletinitiated'])
      .where(isAuditOnHold),
    failure('CachedAuditJobQuery', 'Failed to read the audits on hold', 203, 'fleetaudithome'),
  )
  return jobs.map(job => ({
    jobId: job.id,
    fleetId: job.fleetid,
    locationId: job.locationid,
    status: paused,
    scheduled: job.scheduleddate,
    isMadeHere: job.tabletinitiated === 'true',
    isOnDevice: true,
  }))
}

/** Gives the audits on hold that the device has. */
export const listOnHoldHere = async (paused: string) => nameAudits(await readOnHold(paused))

/** Finds the audits of the office that are somebody else's now: the server's list lacks them, and it says so when asked. */
async function findGivenAway(held: readonly ListedAudit[], onServer: readonly FleetAuditJobRecord[]) {
  const listed = new Set(onServer.map(({ jobId }) => String(jobId)))
  const unlisted = held.filter(({ jobId, isMadeHere }) => !isMadeHere && !listed.has(jobId))
  const answers = unlisted.map(({ jobId }) => nullIfFailed(isJobAllocated(jobId)))
  const areAllocated = (await nullIfSlow(Promise.all(answers))) ?? []
  return unlisted.filter((_, place) => areAllocated[place] === false).map(({ jobId }) => jobId)
}

/** Gives the audits on hold that the device has, and then those that only the server has. */
export async function PopulateAuditsOnHold(paused: string): Promise<AuditRow[]> {
  const ended = await readEndedAudits()
  const onServer = (await isServerThere()) ? await nullIfFailed(GetAllFleetAudits()) : null
  const auditsOfDevice = await readOnHold(paused)
  if (!onServer) return nameAudits(auditsOfDevice)
  const givenAway = await findGivenAway(auditsOfDevice, onServer)
  const known = new Set([...ended, ...auditsOfDevice.map(({ jobId }) => jobId)])
  const others = withParents(onServer).parents.filter(
    ({ jobId, jobStatusId }) => Number(jobStatusId) === JobStatus.Paused && !known.has(String(jobId)),
  )
  const rows = await nameAudits([...auditsOfDevice, ...others.map(job => toListedAudit(job, paused))])
  return rows.map(row => ({ ...row, isGivenAway: givenAway.includes(row.jobId) }))
}

/**
 * Puts on hold what the server has as paused. What the fitter has gone on with before the server answered stays as it
 * is.
 */
export async function CheckForJobStatusDiscrepancy() {
  const ended = await GetIdsOfJobsEndedHere()
  const { parents, children } = await GetAllAuditJobs()
  if (!(await isServerThere())) return
  const onServer = (await nullIfFailed(GetKorvelPausedFleetAuditJobs()))?.paused
  if (!onServer?.all.length) return
  const audits = new Set(onServer.parents.map(({ jobId }) => String(jobId)))
  const inspections = new Set(onServer.all.map(({ jobId }) => String(jobId)).filter(id => !audits.has(id)))
  const outdated = [
    ...parents.filter(({ id }) => audits.has(id)),
    ...children.filter(({ id }) => inspections.has(id)),
  ].filter(({ id, status }) => status !== JobStatus.Paused && !ended.has(id))
  if (outdated.length) await SetMultipleAuditsToPaused(outdated)
}
