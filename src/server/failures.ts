import { localDateTimeText } from '@/device/clock'
import { openPage } from '@/device/page'
import { alert } from '@/device/prompts'
import { endSession } from '@/device/signedIn'
import { session } from '@/device/stores'
import { CreateLogEntry, logInfo, Reported } from '@/database/log'

export interface FailedRequest {
  kind: 'timeout' | 'error' | 'parsererror'
  /** 0 when no answer came. */
  status: number
  statusText: string
  responseText: string
}

/** No answer, or a gateway's that finds no server. */
export const isNobody = (status: number) => [0, 502, 503, 504].includes(status)

/** The server did not answer, or not as it should. */
export class CallFailed extends Reported {
  constructor(
    readonly request: FailedRequest,
    cause?: unknown,
  ) {
    super(`The server answered ${request.status} ${request.statusText}`.trim(), false, cause)
  }
  get status() {
    return this.request.status
  }
  /** Nothing came, or what came was from somebody on the way: a gateway, the page of a wireless network. */
  get unanswered() {
    return isNobody(this.status) || this.request.responseText.trimStart().startsWith('<')
  }
  /** The server's own words, where it gives any. */
  get said(): { Message?: string | null; ExceptionMessage?: string | null } {
    try {
      return (JSON.parse(this.request.responseText) as object | null) ?? {}
    } catch {
      return {}
    }
  }
}

/** The server answered, but sent no value for a list. The stored one stays, and what goes on without it may. */
export class NoList extends Error {}

/** Nothing came in time. */
export const isSilence = (error: unknown) => error instanceof CallFailed && error.request.kind === 'timeout'

/** So many running, and a chain of calls is given up: to wait for more would keep the person for ever. */
export const mostSilences = 2

/**
 * The server no longer knows the session: the sign-in screen opens as soon as the person has read so, and nothing of the caller's
 * chain goes on.
 */
export class SignedOut extends Error {}

/** For what goes on without the answer, but not without the session: null where there is none. */
export async function inPassing<Answer>(call: Promise<Answer>): Promise<Answer | null> {
  try {
    return await call
  } catch (error) {
    if (error instanceof SignedOut) throw error
    return null
  }
}

/** Calls in a row that found nobody. The log tells of the first alone: a day without a signal would push all else out of it. */
let calls = 0

export function foundServer() {
  if (calls > 1)
    void logInfo({
      file: 'common',
      location: 'foundServer',
      isApiCall: true,
      description: 'The server is back',
      details: `Calls without an answer: ${calls}`,
    })
  calls = 0
}

const most = 2000
let signingOut = false

/** Nobody waits for the answer: what the fitter has done is still written meanwhile. */
async function signOut() {
  signingOut = true
  await alert('Invalid Session Token - logging out...')
  signingOut = false
  endSession()
  openPage('index')
}

/**
 * Addresses and bodies carry tokens and passwords, so the entry tells the answer alone. A call of an earlier session ends
 * without a word: it must not sign out the present one.
 */
export async function HandleAPIError({ request }: CallFailed, file: string, location: string, earlierSession = false) {
  const { kind, status, statusText, responseText } = request
  if (kind === 'timeout') return
  if (!isNobody(status)) foundServer()
  else if (calls++) return
  if (status === 401 && signingOut) throw new SignedOut()
  const data = JSON.stringify({ status, statusText, responseText: responseText.slice(0, most) })
  void CreateLogEntry({
    file,
    location,
    isApiCall: true,
    description: kind,
    details: `Time stamp: ${localDateTimeText()}|   Current Page: ${session.get('currentPage')}|   Data: ${data}`,
    code: status,
  })
  if (status !== 401) return
  if (!earlierSession) void signOut()
  throw new SignedOut()
}
