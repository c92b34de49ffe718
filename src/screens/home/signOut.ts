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
import { nullIfSlow } from '@/server/connection'
import { nullIfFailed, type CallFailed } from '@/server/failures'
import { stockFailureText, WmsLogout } from '@/server/stock'
import { UploadQueue_ReleaseAllItems } from '@/upload/queue'
import { duringUpload, UploadCachedData } from '@/upload/run'
import { mayRequestedUploadGoOn } from '@/upload/timer'

/** Counts what an upload has to handle. A job made on the device counts once, by its item in the queue. */
export const countToHandle = async () => (await GetCountOfItemsInUploadQueue()) + (await GetCountOfWaitingVehicles())

/**
 * Runs the last upload, which releases held items too. It waits for an upload that is under way, and keeps others from
 * starting. Gives true if nothing is left to upload.
 */
export const uploadEverything = () =>
  duringUpload(async () => {
    try {
      await UploadQueue_ReleaseAllItems()
      if (await GetCountOfAllItemsAwaitingUpload()) await UploadCachedData(mayRequestedUploadGoOn)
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

/** Movements of stock that wait can't be sent later if the device forgets the van. */
async function isVanNeeded() {
  const waitingMovements = await count(
    'uploadqueue',
    failure('Signout', 'Failed to look for movements of stock that wait', 203, 'home'),
    database,
    sql`type = 'LiveStockTransaction'`,
  ).catch(() => 1)
  return waitingMovements > 0
}

/**
 * Signs the fitter out, at the warehouse first. If the warehouse refuses, he stays signed in, but not with
 * `withoutUpload`: that is the way out while something waits that can't be uploaded.
 */
export async function Signout(settings: CompanySettings, withoutUpload: boolean) {
  if (usesLiveStock(settings)) {
    if (!withoutUpload) await LiveStockLogout()
    else if (!(await isVanNeeded())) await nullIfFailed(LiveStockLogout())
  }
  const token = session.get('sessiontoken')
  // This comes first, so that nothing else asks the server with a token that is about to end.
  endSession()
  await nullIfSlow(nullIfFailed(LogOutKorvelUser(token ?? '')))
}

export const warehouseRefusalText = (refusal: CallFailed) =>
  `Error ${refusal.status}: ${refusal.messages.Message || stockFailureText(refusal)}`
