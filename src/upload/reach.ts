import { CheckConnectionToServer } from '@/server/connection'

let reached = false

/** Call it when an upload begins, and when a call got no answer: the next question then asks the server again. */
export const forgetSignOfLife = () => void (reached = false)

/**
 * Asks the server once, and then believes it until a call gets no answer. Unlike `isServerThere` it has time, since
 * nobody waits for an upload.
 */
export async function isServerReached(): Promise<boolean> {
  reached ||= (await CheckConnectionToServer()).quality === 'ok'
  return reached
}
