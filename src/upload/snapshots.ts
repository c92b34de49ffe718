import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, logInfo, logFailure, timedFault, type Failure } from '@/database/log'
import { all, listOfValues, one, raw, run } from '@/database/query'
import { placeOf } from '@/jobs/workItems'
import { AddQueueItem } from './queue'
import { copyInto, makeJobList, ProducePhotoList, ProduceWorkItemList } from './snapshotLists'

const file = 'backgroundupload'

const log = (location: string, description: string) => void logInfo({ file, location, description })

const CreateWorkItemsSnapshot = (jobQueueId: number, jobId: string, tx: Queries) =>
  run(
    raw(copyInto('queue_workitems', ProduceWorkItemList(jobId, jobQueueId)), tx),
    failure('CreateWorkItemsSnapshot', 'Failed to create work items snapshot', 201, file),
  )

const CreatePhotosSnapshot = (jobQueueId: number, jobId: string, tx: Queries) =>
  run(raw(copyInto('queue_photos', ProducePhotoList(jobId, jobQueueId)), tx), {
    ...failure('CreatePhotosSnapshot', 'Failed to create a snapshot of job photos', 201, file),
    alert: 'Failed to load photos',
  })

let setting_SendPhotosOnPause = true

/** The upload timer of each screen sets this. Screens without a timer send the photos with a pause. */
export const sendPhotosOnPause = (isWanted: boolean) => void (setting_SendPhotosOnPause = isWanted)

async function CreateJobSnapshot(jobId: string, isComplete: boolean, tx: Queries): Promise<number> {
  const snapshot = await one(
    raw(copyInto('queue_jobs', makeJobList(jobId, isComplete)), tx),
    failure('CreateJobSnapshot', 'Failed to create job snapshot', 202, file),
  )
  if (!snapshot) {
    throw logFailure(new Error(`The device holds no job ${jobId}`), {
      ...failure('CreateJobSnapshot', 'Failed to generate SQL query', 100, file),
      details: timedFault,
    })
  }
  await CreateWorkItemsSnapshot(snapshot.id, jobId, tx)
  if (isComplete || setting_SendPhotosOnPause) await CreatePhotosSnapshot(snapshot.id, jobId, tx)
  return snapshot.id
}

/**
 * Queues a copy of a completed or paused job as it is now. Later changes are not sent with this copy, except a change
 * of its vehicle.
 */
export async function AddJobToUploadQueue(jobId: string, isComplete: boolean, on: Queries = database) {
  log('AddJobToUploadQueue', `Adding job ${jobId} to upload queue (${isComplete ? 'Complete' : 'Pause'})`)
  log('AddJobToUploadQueue', 'Creating Job Snapshot For Upload in queue_jobs')
  await transaction(async tx => {
    const itemId = await CreateJobSnapshot(jobId, isComplete, tx)
    log('AddJobToUploadQueue', 'Adding Job Upload to uploadqueue')
    await AddQueueItem({ type: isComplete ? 'complete' : 'pause', jobId, itemId }, tx)
  }, on)
}

/** Brings the copies of a job up to date with its work at these places. */
export async function renewCopies(jobId: string, places: ReadonlySet<string>, tx: Queries) {
  const failed = failure('renewCopies', `Failed to renew the copies of job ${jobId}`, 202, file)
  const held = await all(
    tx.selectFrom('workitems').select(['id', 'wheelposition', 'apiid']).where('jobid', '=', jobId),
    failed,
  )
  const copied = await all(
    tx
      .selectFrom('queue_workitems')
      .select(['id as copyId', 'workitemid as id', 'wheelposition', 'apiid'])
      .where('jobid', '=', jobId),
    failed,
  )
  const outdated = copied.filter(item => places.has(placeOf(item))).map(({ copyId }) => copyId)
  await run(tx.deleteFrom('queue_workitems').where('id', 'in', outdated), failed)
  const renewed = held.filter(item => places.has(placeOf(item))).map(({ id }) => id)
  const isRenewed = sql<boolean>`id in ${listOfValues(renewed)}`
  for (const { id } of await all(tx.selectFrom('queue_jobs').select('id').where('jobid', '=', jobId), failed))
    await run(raw(copyInto('queue_workitems', ProduceWorkItemList(jobId, id, isRenewed)), tx), failed)
}

const copyTables = [
  ['queue_photos', 'jobqueueid', 'DeletePhotosFromUploadQueue', 'Failed to delete photos snapshot from upload queue'],
  [
    'queue_workitems',
    'jobqueueid',
    'DeleteWorkItemsFromUploadQueue',
    'Failed to detail work items snap shot from upload queue',
  ],
  ['queue_jobs', 'id', 'DeleteJobDetailsFromUploadQueue', 'Failed to delete job snapshot from upload queue'],
] as const

/** Deletes a copy of a job with its work items and photos. The caller has to remove its item from the queue. */
export async function DeleteJobDetailsFromUploadQueue(jobQueueId: number, jobId: string, on: Queries = database) {
  log('DeleteJobDetailsFromUploadQueue', `Deleting job details from queue_jobs for job ID ${jobId}`)
  await transaction(async tx => {
    for (const [table, key, location, description] of copyTables) {
      await run(
        raw(sql`delete from ${sql.table(table)} where ${sql.ref(key)} = ${jobQueueId}`, tx),
        failure(location, description, 204, file),
      )
    }
  }, on)
}

/** Deletes copies of the job that still wait, with their items: all, or only those queued before a certain item. */
export async function dropCopies(
  jobId: string,
  type: 'pause' | 'complete',
  failed: Failure,
  tx: Queries,
  beforeItemId = Infinity,
) {
  const dropped = tx
    .deleteFrom('uploadqueue')
    .where('jobid', '=', jobId)
    .where('type', '=', type)
    .where('id', '<', beforeItemId)
    .returning('itemid')
  for (const { itemid } of await all(dropped, failed)) await DeleteJobDetailsFromUploadQueue(itemid!, jobId, tx)
}
