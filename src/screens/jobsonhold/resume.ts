import type { ScreenName } from '@/device/page'
import { JobStatus, JobType } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { holdJob, isHindrance, type Hindrance } from '@/jobs/download'
import { GetTabletJobById } from '@/jobs/lookups'
import { openJob } from '@/jobs/currentJob'
import { SaveJobPhotosLocally } from '@/jobs/saveLocally'
import { markResumed } from '@/jobs/steps'
import { inPassing } from '@/server/failures'

export type Resumption =
  /** The job is the current one, and is worked on there. */
  | { opens: ScreenName }
  /** What it is marked for on the device. */
  | 'Rejection' | 'Completion' | 'Cancellation'
  | Hindrance

const ends: Record<number, Resumption> = {
  [JobStatus.Rejected]: 'Rejection',
  [JobStatus.Completed]: 'Completion',
  [JobStatus.Sent]: 'Completion',
  [JobStatus.Closed]: 'Completion',
  [JobStatus.Cancelled]: 'Cancellation',
}

/** What the device holds needs no connection. The type is that of the row. */
export async function resumeJob(rowId: string, jobTypeId: number): Promise<Resumption> {
  const held = await GetTabletJobById(rowId)
  const end = held?.status && ends[held.status]
  if (end) return end
  if (!held) {
    const job = await holdJob(rowId, jobTypeId)
    if (isHindrance(job)) return job
    // The work goes on without its photos.
    await inPassing(SaveJobPhotosLocally(rowId))
  }
  // A job that was made here can have had its server id since it was listed.
  const jobId = held?.id ?? rowId
  await markResumed(jobId)
  void logInfo({
    file: 'jobsonhold', location: 'button_resume on click', description: `Resumed job ${jobId}`,
    details: jobTypeId === JobType.SupplyOnly ? 'Supply only' : 'Scheduled work / Breakdown',
  })
  return { opens: openJob(jobId, jobTypeId) }
}
