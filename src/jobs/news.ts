import { sql } from 'kysely'
import type { Queries } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, one } from '@/database/query'
import { isServerId, type Id } from '@/database/text'
import type { ServerJobRecord } from '@/server/jobs'
import { readWorkToSend, type JobCopy } from '@/upload/payloadReading'
import { UpdateWorkItemApiIds, type WorkItemIds } from '@/upload/sent'
import { isToDo } from './lists'
import { readRow } from './saveLocally'
import {
  asSeen,
  describeRecord,
  describeRecords,
  describeValues,
  isEntered,
  listedWork,
  placeOfRecord,
  readContent,
  readSeen,
  type Part,
  type Seen,
  type ServersWork,
  type WorkRecord,
} from './seen'
import { GetWorkitemsByJobId, placeOf } from './workItems'

const notCompared = failure('findNews', `Failed to compare a job with the server's`, 203)

/**
 * Tells whether the server has all of a job: nobody has begun it here, or it rests and was sent. Nothing of it waits.
 */
export async function hasServerAll(jobId: string, on: Queries): Promise<boolean> {
  const waiting = on.selectFrom('uploadqueue').select('jobid').where('jobid', 'is not', null)
  const job = on
    .selectFrom('jobs')
    .select('id')
    .where('id', '=', jobId)
    .where('id', 'not in', waiting)
    .where(sql<boolean>`(${isToDo()} and synced is null or resting is 'true' and synced is 'true')`)
  return isServerId(jobId) && (await one(job, notCompared)) !== null
}

type Work = readonly ServersWork[]

/** What the server has of a job. */
interface Theirs {
  work: Record<string, Work>
  values: Record<string, string>
}

/** Tells whether the server's work at a wheel is the known one, in whatever order. An empty field says nothing. */
function isSameWork(theirs: Work = [], known: Work = []): boolean {
  const unmatched = [...known]
  const fullestFirst = [...theirs].sort((one, other) => Object.keys(other).length - Object.keys(one).length)
  return (
    theirs.length === known.length &&
    fullestFirst.every(item => {
      const match = unmatched.findIndex(other => Object.keys(item).every(field => item[field] === other[field]))
      return match >= 0 && unmatched.splice(match, 1)
    })
  )
}

const isSameValue = (theirs = '', known = '') => theirs === '' || theirs === known

/** Gives the copies of a job that wait: the server can have got them. Null stands for the job as it is now. */
async function findCopies(jobId: string, on: Queries): Promise<(JobCopy | null)[]> {
  const queued = await all(
    on
      .selectFrom('uploadqueue')
      .select(['itemid', 'type'])
      .where('jobid', '=', jobId)
      .where('type', 'in', ['pause', 'complete'])
      .orderBy('id', 'desc'),
    notCompared,
  )
  return [null, ...queued.map(({ itemid, type }) => ({ id: itemid!, isComplete: type === 'complete' }))]
}

async function readStates(
  jobId: string,
  copies: readonly (JobCopy | null)[],
  columns: Seen['columns'] | undefined,
  on: Queries,
): Promise<Seen[]> {
  const states: Seen[] = []
  for (const copy of copies)
    states.push(
      asSeen(await readContent(jobId, on, { copyId: copy?.id, columns }), await readWorkToSend(jobId, copy, on)),
    )
  return states
}

/**
 * An update of the app can have brought the notes after the job. All that is here is the fitter's then, unless the
 * server has it all. Of an inspection nobody knows that: older versions did not mark those that were resumed.
 */
async function assumeSeen(jobId: string, now: Seen, theirs: Theirs, on: Queries): Promise<Seen> {
  const job = await one(on.selectFrom('jobs').select('jobtypeid').where('id', '=', jobId), notCompared)
  const isServers = job?.jobtypeid !== JobType.FleetInspection && (await hasServerAll(jobId, on))
  if (isServers) return now
  return {
    columns: now.columns,
    work: { onServer: theirs.work, onDevice: {} },
    values: { onServer: theirs.values, onDevice: {} },
  }
}

/**
 * Work that the device does not know can be its own, whose answer was lost. It gets its id here, so that it is not made
 * twice. The fitter can have changed it since, so it is looked for in the copies too.
 */
async function findLostIds(job: ServerJobRecord, copies: readonly (JobCopy | null)[], tx: Queries) {
  const jobId = String(job.jobId)
  const ours: WorkRecord[] = []
  for (const copy of copies) ours.push(...(await readWorkToSend(jobId, copy, tx)))
  const wheelOf = (item: WorkRecord) => placeOfRecord({ ...item, WorkItemId: null, Tablet_WorkItemId: null })
  const found: WorkItemIds[] = []
  for (const item of listedWork(job)) {
    if (ours.some(({ WorkItemId }) => WorkItemId === item.WorkItemId)) continue
    const match = ours.find(
      own =>
        !isServerId(own.WorkItemId as Id) &&
        !found.some(({ localId }) => localId === own.Tablet_WorkItemId) &&
        wheelOf(own) === wheelOf(item) &&
        isSameWork([describeRecord(item)], [describeRecord(own)]),
    )
    if (match) found.push({ apiId: item.WorkItemId, localId: match.Tablet_WorkItemId as number })
  }
  await UpdateWorkItemApiIds(found, jobId, tx)
}

/** Gives what has changed there and not here. What the server turns out to have from here is noted. */
function findChanged<There>(
  theirs: Record<string, There | undefined>,
  seen: Part<There>,
  states: readonly Part<There>[],
  isSame: (theirs: There | undefined, known: There | undefined) => boolean,
): string[] {
  return Object.keys({ ...seen.onServer, ...theirs }).filter(key => {
    const value = theirs[key]
    if (isSame(value, seen.onServer[key])) return false
    const sent = states.find(({ onServer }) => isSame(value, onServer[key]))
    if (!sent) return states[0]!.onDevice[key] === seen.onDevice[key]
    seen.onServer[key] = value
    seen.onDevice[key] = sent.onDevice[key]
    return false
  })
}

interface Move {
  from: string
  to: string
}

async function findMoves(job: ServerJobRecord, tx: Queries): Promise<Move[]> {
  const held = (await GetWorkitemsByJobId(String(job.jobId), tx)) ?? []
  return listedWork(job).flatMap(item => {
    const ours = held.find(({ apiid }) => Number(apiid) === item.WorkItemId)
    if (!ours) return []
    const move = { from: placeOf(ours), to: placeOfRecord(item) }
    return move.from === move.to ? [] : move
  })
}

/** Adds the wheels that moved work joins with these, directly or by way of others. */
function withJoined(wheels: Iterable<string>, moves: readonly Move[]): Set<string> {
  const joined = new Set(wheels)
  // This also goes through what it adds.
  for (const wheel of joined)
    for (const { from, to } of moves) if (from === wheel || to === wheel) joined.add(from).add(to)
  return joined
}

/** What somebody else has changed of a job, and nobody here. */
export interface News {
  /** Wheels, and work without one, by `placeOf`. */
  places: ReadonlySet<string>
  /** Columns of the job. */
  values: readonly string[]
  /** What is known of the job without the news. */
  seen: Seen
  theirs: Theirs
  /** The server lacks something that was entered here. */
  isBehind: boolean
  /** Somebody else has signed the job. The fitter can have signed it himself since, and his signature stays then. */
  isSignedByOthers: boolean
}

/**
 * A wheel, or a value of the job, is as the server has it if it has changed there and not here. Everything else is the
 * fitter's.
 */
export async function findNews(job: ServerJobRecord, tx: Queries): Promise<News> {
  const jobId = String(job.jobId)
  const values = describeValues(readRow(job))
  const copies = await findCopies(jobId, tx)
  await findLostIds(job, copies, tx)
  const theirs = { work: describeRecords(listedWork(job)), values }
  const noted = await readSeen(jobId, tx)
  const states = await readStates(jobId, copies, noted?.columns, tx)
  const now = states[0]!
  const seen = structuredClone(noted ?? (await assumeSeen(jobId, now, theirs, tx)))
  const allWork = states.map(({ work }) => work)
  const allValues = states.map(({ values }) => values)

  // A server that lists no work at all has deleted none.
  const news = job.workItemList?.length ? findChanged(theirs.work, seen.work, allWork, isSameWork) : []
  const changedHere = Object.keys({ ...seen.work.onDevice, ...now.work.onDevice }).filter(
    place => now.work.onDevice[place] !== seen.work.onDevice[place],
  )
  // Work that others have moved is taken over at both wheels or at neither.
  const moves = await findMoves(job, tx)
  const kept = withJoined(changedHere, moves)
  const places = new Set([...withJoined(news, moves)].filter(place => !kept.has(place)))
  const changedValues = findChanged(values, seen.values, allValues, isSameValue)

  const isBehind =
    changedHere.length > 0 ||
    Object.entries(now.values.onDevice).some(
      ([column, value]) => isEntered(column) && value !== seen.values.onDevice[column] && value !== values[column],
    )
  const signature = values.signaturestimestamp
  const known = [seen.values.onServer, seen.values.onDevice].map(({ signaturestimestamp }) => signaturestimestamp)
  const isSignedByOthers = Boolean(signature) && !known.includes(signature)
  return { places, values: changedValues, seen, theirs, isBehind, isSignedByOthers }
}
