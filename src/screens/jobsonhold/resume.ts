import type { ScreenName } from '@/device/page'
import { JobStatus, JobType } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { bringJobToDevice, isHindrance, type Hindrance } from '@/jobs/download'
import { GetTabletJobById } from '@/jobs/lookups'
import { openJob } from '@/jobs/currentJob'
import { lacksPhotos, SaveJobPhotosLocally } from '@/jobs/saveLocally'
import { markResumed } from '@/jobs/steps'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { AddJobToUploadQueue } from '@/upload/snapshots'

export type Resumption =
  /** The job is the current one, and is worked on there. */
  | { opens: ScreenName }
  /** What it is marked for on the device. */
  | 'Rejection'
  | 'Completion'
  | 'Cancellation'
  | Hindrance

const ends: Record<number, Resumption> = {
  [JobStatus.Rejected]: 'Rejection',
  [JobStatus.Completed]: 'Completion',
  [JobStatus.Sent]: 'Completion',
  [JobStatus.Closed]: 'Completion',
  [JobStatus.Cancelled]: 'Cancellation',
}

const endOf = (status: number | null | undefined) => (status ? ends[status] : undefined)

/** What the device holds needs no connection. The type is that of the row. */
export async function resumeJob(rowId: string, jobTypeId: number): Promise<Resumption> {
  const held = await GetTabletJobById(rowId)
  const endHere = endOf(held?.status)
  if (endHere) return endHere
  // A job that was made here can have had its server id since it was listed.
  const jobId = held?.id ?? rowId
  const job = await bringJobToDevice(jobId, jobTypeId)
  if (isHindrance(job)) return job
  const endThere = endOf(job?.jobStatusId)
  if (endThere) {
    // What is done with it now would be lost. The next upload finds it so, and ends it here too.
    if (held && endThere !== 'Rejection') await AddJobToUploadQueue(jobId, false)
    return endThere
  }
  // The work goes on without its photos, and the next resume asks for them again.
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
