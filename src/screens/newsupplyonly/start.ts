import type { ScreenName } from '@/device/page'
import { JobType } from '@/database/kinds'
import { CreateNewJob } from '@/jobs/newJob'
import { openJob } from '@/jobs/currentJob'
import type { RiskAnswers } from '@/jobs/riskAssessment'

/** Makes a job without a vehicle and opens it as the current one. Gives the screen for its work. */
export async function StartSupplyOnly(fleetId: number, location: string, answers: RiskAnswers): Promise<ScreenName> {
  const job = { jobTypeId: JobType.SupplyOnly, fleetId, vehicleId: '-1', location, startedDate: Date.now() }
  const jobId = await CreateNewJob(job, answers)
  return openJob(jobId, JobType.SupplyOnly)
}
