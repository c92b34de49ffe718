import { sql } from 'kysely'
import { database, StatementFailed, transaction, type Queries } from '@/database/connection'
import { failure, Reported } from '@/database/log'
import { all, one, run } from '@/database/query'
import { textOr } from '@/database/rows'
import type { Value } from '@/database/schema/columns'
import { isServerId, isSet, type Id } from '@/database/text'
import { GetTyreRemovalReasonId_ForDescription } from '@/reference/descriptions'
import type { ServerJobRecord, ServerWorkItemRecord } from '@/server/jobs'
import { renewCopies } from '@/upload/snapshots'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { currentJob } from './currentJob'
import { hasUnsentPhotos } from './photos'
import { buildRow, jobRow, SaveWorkItemDetailsLocally, storeJob, workItemRow, type WorkItemRow } from './saveLocally'
import {
  describeJob,
  noteSeen,
  nothingSeen,
  orderColumns,
  orderOf,
  readSeen,
  withOrder,
  type OrderColumn,
  type Seen,
} from './seen'
import { changeJob } from './updates'
import { GetWorkitemsByJobId, withoutWheel, type WorkItem } from './workItems'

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
  /** Some of it may be on this device only. The server's counts at wheels that nobody has changed here. */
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

/** Tells whether the server has all of a job that rests here, and nothing of it waits. */
export const hasServerAll = async (jobId: string, on: Queries = database) => (await judgeCopy(jobId, on)) === 'sent'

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

const isNews = (theirs: WorkItemRow, ours: WorkItemRow | undefined) =>
  !ours ||
  (isGiven(theirs.completeddate) && !isGiven(ours.completeddate)) ||
  comparedColumns.some(column => isGiven(theirs[column]) && String(theirs[column]) !== String(ours[column]))

/**
 * All work at a wheel is taken over together. Work items of a supply-only job have no wheel, so each stands for itself.
 */
const placeOf = ({ wheelposition, apiid }: Pick<WorkItemRow, 'wheelposition' | 'apiid'>) =>
  wheelposition || String(apiid)
const placeOnServer = ({ WheelPosition, WorkItemId }: ServerWorkItemRecord) =>
  placeOf({ wheelposition: WheelPosition?.toUpperCase(), apiid: WorkItemId })

/** The server marks work that is gone with this position. */
const listedWork = ({ workItemList }: ServerJobRecord) =>
  (workItemList ?? []).filter(({ WheelPosition }) => WheelPosition !== 'DELETE')

/** An unreadable record is logged, and nothing of it is taken. */
const readRow = (job: ServerJobRecord) => buildRow(() => jobRow(job), 'takeServersCopy')

/** Where the server's record can't be read, the device goes by its own copy, for which `answer` stands. */
async function unlessUnreadable<Answer>(answer: Answer, compare: () => Promise<Answer>): Promise<Answer> {
  try {
    return await compare()
  } catch (error) {
    if (!(error instanceof Reported) || error.cause instanceof StatementFailed) throw error
    return answer
  }
}

/** Gives the server's work items as rows, each with the device's own. */
async function pairWork(job: ServerJobRecord, held: readonly WorkItem[], tx: Queries) {
  const pairs: { theirs: WorkItemRow; ours: WorkItem | undefined }[] = []
  for (const item of listedWork(job)) {
    const tyreremovalreason = await GetTyreRemovalReasonId_ForDescription(item.TyreRemovalReason, tx)
    const theirs = buildRow(() => workItemRow(item, '', '', { tyreremovalreason }), 'takeServersCopy')
    pairs.push({ theirs, ours: held.find(({ apiid }) => apiid === item.WorkItemId) })
  }
  return pairs
}

/** Gives the wheels at which somebody else has worked. */
async function placesWithNews(job: ServerJobRecord, held: readonly WorkItem[], tx: Queries): Promise<string[]> {
  const news = (await pairWork(job, held, tx)).filter(({ theirs, ours }) => isNews(theirs, ours))
  return news.flatMap(({ theirs, ours }) => (ours ? [placeOf(theirs), placeOf(ours)] : placeOf(theirs)))
}

/** Gives the wheels at which somebody else has deleted work. A server that lists no work at all has deleted none. */
function placesWithDeletions(job: ServerJobRecord, held: readonly WorkItem[]): string[] {
  if (!job.workItemList?.length) return []
  const listedIds = new Set(listedWork(job).map(({ WorkItemId }) => WorkItemId))
  return held.filter(({ apiid }) => isServerId(apiid) && !listedIds.has(Number(apiid))).map(placeOf)
}

/**
 * The rule for a job that is open or waits here: a wheel that never had work here, or whose work nobody has changed here
 * since the server last had it, is as the server has it. Any other wheel is the fitter's.
 */
async function serversPlaces(jobId: string, places: readonly string[], seen: Seen | null, tx: Queries) {
  if (!seen) return []
  const { work } = await describeJob(jobId, tx)
  const isUnchanged = (place: string) => (work[place] ?? '') === (place in seen.work ? seen.work[place] : '')
  return places.filter(place => !withoutWheel.includes(place) && !isServerId(place) && isUnchanged(place))
}

const notRenewed = failure('takeServersCopy', `Failed to bring a job up to date with the server's`, 202)

const readVehicleOf = (jobId: string, tx: Queries) =>
  one(tx.selectFrom('jobs').select(['vehicleid', 'hasVehicleChanged']).where('id', '=', jobId), notRenewed)

/**
 * Tells whether the job gets the server's vehicle. It keeps its own if the fitter has chosen that, if the server does
 * not know of it yet, and if the device could not fetch the server's.
 */
async function takesVehicle({ jobId, vehicleId }: ServerJobRecord, tx: Queries): Promise<boolean> {
  const held = await readVehicleOf(String(jobId), tx)
  if (held?.hasVehicleChanged === 'true' || !isServerId(vehicleId)) return false
  return String(held?.vehicleid) === String(vehicleId) || (await GetVehicleDetailsById(vehicleId, tx)) !== null
}

/** Tells whether the office has given the job another vehicle. */
const hasOtherVehicle = async (job: ServerJobRecord, tx: Queries): Promise<boolean> => {
  const held = await readVehicleOf(String(job.jobId), tx)
  const isOther = isServerId(held?.vehicleid) && String(held?.vehicleid) !== String(job.vehicleId)
  return isOther && takesVehicle(job, tx)
}

const vehicleColumns = ['vehicleid', 'vehiclevrm', 'fleetid']

/**
 * Updates the job's own row. Columns that the server's record lacks stay, as the notes. A value that the fitter has
 * entered is replaced only by another value, never by an empty one. Of a job that is his only the vehicle is replaced.
 */
async function renewJob(job: ServerJobRecord, copy: Copy, tx: Queries) {
  const isTaken = (column: string, value: Id) =>
    column !== 'status' && copy !== 'own' && (copy === 'untouched' || isGiven(value))
  const sentValues = Object.entries(readRow(job))
  const takenValues = sentValues.filter(([column, value]) => !vehicleColumns.includes(column) && isTaken(column, value))
  await changeJob(String(job.jobId), { ...Object.fromEntries(takenValues), photosfetched: null }, notRenewed, tx)
  if (await takesVehicle(job, tx)) await renewVehicle(job, tx)
}

/**
 * The job's own axles can be older than those of the vehicle by now. If the office has changed the vehicle, they belong
 * to the old one.
 */
function renewVehicle({ jobId, vehicleId, vehicleVRM, fleetId }: ServerJobRecord, tx: Queries) {
  const id = String(vehicleId)
  const latestAxles = sql`select osvaxleconfig from cache_vehicledata where id = ${id} and osvaxleconfig not in ('', 'NULL')`
  const osvaxleconfig = sql<string>`iif(cast(vehicleid as text) = ${id} and osvaxleconfig is not null,
    coalesce((${latestAxles}), osvaxleconfig), null)`
  const vehicle = { vehicleid: vehicleId, vehiclevrm: textOr(vehicleVRM, ''), fleetid: fleetId, osvaxleconfig }
  return changeJob(String(jobId), vehicle, notRenewed, tx)
}

/** Replaces the work at these wheels by the server's, also in the copies that wait for upload. */
async function renewWork(job: ServerJobRecord, places: ReadonlySet<string>, held: readonly WorkItem[], tx: Queries) {
  const outdated = held.filter(item => places.has(placeOf(item)))
  const kept = held.filter(item => !places.has(placeOf(item)))
  const isIn = (items: readonly WorkItem[], id: number) => items.some(({ apiid }) => apiid === id)
  await run(
    tx.deleteFrom('workitems').where(
      'id',
      'in',
      outdated.map(({ id }) => id),
    ),
    notRenewed,
  )
  const work = listedWork(job).filter(item => {
    const isTaken = places.has(placeOnServer(item)) || isIn(outdated, item.WorkItemId)
    return isTaken && !isIn(kept, item.WorkItemId)
  })
  await SaveWorkItemDetailsLocally(work, job.torqueTagNumber ?? '', job.torqueWrenchNumber ?? '', tx)
  await renewCopies(String(job.jobId), [...places], tx)
}

interface OrderChange {
  column: OrderColumn
  from: string
  to: string
}

/** Gives what somebody else has changed of the order number, the reference and the place. */
async function readOrderChanges(job: ServerJobRecord, seen: Seen | null, tx: Queries): Promise<OrderChange[]> {
  if (!seen) return []
  const theirs = orderOf(readRow(job))
  const copies = await all(
    tx.selectFrom('queue_jobs').select(orderColumns).where('jobid', '=', String(job.jobId)),
    notRenewed,
  )
  return orderColumns.flatMap(column => {
    const [before, sent, to] = [seen.order[column], seen.sentOrder[column], theirs[column]]
    // The server can have the fitter's value from a copy whose answer was lost.
    const isFitters = to === sent || copies.some(copy => copy[column] === to)
    if (before === undefined || to === before || to === '' || isFitters) return []
    return { column, from: sent ?? before, to }
  })
}

/** Where the fitter has changed a value too, his stays. */
async function renewOrder(jobId: string, changes: readonly OrderChange[], tx: Queries) {
  for (const { column, from, to } of changes) {
    const isUnchanged = sql<boolean>`coalesce(${sql.ref(column)}, '') = ${from}`
    const changed = { [column]: to }
    await run(tx.updateTable('jobs').set(changed).where('id', '=', jobId).where(isUnchanged), notRenewed)
    await run(tx.updateTable('queue_jobs').set(changed).where('jobid', '=', jobId).where(isUnchanged), notRenewed)
  }
}

/** Notes that the server has the same work at these wheels, or all of the job. */
async function noteTaken(job: ServerJobRecord, places: ReadonlySet<string> | 'all', seen: Seen | null, tx: Queries) {
  const jobId = String(job.jobId)
  const { work, entries } = await describeJob(jobId, tx)
  const wheels = places === 'all' ? Object.keys({ ...seen?.work, ...work }) : [...places]
  const taken = { work: Object.fromEntries(wheels.map(wheel => [wheel, work[wheel] ?? ''])) }
  const onServer = places === 'all' ? { ...taken, entries } : taken
  await noteSeen(jobId, seen && withOrder(seen, orderOf(readRow(job))), onServer, tx)
}

/** Takes over what counts of the server's copy, judged by the device's copy as it is now. Reports and photos stay. */
export const takeServersCopy = (job: ServerJobRecord, on: Queries = database) =>
  transaction(async tx => {
    const jobId = String(job.jobId)
    const copy = await judgeCopy(jobId, tx)
    if (copy === 'none') return void (await storeJob(job, tx))
    const isOwn = copy === 'own'
    const held = (await GetWorkitemsByJobId(jobId, tx)) ?? []
    const seen = (await readSeen(jobId, tx)) ?? (isOwn ? null : nothingSeen)
    const changed = [...(await placesWithNews(job, held, tx)), ...placesWithDeletions(job, held)]
    if (copy === 'untouched') changed.push(...listedWork(job).map(placeOnServer))
    const places = new Set(isOwn ? await serversPlaces(jobId, changed, seen, tx) : changed)
    await renewOrder(jobId, await readOrderChanges(job, seen, tx), tx)
    if (copy === 'untouched' || places.size || (await hasOtherVehicle(job, tx))) {
      await renewJob(job, copy, tx)
      await renewWork(job, places, held, tx)
    }
    await noteTaken(job, isOwn ? places : 'all', seen, tx)
  }, on)

/**
 * Call it before the device's copy replaces the server's: what others have done since stays there. Nothing is taken off
 * the device's copy. If there is news for a job that is open, its screens don't know of that. So nothing changes, and
 * the answer is false: the upload has to wait until the fitter leaves the job.
 */
export const keepOthersWork = (job: ServerJobRecord): Promise<boolean> =>
  unlessUnreadable(true, () =>
    transaction(async tx => {
      const jobId = String(job.jobId)
      const held = (await GetWorkitemsByJobId(jobId, tx)) ?? []
      const seen = await readSeen(jobId, tx)
      const places = new Set(await serversPlaces(jobId, await placesWithNews(job, held, tx), seen, tx))
      const orderChanges = await readOrderChanges(job, seen, tx)
      const hasNews = places.size > 0 || orderChanges.length > 0
      if (hasNews && currentJob().id === jobId) return false
      await renewOrder(jobId, orderChanges, tx)
      if (places.size) {
        await renewJob(job, 'own', tx)
        await renewWork(job, places, held, tx)
      }
      await noteTaken(job, places, seen, tx)
      return true
    }),
  )

/** Tells whether the server's copy lacks something that was entered here since the server last had the job. */
async function lacksEntries(job: ServerJobRecord, tx: Queries): Promise<boolean> {
  const jobId = String(job.jobId)
  const seen = await readSeen(jobId, tx)
  const row = await one(tx.selectFrom('jobs').select(orderColumns).where('id', '=', jobId), notRenewed)
  if (!seen || !row) return true
  const { work, entries } = await describeJob(jobId, tx)
  const theirs = readRow(job)
  const lacksEntry = ([column, value]: [string, Value]) =>
    value !== seen.entries?.[column] && String(value) !== String(theirs[column as keyof typeof theirs])
  const lacksOrder = (column: OrderColumn) =>
    ![seen.sentOrder[column] ?? seen.order[column] ?? '', orderOf(theirs)[column]].includes(orderOf(row)[column])
  if (Object.entries(entries).some(lacksEntry) || orderColumns.some(lacksOrder)) return true
  const held = (await GetWorkitemsByJobId(jobId, tx)) ?? []
  const onServer = (await pairWork(job, held, tx)).map(({ theirs }) => theirs)
  const isMissing = (item: WorkItem) =>
    isGiven(item.completeddate) && !onServer.some(other => placeOf(other) === placeOf(item) && !isNews(item, other))
  const hasChanged = (wheel: string | null) => work[wheel ?? ''] !== seen.work[wheel ?? '']
  const hasDeletion = Object.keys(seen.work).some(wheel => seen.work[wheel] && !work[wheel])
  return hasDeletion || held.some(item => hasChanged(item.wheelposition) && isMissing(item))
}

/**
 * Tells whether the fitter has entered something that the server lacks. The server can have got it from an upload whose
 * answer was lost.
 */
export async function hasUnsentEntries(job: ServerJobRecord, tx: Queries): Promise<boolean> {
  const jobId = String(job.jobId)
  if (await hasUnsentPhotos(jobId, tx)) return true
  const held = await one(tx.selectFrom('jobs').select(['synced', 'resting']).where('id', '=', jobId), notRenewed)
  if (!held || (held.synced === 'true' && held.resting === 'true')) return false
  return unlessUnreadable(true, () => lacksEntries(job, tx))
}
