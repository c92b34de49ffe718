import type { CallFailed } from '@/server/failures'

// Reasons why the warehouse was not told of a movement.

/** What the movement names is no longer on the device, so it can never be sent. */
export class NothingToSend extends Error {}

/** The warehouse could not be told that the job was accepted. */
export class NotAccepted extends Error {
  constructor(readonly failed: CallFailed) {
    super('The warehouse does not have the acceptance')
  }
}
