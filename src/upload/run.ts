import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logFailure, timedFault } from '@/database/log'
import { UpdateTabletLastSyncedDate, UpdateTabletSyncedStatus } from '@/database/settings'
import { GetCountOfAllItemsAwaitingUpload, isAllSynced } from '@/jobs/counts'
import { SignalKorvel } from '@/server/account'
import { nullIfFailed, SignedOut } from '@/server/failures'
import {
  AlertKorvel_QueueUploadEnd,
  AlertKorvel_QueueUploadStart,
  CheckForRemoteUploadQueueRelease,
} from '@/server/notices'
import { UploadPendingNewVehicles } from './newVehicles'
import { ProcessUploadQueue } from './pass'
import { uploadProgress } from './progress'
import { UploadQueue_ReleaseAllItems } from './queue'
import { forgetSignOfLife, isServerReached } from './reach'
import { UploadRecievedByTabletStatusUpdates } from './received'
import { GetJobIdsByStatus, MissingUploadQueueJobHandler } from './repair'

async function RemoteReleaseHeldItemsCheck() {
  if ((await nullIfFailed(CheckForRemoteUploadQueueRelease())) === true) await UploadQueue_ReleaseAllItems()
}

async function recordSynced(synced: boolean, on: Queries = database) {
  await UpdateTabletSyncedStatus(synced, on)
  await UpdateTabletLastSyncedDate(Date.now(), on)
  return synced
}

/** Logs an error in the app's own code. All other failures are logged already. */
export const logUploadFault = (error: unknown) =>
  void logFailure(error, {
    file: 'backgroundupload',
    location: 'UploadCachedData',
    description: 'The upload failed by a fault of its own',
    code: 100,
    details: timedFault,
  })

/** If a step fails, the next one runs all the same. */
async function runStep(step: Promise<unknown>) {
  try {
    await step
  } catch (error) {
    if (error instanceof SignedOut) throw error
    logUploadFault(error)
  }
}

async function sendAll(mayGoOn: () => Promise<boolean>): Promise<boolean> {
  await MissingUploadQueueJobHandler(await GetJobIdsByStatus(JobStatus.Completed))
  if (!(await GetCountOfAllItemsAwaitingUpload())) {
    // Unlike the check below, this call never signs the fitter out in the middle of his work.
    await nullIfFailed(SignalKorvel())
    return false
  }
  forgetSignOfLife()
  if (!(await isServerReached())) return false
  uploadProgress.shows = true
  await nullIfFailed(AlertKorvel_QueueUploadStart())
  await RemoteReleaseHeldItemsCheck()
  await runStep(UploadRecievedByTabletStatusUpdates())
  await runStep(UploadPendingNewVehicles(mayGoOn))
  await ProcessUploadQueue(mayGoOn)
  // In one transaction, so that nothing the fitter queues can come between the count and the note.
  const isSynced = await transaction(async tx => recordSynced(await isAllSynced(tx), tx))
  if (isSynced) await nullIfFailed(AlertKorvel_QueueUploadEnd())
  return isSynced
}

/** Uploads everything that waits, and gives whether the server has it all now. Call it only inside `duringUpload`. */
export async function UploadCachedData(mayGoOn: () => Promise<boolean>): Promise<boolean> {
  try {
    return await sendAll(mayGoOn)
  } catch (error) {
    if (!(error instanceof SignedOut)) logUploadFault(error)
    return false
  } finally {
    Object.assign(uploadProgress, { shows: false, item: 0, items: 0 })
  }
}

let running: Promise<unknown> | null = null

export const uploadInProgress = () => running !== null

/** Makes sure that only one upload runs at a time: waits for a running one, and keeps others from starting. */
export async function duringUpload<T>(task: () => Promise<T>): Promise<T> {
  while (running) await running
  const result = task()
  running = result.catch(() => {}).finally(() => (running = null))
  return result
}
