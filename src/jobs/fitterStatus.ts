import { localDateTimeText } from '@/device/clock'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, message, statementText } from '@/database/log'
import { one, run } from '@/database/query'
import { encodeText } from '@/database/text'
import { AddQueueItem } from '@/upload/queue'

interface Report {
  /** The time that the fitter has given. */
  eta?: string
  comments?: string
  /** The reason why he is late. */
  reasonId?: number
  /** If the job is not on the device yet, it takes this over when it comes. */
  siteCondition?: string
}

/** Stores a report on an accepted job, and queues it for the server. */
export const CacheNewStatusUpdate = (
  jobId: string,
  statusId: number,
  { eta = 'null', comments = 'null', reasonId, siteCondition }: Report,
  on: Queries = database,
) =>
  transaction(async tx => {
    const insertion = tx
      .insertInto('cache_statusupdates')
      .values({
        jobId,
        statusId,
        eta,
        comments: encodeText(comments),
        createdDate: new Date().toISOString(),
        reasonId,
        statusSent: 'false',
        sitecondition: siteCondition && encodeText(siteCondition),
      })
      .returning('id')
    const stored = await one(insertion, {
      location: 'CacheNewStatusUpdate',
      description: 'Failed to create new cache status update',
      code: 203,
      details: error =>
        `Time Stamp = ${localDateTimeText()}|    Query: ${statementText(error)}|    Error: ${message(error)}|`,
    })
    await AddQueueItem({ type: 'fitterStatus', jobId, itemId: stored!.id }, tx)
  }, on)

/** Deletes the reports once the job is started. Those that still wait for upload stay. */
export const DeleteQueuedFitterStatusUpdate = (jobId: string, on: Queries = database) =>
  run(
    on
      .deleteFrom('cache_statusupdates')
      .where('jobId', '=', jobId)
      .where('id', 'not in', on.selectFrom('uploadqueue').select('itemid').where('type', '=', 'fitterStatus')),
    failure('DeleteQueuedFitterStatusUpdate', 'Failed to remove fitter status update', 204, 'backgroundupload'),
  )
