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
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { timeOrNull, serverTime } from '@/server/jobs'

export interface AuditRow {
  jobId: string
  fleetName: string
  location: string
  /** The server's own words for an audit to do. */
  status: string
  /** Empty where nobody knows. */
  scheduled: string
  isMadeHere: boolean
}

export interface AuditToDo extends AuditRow {
  record: FleetAuditJobRecord
  /** Its inspections that are planned already. */
  planned: FleetAuditJobRecord[]
}

interface Entry {
  jobId: string
  fleetId: Id
  locationId: Id
  status: string
  scheduled: number | null
  isMadeHere: boolean
  /** The device holds it: it is listed also where its fleet is unknown. */
  isHeld: boolean
}

const notRead = failure('FleetQuery', 'Failed to read the fleets and locations of audits', 203, 'fleetaudithome')

async function rowsOf(entries: readonly Entry[]): Promise<AuditRow[]> {
  const fleets = await allDecoded(
    database
      .selectFrom('cache_fleetdata')
      .select(['id', 'fullname'])
      .where(
        'id',
        'in',
        entries.map(({ fleetId }) => wholeNumber(fleetId)),
      ),
    notRead,
  )
  const locations = await allDecoded(
    database
      .selectFrom('cache_locations')
      .select(['id', 'locationname'])
      .where(
        'id',
        'in',
        entries.map(({ locationId }) => wholeNumber(locationId)),
      ),
    notRead,
  )
  return entries.flatMap(({ jobId, fleetId, locationId, status, scheduled, isMadeHere, isHeld }) => {
    const fleet = fleets.find(({ id }) => id === wholeNumber(fleetId))
    if (!fleet && !isHeld) return []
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

const ofServer = (job: FleetAuditJobRecord, status: string): Entry => ({
  jobId: String(job.jobId),
  fleetId: job.fleetId,
  locationId: job.InspectionLocationId,
  status,
  scheduled: serverTime(job.scheduledDate),
  // It comes as a text too.
  isMadeHere: String(job.TabletInitiatedJob) === 'true',
  isHeld: false,
})

/** Those that were deleted here without being held here: the server's list can be older. */
const deletedAudits = () => JSON.parse(session.get('deletedAuditId') ?? '[]') as string[]
export const hideAudit = (auditId: string) =>
  session.set('deletedAuditId', JSON.stringify([...deletedAudits(), auditId]))

/** What the server may still list, though it has ended for the fitter. Read before the server is asked. */
const endedHere = async () => new Set([...(await GetIdsOfJobsEndedHere()), ...deletedAudits()])

/** Null without a connection: what was accepted is on hold. */
export async function PopulateAuditsToDo(): Promise<AuditToDo[] | null> {
  const ended = await endedHere()
  if (!(await isServerThere())) return null
  const { parents, all } = await CheckForAcceptedAudits((await GetAllFleetAuditsToDo()).all)
  const records = new Map(parents.filter(({ jobId }) => !ended.has(String(jobId))).map(job => [String(job.jobId), job]))
  const rows = await rowsOf([...records.values()].map(job => ofServer(job, job.jobStatus_Display ?? '')))
  return rows.map(row => ({
    ...row,
    record: records.get(row.jobId)!,
    planned: all.filter(
      job => Number(job.jobTypeId) === JobType.FleetInspection && String(job.referralParentJobId) === row.jobId,
    ),
  }))
}

/** The device's own, and then what only the server has paused, where it is asked. */
export async function PopulateAuditsOnHold(paused: string, isServerAsked = true): Promise<AuditRow[]> {
  const ended = await endedHere()
  const onServer = isServerAsked && (await isServerThere()) ? ((await nullIfFailed(GetAllFleetAudits())) ?? []) : []
  const jobs = await allDecoded(
    database
      .selectFrom('jobs')
      .select(['id', 'fleetid', 'locationid', 'scheduleddate', 'tabletinitiated'])
      .where(isAuditOnHold),
    failure('CachedAuditJobQuery', 'Failed to read the audits on hold', 203, 'fleetaudithome'),
  )
  const held = jobs.map((job): Entry => ({
    jobId: job.id,
    fleetId: job.fleetid,
    locationId: job.locationid,
    status: paused,
    scheduled: job.scheduleddate,
    isMadeHere: job.tabletinitiated === 'true',
    isHeld: true,
  }))
  const known = new Set([...ended, ...jobs.map(({ id }) => id)])
  const others = withParents(onServer).parents.filter(
    ({ jobId, jobStatusId }) => Number(jobStatusId) === JobStatus.Paused && !known.has(String(jobId)),
  )
  return rowsOf([...held, ...others.map(job => ofServer(job, paused))])
}

/** What the server has paused is on hold here too, unless the fitter goes on with it before the server has answered. */
export async function CheckForJobStatusDiscrepancy() {
  const ended = await GetIdsOfJobsEndedHere()
  const { parents, children } = await GetAllAuditJobs()
  if (!(await isServerThere())) return
  const onServer = (await nullIfFailed(GetKorvelPausedFleetAuditJobs()))?.paused
  if (!onServer?.all.length) return
  const audits = new Set(onServer.parents.map(({ jobId }) => String(jobId)))
  const inspections = new Set(onServer.all.map(({ jobId }) => String(jobId)).filter(id => !audits.has(id)))
  const behind = [
    ...parents.filter(({ id }) => audits.has(id)),
    ...children.filter(({ id }) => inspections.has(id)),
  ].filter(({ id, status }) => status !== JobStatus.Paused && !ended.has(id))
  if (behind.length) await SetMultipleAuditsToPaused(behind)
}
