import { setUserId } from '@/device/crashReports'
import { jobScreens, type ScreenName } from '@/device/page'
import { isSessionOver } from '@/device/signedIn'
import { device, session } from '@/device/stores'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { currentJob } from '@/jobs/currentJob'
import { hasEnded } from '@/jobs/lists'
import { GetCurrentJobStatus_ForJobId } from '@/jobs/lookups'
import { userIdOf } from './afterLogin'

async function isStillOpen(jobId: string) {
  const status = await GetCurrentJobStatus_ForJobId(jobId)
  return status !== -1 && !hasEnded(status)
}

/**
 * Gives the screen on which a page that comes back goes on without a new sign-in: the one that was open, or the nearest
 * one that can open. Null means that the fitter has to sign in: he has signed out in another window, somebody else has
 * signed in since, or the device has lost its data.
 */
export async function comeBack(lastScreen: ScreenName): Promise<ScreenName | null> {
  if (isSessionOver()) return null
  const userId = String(userIdOf(session.get('sessiontoken')!))
  if (userId !== device.get('userid')) return null
  if ((await GetTabletDetailValue_ForDetailName('initialdatacachecomplete')) !== 'true') return null
  await setUserId(userId)
  const { id, vehicle } = currentJob()
  if (jobScreens.includes(lastScreen)) {
    if (!(await isStillOpen(id))) return 'home'
    return vehicle || lastScreen === 'supplyonly' ? lastScreen : 'job-main'
  }
  return lastScreen === 'changevehicle' && !vehicle ? 'home' : lastScreen
}
