import { sql, type SqlBool } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all } from '@/database/query'

/** On the server as here; 26 is a status that only the server gives. */
export const acceptedStatuses = [
  JobStatus.Accepted,
  JobStatus.EtaToSite,
  JobStatus.ArrivedOnSite,
  JobStatus.EstimatedCompletion,
  26,
]
const ended = [JobStatus.Rejected, JobStatus.Completed, JobStatus.Sent, JobStatus.Closed, JobStatus.Cancelled]

export const countsAsAccepted = (statusId: number | null) => acceptedStatuses.includes(statusId!)

/** Nobody works on it any more. */
export const hasEnded = (statusId: number | null) => (ended as readonly (number | null)[]).includes(statusId)

// In which list a job of the device stands, for queries of `jobs`.

export const isToDo = sql<SqlBool>`(status in (${sql.join(acceptedStatuses)}) and begun is not 'true')`

/** Begun, and left by no exit, as when the page ends in the middle of the work. A job made on the device has no status until its first exit. */
export const isCutShort = sql<SqlBool>`(status is null or begun is 'true' and status not in (${sql.join(ended)}))`

/** Where the fitter gets back to the work. */
export const isOnHold = sql<SqlBool>`((status in (${JobStatus.Paused}, ${JobStatus.Resumed}) or ${isCutShort})
  and jobtypeid not in (${JobType.FleetAudit}, ${JobType.FleetInspection}))`

/** Fleet audits have a list of their own, with those that are in the middle of the work. */
export const isAuditOnHold = sql<SqlBool>`(jobtypeid = ${JobType.FleetAudit} and (status is null or status not in (${sql.join(ended)})))`

export const GetIdsOfJobsOnHold = async (on: Queries = database): Promise<string[]> =>
  (
    await all(
      on.selectFrom('jobs').select('id').where(isOnHold),
      failure('GetIdsOfJobsOnHold', 'Failed to get a list of job Ids on hold', 203),
    )
  ).map(({ id }) => id)
