import type { ScreenName } from '@/device/page'
import { JobType } from '@/database/kinds'
import { CreateNewJob } from '@/jobs/newJob'
import { openJob } from '@/jobs/currentJob'
import type { RiskAnswers } from '@/jobs/riskAssessment'

/** Makes the job, which has no vehicle, and makes it the current one. Gives the screen on which it is worked on. */
export async function StartSupplyOnly(fleetId: number, location: string, answers: RiskAnswers): Promise<ScreenName> {
  const job = { jobTypeId: JobType.SupplyOnly, fleetId, vehicleId: '-1', location, startedDate: Date.now() }
  return openJob(await CreateNewJob(job, answers), JobType.SupplyOnly)
}
