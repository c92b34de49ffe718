import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { one, oneDecoded, run } from '@/database/query'
import { encodeText } from '@/database/text'
import { UpdateJobStartedDate_ForJobId } from '@/jobs/updates'
import { CallFailed } from '@/server/failures'
import { PushStatusUpdate, type StatusUpdateRecord } from '@/server/statusUpdates'
import { isUnheard, keep, remove, type Outcome, type QueuedItem } from './outcome'
import { AddQueueItem } from './queue'

const file = 'backgroundupload'

interface StatusDetails {
  comments?: string
  /** Why the job was rejected. */
  reasonId?: number | null
  /** The warehouse's, where it counts. */
  transactionCount?: number | null
}

/** The server is told of the job's status in its turn, also where the job is gone from the device by then. */
export const AddQueuedStatusUpdate = (
  jobId: string, statusId: number, { comments = '', reasonId = null, transactionCount = null }: StatusDetails = {}, on: Queries = database,
) =>
  transaction(async tx => {
    const createddate = Date.now()
    const row = tx.insertInto('queue_statusupdates').values({
      addedtoqueuedate: createddate, jobid: jobId, statusid: statusId, comments: encodeText(comments), depotid: 0, createddate,
      rejectionid: reasonId, transactionCount, appVersion: device.get('app_version'),
    }).returning('id')
    const stored = await one(row, failure('AddQueuedStatusUpdate', 'Failed to add status update to upload queue', 201, file))
    await AddQueueItem({ type: 'status', createdDate: createddate, jobId, itemId: stored!.id }, tx)
  }, on)

type Location = 'UploadStatusUpdate' | 'ProcessFitterStatusUpdate'

const tell = (location: Location, description: string, details?: string) => void logInfo({ file, location, description, details })

/** What the server says to it. Null where it has to be asked again. */
async function send(update: StatusUpdateRecord, location: Location): Promise<'taken' | 'refused' | null> {
  try {
    await PushStatusUpdate(update)
    return 'taken'
  } catch (error) {
    if (!(error instanceof CallFailed) || isUnheard(error)) throw error
    if (error.status !== 403) return null
    const { jobId, statusId } = update
    tell(location, `Not authorised to make status update to job ${String(jobId)} - remove from upload queue...`, `Status: ${statusId}`)
    return 'refused'
  }
}

export async function UploadStatusUpdate({ itemid }: QueuedItem): Promise<Outcome> {
  const location = 'UploadStatusUpdate'
  const update = await oneDecoded(database.selectFrom('queue_statusupdates').selectAll().where('id', '=', itemid),
    failure('ReadQueuedStatusUpdateDetails', 'Failed to read status update details from upload queue', 203, file))
  if (!update) {
    tell(location, 'No data in status update queue, removing main upload queue item')
    return remove()
  }
  const { jobid, statusid, comments, depotid, eta, createddate, rejectionid, transactionCount, appVersion } = update
  const answer = await send({
    jobId: jobid, statusId: statusid!, comments, depotId: depotid, eta, createdDate: createddate, rejectionTypeId: rejectionid,
    transactionCount: transactionCount as number | null, appVersion,
  }, location)
  if (!answer) return keep
  if (answer === 'taken') tell(location, `Deleting status (${statusid}) for job ${jobid}`)
  return remove(async tx => {
    if (answer === 'taken' && statusid === JobStatus.Started) await UpdateJobStartedDate_ForJobId(jobid!, createddate!, tx)
    await run(tx.deleteFrom('queue_statusupdates').where('id', '=', itemid),
      failure('DeleteQueuedStatusUpdate', 'Failed ot remove status update from upload queue', 204, file))
  })
}

/** What the fitter has reported of a job. The report itself stays, for the list of jobs. */
export async function ProcessFitterStatusUpdate({ itemid }: QueuedItem): Promise<Outcome> {
  const location = 'ProcessFitterStatusUpdate'
  const report = await one(database.selectFrom('cache_statusupdates').selectAll().where('id', '=', itemid),
    failure(location, `Failed to get fitter status from cache_statusupdates where id = ${itemid}`, 204, file))
  if (!report) {
    tell(location, 'No data in fitter status update queue, removing main upload queue item')
    return remove()
  }
  tell(location, `Uploading status (${report.statusId}) for job ${report.jobId}`)
  return (await send(report as StatusUpdateRecord, location)) ? remove() : keep
}
