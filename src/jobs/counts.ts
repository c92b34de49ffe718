import { sql, type RawBuilder } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus, WorkClass } from '@/database/kinds'
import { failure } from '@/database/log'
import { count } from '@/database/query'
import { GetNumberOfItems_ForTableName } from '@/database/rowCounts'
import { isAuditOnHold, isInHand, isOnHold, isToDo } from './lists'
import { withoutWheel } from './workItems'

const jobCounter =
  (location: string, subject: string, condition: () => RawBuilder<unknown>) =>
  (on: Queries = database) =>
    count('jobs', failure(location, `Failed to get number of ${subject}`, 203), on, condition())

export const GetCountOfLocalCompletedJobs = jobCounter(
  'GetCountOfLocalCompletedJobs',
  'completed jobs stored in cache',
  () => sql`status = ${JobStatus.Sent}`,
)
export const GetCountOfLocalCompletedUnprocessedJobs = jobCounter(
  'GetCountOfLocalCompletedUnprocessedJobs',
  'completed unprocessed jobs stored in cache',
  () => sql`status = ${JobStatus.Completed}`,
)
export const GetCountOfLocalJobsOnHold = jobCounter(
  'GetCountOfLocalJobsOnHold',
  'paused jobs stored in cache',
  isOnHold,
)
export const GetCountOfLocalFleetAuditsOnHold = jobCounter(
  'GetCountOfLocalFleetAuditsOnHold',
  'paused audits',
  isAuditOnHold,
)
export const GetCountOfLocalAcceptedJobs = jobCounter(
  'GetCountOfLocalAcceptedJobs',
  'accepted jobs stored in cache',
  isToDo,
)

/** Jobs that were never paused or completed here have no value in `synced`, and don't count. */
export const GetCountOfUnsyncedJobs = jobCounter(
  'GetCountOfUnsyncedJobs',
  'unsynced jobs stored in cache',
  () => sql`synced <> 'true'`,
)

const GetCountOfJobsInHand = jobCounter('GetCountOfJobsInHand', 'jobs that are worked at', () => isInHand)

export const GetCountOfWorkItems_ForJobId = (jobId: string, on: Queries = database) =>
  count(
    'workitems',
    failure('GetCountOfWorkItems_ForJobId', `Failed to get number of work items for job ${jobId}`, 203),
    on,
    sql`jobid = ${jobId}`,
  )

/** Counts work for wheels that has no wheel: the axles have changed, or it never had one. */
export const GetCountOfUnassignedWorkItems = (jobId: string, on: Queries = database) =>
  count(
    'workitems',
    failure('GetCountOfUnassignedWorkItems', `Failed to get number of unassigned work items for job ${jobId}`, 203),
    on,
    sql`jobid = ${jobId} and parentworkitemid is null and coalesce(wheelposition, '') in (${sql.join(withoutWheel)})
      and workitemtypeid in (select id from cache_workitemtypes where classificationid = ${WorkClass.Work})`,
  )

/** Held items count too. */
export const GetCountOfItemsInUploadQueue = (on: Queries = database) =>
  count(
    'uploadqueue',
    failure('GetCountOfItemsInUploadQueue', 'Failed to get number of items waiting in upload queue', 203),
    on,
  )

export const GetCountOfHeldItemsInUploadQueue = (on: Queries = database) =>
  transaction(async tx => {
    let held = 0
    for (const table of ['uploadqueue', 'pending_newjobs', 'pending_newvehicles'] as const) {
      held += await count(
        table,
        failure('GetCountOfHeldItemsInUploadQueue', 'Failed to get number of held items', 203),
        tx,
        sql`holdinqueue = 'true'`,
      )
    }
    return held
  }, on)

/** After so many refusals nothing waits for a new vehicle any more. */
export const mostRefusals = 2

/** Counts vehicles that are still to be made on the server. */
export const GetCountOfWaitingVehicles = (on: Queries = database) =>
  count(
    'pending_newvehicles',
    failure('GetCountOfWaitingVehicles', 'Failed to get number of new vehicles that wait', 203),
    on,
    sql`refusals < ${mostRefusals}`,
  )

// Two questions about what waits, each with one answer for the whole app.

/** Can anything be sent? Jobs made on the device count twice, since they have an item in the queue too. */
export const GetCountOfAllItemsAwaitingUpload = async (on: Queries = database) =>
  (await GetNumberOfItems_ForTableName('pending_newjobs', on)) +
  (await GetCountOfWaitingVehicles(on)) +
  (await GetCountOfItemsInUploadQueue(on))

/**
 * Has the server everything? A job that it has refused and one that is worked at are not synced, although there is
 * nothing to send.
 */
export const isAllSynced = async (on: Queries = database) =>
  (await GetCountOfAllItemsAwaitingUpload(on)) +
    (await GetCountOfUnsyncedJobs(on)) +
    (await GetCountOfJobsInHand(on)) ===
  0
