import { logInfo } from '@/database/log'
import { device } from '@/device/stores'
import { CallFailed } from '@/server/failures'
import { stockFailureText } from '@/server/stock'
import { RefreshVehicleContainer } from '@/stock/vanStock'

/** Only a whole number that was typed is stored: an upload may have counted on since the screen has opened. */
export async function UpdateTransactionCount(typed: string | null) {
  const before = device.get('wmsCurrentTransactionCount')
  const count = /^\d+$/.test(typed ?? '') ? typed : null
  await logInfo({
    file: 'settings',
    location: 'UpdateTransactionCount',
    description: 'Manually Setting Transaction Count',
    details: `Before: ${before} After: ${count ?? before}`,
  })
  if (count !== null) device.set('wmsCurrentTransactionCount', count)
}

/** Resolves to what has kept the van's stock as it was, or null. */
export async function refreshVanStock(): Promise<string | null> {
  try {
    return (await RefreshVehicleContainer()) ? null : 'Unable to Refresh Vehicle Stock Until the Upload Queue has Processed.'
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return stockFailureText(error)
  }
}
