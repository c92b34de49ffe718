import { CallFailed, isSilence } from './failures'
import { callServer, silence } from './transport'

const timeout = 45_000
/** Of a step that can do without the answer. */
const patience = 10_000

interface ConnectionQuality {
  quality: 'ok' | 'none'
  /** In milliseconds. */
  time: number
}

/** Whether the server answers, whatever it says. */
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
  await CheckConnectionToServer(patience).catch(() => {})
  listening = false
}

/** For what goes on with the device's own data where the server is not there: that waits once for a silent server, and no more until it answers. */
export async function isServerThere(): Promise<boolean> {
  if (!silence.lasts) return (await CheckConnectionToServer(patience)).quality === 'ok'
  void listen()
  return false
}

/** Before what the fitter asks for again: a server that was silent can be there by now. */
export const forgetSilence = () => void (silence.lasts = false)

/** For what needs the server while the fitter waits. */
export async function findServer(): Promise<boolean> {
  forgetSilence()
  return isServerThere()
}

/** For what has the device's own data to go on with: null where the answer takes too long. */
export const inTime = <Answer>(answer: Promise<Answer>): Promise<Answer | null> =>
  Promise.race([answer, new Promise<null>(late => setTimeout(late, patience, null))])
