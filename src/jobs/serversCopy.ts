import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import { isServerId, isSet, type Id } from '@/database/text'
import { GetTyreRemovalReasonId_ForDescription } from '@/reference/descriptions'
import type { ServerJobRecord } from '@/server/jobs'
import { buildRow, jobRow, SaveWorkItemDetailsLocally, storeJob, workItemRow, type WorkItemRow } from './saveLocally'
import { changeJob } from './updates'
import { GetWorkitemsByJobId, type WorkItem } from './workItems'

/**
 * Which copy of a job counts, the device's or the server's: the office or another fitter can have changed the job.
 * Accepting, starting and resuming a job all go by this.
 */
type Copy =
  /** The device has no copy, so the server's is stored. */
  | 'none'
  /** Nobody has worked on it here, so the server's copy replaces it. */
  | 'untouched'
  /** It was paused here and the server has all of it, so what others have done since then is taken over. */
  | 'sent'
  /** Some of it may be on this device only, so it stays as it is. */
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
      // Work items without an id of the server can't be compared with the server's.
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

/**
 * If one of these columns differs, somebody else has worked on the item. The server has all of them from each upload.
 */
const comparedColumns = [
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

/** For some values that were not entered the server has 0 or -1. */
const isGiven = (value: Id) => isSet(value) && !(Number(value) <= 0)

const isNews = (theirs: WorkItemRow, ours: WorkItem | undefined) =>
  !ours ||
  (isGiven(theirs.completeddate) && !isGiven(ours.completeddate)) ||
  comparedColumns.some(column => isGiven(theirs[column]) && String(theirs[column]) !== String(ours[column]))

/**
 * All work at a wheel is taken over together. Work items of a supply-only job have no wheel, so each stands for itself.
 */
const placeOf = ({ wheelposition, apiid }: Pick<WorkItemRow, 'wheelposition' | 'apiid'>) =>
  wheelposition || String(apiid)

/** Gives the wheels at which somebody else has worked or has deleted work. Empty where the server has nothing new. */
async function changedPlaces(
  { workItemList }: ServerJobRecord,
  held: readonly WorkItem[],
  tx: Queries,
): Promise<Set<string>> {
  const places = new Set<string>()
  for (const item of workItemList ?? []) {
    if (item.WheelPosition === 'DELETE') continue
    const tyreremovalreason = await GetTyreRemovalReasonId_ForDescription(item.TyreRemovalReason, tx)
    const theirs = buildRow(() => workItemRow(item, '', '', { tyreremovalreason }), 'takeServersCopy')
    const ours = held.find(({ apiid }) => apiid === item.WorkItemId)
    if (!isNews(theirs, ours)) continue
    places.add(placeOf(theirs))
    if (ours) places.add(placeOf(ours))
  }
  if (!places.size) return places
  const sentIds = new Set(workItemList?.map(({ WorkItemId }) => WorkItemId))
  for (const ours of held) {
    const isDeleted = !sentIds.has(Number(ours.apiid))
    if (isDeleted) places.add(placeOf(ours))
  }
  return places
}

const notRenewed = failure('takeServersCopy', `Failed to bring a job up to date with the server's`, 202)

/**
 * Updates the job's own row. Columns that the server's record lacks stay, as the notes, and so does a vehicle that the
 * server does not know of yet. A value that the fitter has entered is replaced only by another value, never by an empty
 * one.
 */
async function renewJob(job: ServerJobRecord, isUntouched: boolean, tx: Queries) {
  const jobId = String(job.jobId)
  const held = await one(tx.selectFrom('jobs').select('hasVehicleChanged').where('id', '=', jobId), notRenewed)
  const keepsVehicle = held?.hasVehicleChanged === 'true' || !isServerId(job.vehicleId)
  const keptColumns = keepsVehicle ? ['status', 'vehicleid', 'vehiclevrm', 'fleetid'] : ['status']
  const sentValues = Object.entries(buildRow(() => jobRow(job), 'takeServersCopy'))
  const takenValues = sentValues.filter(
    ([column, value]) => !keptColumns.includes(column) && (isUntouched || isGiven(value)),
  )
  // If the office has changed the vehicle, the job's own axles belong to the old one.
  const axles = sql<string>`iif(cast(vehicleid as text) = ${String(job.vehicleId)}, osvaxleconfig, null)`
  await changeJob(
    jobId,
    { ...Object.fromEntries(takenValues), ...(keepsVehicle ? {} : { osvaxleconfig: axles }), photosfetched: null },
    notRenewed,
    tx,
  )
}

/** Takes over what counts of the server's copy, judged by the device's copy as it is now. Reports and photos stay. */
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
