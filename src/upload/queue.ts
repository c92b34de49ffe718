import { sql } from 'kysely'
import { transaction, database, type Queries } from '@/database/connection'
import { failure, message } from '@/database/log'
import { run } from '@/database/query'
import { UpdateTabletSyncedStatus } from '@/database/settings'

export type QueueItemType =
  | 'PendingNewJob'
  | 'status'
  | 'pause'
  | 'complete'
  | 'cancel'
  | 'axleconfig'
  | 'fitterStatus'
  | 'LiveStockTransaction'
  | 'riskAssessmentAnswers'
  | 'SetInspectionAuditId'

interface NewQueueItem {
  type: QueueItemType
  /** In milliseconds; now where it is left out. */
  createdDate?: number
  jobId: string | null
  vehicleId?: string | null
  /** The key of the row that holds its details. */
  itemId: number | null
}

/** Each item goes after those before it, also where the device's clock has been set back since. */
const inTurn = (createdDate: number) =>
  sql<number>`max(${createdDate}, coalesce((select max(createddate) from uploadqueue), 0))`

/** Joins the transaction that writes the item's details: neither is ever there without the other. */
export const AddQueueItem = (
  { type, createdDate = Date.now(), jobId, vehicleId = '', itemId }: NewQueueItem,
  on: Queries = database,
) =>
  transaction(async tx => {
    await run(
      tx.insertInto('uploadqueue').values({
        createddate: inTurn(createdDate),
        type,
        jobid: jobId,
        vehicleid: vehicleId,
        itemid: itemId,
        holdinqueue: 'false',
      }),
      failure('AddQueueItem', 'Failed to create a new upload queue item', 201, 'backgroundupload'),
    )
    await UpdateTabletSyncedStatus(false, tx)
  }, on)

export const RemoveQueueItem = (queueItemId: number, on: Queries = database) =>
  run(
    on.deleteFrom('uploadqueue').where('id', '=', queueItemId),
    failure('RemoveQueueItem', 'Failed to remove queue item', 204, 'backgroundupload'),
  )

/** The next upload takes what was held too. */
export const UploadQueue_ReleaseAllItems = (on: Queries = database) =>
  transaction(async tx => {
    for (const table of ['pending_newvehicles', 'pending_newjobs', 'uploadqueue'] as const) {
      await run(tx.updateTable(table).set({ holdinqueue: 'false' }), {
        location: 'UploadQueue_ReleaseAllItems',
        description: 'Failed to release all held items',
        code: 202,
        details: message,
      })
    }
  }, on)
