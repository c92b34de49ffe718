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
  /** Null for a job that was never sent. One that was sent while it was paused has that time until it is sent again. */
  sentDate: string | null
  isSent: boolean
}

const unknown = 'Unknown'

const shownDate = (time: string | number | null) => {
  const date = GenerateDisplayDate(time)
  return date === -1 ? null : date
}

/** The latest first. Names that can't be read are unknown. */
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
  const named = await GetFleetName_ForFleetId_Recursively(jobs).catch(() =>
    jobs.map(job => ({ ...job, fullfleetname: unknown })),
  )
  return named.map(job => ({
    jobId: job.id,
    companyJobId: String(job.companyjobid ?? job.id),
    type:
      job.jobtypeid === JobType.ScheduledWork && job.isIndividualAudit === 'true'
        ? 'Fleet Audit (Individual Inspection)'
        : (types.get(job.jobtypeid!) ?? unknown),
    fleetName: job.fullfleetname,
    vehicleVRM: job.jobtypeid === JobType.FleetAudit ? 'N/A' : (job.vehiclevrm ?? ''),
    completedDate: shownDate(job.lastmodifieddate) ?? '',
    sentDate: shownDate(job.sentdate),
    isSent: job.status === JobStatus.Sent,
  }))
}
