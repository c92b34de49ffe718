import { sql, type RawBuilder } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus, WorkClass } from '@/database/kinds'
import { failure } from '@/database/log'
import { count } from '@/database/query'
import { GetNumberOfItems_ForTableName } from '@/database/rowCounts'
import { isAuditOnHold, isOnHold, isToDo } from './lists'
import { withoutWheel } from './workItems'

const jobCounter =
  (location: string, told: string, which: RawBuilder<unknown>) =>
  (on: Queries = database) =>
    count('jobs', failure(location, `Failed to get number of ${told}`, 203), on, which)

export const GetCountOfLocalCompletedJobs = jobCounter(
  'GetCountOfLocalCompletedJobs',
  'completed jobs stored in cache',
  sql`status = ${JobStatus.Sent}`,
)
export const GetCountOfLocalCompletedUnprocessedJobs = jobCounter(
  'GetCountOfLocalCompletedUnprocessedJobs',
  'completed unprocessed jobs stored in cache',
  sql`status = ${JobStatus.Completed}`,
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

/** A job that was never paused or completed here has nothing to sync. */
export const GetCountOfUnsyncedJobs = jobCounter(
  'GetCountOfUnsyncedJobs',
  'unsynced jobs stored in cache',
  sql`synced <> 'true'`,
)

export const GetCountOfWorkItems_ForJobId = (jobId: string, on: Queries = database) =>
  count(
    'workitems',
    failure('GetCountOfWorkItems_ForJobId', `Failed to get number of work items for job ${jobId}`, 203),
    on,
    sql`jobid = ${jobId}`,
  )

/** Work for a wheel that has lost its place on the vehicle, or never had one. */
export const GetCountOfUnassignedWorkItems = (jobId: string, on: Queries = database) =>
  count(
    'workitems',
    failure('GetCountOfUnassignedWorkItems', `Failed to get number of unassigned work items for job ${jobId}`, 203),
    on,
    sql`jobid = ${jobId} and parentworkitemid is null and coalesce(wheelposition, '') in (${sql.join(withoutWheel)})
      and workitemtypeid in (select id from cache_workitemtypes where classificationid = ${WorkClass.Work})`,
  )

/** Held ones too. */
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

/** Entered here, and still to be made on the server. One that it has refused twice holds up nothing more. */
export const GetCountOfWaitingVehicles = (on: Queries = database) =>
  count(
    'pending_newvehicles',
    failure('GetCountOfWaitingVehicles', 'Failed to get number of new vehicles that wait', 203),
    on,
    sql`refusals < 2`,
  )

// What waits is asked about in two ways.

/** Can anything be sent? A job made on the device counts twice: it has a queue item too. */
export const GetCountOfAllItemsAwaitingUpload = async (on: Queries = database) =>
  (await GetNumberOfItems_ForTableName('pending_newjobs', on)) +
  (await GetCountOfWaitingVehicles(on)) +
  (await GetCountOfItemsInUploadQueue(on))

/** Is all synced? A job that the server has refused is not, though there is nothing of it to send. */
export const isAllSynced = async (on: Queries = database) =>
  (await GetCountOfAllItemsAwaitingUpload(on)) + (await GetCountOfUnsyncedJobs(on)) === 0
