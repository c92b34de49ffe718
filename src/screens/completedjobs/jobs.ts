import { GenerateDisplayDate } from '@/device/clock'
import { database } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { allDecoded } from '@/database/query'
import { GetFleetName_ForFleetId_Recursively } from '@/reference/fleets'
import { GetJobTypeDisplayName_All } from '@/reference/jobTypes'

/** A completed job as the list shows it. */
export interface CompletedJob {
  jobId: string
  companyJobId: string
  type: string
  fleetName: string
  vehicleVRM: string
  completedDate: string
  /**
   * Null means that the job was never sent. A completed job that still waits has the time at which it was sent while it
   * was paused.
   */
  sentDate: string | null
  isSent: boolean
}

const unknown = 'Unknown'

/** Null means that there is no time, or none that makes a date. */
const displayDate = (time: string | number | null) => {
  const date = GenerateDisplayDate(time)
  return date === -1 ? null : date
}

/** Gives the jobs with the latest first. Names that can't be read are shown as "Unknown". */
export async function RetriveCompletedJobsFromDatabase(): Promise<CompletedJob[]> {
  const jobs = await allDecoded(
    database
      .selectFrom('jobs')
      .select([
        'id',
        'companyjobid',
        'jobtypeid',
        'fleetid',
        'vehiclevrm',
        'lastmodifieddate',
        'sentdate',
        'status',
        'isIndividualAudit',
      ])
      .where('status', 'in', [JobStatus.Sent, JobStatus.Completed])
      .orderBy('lastmodifieddate', 'desc'),
    failure('RetriveCompletedJobsFromDatabase', 'Failed to read completed jobs', 203, 'completedjobs'),
  )
  const types = await GetJobTypeDisplayName_All().catch(() => new Map<number, string>())
  const jobsWithFleets = await GetFleetName_ForFleetId_Recursively(jobs).catch(() =>
    jobs.map(job => ({ ...job, fullfleetname: unknown })),
  )
  const isInspection = (job: (typeof jobs)[number]) =>
    job.jobtypeid === JobType.ScheduledWork && job.isIndividualAudit === 'true'
  return jobsWithFleets.map(job => ({
    jobId: job.id,
    companyJobId: String(job.companyjobid ?? job.id),
    type: isInspection(job) ? 'Fleet Audit (Individual Inspection)' : (types.get(job.jobtypeid!) ?? unknown),
    fleetName: job.fullfleetname,
    vehicleVRM: job.jobtypeid === JobType.FleetAudit ? 'N/A' : (job.vehiclevrm ?? ''),
    completedDate: displayDate(job.lastmodifieddate) ?? '',
    sentDate: displayDate(job.sentdate),
    isSent: job.status === JobStatus.Sent,
  }))
}
