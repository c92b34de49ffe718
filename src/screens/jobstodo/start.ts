import { localDateTimeText } from '@/device/clock'
import type { ScreenName } from '@/device/page'
import { JobType } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { hindranceOfAllocation, bringJobToDevice, isHindrance, type Hindrance } from '@/jobs/download'
import { hasEnded } from '@/jobs/lists'
import { CheckIfJobExists } from '@/jobs/lookups'
import { openJob } from '@/jobs/currentJob'
import type { RiskAnswers } from '@/jobs/riskAssessment'
import { markStarted } from '@/jobs/steps'
import type { ServerJobRecord } from '@/server/jobs'
import { VehicleDiscrepancyCheck_JobsToDo } from '@/vehicles/discrepancy'

export type Start =
  /** The job is the current one, and is worked on there. */
  | { opens: ScreenName }
  /** No longer allocated: the list is filled again. */
  | 'gone'
  | Hindrance
  /** The risk assessment was not passed; the fitter has been told. */
  | 'notAssessed'

const isSupply = (jobTypeId: number) => jobTypeId === JobType.SupplyOnly

function tell(jobId: string, jobTypeId: number, job: ServerJobRecord | null) {
  const type = isSupply(jobTypeId)
    ? '|   Job Type = Supply only|   Details = '
    : '|    Job Type = Scheduled Work / Breakdown|    Details = '
  void logInfo({
    file: 'jobstodo',
    location: 'button_start on click',
    description: `Started job ${jobId}`,
    details: `Time stamp = ${localDateTimeText()}${type}${JSON.stringify(job)}`,
  })
}

/** What the device holds starts without a connection. `assessRisks` gives null where work must not start. */
export async function startJob(
  jobId: string,
  jobTypeId: number,
  assessRisks: (jobTypeId: number, jobId: string) => Promise<RiskAnswers | null>,
): Promise<Start> {
  const taken = await hindranceOfAllocation(jobId)
  if (taken) return taken
  const isNew = !(await CheckIfJobExists(jobId))
  const job = await bringJobToDevice(jobId, jobTypeId)
  if (isHindrance(job)) return job
  if (job && hasEnded(job.jobStatusId)) return 'gone'
  if (job && isNew && !isSupply(jobTypeId)) await VehicleDiscrepancyCheck_JobsToDo(job)
  const answers = await assessRisks(jobTypeId, jobId)
  if (!answers) return 'notAssessed'
  await markStarted(jobId, answers)
  tell(jobId, jobTypeId, job)
  return { opens: openJob(jobId, jobTypeId) }
}
