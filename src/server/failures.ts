import { localDateTimeText } from '@/device/clock'
import { openPage } from '@/device/page'
import { alert } from '@/device/prompts'
import { endSession } from '@/device/signedIn'
import { session } from '@/device/stores'
import { CreateLogEntry, logInfo, Reported } from '@/database/log'

export interface FailedRequest {
  kind: 'timeout' | 'error' | 'parsererror'
  /** The HTTP status, or 0 where no answer came. */
  status: number
  statusText: string
  responseText: string
}

/** No answer came, or one of a gateway that could not reach the server or takes no more calls for now. */
export const isUnansweredStatus = (status: number) => [0, 429, 502, 503, 504].includes(status)

/** A call without an answer, or with one that is no success or can't be read. */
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
  /**
   * The server itself has not answered: nothing came, or a page of somebody on the way, as a gateway or the sign-in of
   * a wireless network.
   */
  get isUnanswered() {
    return isUnansweredStatus(this.status) || this.request.responseText.trimStart().startsWith('<')
  }
  /** The messages in the answer, where it has any. */
  get messages(): { Message?: string | null; ExceptionMessage?: string | null } {
    try {
      return (JSON.parse(this.request.responseText) as object | null) ?? {}
    } catch {
      return {}
    }
  }
}

/** The server answered, but sent no value in place of a list. The stored list stays, and the caller can go on. */
export class NoList extends Error {}

/** The call was given up because nothing came. */
export const isSilence = (error: unknown) => error instanceof CallFailed && error.request.kind === 'timeout'

/**
 * After so many calls in a row without an answer a chain of calls is given up: each would keep the person waiting for a
 * minute.
 */
export const mostSilences = 2

/**
 * The server no longer knows the session. The person is told, and the sign-in screen opens: whoever catches this must
 * not go on, but throw it on.
 */
export class SignedOut extends Error {}

/** For calls that the work can do without: a failure gives null. Only the end of the session is thrown on. */
export async function nullIfFailed<Answer>(call: Promise<Answer>): Promise<Answer | null> {
  try {
    return await call
  } catch (error) {
    if (error instanceof SignedOut) throw error
    return null
  }
}

/** Calls in a row that found no server. Only the first is logged: a day without a signal would fill the log. */
let unansweredCalls = 0

export function noteAnswer() {
  if (unansweredCalls > 1)
    void logInfo({
      file: 'common',
      location: 'foundServer',
      isApiCall: true,
      description: 'The server is back',
      details: `Calls without an answer: ${unansweredCalls}`,
    })
  unansweredCalls = 0
}

const longestText = 2000
let isSigningOut = false

/** Nobody waits for this, so that what the fitter has just done is still stored. */
async function signOut() {
  isSigningOut = true
  await alert('Invalid Session Token - logging out...')
  isSigningOut = false
  endSession()
  openPage('index')
}

/**
 * Logs a failed call, and signs out after a 401. The entry holds only the answer, since addresses and bodies carry
 * tokens and passwords. A call that an earlier session has made is ignored: it must not end the present one.
 */
export async function HandleAPIError({ request }: CallFailed, file: string, location: string, earlierSession = false) {
  const { kind, status, statusText, responseText } = request
  if (kind === 'timeout') return
  if (isUnansweredStatus(status)) {
    unansweredCalls++
    if (unansweredCalls > 1) return
  } else {
    noteAnswer()
  }
  if (status === 401 && isSigningOut) throw new SignedOut()
  const data = JSON.stringify({ status, statusText, responseText: responseText.slice(0, longestText) })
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
