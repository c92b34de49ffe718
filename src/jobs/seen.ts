import type { Selectable } from 'kysely'
import type { Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all, one, raw } from '@/database/query'
import type { Value } from '@/database/schema/columns'
import type { Schema } from '@/database/schema/schema'
import { describeEntries, describeWork } from '@/upload/snapshotLists'
import { changeJob } from './updates'

/** Columns of a job that the fitter fills in and the office can change too. */
export const orderColumns = ['ordernumber', 'thirdpartyref', 'location'] as const
export type OrderColumn = (typeof orderColumns)[number]
type Order = Record<OrderColumn, string>

export const orderOf = (job: Partial<Pick<Selectable<Schema['jobs']>, OrderColumn>>): Order => ({
  ordernumber: job.ordernumber ?? '',
  thirdpartyref: job.thirdpartyref ?? '',
  location: job.location ?? '',
})

/** A job as values that can be compared. */
interface Described {
  /** The work at each wheel. */
  work: Record<string, string>
  /** What was entered for the job as a whole, by column. */
  entries: Record<string, Value>
}

/** What the device has seen of a job. This tells what the fitter has changed since, and what somebody else has. */
export interface Seen {
  /**
   * The work at each wheel that ever had some here, as the server last had it. Null means that the server may not have
   * got it.
   */
  work: Record<string, string | null>
  /** What was entered for the job as a whole, as the server last had it. */
  entries?: Described['entries']
  /** The order as the server last had it. */
  order: Partial<Order>
  /** The order as it was sent since. */
  sentOrder: Partial<Order>
}

export const nothingSeen: Seen = { work: {}, order: {}, sentOrder: {} }

/** The server has these values now. What was sent before is out of date once it has others than before. */
export function withOrder(seen: Seen, order: Order): Seen {
  const unchanged = orderColumns.filter(column => order[column] === seen.order[column])
  const sentOrder = Object.fromEntries(unchanged.map(column => [column, seen.sentOrder[column]]))
  return { ...seen, order, sentOrder }
}

const notRead = failure('readSeen', 'Failed to read what was seen of a job', 203)

/** Null for a job that was on the device before an update of the app brought the column. */
export async function readSeen(jobId: string, on: Queries): Promise<Seen | null> {
  const job = await one(on.selectFrom('jobs').select('seen').where('id', '=', jobId), notRead)
  return job?.seen ? (JSON.parse(job.seen) as Seen) : null
}

/** Reads a job as it is now, or as it is in a copy that waits for upload. */
export async function describeJob(jobId: string, on: Queries, copyId?: number): Promise<Described> {
  const wheels = await all(raw(describeWork(jobId, copyId), on), notRead)
  const job = await one(raw(describeEntries(jobId, copyId), on), notRead)
  return {
    work: Object.fromEntries(wheels.map(({ wheel, work }) => [wheel, work])),
    entries: JSON.parse(job?.entries ?? '{}') as Described['entries'],
  }
}

/** `onServer` is what the server is known to have: the work at some wheels, and the entries where they are given. */
export async function noteSeen(jobId: string, seen: Seen | null, onServer: Partial<Described>, tx: Queries) {
  if (!seen) return
  await changeJob(
    jobId,
    { seen: JSON.stringify({ ...seen, ...onServer, work: { ...seen.work, ...onServer.work } }) },
    failure('noteSeen', 'Failed to note what was seen of a job', 202),
    tx,
  )
}

/** Notes the wheels that have work now: what is deleted there later must not count as never seen here. */
export async function noteWheels(jobId: string, tx: Queries) {
  const seen = await readSeen(jobId, tx)
  if (!seen) return
  const wheels = Object.keys((await describeJob(jobId, tx)).work)
  const work = { ...Object.fromEntries(wheels.map(wheel => [wheel, null])), ...seen.work }
  await noteSeen(jobId, { ...seen, work }, {}, tx)
}

/** Notes that the server has got a copy of the job. Work that is missing there was deleted, and stays the fitter's. */
export async function noteSent(jobId: string, copyId: number, order: Order, tx: Queries) {
  const seen = await readSeen(jobId, tx)
  if (!seen) return
  const work = Object.fromEntries(Object.keys(seen.work).map(wheel => [wheel, null]))
  await noteSeen(jobId, { ...seen, work, sentOrder: order }, await describeJob(jobId, tx, copyId), tx)
}
