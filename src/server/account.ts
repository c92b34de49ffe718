import type { CompanySettings } from './companySettings'
import { endpoint, recordOf } from './endpoint'

/** Gives the session's token. A refusal rejects with its status and text, and does not open the sign-in screen anew. */
export const AuthenticateLogin = endpoint<
  string,
  [userName: string, password: string, deviceUUID: string, appVersion: string]
>('/TabletAPI/KorvelTabletLogin_WithLocking', null, {
  form: 'form',
  token: null,
  fields: (userName, password, deviceUUID, appVersion) => ({ userName, password, deviceUUID, appVersion }),
})

export const LogOutKorvelUser = endpoint<unknown, [token: string]>('/TabletAPI/KorvelTabletUserLogout', null, {
  token: null,
  fields: token => ({ token }),
})

export const LoadUserDetails = endpoint<{
  FirstName: string | null
  LastName: string | null
  CompanyId: number
} | null>('/TabletAPI/GetUserDetails_WithToken', ['index', 'LoadUserDetails'])

export const GetCompanySettings = endpoint<CompanySettings>(
  '/TabletAPI/GetCompanySettings',
  ['apicommon', 'GetCompanySettings'],
  {
    take: recordOf<CompanySettings>,
  },
)

/** Tells the server that the user is online. */
export const SignalKorvel = endpoint<unknown>('/TabletAPI/SignalHeartbeat', null)
