import { CallFailed } from '@/server/failures'
import { CheckConnectionToServer } from '@/server/connection'
import { stockFailureText } from '@/server/stock'
import { RefreshVehicleContainer } from './vanStock'

async function reload(): Promise<string | null> {
  if ((await CheckConnectionToServer()).quality === 'none') return 'Unable to connect to server!'
  try {
    return (await RefreshVehicleContainer())
      ? null
      : 'Unable to Refresh Vehicle Stock Until the Upload Queue has Processed.'
  } catch (error) {
    if (error instanceof CallFailed) return stockFailureText(error)
    throw error
  }
}

let running: Promise<unknown> = Promise.resolve()
let next: ReturnType<typeof reload> | null = null

/**
 * Brings the van's stock and casings from the warehouse. Gives null, or the reason why the device keeps what it had.
 * One reload runs at a time. Whoever asks meanwhile gets the next one, since the running one can miss what was just
 * changed.
 */
export function ReloadVan(): ReturnType<typeof reload> {
  next ??= running
    .catch(() => {})
    .then(() => {
      running = next!
      next = null
      return reload()
    })
  return next
}
