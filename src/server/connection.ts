import { CallFailed, isSilence } from './failures'
import { callServer, silence } from './transport'

const timeout = 45_000
/** So long the fitter waits for a server that may be silent. */
export const longestWait = 10_000

interface ConnectionQuality {
  quality: 'ok' | 'none'
  /** How long the answer took, in milliseconds. */
  time: number
}

/** Finds out whether the server answers. What it says makes no difference. */
export async function CheckConnectionToServer(limit = timeout): Promise<ConnectionQuality> {
  const started = Date.now()
  try {
    await callServer({ path: '/TabletAPI/SignalHeartbeat', timeout: limit }, 'common', 'CheckConnectionToServer')
    return { quality: 'ok', time: Date.now() - started }
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    if (isSilence(error)) silence.lasts = true
    return { quality: 'none', time: limit }
  }
}

let listening = false

async function listen() {
  if (listening) return
  listening = true
  await CheckConnectionToServer(longestWait).catch(() => {})
  listening = false
}

/**
 * Ask this before a call whose answer the device can do without. A silent server costs 10 seconds once; after that this
 * says no at once, until the server has answered again.
 */
export async function isServerThere(): Promise<boolean> {
  if (!silence.lasts) return (await CheckConnectionToServer(longestWait)).quality === 'ok'
  void listen()
  return false
}

/**
 * Call it where the fitter asks for something again, as with "Refresh": a server that was silent may be there by now.
 */
export const forgetSilence = () => void (silence.lasts = false)

/**
 * Ask this before something that needs the server while the fitter waits: it always asks the server, for 10 seconds at
 * most.
 */
export async function askForServer(): Promise<boolean> {
  forgetSilence()
  return isServerThere()
}

/** Gives null where the answer takes longer than the limit, for work that can go on with the device's own data. */
export const nullIfSlow = <Answer>(answer: Promise<Answer>, limit = longestWait): Promise<Answer | null> =>
  Promise.race([answer, new Promise<null>(resolve => setTimeout(resolve, limit, null))])
