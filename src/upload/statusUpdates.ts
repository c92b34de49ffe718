import { device } from '@/device/stores'
import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { one } from '@/database/query'
import { encodeText } from '@/database/text'
import { AddQueueItem } from './queue'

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
    const stored = await one(row, failure('AddQueuedStatusUpdate', 'Failed to add status update to upload queue', 201, 'backgroundupload'))
    await AddQueueItem({ type: 'status', createdDate: createddate, jobId, itemId: stored!.id }, tx)
  }, on)
