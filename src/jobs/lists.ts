import { sql, type SqlBool } from 'kysely'
import { device } from '@/device/stores'
import { database, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all } from '@/database/query'

/** Statuses of accepted jobs. Only the server uses 26. */
export const acceptedStatuses = [
  JobStatus.Accepted,
  JobStatus.EtaToSite,
  JobStatus.ArrivedOnSite,
  JobStatus.EstimatedCompletion,
  26,
]
const endedStatuses = [JobStatus.Rejected, JobStatus.Completed, JobStatus.Sent, JobStatus.Closed, JobStatus.Cancelled]

export const countsAsAccepted = (statusId: number | null) => acceptedStatuses.includes(statusId!)

/** True once nobody works on the job any more. */
export const hasEnded = (statusId: number | null) => (endedStatuses as readonly (number | null)[]).includes(statusId)

/** Somebody has completed or cancelled the job, so the server takes no more work for it. */
export const isClosed = ({ jobStatusId }: { jobStatusId: number }) =>
  jobStatusId !== JobStatus.Rejected && hasEnded(jobStatusId)

// Conditions for queries of `jobs`. They say in which list of the app a job stands.

/**
 * The job is of the fitter who is signed in. Two can take turns on one device: each has his own lists, and the server's
 * lists tell nothing of the other's jobs. A job from before the device noted whose it is counts as his.
 */
export const isHis = () => sql<SqlBool>`coalesce(userid, '') in ('', ${device.get('userid') ?? ''})`

const hasNotEnded = sql`status not in (${sql.join(endedStatuses)})`

export const isToDo = () =>
  sql<SqlBool>`(status in (${sql.join(acceptedStatuses)}) and begun is not 'true' and ${isHis()})`

/**
 * The fitter has begun the job and not ended it. Jobs made on the device have no status until they are paused or ended.
 */
export const isUnfinished = sql<SqlBool>`(status is null or begun is 'true' and ${hasNotEnded})`

/** The fitter works at it, or the page has ended while he did. Its work is on this device only. */
export const isInHand = sql<SqlBool>`(${isUnfinished} and resting is not 'true')`

/** The fitter finds these jobs under "Jobs On Hold". */
export const isOnHold =
  () => sql<SqlBool>`(${isHis()} and (status in (${JobStatus.Paused}, ${JobStatus.Resumed}) or ${isUnfinished})
  and jobtypeid not in (${JobType.FleetAudit}, ${JobType.FleetInspection}))`

/** Fleet audits have a list of their own. It also shows those that were just accepted. */
export const isAuditOnHold = () =>
  sql<SqlBool>`(${isHis()} and jobtypeid = ${JobType.FleetAudit} and (status is null or ${hasNotEnded}))`

export const GetIdsOfJobsOnHold = async (on: Queries = database): Promise<string[]> =>
  (
    await all(
      on.selectFrom('jobs').select('id').where(isOnHold),
      failure('GetIdsOfJobsOnHold', 'Failed to get a list of job Ids on hold', 203),
    )
  ).map(({ id }) => id)
