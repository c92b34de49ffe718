import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { run } from '@/database/query'

export interface WorkItemIds {
  /** The server's id of the work item. */
  apiId: number
  localId: number
}

/**
 * Stores the server's ids in the work items and in their copies that wait for upload. The job's id is checked too: in
 * copies from before an update of the app, the local id of deleted work can be that of another job's by now.
 */
export const UpdateWorkItemApiIds = (ids: readonly WorkItemIds[], jobId: string, on: Queries = database) =>
  transaction(async tx => {
    for (const { apiId, localId } of ids) {
      const alert = `Failed to update work item ${apiId} with new Api Id`
      const failure = { location: 'UpdateWorkItemApiIds', description: alert, code: 202, alert }
      await run(
        tx.updateTable('workitems').set({ apiid: apiId }).where('id', '=', localId).where('jobid', '=', jobId),
        failure,
      )
      await run(
        tx
          .updateTable('queue_workitems')
          .set({ apiid: apiId })
          .where('workitemid', '=', localId)
          .where('jobid', '=', jobId),
        failure,
      )
    }
  }, on)

/** Marks photos as sent, except those that were taken again or moved since the copy was made. */
export const UpdatePhotoSyncedStatus_ForLIstOfIds = (
  photoIds: readonly number[],
  jobQueueId: number,
  on: Queries = database,
) =>
  run(
    on.updateTable('photos').set({ synced: 'true' }).where('id', 'in', photoIds).where(sql<boolean>`exists (
    select 1 from queue_photos as sent
    where sent.jobqueueid = ${jobQueueId} and sent.localid = photos.id and sent.time = coalesce(cast(photos.time as text), 'null')
      and sent.position = coalesce(photos.position, '')
  )`),
    {
      file: 'backgroundupload',
      location: 'PostPushJobProcessing/UpdatePhotoSyncedStatus_ForLIstOfIds',
      description: 'Failed to update photo synced status',
      code: 202,
    },
  )
