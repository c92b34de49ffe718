import { sql } from 'kysely'
import { transaction, database, type Queries } from '@/database/connection'
import { failure, message, type Failure } from '@/database/log'
import { one, run } from '@/database/query'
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
  /** In milliseconds. Now, where it is left out. */
  createdDate?: number
  jobId: string | null
  vehicleId?: string | null
  /** The key of the row with its details. */
  itemId: number | null
}

/** Items are sent by their date. If the device's clock was set back, a new item still has to come after the others. */
const dateAfterOthers = (createdDate: number) =>
  sql<number>`max(${createdDate}, coalesce((select max(createddate) from uploadqueue), 0))`

/**
 * Adds an item to the queue. Call it in the transaction that writes the item's details, so that neither exists without
 * the other.
 */
export const AddQueueItem = (
  { type, createdDate = Date.now(), jobId, vehicleId = '', itemId }: NewQueueItem,
  on: Queries = database,
) =>
  transaction(async tx => {
    await run(
      tx.insertInto('uploadqueue').values({
        createddate: dateAfterOthers(createdDate),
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

interface WantedItem {
  jobId: string | null
  types: readonly QueueItemType[]
  /** The id of another item, if only those queued before it count, or only those after it. */
  before?: number
  after?: number
}

/** Tells whether something of the job waits in the queue. Held items count too. */
export async function hasQueueItem(
  { jobId, types, before, after }: WantedItem,
  failure: Failure,
  on: Queries = database,
): Promise<boolean> {
  const item = await one(
    on
      .selectFrom('uploadqueue')
      .select('id')
      .where('jobid', '=', jobId)
      .where('type', 'in', types)
      .$if(before !== undefined, items => items.where('id', '<', before!))
      .$if(after !== undefined, items => items.where('id', '>', after!))
      .limit(1),
    failure,
  )
  return item !== null
}

export const RemoveQueueItem = (queueItemId: number, on: Queries = database) =>
  run(
    on.deleteFrom('uploadqueue').where('id', '=', queueItemId),
    failure('RemoveQueueItem', 'Failed to remove queue item', 204, 'backgroundupload'),
  )

/** Releases everything that is held, so that the next upload tries it again. */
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
