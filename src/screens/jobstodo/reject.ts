import { isOver } from '@/components/actions'
import { transaction } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { alertFailure } from '@/database/log'
import { encodeText } from '@/database/text'
import { deleteForeignJob, markJobRejected, type Rejection } from '@/jobs/rejection'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { askForServer } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import { isJobAllocated } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'
import { DeleteRequestByJobId } from '@/stock/requests'

type RejectionOutcome =
  /** The job is to leave the list: it is rejected, or it was no longer the fitter's. */
  | 'rejected'
  /** Nothing has changed, since with live stock a rejection needs the server. */
  | 'noConnection'

/** Null means that the server can't be asked. */
async function isAllocated(jobId: string): Promise<boolean | null> {
  if (!(await askForServer())) return null
  try {
    return await isJobAllocated(jobId)
  } catch (error) {
    if (error instanceof CallFailed) return null
    throw error
  }
}

async function tellServer(jobId: string, { comments, reasonId }: Rejection) {
  try {
    await PushStatusUpdate({
      jobId,
      statusId: JobStatus.Rejected,
      comments: encodeText(comments),
      depotId: 0,
      createdDate: Date.now(),
      reasonId,
      rejectionTypeId: reasonId,
    })
  } catch (error) {
    if (error instanceof CallFailed) throw alertFailure(`Failed to reject job. Error ${error.status}`, error)
    throw error
  }
}

/** In bulk, the job's requests for stock are deleted too. */
export async function RejectJob(
  jobId: string,
  rejection: Rejection,
  settings: CompanySettings,
  inBulk = false,
): Promise<RejectionOutcome> {
  if (!usesLiveStock(settings)) {
    await markJobRejected(jobId, rejection, settings)
    return 'rejected'
  }
  const allocated = await isAllocated(jobId)
  if (allocated === null) return 'noConnection'
  if (allocated) {
    await tellServer(jobId, rejection)
    await transaction(async tx => {
      await markJobRejected(jobId, null, settings, tx)
      if (inBulk) await DeleteRequestByJobId(jobId, tx)
    })
  } else {
    await deleteForeignJob(jobId)
  }
  return 'rejected'
}

const bulkRejection: Rejection = { comments: 'Bulk job rejection from fitter', reasonId: 6 }

/**
 * Rejects jobs without asking for a reason. A failure does not stop the next job, but a lost connection ends the run.
 * `onRejected` is called for each job that is to leave the list.
 */
export async function RejectJobs(
  jobIds: readonly string[],
  settings: CompanySettings,
  onRejected: (jobId: string) => void,
): Promise<RejectionOutcome> {
  const failures: unknown[] = []
  for (const jobId of jobIds) {
    try {
      if ((await RejectJob(jobId, bulkRejection, settings, true)) === 'noConnection') return 'noConnection'
      onRejected(jobId)
    } catch (error) {
      if (isOver(error)) throw error
      failures.push(error)
    }
  }
  if (failures.length) throw failures[0]
  return 'rejected'
}
