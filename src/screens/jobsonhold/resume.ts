import type { ScreenName } from '@/device/page'
import { transaction } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { bringJobToDevice, isHindrance, type Hindrance } from '@/jobs/download'
import { isClosed } from '@/jobs/lists'
import { GetTabletJobById } from '@/jobs/lookups'
import { openJob } from '@/jobs/currentJob'
import { lacksPhotos, SaveJobPhotosLocally } from '@/jobs/saveLocally'
import { markResumed } from '@/jobs/steps'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { endAsOnServer } from '@/upload/endedJobs'

export type Resumption =
  /** The job is now the current one. This is the screen for its work. */
  | { opens: ScreenName }
  /** The job has ended this way, on the device or on the server. */
  | 'Rejection'
  | 'Completion'
  | 'Cancellation'
  | Hindrance

const endOfStatus: Record<number, Resumption> = {
  [JobStatus.Rejected]: 'Rejection',
  [JobStatus.Completed]: 'Completion',
  [JobStatus.Sent]: 'Completion',
  [JobStatus.Closed]: 'Completion',
  [JobStatus.Cancelled]: 'Cancellation',
}

const endOf = (status: number | null | undefined) => (status ? endOfStatus[status] : undefined)

/**
 * A job that the device has is resumed without a connection. `listedId` and `jobTypeId` are those of the row that the
 * fitter saw.
 */
export async function resumeJob(listedId: string, jobTypeId: number): Promise<Resumption> {
  const held = await GetTabletJobById(listedId)
  const endOnDevice = endOf(held?.status)
  if (endOnDevice) return endOnDevice
  // A job that was made on the device can have got the server's id since it was listed.
  const jobId = held?.id ?? listedId
  const job = await bringJobToDevice(jobId, jobTypeId)
  if (isHindrance(job)) return job
  const endOnServer = endOf(job?.jobStatusId)
  if (endOnServer) {
    if (held && job && isClosed(job)) await transaction(tx => endAsOnServer(jobId, job, tx))
    return endOnServer
  }
  // If the photos can't be fetched, the work goes on without them. The next resume tries again.
  if ((await lacksPhotos(jobId)) && (await isServerThere())) await nullIfFailed(SaveJobPhotosLocally(jobId))
  await markResumed(jobId)
  void logInfo({
    file: 'jobsonhold',
    location: 'button_resume on click',
    description: `Resumed job ${jobId}`,
    details: jobTypeId === JobType.SupplyOnly ? 'Supply only' : 'Scheduled work / Breakdown',
  })
  return { opens: openJob(jobId, jobTypeId) }
}
