import { device, session } from './stores'

// Another window can have a copy of the session, and goes on with it once the first is closed. The device counts how often
// somebody has signed out: a session of an earlier count is over.

export function beginSession(token: string) {
  session.set('sessiontoken', token)
  session.set('signOuts', device.get('signOuts') ?? '0')
}

/** Its copies end too. */
export function endSession() {
  session.remove('sessiontoken')
  device.set('signOuts', String(Number(device.get('signOuts')) + 1))
}

export const isSessionOver = () => Number(session.get('signOuts')) !== Number(device.get('signOuts'))
