import { GenerateDisplayDate } from '@/device/clock'
import { database } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded } from '@/database/query'
import { isOnHold } from '@/jobs/lists'
import { GetIdsOfJobsEndedHere } from '@/jobs/lookups'
import { followJobsOnHold, readSentJobs, reopenJobs } from '@/jobs/serversLists'
import { GetFleetName_ForFleetId_Recursively } from '@/reference/fleets'
import { GetJobTypeDisplayName_All } from '@/reference/jobTypes'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { timeOrNull, LoadJobsOnHold, serverTime } from '@/server/jobs'

export interface OnHoldJob {
  jobId: string
  /** The company's own number, or the server's if the company has none. */
  companyJobId: string
  jobTypeId: number
  type: string
  /** The list shows such a job by this name instead of its type. */
  isIndividualInspection: boolean
  fleetName: string
  registration: string
  /** Empty if it is not known. */
  lastSynced: string
}

type ListedJob = Omit<OnHoldJob, 'type' | 'isIndividualInspection'>

function timeText(time: number | null) {
  const text = GenerateDisplayDate(timeOrNull(time))
  return text === -1 ? '' : text
}

/** Reads the jobs that were paused on the device, or begun there and cut short. */
async function LoadCachedJobs(): Promise<ListedJob[]> {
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

/** Null means that the server did not answer. */
async function fetchServersJobs(): Promise<ListedJob[] | null> {
  if (!(await isServerThere())) return null
  const sentBefore = await readSentJobs()
  const jobs = await nullIfFailed(LoadJobsOnHold())
  if (!jobs) return null
  await reopenJobs(jobs, sentBefore)
  await followJobsOnHold(jobs.map(({ jobId }) => String(jobId)))
  return jobs.map(job => ({
    jobId: String(job.jobId),
    companyJobId: String(job.companyJobId ?? job.jobId),
    jobTypeId: job.jobTypeId,
    fleetName: job.fleetName ?? '',
    registration: job.vehicleVRM ?? '',
    lastSynced: timeText(serverTime(job.lastModifiedDate)),
  }))
}

/**
 * Gives the server's jobs, then those that only the device has on hold. Jobs that have ended here are left out, since
 * the server may not know that yet.
 */
async function collectJobs(): Promise<ListedJob[]> {
  const serversJobs = await fetchServersJobs()
  const cachedJobs = await LoadCachedJobs()
  if (!serversJobs) return cachedJobs
  const idsOnServer = new Set(serversJobs.map(({ jobId }) => jobId))
  const onlyOnDevice = cachedJobs.filter(({ jobId }) => !idsOnServer.has(jobId))
  const endedHere = await GetIdsOfJobsEndedHere()
  return [...serversJobs, ...onlyOnDevice].filter(({ jobId }) => !endedHere.has(jobId))
}

async function readIndividualInspections() {
  const inspections = await all(
    database
      .selectFrom('jobs')
      .select('id')
      .where('isIndividualAudit', '=', 'true')
      .where('jobtypeid', '=', JobType.ScheduledWork),
    failure('CheckJobIndividualInspection', 'Failed to get individual inspections', 205),
  )
  return inspections.map(({ id }) => id)
}

export async function PopulateJobsTable(): Promise<OnHoldJob[]> {
  const jobs = await collectJobs()
  const types = await GetJobTypeDisplayName_All()
  const individualInspections = await readIndividualInspections()
  return jobs.map(job => ({
    ...job,
    type: types.get(job.jobTypeId) ?? '',
    isIndividualInspection: individualInspections.includes(job.jobId),
  }))
}
