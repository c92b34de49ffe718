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
  /** The job is now the current one. This is the screen for its work. */
  | { opens: ScreenName }
  /** The job is no longer the fitter's or has ended, so the list is to be read again. */
  | 'gone'
  | Hindrance
  /** The risk assessment was given up or not passed. The fitter knows. */
  | 'notAssessed'

const isSupplyOnly = (jobTypeId: number) => jobTypeId === JobType.SupplyOnly

function logStart(jobId: string, jobTypeId: number, job: ServerJobRecord | null) {
  const type = isSupplyOnly(jobTypeId)
    ? '|   Job Type = Supply only|   Details = '
    : '|    Job Type = Scheduled Work / Breakdown|    Details = '
  void logInfo({
    file: 'jobstodo',
    location: 'button_start on click',
    description: `Started job ${jobId}`,
    details: `Time stamp = ${localDateTimeText()}${type}${JSON.stringify(job)}`,
  })
}

/** A job that the device has starts without a connection. `assessRisks` gives null if the work must not start. */
export async function startJob(
  jobId: string,
  jobTypeId: number,
  assessRisks: (jobTypeId: number, jobId: string) => Promise<RiskAnswers | null>,
): Promise<Start> {
  const allocationHindrance = await hindranceOfAllocation(jobId)
  if (allocationHindrance) return allocationHindrance
  const isNew = !(await CheckIfJobExists(jobId))
  const job = await bringJobToDevice(jobId, jobTypeId)
  if (isHindrance(job)) return job
  if (job && hasEnded(job.jobStatusId)) return 'gone'
  const [answers] = await Promise.all([
    assessRisks(jobTypeId, jobId),
    // By the time that the fitter has answered, the vehicle is compared too.
    job && isNew && !isSupplyOnly(jobTypeId) && VehicleDiscrepancyCheck_JobsToDo(job),
  ])
  if (!answers) return 'notAssessed'
  await markStarted(jobId, answers)
  logStart(jobId, jobTypeId, job)
  return { opens: openJob(jobId, jobTypeId) }
}
