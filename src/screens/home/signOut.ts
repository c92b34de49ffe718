import { sql } from 'kysely'
import { endSession } from '@/device/signedIn'
import { device, session, type DeviceKey } from '@/device/stores'
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { count } from '@/database/query'
import {
  GetCountOfAllItemsAwaitingUpload,
  GetCountOfItemsInUploadQueue,
  GetCountOfWaitingVehicles,
} from '@/jobs/counts'
import { LogOutKorvelUser } from '@/server/account'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { nullIfFailed, type CallFailed } from '@/server/failures'
import { stockFailureText, WmsLogout } from '@/server/stock'
import { UploadQueue_ReleaseAllItems } from '@/upload/queue'
import { duringUpload, UploadCachedData } from '@/upload/run'

/** What an upload has to handle. A job made on the device has an item in the queue. */
export const countToHandle = async () => (await GetCountOfItemsInUploadQueue()) + (await GetCountOfWaitingVehicles())

/**
 * The last upload: all that waits on the device, what was held too. Waits for one that is under way, and keeps others
 * from starting. Resolves to whether nothing is left.
 */
export const uploadEverything = (mayGoOn: () => Promise<boolean>) =>
  duringUpload(async () => {
    try {
      await UploadQueue_ReleaseAllItems()
      if (await GetCountOfAllItemsAwaitingUpload()) await UploadCachedData(mayGoOn)
      return !(await GetCountOfAllItemsAwaitingUpload())
    } catch {
      return false
    }
  })

const vanKeys: DeviceKey[] = [
  'currentVehicleReg',
  'employeeRef',
  'currentVehicleContainer',
  'currentWmsVehicleId',
  'wmsCurrentTransactionCount',
]

async function LiveStockLogout() {
  await WmsLogout()
  for (const key of vanKeys) device.remove(key)
}

/** Movements of the van's stock are sent with what the device knows of the van. */
const vanIsNeeded = async () =>
  (await count(
    'uploadqueue',
    failure('Signout', 'Failed to look for movements of stock that wait', 203, 'home'),
    database,
    sql`type = 'LiveStockTransaction'`,
  ).catch(() => 1)) > 0

/**
 * Ends the session, at the warehouse first: where that refuses, the fitter stays signed in. `anyway` stops at nothing,
 * as the way out for whoever can't get rid of what waits.
 */
export async function Signout(settings: CompanySettings, anyway: boolean) {
  if (usesLiveStock(settings)) {
    if (!anyway) await LiveStockLogout()
    else if (!(await vanIsNeeded())) await nullIfFailed(LiveStockLogout())
  }
  const token = session.get('sessiontoken')
  // From here on nothing else asks the server.
  endSession()
  await nullIfFailed(LogOutKorvelUser(token ?? ''))
}

export const warehouseRefusal = (refusal: CallFailed) =>
  `Error ${refusal.status}: ${refusal.said.Message || stockFailureText(refusal)}`
