import { GenerateDisplayDate } from '@/device/clock'
import { GetTabletDetailValue_ForDetailName } from '@/database/settings'
import { GetCountOfHeldItemsInUploadQueue, isAllSynced } from '@/jobs/counts'

export interface SyncedStatus {
  isSynced: boolean
  /** True if the queue has items that wait for their release. */
  hasHeldItems: boolean
  /** Null if nothing was ever uploaded. */
  lastUpload: string | null
}

export async function readSyncedStatus(): Promise<SyncedStatus> {
  const lastUpload = GenerateDisplayDate(await GetTabletDetailValue_ForDetailName('syncstatus_lastsynced'))
  return {
    isSynced: await isAllSynced(),
    hasHeldItems: (await GetCountOfHeldItemsInUploadQueue()) > 0,
    lastUpload: lastUpload === -1 ? null : lastUpload,
  }
}
