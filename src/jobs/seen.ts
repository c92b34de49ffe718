import type { Selectable } from 'kysely'
import type { Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { all, one } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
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

/** What the device has seen of a job. By this it finds out what somebody else has changed since. */
export interface Seen {
  /** Every wheel that ever had work here. If one has none now, that was deleted here. */
  wheels: string[]
  /** The order as the server last had it. */
  order: Partial<Order>
  /** The order as it was sent since. */
  sentOrder: Partial<Order>
}

export const nothingSeen: Seen = { wheels: [], order: {}, sentOrder: {} }

/** The server has these values now. What was sent before is out of date once it has others than before. */
export const withOrder = (seen: Seen, order: Order): Seen => ({
  ...seen,
  order,
  sentOrder: Object.fromEntries(
    Object.entries(seen.sentOrder).filter(
      ([column]) => order[column as OrderColumn] === seen.order[column as OrderColumn],
    ),
  ),
})

const notRead = failure('readSeen', 'Failed to read what was seen of a job', 203)

/** Null for a job that was on the device before an update of the app brought the column. */
export async function readSeen(jobId: string, on: Queries): Promise<Seen | null> {
  const job = await one(on.selectFrom('jobs').select('seen').where('id', '=', jobId), notRead)
  return job?.seen ? (JSON.parse(job.seen) as Seen) : null
}

/** Call it with each change of work that the server can get to know: the wheels of the job are added. */
export async function noteSeen(jobId: string, seen: Seen | null, tx: Queries) {
  if (!seen) return
  const work = await all(
    tx.selectFrom('workitems').select('wheelposition').distinct().where('jobid', '=', jobId),
    notRead,
  )
  const wheels = new Set([...seen.wheels, ...work.map(({ wheelposition }) => wheelposition ?? '')])
  await changeJob(
    jobId,
    { seen: JSON.stringify({ ...seen, wheels: [...wheels] }) },
    failure('noteSeen', 'Failed to note what was seen of a job', 202),
    tx,
  )
}
