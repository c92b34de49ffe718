import { CallFailed } from './failures'
import { callServer } from './transport'

const timeout = 45_000

export interface ConnectionQuality {
  quality: 'ok' | 'none'
  /** In milliseconds. */
  time: number
}

/** Whether the server answers, whatever it says. */
export async function CheckConnectionToServer(): Promise<ConnectionQuality> {
  const started = Date.now()
  try {
    await callServer({ path: '/TabletAPI/SignalHeartbeat', timeout }, 'common', 'CheckConnectionToServer')
    return { quality: 'ok', time: Date.now() - started }
  } catch (error) {
    if (error instanceof CallFailed) return { quality: 'none', time: timeout }
    throw error
  }
}
