import { isOver } from '@/components/actions'
import { message, Reported, logFailure, timedFault } from '@/database/log'
import type { Counts } from './newDataCounts'
import type { signInTexts } from './texts'

export type SignInTexts = typeof signInTexts.english

/** What the sign-in needs from the screen and from the fitter. */
export interface SignInScreen {
  texts: SignInTexts
  /** The van that the device had when the screen opened. Null means that the fitter is asked for it. */
  registration: string | null
  /** Shows a line on the form. */
  warn: (text: string) => void
  alert: (text: string, icon?: string) => Promise<void>
  askForVan: () => Promise<string>
  askToRefreshVehicles: () => Promise<boolean>
  /** Asks whether to download the new data. */
  offer: (counts: Counts) => Promise<boolean>
}

/** Ends the sign-in without another message. Throw it once the fitter has read why. */
export const signInEnded = (cause?: unknown) => new Reported('The sign-in has ended', true, cause)

/** Logs the failure of what the sign-in can do without. The end of the session or of the screen still ends it. */
export function logAndGoOn(error: unknown) {
  if (isOver(error)) throw error
  logFailure(error, { file: 'index', location: 'SignIn', description: message(error), code: 100, details: timedFault })
}
