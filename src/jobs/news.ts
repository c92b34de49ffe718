import { sql } from 'kysely'
import type { Queries } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, one } from '@/database/query'
import { isServerId } from '@/database/text'
import type { ServerJobRecord } from '@/server/jobs'
import { readWorkToSend } from '@/upload/payloadReading'
import { UpdateWorkItemApiIds } from '@/upload/sent'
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
    .where(sql<boolean>`(${isToDo} and synced is null or resting is 'true' and synced is 'true')`)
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

/** Gives the job as it is now, and as it is in each copy that waits: the server can have got that. */
async function readStates(jobId: string, on: Queries): Promise<[now: Seen, ...copies: Seen[]]> {
  const queued = await all(
    on
      .selectFrom('uploadqueue')
      .select(['itemid', 'type'])
      .where('jobid', '=', jobId)
      .where('type', 'in', ['pause', 'complete'])
      .orderBy('id', 'desc'),
    notCompared,
  )
  const read = async (copyId?: number, isComplete = false): Promise<Seen> => {
    const content = await readContent(jobId, on, copyId)
    return asSeen(content, await readWorkToSend(jobId, copyId === undefined ? null : { id: copyId, isComplete }, on))
  }
  const copies: Seen[] = []
  for (const { itemid, type } of queued) copies.push(await read(itemid!, type === 'complete'))
  return [await read(), ...copies]
}

/**
 * An update of the app can have brought the notes after the job. All that is here is the fitter's then, unless the
 * server has it all. Of an inspection nobody knows that: older versions did not mark those that were resumed.
 */
async function assumeSeen(jobId: string, now: Seen, theirs: Theirs, on: Queries): Promise<Seen> {
  const job = await one(on.selectFrom('jobs').select('jobtypeid').where('id', '=', jobId), notCompared)
  const isServers = job?.jobtypeid !== JobType.FleetInspection && (await hasServerAll(jobId, on))
  if (isServers) return now
  return { work: { onServer: theirs.work, onDevice: {} }, values: { onServer: theirs.values, onDevice: {} } }
}

/**
 * Work that the device does not know can be its own, whose answer was lost. It gets its id here, so that it is not made
 * twice.
 */
async function findLostIds(job: ServerJobRecord, tx: Queries) {
  const jobId = String(job.jobId)
  const held = (await GetWorkitemsByJobId(jobId, tx)) ?? []
  const unknown = listedWork(job).filter(({ WorkItemId }) => !held.some(({ apiid }) => Number(apiid) === WorkItemId))
  const withoutId = held.filter(({ apiid }) => !isServerId(apiid)).map(({ id }) => id)
  if (!unknown.length || !withoutId.length) return
  const unpaired = (await readWorkToSend(jobId, null, tx)).filter(item =>
    withoutId.includes(item.Tablet_WorkItemId as number),
  )
  const wheelOf = (item: WorkRecord) => placeOfRecord({ ...item, WorkItemId: null, Tablet_WorkItemId: null })
  const pairs = unknown.flatMap(item => {
    const match = unpaired.findIndex(
      ours => wheelOf(ours) === wheelOf(item) && isSameWork([describeRecord(item)], [describeRecord(ours)]),
    )
    if (match < 0) return []
    const [ours] = unpaired.splice(match, 1)
    return { apiId: item.WorkItemId, localId: ours!.Tablet_WorkItemId as number }
  })
  await UpdateWorkItemApiIds(pairs, jobId, tx)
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

/** Work that others have moved is taken over at both wheels or at neither. */
function joinMoves(places: Set<string>, moves: readonly Move[], isChangedHere: (place: string) => boolean) {
  const halves = () => moves.filter(({ from, to }) => places.has(from) !== places.has(to))
  for (let split = halves(); split.length; split = halves()) {
    for (const { from, to } of split) {
      const change = isChangedHere(from) || isChangedHere(to) ? 'delete' : 'add'
      places[change](from)
      places[change](to)
    }
  }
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
}

/**
 * A wheel, or a value of the job, is as the server has it if it has changed there and not here. Everything else is the
 * fitter's.
 */
export async function findNews(job: ServerJobRecord, tx: Queries): Promise<News> {
  const jobId = String(job.jobId)
  const values = describeValues(readRow(job))
  await findLostIds(job, tx)
  const theirs = { work: describeRecords(listedWork(job)), values }
  const states = await readStates(jobId, tx)
  const [now] = states
  const seen = structuredClone((await readSeen(jobId, tx)) ?? (await assumeSeen(jobId, now, theirs, tx)))
  const allWork = states.map(({ work }) => work)
  const allValues = states.map(({ values }) => values)
  const isChangedHere = (place: string) => now.work.onDevice[place] !== seen.work.onDevice[place]

  // A server that lists no work at all has deleted none.
  const places = new Set(job.workItemList?.length ? findChanged(theirs.work, seen.work, allWork, isSameWork) : [])
  joinMoves(places, await findMoves(job, tx), isChangedHere)
  const changedValues = findChanged(values, seen.values, allValues, isSameValue)

  const hasWork = (place: string) =>
    allWork.some(
      ({ onServer, onDevice }) =>
        onDevice[place] === now.work.onDevice[place] && isSameWork(onServer[place], theirs.work[place]),
    )
  const wheels = Object.keys({ ...seen.work.onDevice, ...now.work.onDevice })
  const isBehind =
    wheels.some(place => isChangedHere(place) && !hasWork(place)) ||
    Object.entries(now.values.onDevice).some(
      ([column, value]) => isEntered(column) && value !== seen.values.onDevice[column] && value !== values[column],
    )
  return { places, values: changedValues, seen, theirs, isBehind }
}
