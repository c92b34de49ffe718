import { setUserId } from '@/device/crashReports'
import { jobScreens, type ScreenName } from '@/device/page'
import { isSessionOver } from '@/device/signedIn'
import { device, session } from '@/device/stores'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { currentJob } from '@/jobs/currentJob'
import { hasEnded } from '@/jobs/lists'
import { GetCurrentJobStatus_ForJobId } from '@/jobs/lookups'
import { userIdOf } from './afterLogin'

async function isInHand(jobId: string) {
  const status = await GetCurrentJobStatus_ForJobId(jobId)
  return status !== -1 && !hasEnded(status)
}

/**
 * Where a page that comes back goes on without signing in: on the screen that was left open, or on the nearest one that
 * can open. Null where the fitter has signed out in another window, another one has signed in since, or the device has
 * lost its data.
 */
export async function comeBack(left: ScreenName): Promise<ScreenName | null> {
  if (isSessionOver()) return null
  const userId = String(userIdOf(session.get('sessiontoken')!))
  if (
    userId !== device.get('userid') ||
    (await GetTabletDetailValue_ForDetailName('initialdatacachecomplete')) !== 'true'
  )
    return null
  await setUserId(userId)
  const { id, vehicle } = currentJob()
  if (jobScreens.includes(left)) {
    if (!(await isInHand(id))) return 'home'
    return vehicle || left === 'supplyonly' ? left : 'job-main'
  }
  return left === 'changevehicle' && !vehicle ? 'home' : left
}
