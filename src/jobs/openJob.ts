import { stands, type ScreenName } from '@/device/page'
import { session } from '@/device/stores'
import { JobType } from '@/database/kinds'

const screenFor = (jobTypeId: number) => (jobTypeId === JobType.SupplyOnly ? 'supplyonly' : 'job-main')

/** Whether there is a screen yet on which such a job is worked on. */
export const canOpen = (jobTypeId: number) => stands(screenFor(jobTypeId))

/** Its id may change at any moment. */
export const currentJobId = () => session.get('currentjobid')!

/** Makes a job the current one. Gives the screen on which it is worked on. */
export function openJob(jobId: string, jobTypeId: number): ScreenName {
  // The page can have ended in the middle of another.
  if (session.get('currentjobid') !== jobId) for (const key of ['vehicledata', 'policiesShown'] as const) session.remove(key)
  session.set('currentjobid', jobId)
  session.set('job_current_type', String(jobTypeId))
  const screen = screenFor(jobTypeId)
  return stands(screen) ? screen : 'home'
}
