import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import { isServerId, isSet, type Id } from '@/database/text'
import { GetTyreRemovalReasonId_ForDescription } from '@/reference/descriptions'
import type { ServerJobRecord } from '@/server/jobs'
import { built, jobRow, SaveWorkItemDetailsLocally, storeJob, workItemRow, type WorkItemRow } from './saveLocally'
import { changeJob } from './updates'
import { GetWorkitemsByJobId, type WorkItem } from './workItems'

/**
 * What the device's copy of a job is worth beside the server's, which others can have changed. Whoever accepts, starts or resumes a job
 * goes by it.
 */
type Copy =
  /** The device has none: the server's is stored. */
  | 'none'
  /** Nobody has worked at it here: the server's takes its place. */
  | 'untouched'
  /** It was paused here, and the server has all of it: what others have done since counts. */
  | 'sent'
  /** Something of it may be on this device alone: it stays. */
  | 'own'

export async function judgeCopy(jobId: string, on: Queries = database): Promise<Copy> {
  const failed = failure('judgeCopy', `Failed to compare job ${jobId} with the server's`, 203)
  const job = await one(
    on.selectFrom('jobs').select(['status', 'begun', 'resting', 'synced']).where('id', '=', jobId),
    failed,
  )
  if (!job) return 'none'
  if (!isServerId(jobId) || job.status === null) return 'own'
  if (job.begun !== 'true' && job.synced === null) return 'untouched'
  if (job.resting !== 'true' || job.synced !== 'true') return 'own'
  const waiting = await one(
    on
      .selectFrom('uploadqueue')
      .select('id')
      .where('jobid', '=', jobId)
      // Work whose id there is not known can't be compared.
      .union(
        on
          .selectFrom('workitems')
          .select('id')
          .where('jobid', '=', jobId)
          .where(sql<boolean>`coalesce(apiid, 0) < 1`),
      )
      .limit(1),
    failed,
  )
  return waiting ? 'own' : 'sent'
}

/** What shows that somebody was at the work. Each push tells the server all of it. */
const shown = [
  'workitemtypeid',
  'wheelposition',
  'tyreremovalreason',
  'tyrebrandid',
  'tyresizeid',
  'tyrepatternid',
  'treaddepthouter',
  'treaddepthmiddle',
  'treaddepthinner',
  'TreadDepth_RegroovedTo',
  'pressure',
  'torque',
  'quantity',
  'serialnumber',
  'casingbarcode',
  'comments',
] as const

/** The server has 0 or -1 for some of what was not entered. */
const isGiven = (value: Id) => isSet(value) && !(Number(value) <= 0)

const isNews = (theirs: WorkItemRow, ours: WorkItem | undefined) =>
  !ours ||
  (isGiven(theirs.completeddate) && !isGiven(ours.completeddate)) ||
  shown.some(column => isGiven(theirs[column]) && String(theirs[column]) !== String(ours[column]))

/** The work at a wheel belongs together. Tyres that are handed over have none. */
const placeOf = ({ wheelposition, apiid }: Pick<WorkItemRow, 'wheelposition' | 'apiid'>) =>
  wheelposition || String(apiid)

/** The places where somebody else was at work since, or has taken it away; none where the server has nothing that the device lacks. */
async function changedPlaces(
  { workItemList }: ServerJobRecord,
  held: readonly WorkItem[],
  tx: Queries,
): Promise<Set<string>> {
  const places = new Set<string>()
  for (const item of workItemList ?? []) {
    if (item.WheelPosition === 'DELETE') continue
    const tyreremovalreason = await GetTyreRemovalReasonId_ForDescription(item.TyreRemovalReason, tx)
    const theirs = built(() => workItemRow(item, '', '', { tyreremovalreason }), 'takeServersCopy')
    const ours = held.find(({ apiid }) => apiid === item.WorkItemId)
    if (isNews(theirs, ours)) for (const row of [theirs, ours]) if (row) places.add(placeOf(row))
  }
  const known = new Set(workItemList?.map(({ WorkItemId }) => WorkItemId))
  if (places.size) for (const ours of held) if (!known.has(Number(ours.apiid))) places.add(placeOf(ours))
  return places
}

const notRenewed = failure('takeServersCopy', `Failed to bring a job up to date with the server's`, 202)

/**
 * What the server's record does not tell stays, as the notes and the condition of the site, and so does a vehicle that it has yet to hear of.
 * What the fitter has entered gives way only to another value, never to none.
 */
async function renewJob(job: ServerJobRecord, isUntouched: boolean, tx: Queries) {
  const jobId = String(job.jobId)
  const held = await one(tx.selectFrom('jobs').select('hasVehicleChanged').where('id', '=', jobId), notRenewed)
  const keepsVehicle = held?.hasVehicleChanged === 'true' || !isServerId(job.vehicleId)
  const kept = ['status', ...(keepsVehicle ? ['vehicleid', 'vehiclevrm', 'fleetid'] : [])]
  const told = Object.entries(built(() => jobRow(job), 'takeServersCopy'))
  const taken = told.filter(([column, value]) => !kept.includes(column) && (isUntouched || isGiven(value)))
  // The axles of another vehicle are none of this one.
  const axles = sql<string>`iif(cast(vehicleid as text) = ${String(job.vehicleId)}, osvaxleconfig, null)`
  await changeJob(
    jobId,
    { ...Object.fromEntries(taken), ...(keepsVehicle ? {} : { osvaxleconfig: axles }), photosfetched: null },
    notRenewed,
    tx,
  )
}

/** Stores what counts of the server's copy, as it is now. Reports and photos stay. */
export const takeServersCopy = (job: ServerJobRecord, on: Queries = database) =>
  transaction(async tx => {
    const jobId = String(job.jobId)
    const copy = await judgeCopy(jobId, tx)
    if (copy === 'own') return
    if (copy === 'none') return void (await storeJob(job, tx))
    const held = (await GetWorkitemsByJobId(jobId, tx)) ?? []
    const isUntouched = copy === 'untouched'
    const places = isUntouched ? new Set(held.map(placeOf)) : await changedPlaces(job, held, tx)
    if (!isUntouched && !places.size) return
    await renewJob(job, isUntouched, tx)
    const outdated = held.filter(item => places.has(placeOf(item)))
    const kept = held.filter(item => !places.has(placeOf(item)))
    await run(
      tx.deleteFrom('workitems').where(
        'id',
        'in',
        outdated.map(({ id }) => id),
      ),
      notRenewed,
    )
    const work = (job.workItemList ?? []).filter(({ WorkItemId }) => !kept.some(({ apiid }) => apiid === WorkItemId))
    await SaveWorkItemDetailsLocally(work, job.torqueTagNumber ?? '', job.torqueWrenchNumber ?? '', tx)
  }, on)
