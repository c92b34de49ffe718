import { sql, type RawBuilder } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import type { Failure } from '@/database/log'
import { all, one, raw } from '@/database/query'
import type { TableName } from '@/database/schema/schema'
import { GetNumberOfItems_ForTableName } from '@/reference/maintenance'

const failure = (location: string, told: string): Failure => ({ location, description: `Failed to get number of ${told}`, code: 203 })

async function count(table: TableName, which: RawBuilder<unknown>, failed: Failure, on: Queries): Promise<number> {
  const row = await one(raw<{ count: number }>(sql`select count(*) as count from ${sql.table(table)} where ${which}`, on), failed)
  return row!.count
}

const jobCounter = (location: string, told: string, which: RawBuilder<unknown>) => (on: Queries = database) =>
  count('jobs', which, failure(location, told), on)

export const GetCountOfLocalCompletedJobs = jobCounter('GetCountOfLocalCompletedJobs', 'completed jobs stored in cache', sql`status = 12`)
export const GetCountOfLocalCompletedUnprocessedJobs =
  jobCounter('GetCountOfLocalCompletedUnprocessedJobs', 'completed unprocessed jobs stored in cache', sql`status = 11`)
export const GetCountOfLocalJobsOnHold =
  jobCounter('GetCountOfLocalJobsOnHold', 'paused jobs stored in cache', sql`status = 9 and jobtypeid not in (4, 5)`)
export const GetCountOfLocalFleetAuditsOnHold =
  jobCounter('GetCountOfLocalFleetAuditsOnHold', 'paused audits', sql`status = 9 and jobtypeid = 4`)
export const GetCountOfLocalAcceptedJobs = jobCounter('GetCountOfLocalAcceptedJobs', 'accepted jobs stored in cache', sql`status = 4`)

/** A job that was never paused or completed here has nothing to sync. */
export const GetCountOfUnsyncedJobs = jobCounter('GetCountOfUnsyncedJobs', 'unsynced jobs stored in cache', sql`synced <> 'true'`)

export const GetCountOfWorkItems_ForJobId = (jobId: string, on: Queries = database) =>
  count('workitems', sql`jobid = ${jobId}`, failure('GetCountOfWorkItems_ForJobId', `work items for job ${jobId}`), on)

/** Work for a wheel that has lost its place on the vehicle, or never had one. */
export const GetCountOfUnassignedWorkItems = (jobId: string, on: Queries = database) =>
  count('workitems', sql`jobid = ${jobId} and parentworkitemid is null
    and coalesce(wheelposition, '') in ('UNASSIGNED', 'UNKNOWN', '')
    and workitemtypeid in (select id from cache_workitemtypes where classificationid = 1)`,
  failure('GetCountOfUnassignedWorkItems', `unassigned work items for job ${jobId}`), on)

/** Held ones too. */
export const GetCountOfItemsInUploadQueue = (on: Queries = database) =>
  count('uploadqueue', sql`true`, failure('GetCountOfItemsInUploadQueue', 'items waiting in upload queue'), on)

export const GetCountOfHeldItemsInUploadQueue = (on: Queries = database) =>
  transaction(async tx => {
    let held = 0
    for (const table of ['uploadqueue', 'pending_newjobs', 'pending_newvehicles'] as const) {
      held += await count(table, sql`holdinqueue = 'true'`, failure('GetCountOfHeldItemsInUploadQueue', 'held items'), tx)
    }
    return held
  }, on)

/** A job made on the device counts twice: it has a queue item too. */
export const GetCountOfAllItemsAwaitingUpload = async (on: Queries = database) =>
  (await GetNumberOfItems_ForTableName('pending_newjobs', on)) +
  (await GetNumberOfItems_ForTableName('pending_newvehicles', on)) +
  (await GetCountOfItemsInUploadQueue(on))

/** One for each update: a job can be named more than once. */
export async function GetListOfJobIdsForPendingStatusUpdate_ForStatusId(statusId: number, on: Queries = database): Promise<string[]> {
  const updates = await all(on.selectFrom('queue_statusupdates').select('jobid').where('statusid', '=', statusId), {
    location: 'GetListOfJobIdsForPendingStatusUpdate_ForStatusId',
    description: `Failed to generate list of job Ids with a pending status with status Id ${statusId}`,
    code: 203,
  })
  return updates.map(({ jobid }) => String(jobid))
}
