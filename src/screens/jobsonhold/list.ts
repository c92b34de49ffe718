import { GenerateDisplayDate } from '@/device/clock'
import { database } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded } from '@/database/query'
import { isOnHold } from '@/jobs/lists'
import { GetIdsOfJobsEndedHere } from '@/jobs/lookups'
import { GetFleetName_ForFleetId_Recursively } from '@/reference/fleets'
import { GetJobTypeDisplayName_All } from '@/reference/jobTypes'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { timeOrNull, LoadJobsOnHold, serverTime } from '@/server/jobs'

export interface OnHoldJob {
  jobId: string
  /** The company's own number; the server's where it has none. */
  companyJobId: string
  jobTypeId: number
  type: string
  /** It goes by another name than its type. */
  isIndividualInspection: boolean
  fleetName: string
  registration: string
  /** Empty where nobody knows. */
  lastSynced: string
}

type Entry = Omit<OnHoldJob, 'type' | 'isIndividualInspection'>

function timeText(time: number | null) {
  const text = GenerateDisplayDate(timeOrNull(time))
  return text === -1 ? '' : text
}

/** Paused on the device, or begun there and cut short. */
async function LoadCachedJobs(): Promise<Entry[]> {
  const jobs = await allDecoded(
    database
      .selectFrom('jobs')
      .select(['id', 'companyjobid', 'jobtypeid', 'fleetid', 'vehiclevrm', 'lastmodifieddate'])
      .where(isOnHold),
    {
      ...failure('LoadCachedJobs', 'Failed to read jobs on hold', 203, 'jobsonhold'),
      alert: 'Failed to read locally cached job details',
    },
  )
  return (await GetFleetName_ForFleetId_Recursively(jobs)).map(job => ({
    jobId: job.id,
    companyJobId: String(job.companyjobid ?? job.id),
    jobTypeId: job.jobtypeid!,
    fleetName: job.fullfleetname,
    registration: job.vehiclevrm ?? '',
    lastSynced: timeText(job.lastmodifieddate),
  }))
}

async function serversJobs(): Promise<Entry[] | null> {
  if (!(await isServerThere())) return null
  const jobs = await nullIfFailed(LoadJobsOnHold())
  return (
    jobs &&
    jobs.map(job => ({
      jobId: String(job.jobId),
      companyJobId: String(job.companyJobId ?? job.jobId),
      jobTypeId: job.jobTypeId,
      fleetName: job.fleetName ?? '',
      registration: job.vehicleVRM ?? '',
      lastSynced: timeText(serverTime(job.lastModifiedDate)),
    }))
  )
}

/** The server's and then the device's own, without what has ended here and waits for upload. */
async function entries(): Promise<Entry[]> {
  const held = await LoadCachedJobs()
  const onServer = await serversJobs()
  if (!onServer) return held
  const known = new Set(onServer.map(({ jobId }) => jobId))
  const ended = await GetIdsOfJobsEndedHere()
  return [...onServer, ...held.filter(({ jobId }) => !known.has(jobId))].filter(({ jobId }) => !ended.has(jobId))
}

const individualInspections = async () =>
  (
    await all(
      database
        .selectFrom('jobs')
        .select('id')
        .where('isIndividualAudit', '=', 'true')
        .where('jobtypeid', '=', JobType.ScheduledWork),
      failure('CheckJobIndividualInspection', 'Failed to get individual inspections', 205),
    )
  ).map(({ id }) => id)

export async function PopulateJobsTable(): Promise<OnHoldJob[]> {
  const jobs = await entries()
  const types = await GetJobTypeDisplayName_All()
  const individual = await individualInspections()
  return jobs.map(job => ({
    ...job,
    type: types.get(job.jobTypeId) ?? '',
    isIndividualInspection: individual.includes(job.jobId),
  }))
}
