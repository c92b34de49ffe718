import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, one, run } from '@/database/query'

/** A tyre removed at a wheel, of which the warehouse is to make a casing when the job is completed. */
export interface RemovedCasing {
  casingStockId: number
  casingBarcode: string
  casingSerialNumber: string
  brandid: number
  patternid: number | null
  /** The stock fitted in its place; 0 is none. */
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

/** What is known of the job's casing at a wheel. */
export const UpdateQueuedCasingByWheelPositionAndJob = (
  change: Partial<RemovedCasing>,
  wheelPosition: string,
  jobId: string,
  on: Queries = database,
) =>
  run(
    on.updateTable('queue_casings').set(change).where('jobId', '=', jobId).where('wheelPosition', '=', wheelPosition),
    timedFailure('UpdateQueuedCasingByWheelPositionAndJob', 'Failed to update queue_casing record'),
  )

/** Those that the warehouse has made come last. */
const ofJob = (jobId: string, on: Queries) =>
  on.selectFrom('queue_casings').selectAll().where('jobId', '=', jobId).orderBy('sent').orderBy('id')

export const GetQueuedCasingByJobId = (jobId: string, on: Queries = database) =>
  all(ofJob(jobId, on), timedFailure('GetQueuedCasingByJobId', 'Failed to get queued casings'))

export const GetQueuedCasingByJobIdAndWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  one(
    ofJob(jobId, on).where('wheelPosition', '=', wheelPosition),
    timedFailure('GetQueuedCasingByJobIdAndWheelPosition', 'Failed to get queued casings'),
  )

/** One that the warehouse has made stays: should the server give the job back, none is made of the same tyre again. */
export const DeleteQueuedCasingById = (id: number, on: Queries = database) =>
  run(
    on.deleteFrom('queue_casings').where('id', '=', id).where('sent', '=', 'false'),
    timedFailure('DeleteQueuedCasingById', 'Failed to delete casing from queue_casings'),
  )

/** The warehouse has made it. */
export const SetQueuedCasingSent = (id: number, on: Queries = database) =>
  run(
    on.updateTable('queue_casings').set({ sent: 'true' }).where('id', '=', id),
    timedFailure('SetQueuedCasingSent', 'Failed to update queue_casing record'),
  )

/** The job is over. */
export const DeleteQueuedCasingsByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('queue_casings').where('jobId', '=', jobId),
    timedFailure('DeleteQueuedCasingsByJobId', 'Failed to delete casing from queue_casings'),
  )
