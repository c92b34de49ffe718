import type { Queries } from '@/database/connection'
import type { CallFailed } from '@/server/failures'

/** An item of the queue, read just before it is handled: ids may have been replaced since the pass began. */
export interface QueuedItem {
  id: number
  jobid: string | null
  vehicleid: string | null
  /** The key of the row that holds its details. */
  itemid: number | null
}

/** What becomes of an item that was offered to the server. */
export interface Outcome {
  /** It leaves the queue: the server has it, or will never take it. */
  removed?: true
  /** The items behind it wait for the next run. */
  endsPass?: true
  /** What else changes on the device, in one transaction with the item. */
  follows?: (tx: Queries) => Promise<unknown>
}

/** It stays, and is offered again in the next run. */
export const keep: Outcome = {}
export const keepAndEndPass: Outcome = { endsPass: true }
export const remove = (follows?: Outcome['follows']): Outcome => ({ removed: true, follows })
/** It stays; `follows` holds it, and whatever depends on it, until all is released. */
export const hold = (follows: Outcome['follows']): Outcome => ({ follows })

/** Whether the server has said no. Silence, a gateway's word and what can't be read say nothing of what was sent. */
export const isRefusal = ({ status }: CallFailed) => status >= 400 && ![502, 503, 504].includes(status)

/** Nobody knows what has become of it. A handler that lets this through has the rest of the job wait behind the item. */
export const isUnheard = (error: CallFailed) => error.unanswered && !isRefusal(error)
