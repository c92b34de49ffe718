import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { WorkItemType } from '@/database/kinds'
import { all, allDecoded, one, run } from '@/database/query'
import { isSet } from '@/database/text'

/** A tyre that was removed at a wheel. The warehouse makes a casing of it once the job is completed. */
export interface RemovedCasing {
  casingStockId: number
  casingBarcode: string
  casingSerialNumber: string
  brandid: number
  patternid: number | null
  /** The item that was fitted in its place, or 0. */
  itemId: number
  companyId: number | null
  casingDestinationId: number
  removalReasonId: number
  otcRef: number | null
  treadDepthInner: number | null
  treadDepthMiddle: number | null
  treadDepthOuter: number | null
}

export const InsertQueuedCasing = (
  jobId: string,
  wheelPosition: string,
  casing: RemovedCasing,
  on: Queries = database,
) =>
  run(
    on.insertInto('queue_casings').values({ ...casing, jobId, wheelPosition, addedtoqueuedate: Date.now() }),
    timedFailure('InsertQueuedCasing', 'Failed to insert casing into queue_casings'),
  )

/** Changes one casing. Two wheels can change places, and a wheel can also have one that the warehouse has made. */
export const changeQueuedCasing = (
  id: number,
  change: Partial<RemovedCasing> & { wheelPosition?: string },
  on: Queries = database,
) =>
  run(
    on.updateTable('queue_casings').set(change).where('id', '=', id),
    timedFailure('UpdateQueuedCasingByWheelPositionAndJob', 'Failed to update queue_casing record'),
  )

/** Casings that the warehouse has made come last, so that the first one of a wheel is the one that waits. */
const selectCasingsOfJob = (jobId: string, on: Queries) =>
  on.selectFrom('queue_casings').selectAll().where('jobId', '=', jobId).orderBy('sent').orderBy('id')

export const GetQueuedCasingByJobId = (jobId: string, on: Queries = database) =>
  all(selectCasingsOfJob(jobId, on), timedFailure('GetQueuedCasingByJobId', 'Failed to get queued casings'))

export const GetQueuedCasingByJobIdAndWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  one(
    selectCasingsOfJob(jobId, on).where('wheelPosition', '=', wheelPosition),
    timedFailure('GetQueuedCasingByJobIdAndWheelPosition', 'Failed to get queued casings'),
  )

/**
 * Keeps a casing that the warehouse has made: should the server give the job back, its row says that the tyre must not
 * become a casing again.
 */
export const DeleteQueuedCasingById = (id: number, on: Queries = database) =>
  run(
    on.deleteFrom('queue_casings').where('id', '=', id).where('sent', '=', 'false'),
    timedFailure('DeleteQueuedCasingById', 'Failed to delete casing from queue_casings'),
  )

type RemovedTyre = Record<'casingBarcode' | 'casingSerialNumber', string | null>

/** Either number can be corrected later. An empty one says nothing. */
export const isSameTyre = (one: RemovedTyre, other: RemovedTyre) =>
  (['casingBarcode', 'casingSerialNumber'] as const).some(key => isSet(one[key]) && one[key] === other[key])

/** Gives the removed tyres of a job of which the warehouse makes casings. */
export const readRemovedTyres = (jobId: string, tx: Queries) =>
  allDecoded(
    tx
      .selectFrom('workitems')
      .select('id as workItemId')
      .select(sql<string>`coalesce(lostposition, wheelposition)`.as('wheelPosition'))
      .select(sql<string>`coalesce(casingbarcode, '')`.as('casingBarcode'))
      .select(sql<string>`coalesce(serialnumber, '')`.as('casingSerialNumber'))
      .where('jobid', '=', jobId)
      .where('workitemtypeid', '=', WorkItemType.TyreRemoval)
      .where(sql<boolean>`cast(completeddate as integer) > 0`)
      .where('casingdestinationid', 'in', tx.selectFrom('cache_wmscasingdestinations').select('casingDestinationId')),
    timedFailure('readRemovedTyres', `Failed to read the removed tyres of job ${jobId}`),
  )

/**
 * Notes the casings that the warehouse has by others, or by this device before the clean-up. Call it where work of the
 * server is stored, with the removed tyres that were here before: the fitter can have called off the casing of one. Any
 * other that goes to the warehouse has its casing, unless one waits here for its wheel.
 */
export async function noteMadeCasings(
  jobId: string,
  before: Awaited<ReturnType<typeof readRemovedTyres>>,
  tx: Queries,
) {
  const failed = timedFailure('noteMadeCasings', `Failed to note the casings that were made for job ${jobId}`)
  const queued = await GetQueuedCasingByJobId(jobId, tx)
  for (const { workItemId, ...tyre } of await readRemovedTyres(jobId, tx)) {
    const atWheel = queued.filter(({ wheelPosition }) => wheelPosition === tyre.wheelPosition)
    if (!isSet(tyre.casingBarcode) || atWheel.some(({ sent }) => sent === 'false')) continue
    const made = atWheel.find(casing => isSameTyre(casing, tyre))
    if (made) await changeQueuedCasing(made.id, tyre, tx)
    else if (!before.some(known => known.workItemId === workItemId && isSameTyre(known, tyre)))
      await run(
        tx.insertInto('queue_casings').values({ ...tyre, jobId, sent: 'true', addedtoqueuedate: Date.now() }),
        failed,
      )
  }
}

export const SetQueuedCasingSent = (id: number, on: Queries = database) =>
  run(
    on.updateTable('queue_casings').set({ sent: 'true' }).where('id', '=', id),
    timedFailure('SetQueuedCasingSent', 'Failed to update queue_casing record'),
  )

export const DeleteQueuedCasingsByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('queue_casings').where('jobId', '=', jobId),
    timedFailure('DeleteQueuedCasingsByJobId', 'Failed to delete casing from queue_casings'),
  )
