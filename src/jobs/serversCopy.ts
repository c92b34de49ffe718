import { sql } from 'kysely'
import { database, StatementFailed, transaction, type Queries } from '@/database/connection'
import { failure, Reported } from '@/database/log'
import { one, run } from '@/database/query'
import { textOr } from '@/database/rows'
import type { Value } from '@/database/schema/columns'
import { schema } from '@/database/schema/schema'
import { isServerId, isSet } from '@/database/text'
import { companySettings } from '@/server/companySettings'
import { LoadJobDetails, whenAsked, type ServerJobRecord, type ServerWorkItemRecord } from '@/server/jobs'
import { noteLinesOfOthers } from '@/stock/earlierWork'
import { UpdateWMSWheelPositions } from '@/stock/positions'
import { noteMadeCasings, readRemovedTyres } from '@/stock/queuedCasings'
import { renewCopies } from '@/upload/snapshots'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { currentJob } from './currentJob'
import { CheckIfJobExists } from './lookups'
import { findNews, type News } from './news'
import { hasUnsentPhotos, movePhotos } from './photos'
import {
  parentsFirst,
  readRow,
  readWorkItem,
  SaveWorkItemDetailsLocally,
  storeJob,
  type WorkItemRow,
} from './saveLocally'
import { isEntered, isGiven, isOutdated, listedWork, noteSeen, placeOfRecord, readContent, readSeen } from './seen'
import { changeJob } from './updates'
import { GetWorkitemsByJobId, placeOf, withoutWheel, type WorkItem } from './workItems'

// The office and colleagues work on the same jobs. `findNews` says whose work counts; here it is taken over.

/** Where the server's record can't be read, the device goes by its own copy, for which `answer` stands. */
async function unlessUnreadable<Answer>(answer: Answer, compare: () => Promise<Answer>): Promise<Answer> {
  try {
    return await compare()
  } catch (error) {
    if (!(error instanceof Reported) || error.cause instanceof StatementFailed) throw error
    return answer
  }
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

/**
 * The job's own axles can be older than those of the vehicle by now. If the office has changed the vehicle, they belong
 * to the old one.
 */
async function renewVehicle(job: ServerJobRecord, tx: Queries) {
  if (!(await takesVehicle(job, tx))) return
  const id = String(job.vehicleId)
  const latestAxles = sql`select osvaxleconfig from cache_vehicledata where id = ${id} and osvaxleconfig not in ('', 'NULL')`
  const osvaxleconfig = sql<string>`iif(cast(vehicleid as text) = ${id} and osvaxleconfig is not null,
    coalesce((${latestAxles}), osvaxleconfig), null)`
  const vehicle = {
    vehicleid: job.vehicleId,
    vehiclevrm: textOr(job.vehicleVRM, ''),
    fleetid: job.fleetId,
    osvaxleconfig,
  }
  const jobId = String(job.jobId)
  await changeJob(jobId, vehicle, notRenewed, tx)
  await run(tx.updateTable('queue_jobs').set({ osvaxleconfig }).where('jobid', '=', jobId), notRenewed)
}

/** A signature comes with what belongs to it. */
const signatureColumns = [
  'fittername',
  'fittersignatureimage',
  'driversignatureimage',
  'drivernotavailable',
  'authbyrole',
  'goodscertified',
]

/** Takes values over, also in the copies that wait for upload. The server's photos may be new too. */
async function renewValues(job: ServerJobRecord, columns: readonly string[], tx: Queries) {
  const jobId = String(job.jobId)
  const taken = columns.includes('signaturestimestamp') ? [...columns, ...signatureColumns] : columns
  const row = readRow(job) as Record<string, Value>
  const valuesFor = (table: 'jobs' | 'queue_jobs') =>
    Object.fromEntries(taken.filter(column => column in schema[table].columns).map(column => [column, row[column]]))
  await changeJob(jobId, { ...valuesFor('jobs'), photosfetched: null }, notRenewed, tx)
  const copied = valuesFor('queue_jobs')
  if (Object.keys(copied).length)
    await run(tx.updateTable('queue_jobs').set(copied).where('jobid', '=', jobId), notRenewed)
}

/** Values that the server does not give back, or has left empty, stay as they are here. */
const givenValues = (row: WorkItemRow) =>
  Object.fromEntries(Object.entries(row).filter(([column, value]) => isGiven(column, value)))

/** The wheel at which the photos and the stock of the work are. */
const wheelOf = ({ lostposition, wheelposition }: WorkItem) => lostposition ?? wheelposition ?? ''

/** Brings the device's work item up to date, so that it keeps its id and photos, or stores a new one. */
async function renewItem(item: ServerWorkItemRecord, ours: WorkItem | undefined, job: ServerJobRecord, tx: Queries) {
  const [tag, wrench] = [job.torqueTagNumber ?? '', job.torqueWrenchNumber ?? '']
  if (!ours) return SaveWorkItemDetailsLocally([item], tag, wrench, tx)
  const row = await readWorkItem(item, tag, wrench, tx)
  const wheelposition = row.wheelposition ?? ''
  const lostposition = withoutWheel.includes(wheelposition) ? wheelOf(ours) : null
  // A reason that only the server knows takes the place of the one that was chosen here.
  const reason = isSet(row.unknownremovalreason) ? { tyreremovalreason: null } : {}
  const given = givenValues(row)
  const { workitemtypeid, serialnumber } = { ...ours, ...given }
  const isSameTyre = workitemtypeid === ours.workitemtypeid && serialnumber === ours.serialnumber
  // Work that others have only corrected still has what it took from this van.
  const needsStock = isSameTyre ? ours.needsStock : row.needsStock
  const renewed = { ...given, ...reason, wheelposition, lostposition, needsStock }
  await run(tx.updateTable('workitems').set(renewed).where('id', '=', ours.id), notRenewed)
}

/** Makes the work at these places the server's, also in the copies that wait for upload. */
async function renewWork(job: ServerJobRecord, places: ReadonlySet<string>, tx: Queries) {
  const jobId = String(job.jobId)
  const outdated = ((await GetWorkitemsByJobId(jobId, tx)) ?? []).filter(item => places.has(placeOf(item)))
  const taken = listedWork(job).filter(item => places.has(placeOfRecord(item)))
  const pairs = parentsFirst(taken).map(item => ({
    item,
    ours: outdated.find(({ apiid }) => Number(apiid) === item.WorkItemId),
  }))
  for (const { item, ours } of pairs) await renewItem(item, ours, job, tx)
  const gone = outdated.filter(item => !pairs.some(({ ours }) => ours === item)).map(({ id }) => id)
  await run(tx.deleteFrom('workitems').where('id', 'in', gone), notRenewed)
  await renewCopies(jobId, places, tx)
  await moveBelongings(jobId, outdated, tx)
}

/**
 * Photos and the van's stock go with work that others have moved. Where they have left none at a wheel, the stock goes
 * back to the van.
 */
async function moveBelongings(jobId: string, before: readonly WorkItem[], tx: Queries) {
  const now = (await GetWorkitemsByJobId(jobId, tx)) ?? []
  const hadWheel = before.filter(item => item.isparent === 'true' && !withoutWheel.includes(wheelOf(item)))
  const moves = hadWheel.flatMap(item => {
    const present = now.find(({ id }) => id === item.id)
    return present && wheelOf(present) !== wheelOf(item) ? { from: wheelOf(item), to: wheelOf(present) } : []
  })
  const left = hadWheel
    .map(wheelOf)
    .filter(wheel => ![...now.map(wheelOf), ...moves.map(({ from }) => from)].includes(wheel))
  const settings = companySettings()
  await UpdateWMSWheelPositions(jobId, [...moves, ...left.map(from => ({ from, to: null }))], settings, tx)
  await movePhotos(jobId, moves, settings.AdditionalPhotosEnabled === true, tx)
}

const hasAny = ({ places, values }: News) => places.size > 0 || values.length > 0

/** Takes the news over, and notes what the server has by now. */
async function takeNews(job: ServerJobRecord, { places, values, seen, theirs }: News, tx: Queries) {
  const jobId = String(job.jobId)
  if (places.size) {
    const removedBefore = await readRemovedTyres(jobId, tx)
    await renewWork(job, places, tx)
    await noteMadeCasings(jobId, removedBefore, tx)
  }
  const newPlaces = [...places].filter(place => seen.work.onDevice[place] === undefined)
  await noteLinesOfOthers(jobId, 'true', tx, newPlaces)
  await renewValues(job, values, tx)
  const now = await readContent(jobId, tx, seen)
  for (const place of places) {
    seen.work.onServer[place] = theirs.work[place]
    seen.work.onDevice[place] = now.work[place]
  }
  for (const column of values) {
    seen.values.onServer[column] = theirs.values[column]
    seen.values.onDevice[column] = now.values[column]
  }
}

async function noteNews(jobId: string, { seen, theirs, isSignedByOthers }: News, tx: Queries) {
  if (isSignedByOthers) {
    await noteLinesOfOthers(jobId, 'false', tx)
    seen.values.onServer.signaturestimestamp = theirs.values.signaturestimestamp
  }
  await noteSeen(jobId, seen, tx)
}

/** Takes over what others have done. A job that the device lacks is stored. */
export const takeServersCopy = (job: ServerJobRecord, on: Queries = database) =>
  transaction(async tx => {
    const jobId = String(job.jobId)
    if (!(await CheckIfJobExists(jobId, tx))) return void (await storeJob(job, tx))
    if (isOutdated(jobId, whenAsked(job))) return
    const news = await findNews(job, tx)
    if (hasAny(news) || (await hasOtherVehicle(job, tx))) {
      await renewVehicle(job, tx)
      await takeNews(job, news, tx)
    }
    await noteNews(jobId, news, tx)
  }, on)

/**
 * Call it before the device's copy replaces the server's: what others have done since stays there. If there is news for
 * a job that is open, its screens don't know of that. So nothing changes, and the answer is false: the upload has to
 * wait until the fitter leaves the job.
 */
export const keepOthersWork = (job: ServerJobRecord): Promise<boolean> =>
  unlessUnreadable(true, () =>
    transaction(async tx => {
      const jobId = String(job.jobId)
      if (isOutdated(jobId, whenAsked(job))) return true
      const news = await findNews(job, tx)
      if (hasAny(news) && currentJob().id === jobId) return false
      if (news.places.size) await renewVehicle(job, tx)
      if (hasAny(news)) await takeNews(job, news, tx)
      await noteNews(jobId, news, tx)
      return true
    }),
  )

/**
 * Call it once an upload is stored. The server does not have to take what the fitter has entered for the whole job, so
 * it is asked: only a value that it had can be taken back by the office. Nothing is taken over here.
 */
export async function noteTakenValues(jobId: string) {
  const sent = await readSeen(jobId, database)
  const { onServer, onDevice } = sent?.values ?? { onServer: {}, onDevice: {} }
  const isToAsk = Object.keys(onDevice).some(
    column => isEntered(column) && onDevice[column] && onDevice[column] !== onServer[column],
  )
  if (!isToAsk) return
  const job = await LoadJobDetails(jobId)
  await unlessUnreadable(undefined, () =>
    transaction(async tx => {
      // The fitter can have resumed the job meanwhile, and have got a newer record of it.
      const isAsSent = JSON.stringify(await readSeen(jobId, tx)) === JSON.stringify(sent)
      if (isAsSent) await noteSeen(jobId, (await findNews(job, tx)).seen, tx)
    }),
  )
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
  return unlessUnreadable(true, async () => (await findNews(job, tx)).isBehind)
}
