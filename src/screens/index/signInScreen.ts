import { isOver } from '@/components/actions'
import { message, Reported, logFailure, timedFault } from '@/database/log'
import type { Counts } from './newDataCounts'
import type { signInTexts } from './texts'

export type SignInTexts = typeof signInTexts.english

/** What the rules of the sign-in need of the screen and the person before it. */
export interface SignInScreen {
  texts: SignInTexts
  /** Of the van that the device held when the screen opened; null has the person asked. */
  registration: string | null
  /** The line above the fields. */
  warn: (text: string) => void
  alert: (text: string, icon?: string) => Promise<void>
  askForVan: () => Promise<string>
  askToRefreshVehicles: () => Promise<boolean>
  /** Whether the new data is to be downloaded. */
  offer: (counts: Counts) => Promise<boolean>
}

/** The person has read why: the form goes back to idle without another word. */
export const ended = (cause?: unknown) => new Reported('The sign-in has ended', true, cause)

/** For what the sign-in can do without. The end of the session or the screen is not among that. */
export function goOn(error: unknown) {
  if (isOver(error)) throw error
  logFailure(error, { file: 'index', location: 'SignIn', description: message(error), code: 100, details: timedFault })
}
