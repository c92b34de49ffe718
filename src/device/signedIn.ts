import { device, session } from './stores'

// A second window can have a copy of the session, which signing out in the first does not reach. So the device counts
// how often somebody has signed out, and a session with a lower count is over.

export function beginSession(token: string) {
  session.set('sessiontoken', token)
  session.set('signOuts', device.get('signOuts') ?? '0')
}

/** Ends the session in all windows. */
export function endSession() {
  session.remove('sessiontoken')
  device.set('signOuts', String(Number(device.get('signOuts')) + 1))
}

export const isSessionOver = () => Number(session.get('signOuts')) !== Number(device.get('signOuts'))
