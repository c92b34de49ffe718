import { sql, type SqlBool } from 'kysely'
import { whenAnotherOpens, type Queries } from '@/database/connection'
import { listOfValues } from '@/database/query'
import { CallFailed, isUnansweredStatus } from '@/server/failures'
import { LoadJobDetails, type ServerJobRecord } from '@/server/jobs'

/** An item of the queue. It is read just before it is sent, since the items before it can have replaced ids. */
export interface QueuedItem {
  id: number
  jobid: string | null
  vehicleid: string | null
  /** The key of the row with its details. */
  itemid: number | null
  /** How many uploads could not send it although the server answered. */
  waited: number
}

/** What becomes of an item after an attempt to send it. Handlers give one of the outcomes below. */
export interface Outcome {
  removed?: true
  taken?: true
  counted?: true
  endsType?: true
  /**
   * Other changes on the device, in the same transaction as the item. If they can't be stored, this runs again with the
   * next upload.
   */
  follows?: (tx: Queries) => Promise<unknown>
  /** What is asked of the server once all that is stored. The work can do without an answer. */
  afterwards?: () => Promise<unknown>
}

/**
 * The server has the item, so it leaves the queue. Earlier statuses of its job that still wait go too, since they are
 * out of date.
 */
export const taken = (follows?: Outcome['follows']): Outcome => ({ removed: true, taken: true, follows })
/** The item leaves the queue without being sent: there is nothing to send, or the server will never accept it. */
export const remove = (follows?: Outcome['follows']): Outcome => ({ removed: true, follows })
/** The item waits for something else in the queue, and is tried again with the next upload. */
export const keep: Outcome = {}
/** Does the same for all items of its type. */
export const keepWithItsKind: Outcome = { endsType: true }
/** The item is tried again with the next upload. The attempt is counted, so that it does not go on for ever. */
export const tryAgain: Outcome = { counted: true }
/** The item stays in the queue. `follows` marks it as held, with all that depends on it. */
export const hold = (follows: Outcome['follows']): Outcome => ({ follows })

/**
 * Items that the server can have while the device still has them in its queue: the one that is being sent, and those
 * whose outcome could not be stored, with that outcome.
 */
export const underWay = new Map<number, Outcome | null>()
whenAnotherOpens(() => underWay.clear())

/** A condition for queries of `uploadqueue`. */
export const isUnderWay = () => sql<SqlBool>`id in ${listOfValues([...underWay.keys()])}`

/** The server itself has refused the call. No answer, or one of a gateway, says nothing about what was sent. */
export const isRefusal = ({ status }: CallFailed) => status >= 400 && !isUnansweredStatus(status)

/** The refusal comes from a problem of the server, not from what was sent. */
export const isTrouble = ({ status }: CallFailed) => status >= 500 || status === 408

/** No answer came, so nobody knows whether the server has got the call. */
export const isUnheard = (error: CallFailed) => error.isUnanswered && !isRefusal(error)

const mostAttempts = 3

/**
 * Asks again at once where the server has answered with a fault of its own. Use it where a single one would make a
 * vehicle twice, or leave a job without its vehicle.
 */
export async function askPastFaults<Answer>(call: () => Promise<Answer>): Promise<Answer> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await call()
    } catch (error) {
      const isFault = error instanceof CallFailed && isRefusal(error) && isTrouble(error)
      if (!isFault || attempt === mostAttempts) throw error
    }
  }
}

/**
 * Ask this before anything is sent that changes a job's status: others can have ended the job. Null means that the
 * server refuses to say, and the item is sent all the same. Without an answer this rejects, so that the item waits for
 * the next upload.
 */
export async function askForJob(jobId: string | null): Promise<ServerJobRecord | null> {
  try {
    return await askPastFaults(() => LoadJobDetails(jobId))
  } catch (error) {
    if (!(error instanceof CallFailed) || isUnheard(error)) throw error
    return null
  }
}
