import { stands, type ScreenName } from '@/device/page'
import { session } from '@/device/stores'
import { JobType } from '@/database/kinds'

/** Makes a job the current one. Gives the screen on which it is worked on. */
export function openJob(jobId: string, jobTypeId: number): ScreenName {
  session.set('currentjobid', jobId)
  session.set('job_current_type', String(jobTypeId))
  const screen = jobTypeId === JobType.SupplyOnly ? 'supplyonly' : 'job-main'
  return stands(screen) ? screen : 'home'
}
