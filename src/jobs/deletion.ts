import { database, transaction, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { one, run } from '@/database/query'
import { CancelLiveStock } from '@/stock/returns'
import { DeleteQueuedFitterStatusUpdate } from './fitterStatus'

/** Deletes a job with all that belongs to it, and gives its stock back to the van. */
export const DeleteJob_ForJobId = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    await CancelLiveStock(jobId, tx)
    await deleteWithoutStock(jobId, tx)
  }, on)

/** The fitter's reports on his way to the job go too: if it comes again, he will report anew. */
export const deleteWithoutStock = (jobId: string, on: Queries) =>
  transaction(async tx => {
    await DeleteQueuedFitterStatusUpdate(jobId, tx)
    await run(
      tx.deleteFrom('jobs').where('id', '=', jobId),
      failure('DeleteJob_ForJobId', 'Failed to delete job entry', 204),
    )
    await DeleteWorkItems_ForJobId(jobId, tx)
    await run(
      tx.deleteFrom('photos').where('jobid', '=', jobId),
      failure('DeletePhotos_ForJobId', 'Failed to delete photos for job Id', 204),
    )
    await run(
      tx.deleteFrom('drafts').where('jobid', '=', jobId),
      failure('DeleteJob_ForJobId', 'Failed to delete the drafts of a job', 204),
    )
  }, on)

export const DeleteWorkItems_ForJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('workitems').where('jobid', '=', jobId),
    failure('DeleteWorkItems_ForJobId', 'Failed to delete all work items for job', 204),
  )

export const DeleteWorkItem_ForWorkItemId = (workItemId: number, removeChildren: boolean, on: Queries = database) =>
  transaction(async tx => {
    const remove = (key: 'id' | 'parentworkitemid', subject: string) =>
      run(
        tx.deleteFrom('workitems').where(key, '=', workItemId),
        failure('DeleteWorkItem_ForWorkItemId', `Failed to delete ${subject} ${workItemId}`, 204),
      )
    await remove('id', 'work item')
    if (removeChildren) await remove('parentworkitemid', 'child work items for work item')
  }, on)

/** Deletes only the job's own row. Its work items and photos belong to the other copy of the job. */
export const DeleteJobByJobId = (jobId: string, on: Queries = database) =>
  run(on.deleteFrom('jobs').where('id', '=', jobId), timedFailure('DeleteJobByJobId', 'Failed to delete job by job ID'))

async function isSigned(jobId: string, description: string, on: Queries) {
  const copy = await one(
    on.selectFrom('jobs').select('fittersignatureimage').where('id', '=', jobId),
    timedFailure('GetJobToDelete', description),
  )
  return Boolean(copy?.fittersignatureimage)
}

/**
 * The device can have a job twice, under the server's id and under its temporary one. This gives the copy to delete:
 * the temporary one, unless only that is signed.
 */
export async function GetJobToDelete(jobId: string, temporaryId: string, on: Queries = database): Promise<string> {
  if (await isSigned(jobId, 'Failed to get job on tablet by VantroID', on)) return temporaryId
  return (await isSigned(temporaryId, 'Failed to get job by job ID', on)) ? jobId : temporaryId
}
