/*
 * Reports received jobs in three steps: it reads the pending ids, sends those the server has not
 * had yet, and deletes the rows it read. The ids in `told` outlive a call, so a failed delete does
 * not lead to a second report.
 */
import { sql } from 'kysely'
import { database, whenAnotherOpens } from '@/database/connection'
import { failure, logInfo } from '@/database/log'
import { all, run } from '@/database/query'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { BatchStatusUpdate_RecievedByTablet } from '@/server/statusUpdates'
import { duringDatabaseUpdate } from './databaseUpdate'
import { isRefusal } from './outcome'
import { forgetSignOfLife } from './reach'

const file = 'backgroundupload'

async function GenerateListOfRecievedByTabletJobIds() {
  const jobs = await all(
    database
      .selectFrom('pending_recievedbytablet')
      .select('jobid')
      .orderBy(sql`rowid`),
    failure('GenerateListOfRecievedByTabletJobIds', 'Failed to read list of job Ids recieved by device', 203, file),
  )
  return jobs.map(({ jobid }) => jobid!)
}

/**
 * Deletes by id and not the whole table, since a job can be added while the server is still
 * answering.
 */
const RemovePendingRecievedByDeviceStatusUpdates = (jobIds: readonly number[]) =>
  duringDatabaseUpdate(() =>
    run(
      database.deleteFrom('pending_recievedbytablet').where('jobid', 'in', jobIds),
      failure(
        'RemovePendingRecievedByDeviceStatusUpdates',
        `Failed to remove pending 'recieved by device' status updates`,
        204,
        file,
      ),
    ),
  )

/** The server has these already, but their rows could not be deleted. */
let told: readonly number[] = []
// Ids remembered from one database must not keep back the same ids in another.
whenAnotherOpens(() => (told = []))

/**
 * Tells the server which jobs have reached the device, where that could not be told at once. If the server refuses the
 * message, it is dropped.
 */
export async function UploadRecievedByTabletStatusUpdates() {
  const jobIds = await GenerateListOfRecievedByTabletJobIds()
  if (!jobIds.length) return
  // With 1 in `told` and rows 1 and 2 in the table, only 2 is sent, yet both are deleted below.
  const untold = jobIds.filter(id => !told.includes(id))
  try {
    if (untold.length) await BatchStatusUpdate_RecievedByTablet(untold)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    // Leaves the rows and `told` as they are, so the next call sends the same ids again.
    if (!isRefusal(error)) return forgetSignOfLife()
    void logInfo({
      file,
      location: 'UploadRecievedByTabletStatusUpdates',
      description:
        "Upload of recieved by status updates failed due to data issue - removing pending status's from queue",
    })
  }
  // Set before the delete and cleared only after it succeeds. If the delete fails, the ids stay
  // here and the next call only tries to delete them.
  told = jobIds
  await nullIfFailed(RemovePendingRecievedByDeviceStatusUpdates(jobIds).then(() => (told = [])))
}
