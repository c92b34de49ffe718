import { GenerateDisplayDate } from '@/device/clock'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { GetCountOfHeldItemsInUploadQueue, isAllSynced } from '@/jobs/counts'

export interface SyncedStatus {
  synced: boolean
  /** Something waits until it is released. */
  held: boolean
  /** Null where nothing was ever uploaded. */
  last: string | null
}

export async function readSyncedStatus(): Promise<SyncedStatus> {
  const last = GenerateDisplayDate(await GetTabletDetailValue_ForDetailName('syncstatus_lastsynced'))
  return {
    synced: await isAllSynced(),
    held: (await GetCountOfHeldItemsInUploadQueue()) > 0,
    last: last === -1 ? null : last,
  }
}
