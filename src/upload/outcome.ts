import type { Queries } from '@/database/connection'
import { isUnansweredStatus, type CallFailed } from '@/server/failures'

/** An item of the queue, read just before it is handled: ids may have been replaced since the pass began. */
export interface QueuedItem {
  id: number
  jobid: string | null
  vehicleid: string | null
  /** The key of the row that holds its details. */
  itemid: number | null
  /** Runs in which it could not go, though the server was there. */
  waited: number
}

/** What becomes of an item that was offered to the server. Handlers give one of those below. */
export interface Outcome {
  removed?: true
  taken?: true
  counted?: true
  endsType?: true
  /** What else changes on the device, in one transaction with the item. */
  follows?: (tx: Queries) => Promise<unknown>
}

/** The server has it: it leaves the queue, with the statuses of its job that should have gone before. */
export const taken = (follows?: Outcome['follows']): Outcome => ({ removed: true, taken: true, follows })
/** There is nothing to send, or the server will never take it: it leaves the queue. */
export const remove = (follows?: Outcome['follows']): Outcome => ({ removed: true, follows })
/** It waits for something else that is queued, and is offered again in the next run. */
export const keep: Outcome = {}
/** The same, and so do all others of its type. */
export const keepWithItsKind: Outcome = { endsType: true }
/** It is offered again in the next run, but not for ever: this one is counted. */
export const tryAgain: Outcome = { counted: true }
/** It stays; `follows` holds it, and whatever depends on it, until all is released. */
export const hold = (follows: Outcome['follows']): Outcome => ({ follows })

/** Whether the server has said no. Silence, a gateway's word and what can't be read say nothing of what was sent. */
export const isRefusal = ({ status }: CallFailed) => status >= 400 && !isUnansweredStatus(status)

/** A refusal that says more of the server than of what was sent. */
export const isTrouble = ({ status }: CallFailed) => status >= 500 || status === 408 || status === 429

/** Nobody knows what has become of it. */
export const isUnheard = (error: CallFailed) => error.unanswered && !isRefusal(error)
