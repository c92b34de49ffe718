/*
 * Queues job statuses, sends them and the fitter's own reports to the server, and withdraws those
 * that are out of date. A status has its details in queue_statusupdates, and an item in
 * uploadqueue points to them by itemid. A report of the fitter is read from cache_statusupdates in
 * the same way, but outlives its item. The senders read the row, push it and return an outcome,
 * which carries the deletes that belong to it. A refused call ends in an outcome too, so the item
 * does not wait for another try.
 */
import { device } from '@/device/stores'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { all, one, oneDecoded, run } from '@/database/query'
import { encodeText } from '@/database/text'
import { DeleteQueuedFitterStatusUpdate } from '@/jobs/fitterStatus'
import { PushStatusUpdate, type StatusUpdateRecord } from '@/server/statusUpdates'
import { remove, taken, type Outcome, type QueuedItem } from './outcome'
import { AddQueueItem } from './queue'

const file = 'backgroundupload'

interface StatusDetails {
  comments?: string
  /** The reason for a rejection. */
  reasonId?: number | null
  /** The warehouse's count of movements, with live stock. */
  transactionCount?: number | null
}

/** Queues a status of a job for the server. It is sent even if the job is no longer on the device by then. */
export const AddQueuedStatusUpdate = (
  jobId: string,
  statusId: number,
  { comments = '', reasonId = null, transactionCount = null }: StatusDetails = {},
  on: Queries = database,
) =>
  transaction(async tx => {
    // One reading of the clock serves the status row and its queue item, so their times are equal.
    const createddate = Date.now()
    // The app version is stored now, so a status that is sent after an update still names the
    // version under which it was made.
    const insert = tx
      .insertInto('queue_statusupdates')
      .values({
        addedtoqueuedate: createddate,
        jobid: jobId,
        statusid: statusId,
        comments: encodeText(comments),
        depotid: 0,
        createddate,
        rejectionid: reasonId,
        transactionCount,
        appVersion: device.get('app_version'),
      })
      .returning('id')
    // The new row's id is needed next, as the link from the queue item to these details.
    const stored = await one(
      insert,
      failure('AddQueuedStatusUpdate', 'Failed to add status update to upload queue', 201, file),
    )
    // This shares the transaction with the insert above. If it fails, the status row goes too, and
    // no details are left without an item that would send them.
    await AddQueueItem({ type: 'status', createdDate: createddate, jobId, itemId: stored!.id }, tx)
  }, on)

type Location = 'UploadStatusUpdate' | 'ProcessFitterStatusUpdate' | 'DropStatusUpdates'

/**
 * The promise is dropped on purpose: an upload does not wait for its log entry.
 */
const log = (location: Location, description: string, details?: string) =>
  void logInfo({ file, location, description, details })

/**
 * A null id matches no row, because SQL's equality is never true for null. The caller then treats
 * the details as missing. Decoding undoes the encodeText of the insert, so the server gets the
 * comment as it was typed.
 */
const readStatusUpdate = (id: number | null) =>
  oneDecoded(
    database.selectFrom('queue_statusupdates').selectAll().where('id', '=', id),
    failure('ReadQueuedStatusUpdateDetails', 'Failed to read status update details from upload queue', 203, file),
  )

const DeleteQueuedStatusUpdate = (id: number | null, tx: Queries) =>
  run(
    tx.deleteFrom('queue_statusupdates').where('id', '=', id),
    failure('DeleteQueuedStatusUpdate', 'Failed ot remove status update from upload queue', 204, file),
  )

export async function UploadStatusUpdate({ itemid }: QueuedItem): Promise<Outcome> {
  const location = 'UploadStatusUpdate'
  const update = await readStatusUpdate(itemid)
  if (!update) {
    log(location, 'No data in status update queue, removing main upload queue item')
    return remove()
  }
  const { jobid, statusid, comments, depotid, eta, createddate, rejectionid, transactionCount, appVersion } = update
  // Nothing is deleted before this call has succeeded. If it throws, the function ends here and
  // the stored status remains.
  await PushStatusUpdate({
    jobId: jobid,
    statusId: statusid!,
    comments,
    depotId: depotid,
    eta,
    createdDate: createddate,
    rejectionTypeId: rejectionid,
    transactionCount: transactionCount as number | null,
    appVersion,
  })
  log(location, `Deleting status (${statusid}) for job ${jobid}`)
  // Both deletes use the transaction that taken hands in, so they succeed or fail together.
  return taken(async tx => {
    // The reports on the way to the job are over. If the job comes again, the fitter reports anew.
    if (statusid === JobStatus.Started || statusid === JobStatus.Rejected)
      await DeleteQueuedFitterStatusUpdate(jobid!, tx)
    await DeleteQueuedStatusUpdate(itemid, tx)
  })
}

/**
 * Unlike readStatusUpdate, this does not decode: the report goes out with its text as it is
 * stored.
 */
const readFitterStatus = (id: number | null) =>
  one(
    database.selectFrom('cache_statusupdates').selectAll().where('id', '=', id),
    failure(
      'ProcessFitterStatusUpdate',
      `Failed to get fitter status from cache_statusupdates where id = ${id}`,
      204,
      file,
    ),
  )

/** Sends a report of the fitter. The report itself stays on the device, since the list of jobs shows it. */
export async function ProcessFitterStatusUpdate({ itemid }: QueuedItem): Promise<Outcome> {
  const location = 'ProcessFitterStatusUpdate'
  const report = await readFitterStatus(itemid)
  if (!report) {
    log(location, 'No data in fitter status update queue, removing main upload queue item')
    return remove()
  }
  log(location, `Uploading status (${report.statusId}) for job ${report.jobId}`)
  await PushStatusUpdate(report as StatusUpdateRecord)
  return taken()
}

/**
 * The status is unknown in type because its row may be gone; the entry then reads "Status:
 * undefined".
 */
const logForbidden = (location: Location, jobId: string | null, statusId: unknown) =>
  log(
    location,
    `Not authorised to make status update to job ${jobId} - remove from upload queue...`,
    `Status: ${String(statusId)}`,
  )

/**
 * The details are read only for a 403, to name the status in the log, and before the outcome
 * deletes them. The item and its row are given up whatever the status code.
 */
export async function refuseStatusUpdate({ itemid, jobid }: QueuedItem, status: number): Promise<Outcome> {
  if (status === 403) logForbidden('UploadStatusUpdate', jobid, (await readStatusUpdate(itemid))?.statusid)
  return remove(tx => DeleteQueuedStatusUpdate(itemid, tx))
}

/**
 * Gives up the queue item alone, so the refused report can still be shown in the list of jobs.
 */
export async function refuseFitterStatusUpdate({ itemid, jobid }: QueuedItem, status: number): Promise<Outcome> {
  if (status === 403) logForbidden('ProcessFitterStatusUpdate', jobid, (await readFitterStatus(itemid))?.statusId)
  return remove()
}

/**
 * Deletes statuses that still wait: all, or only those queued before a certain item. The server has newer ones, or has
 * closed the job, and these would bring an old status back.
 */
export async function DropStatusUpdates(jobid: string | null, tx: Queries, beforeItemId = Infinity) {
  const location = 'DropStatusUpdates'
  // The limit is exclusive: with beforeItemId 12, item 11 goes and item 12 stays. The default of
  // Infinity is above every id. Returning the deleted items tells the loop which details to
  // remove.
  const dropped = await all(
    tx
      .deleteFrom('uploadqueue')
      .where('jobid', '=', jobid)
      .where('type', 'in', ['status', 'fitterStatus'])
      .where('id', '<', beforeItemId)
      .returning(['type', 'itemid']),
    failure(location, `Failed to remove earlier statuses of job ${jobid}`, 204, file),
  )
  for (const { type, itemid } of dropped) {
    // Only a status has a row of its own to delete. The report behind a fitterStatus item stays in
    // cache_statusupdates.
    if (type === 'status') await DeleteQueuedStatusUpdate(itemid, tx)
    // Logging waits for the commit, so a rollback leaves no entry about statuses that are in fact
    // still queued.
    whenCommitted(() =>
      log(location, `Job ${jobid} has gone on: an earlier status is not sent any more`, `${type} ${itemid}`),
    )
  }
}
