import type { CallFailed } from '@/server/failures'

// Why the warehouse was not told of a movement.

/** What the movement names is gone from the device: it can never be sent. */
export class NothingToSend extends Error {}

/** The warehouse does not have the acceptance of the job. */
export class NotAccepted extends Error {
  constructor(readonly failed: CallFailed) {
    super('The warehouse does not have the acceptance')
  }
}
