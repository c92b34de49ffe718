import { matCloudUpload, matLock } from '@quasar/extras/material-icons'
import { build } from '@/device/build'
import { deviceIdentifier } from '@/device/identity'
import { takeNewVersion } from '@/device/newVersion'
import { session } from '@/device/stores'
import { Reported } from '@/database/log'
import { progress } from '@/database/progress'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { decodeText } from '@/database/text'
import { GetCountOfAllItemsAwaitingUpload } from '@/jobs/counts'
import { AuthenticateLogin } from '@/server/account'
import { companySettings } from '@/server/companySettings'
import { CallFailed } from '@/server/failures'
import { OnSignIn } from './afterLogin'
import { signInEnded, type SignInScreen, type SignInTexts } from './signInScreen'
import { SetTransactionCount } from './van'

/** What the fitter reads when the server refuses his login: a line on the form, or a dialog that he has to close. */
interface Refusal {
  warning?: string
  alert?: string
}

/** Tells whether a 403 means the app's version. Otherwise it means the device. */
const isAboutVersion = (answer: string) => /unsupported/i.test(answer)

export function refusalOf({ status, request, isUnanswered }: CallFailed, texts: SignInTexts): Refusal {
  const answer = request.responseText
  if (status === 400 || status === 401) return { warning: texts.warning_invaliddetails }
  if (status === 500) return { warning: 'Internal Server Error. Code 500' }
  if (isUnanswered || request.kind === 'parsererror' || status === 404)
    return { warning: texts.warning_nonetworkconnection }
  switch (status) {
    case 402:
      return { warning: texts.warning_accountnotactive }
    case 403:
      return {
        warning: isAboutVersion(answer)
          ? answer.replaceAll('"', '')
          : texts.warning_lockedtoanotherdevice.replace('$serial', () => answer),
      }
    case 409: {
      const where = texts.translation_LockedToDevice_Message_Part2.replace('{$serial}', () => answer)
      return { alert: `${texts.translation_LockedToDevice_Message_Part1}\n\n${where}` }
    }
    default:
      return {}
  }
}

const normalize = (name: string) => name.trim().toLowerCase()

/**
 * Ends the sign-in while data of another user waits for upload, since only that user may send it. It belongs to the
 * user who signed in last. Where the device does not know him, anybody may sign in.
 */
async function refuseOtherUser(username: string, { texts, alert }: SignInScreen) {
  if (!(await GetCountOfAllItemsAwaitingUpload())) return
  const lastUser = decodeText(String((await GetTabletDetailValue_ForDetailName('lastlogin_username')) ?? ''))
  if (!lastUser || normalize(lastUser) === normalize(username)) return
  const whoseData = texts.translation_PendingUpload_Message_Part1.replace('{username}', () => lastUser)
  await alert(`${whoseData}\n\n${texts.translation_PendingUpload_Message_Part2}`, matCloudUpload)
  throw signInEnded()
}

/** So long the fitter waits for a new version at most. What comes later is there for his next attempt. */
const longestDownload = 60_000

/**
 * Starts the app's next version, without which the server lets nobody in. The name that the fitter has typed outlasts
 * the reload. Resolves if there is no such version.
 */
async function replaceVersion(username: string, { texts }: SignInScreen) {
  progress.value = texts.progress_checkingfornewdata
  session.set('typedUsername', username)
  await takeNewVersion(longestDownload)
  session.remove('typedUsername')
}

async function logIn(username: string, password: string, screen: SignInScreen): Promise<string> {
  try {
    return await AuthenticateLogin(username, password, deviceIdentifier(), build.CURRENT_VERSION)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    if (error.status === 403 && isAboutVersion(error.request.responseText)) await replaceVersion(username, screen)
    const { warning, alert } = refusalOf(error, screen.texts)
    if (warning) screen.warn(warning)
    if (alert) await screen.alert(alert, matLock)
    throw signInEnded(error)
  }
}

/** Resolves when the home screen may open. If it rejects with a failure that is `shown`, the fitter has been told. */
export async function UserSignIn(username: string, password: string, screen: SignInScreen) {
  progress.value = screen.texts.progress_signingin
  await refuseOtherUser(username, screen)
  const token = await logIn(username, password, screen)
  let wasAskedAboutData: boolean
  try {
    wasAskedAboutData = await OnSignIn(token, username, screen)
  } catch (error) {
    if (error instanceof Reported && !error.shown) await SetTransactionCount(companySettings(), screen, false)
    throw error
  }
  await SetTransactionCount(companySettings(), screen, wasAskedAboutData)
}
