/*
 * Asks the server whether a job's acceptance is set and sends it if not. A failed call is logged
 * with its request and reaches the caller as `NotAccepted`.
 */
import { CreateLogEntry } from '@/database/log'
import { GetJobTypeByJobId } from '@/jobs/lookups'
import { CallFailed } from '@/server/failures'
import { IsWmsAcceptanceSet } from '@/server/stock'
import { AcceptInvoice, sendAgainOnConflict } from '@/server/stockWrites'
import { NotAccepted } from './unsent'

/** Makes sure that the warehouse knows of the job's acceptance. Some movements it accepts only after that. */
export async function ensureAcceptance(jobId: string, file: string, location: string) {
  // Changes before the second step, so that the log tells which one failed.
  let description = 'Error checking acceptance status'
  try {
    if (await IsWmsAcceptanceSet(jobId)) return
    description = 'Error setting acceptance'
    const jobType = await GetJobTypeByJobId(jobId)
    await sendAgainOnConflict(() => AcceptInvoice(jobId, jobType))
  } catch (error) {
    // Errors other than failed calls go on to the caller unchanged.
    if (!(error instanceof CallFailed)) throw error
    void CreateLogEntry({
      file,
      location,
      description,
      details: JSON.stringify(error.request),
      code: 0,
      isApiCall: true,
    })
    throw new NotAccepted(error)
  }
}
