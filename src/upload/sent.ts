import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { run } from '@/database/query'

export interface WorkItemIds {
  /** The server's. */
  apiId: number
  localId: number
}

/**
 * The copies too, in whichever snapshot they wait. Only of the job that was pushed: the local id of a deleted item can have
 * gone to work of another.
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

/** A photo that was taken again or moved since the snapshot has yet to be sent. */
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
