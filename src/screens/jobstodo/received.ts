/*
 * Reports received jobs straight to the server if it is there, and otherwise stores one row per
 * job in `pending_recievedbytablet`. An empty list ends early, so it causes neither a call nor an
 * insert.
 */
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { run } from '@/database/query'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { BatchStatusUpdate_RecievedByTablet } from '@/server/statusUpdates'

/** Tells the server which jobs have reached the device. Without a connection the next upload tells it. */
export async function ConfirmRecievedJobs(recievedJobs: readonly string[]) {
  if (!recievedJobs.length) return
  if (await isServerThere()) {
    await nullIfFailed(BatchStatusUpdate_RecievedByTablet(recievedJobs))
    return
  }
  const recieveddate = Date.now()
  // A row that clashes with a unique key is skipped, so what is stored already stays.
  await run(
    database
      .insertInto('pending_recievedbytablet')
      .orIgnore()
      .values(recievedJobs.map(id => ({ jobid: Number(id), recieveddate }))),
    {
      ...failure('ConfirmRecievedJobs', 'Failed to save list of recieved job Ids', 201, 'jobstodo'),
      alert: 'Failed to store recieved recieved jobs',
    },
  )
}
