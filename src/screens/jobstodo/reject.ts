import { isOver } from '@/components/actions'
import { transaction } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { alertFailure } from '@/database/log'
import { encodeText } from '@/database/text'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { markJobRejected, type Rejection } from '@/jobs/rejection'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { askForServer } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import { isJobAllocated } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'
import { DeleteJobStockDepotsByJobId, DeleteRequestByJobId } from '@/stock/requests'

export type Outcome =
  /** The job has left the device, and its row the list. It was no longer the fitter's, or the server knows or will. */
  | 'rejected'
  /** Nothing has changed: with live stock the server has to be there. */
  | 'noConnection'

/** Null where the server can't say. */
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

/** The stock that was asked for goes with jobs that are rejected in bulk. */
const leave = (jobId: string, inBulk: boolean, work: Parameters<typeof transaction<void>>[0]) =>
  transaction(async tx => {
    await work(tx)
    if (inBulk) await DeleteRequestByJobId(jobId, tx)
  })

export async function RejectJob(
  jobId: string,
  rejection: Rejection,
  settings: CompanySettings,
  inBulk = false,
): Promise<Outcome> {
  if (!usesLiveStock(settings)) {
    await markJobRejected(jobId, rejection, settings)
    return 'rejected'
  }
  const allocated = await isAllocated(jobId)
  if (allocated === null) return 'noConnection'
  if (allocated) {
    await tellServer(jobId, rejection)
    await leave(jobId, inBulk, tx => markJobRejected(jobId, null, settings, tx))
  } else {
    await leave(jobId, false, async tx => {
      await DeleteJob_ForJobId(jobId, tx)
      await DeleteJobStockDepotsByJobId(jobId, tx)
    })
  }
  return 'rejected'
}

const bulkRejection: Rejection = { comments: 'Bulk job rejection from fitter', reasonId: 6 }

/**
 * Nobody asks why. What fails for one job does not stop the next; where the connection goes, the rest stay as they are.
 */
export async function RejectJobs(
  jobIds: readonly string[],
  settings: CompanySettings,
  isGone: (jobId: string) => void,
): Promise<Outcome> {
  const failures: unknown[] = []
  for (const jobId of jobIds) {
    try {
      if ((await RejectJob(jobId, bulkRejection, settings, true)) === 'noConnection') return 'noConnection'
      isGone(jobId)
    } catch (error) {
      if (isOver(error)) throw error
      failures.push(error)
    }
  }
  if (failures.length) throw failures[0]
  return 'rejected'
}
