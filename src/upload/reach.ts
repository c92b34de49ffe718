import { CheckConnectionToServer } from '@/server/connection'

let reached = false

/** From now on the server has to be asked again: a run begins, or a call has found no answer. */
export const forgetSignOfLife = () => void (reached = false)

/** One sign of life is enough, until a call finds no answer. It may take long, unlike that of `isServerThere`: a slow server can take what waits. */
export async function isServerReached(): Promise<boolean> {
  reached ||= (await CheckConnectionToServer()).quality === 'ok'
  return reached
}
