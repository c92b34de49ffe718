// Nothing calls these today. They stay because the company's people know them by name; each works and is tested.
// One that gets a caller moves to the file that has its like.

import { database, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all } from '@/database/query'
import type { QueueItemType } from './queue'

/** What is not held, the oldest first. */
export const GetUploadQueueItemsByType = (type: QueueItemType, on: Queries = database) =>
  all(
    on
      .selectFrom('uploadqueue')
      .selectAll()
      .where('type', '=', type)
      .where('holdinqueue', '=', 'false')
      .orderBy('createddate')
      .orderBy('id'),
    timedFailure('GetUploadQueueItemsByType', `Failed to get uploadqueue items by type ${type}`),
  )
