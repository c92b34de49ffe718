/*
 * Turns a new token into a running session and brings the device up to date for its user. OnSignIn
 * clears what the former user left, reads the user id and begins the session, then hands over to
 * ProcessSignIn, which stores the user and the company settings and chooses between a first
 * download and a refresh. The id is read before the session begins, so a token that can't be read
 * starts none.
 */
import { setUserId } from '@/device/crashReports'
import { beginSession } from '@/device/signedIn'
import { device, session } from '@/device/stores'
import { database, type Queries } from '@/database/connection'
import { failure, logInfo, message, Reported } from '@/database/log'
import { run } from '@/database/query'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { encodeText, flagOf, wholeNumber, type Id } from '@/database/text'
import { GetCompanySettings, LoadUserDetails } from '@/server/account'
import type { CompanySettings } from '@/server/companySettings'
import { CheckConnectionToServer } from '@/server/connection'
import { firstDownload, refresh } from './signInDownload'
import { logAndGoOn, type SignInScreen } from './signInScreen'
import { CheckLiveStockEnabled } from './van'

/** The middle part of a token is JSON in base64, in the ordinary alphabet or the one for addresses. */
export function userIdOf(token: string): number {
  // atob knows the ordinary alphabet alone, so 'a-b_' has to become 'a+b/' first. It accepts a
  // text without its closing '=' signs.
  const encoded = (token.split('.')[1] ?? '').replaceAll('-', '+').replaceAll('_', '/')
  const { userId } = JSON.parse(atob(encoded)) as { userId?: Id }
  const id = wholeNumber(userId)
  if (id === null) throw new TypeError('The token names no user')
  return id
}

/**
 * One statement writes all three rows, so that id, name and time belong to the same sign-in.
 */
const UpdateLastSignInUserDetailsAndTimestamp = (
  userId: number,
  userName: string,
  timestamp: number,
  on: Queries = database,
) =>
  run(
    on
      .insertInto('tabletdetails')
      .orReplace()
      .values([
        { id: 'lastlogin_userid', value: String(userId) },
        { id: 'lastlogin_username', value: encodeText(userName) },
        { id: 'lastlogin_time', value: timestamp },
      ]),
    failure('UpdateLastSignInUserDetailsAndTimestamp', 'Failed to store who has signed in', 202, 'index'),
  )

async function GetUserDetails() {
  const user = await LoadUserDetails()
  if (!user) return
  // A missing name part is dropped before joining, so that no stray space is left.
  session.set('username', [user.FirstName, user.LastName].filter(Boolean).join(' '))
  session.set('usercompanyid', String(user.CompanyId))
}

function storeSettings(settings: CompanySettings) {
  session.set('KorvelCompanySettings', JSON.stringify(settings))
  const { ShowQuestions_Start, ShowQuestions_End, DefaultVehicleTypeId = 0 } = settings
  device.set('show_vehiclecheck_start', flagOf(ShowQuestions_Start))
  device.set('show_vehiclecheck_end', flagOf(ShowQuestions_End))
  // Set only while nothing is stored. PopulateVehicleCheckList puts 'false' here once the
  // questions are answered, and overwriting that would ask them again at the next sign-in of the
  // same day.
  if (device.get('vehicleCheckStart') === null) device.set('vehicleCheckStart', flagOf(ShowQuestions_Start))
  // An id above 1 replaces the stored type. With 0, 1 or none given, a stored '5' stays, and '1'
  // is written only if there is nothing yet.
  if (DefaultVehicleTypeId > 1) device.set('DefaultVehicleType', String(DefaultVehicleTypeId))
  else if (device.get('DefaultVehicleType') === null) device.set('DefaultVehicleType', '1')
}

/** Brings the device up to date for the user. Tells whether the fitter was asked about new data. */
async function ProcessSignIn(userId: number, userName: string, screen: SignInScreen): Promise<boolean> {
  await UpdateLastSignInUserDetailsAndTimestamp(userId, userName, Date.now())
  const isFirst = (await GetTabletDetailValue_ForDetailName('initialdatacachecomplete')) !== 'true'
  // Only a missing connection ends the sign-in here; any other quality goes on.
  if ((await CheckConnectionToServer()).quality === 'none') {
    screen.warn(
      isFirst ? screen.texts.warning_initialdownloadwrongconnection : screen.texts.warning_nonetworkconnection,
    )
    throw new Reported('No connection')
  }
  // A failure here goes to logAndGoOn, whereas one of the company settings ends the sign-in,
  // because the steps below need them.
  await GetUserDetails().catch(logAndGoOn)
  const settings = await GetCompanySettings()
  storeSettings(settings)
  await CheckLiveStockEnabled(settings, screen)
  if (!isFirst) return refresh(settings, screen)
  await firstDownload(settings, screen)
  return false
}

/**
 * Begins the session of a token, without anything of the former user. Tells whether the fitter was asked about new
 * data.
 */
export async function OnSignIn(token: string, userName: string, screen: SignInScreen): Promise<boolean> {
  // GetUserDetails may set nothing, and the former user's name would then remain.
  for (const key of ['username', 'usercompanyid', 'KorvelCompanySettings'] as const) session.remove(key)
  const userId = userIdOf(token)
  beginSession(token)
  // comeBack compares this with the id in the window's token, to notice that somebody else has
  // signed in.
  device.set('userid', String(userId))
  await setUserId(String(userId)).catch((error: unknown) =>
    logInfo({
      file: 'index',
      location: 'OnSignIn',
      description: 'Setting the crash-reporting user id failed',
      details: message(error),
    }),
  )
  return ProcessSignIn(userId, userName, screen)
}
