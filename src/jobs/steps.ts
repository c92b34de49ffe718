import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure } from '@/database/log'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import type { ServerJobRecord } from '@/server/jobs'
import { InsertLiveStockTransaction } from '@/stock/transactions'
import { AddQueuedStatusUpdate } from '@/upload/statusUpdates'
import { DeleteQueuedFitterStatusUpdate } from './fitterStatus'
import { GetCurrentJobStatus_ForJobId } from './lookups'
import { QueueRiskAnswers, type RiskAnswers } from './riskAssessment'
import { takeServersCopy } from './serversCopy'
import { changeJob, claimJob, UpdateJobStartedDate_ForJobId, UpdateJobStatus_ForJobId } from './updates'

// The steps of a job. Each writes everything that belongs to it in one transaction.

/**
 * With live stock the caller has told the server already, and only the warehouse still has to hear of it. Otherwise the
 * server is told by the queue.
 */
export const markAccepted = (job: ServerJobRecord, settings: CompanySettings, on: Queries = database) =>
  transaction(async tx => {
    const jobId = String(job.jobId)
    if (usesLiveStock(settings)) await InsertLiveStockTransaction({ type: 'AcceptInvoice', jobId }, tx)
    await takeServersCopy(job, tx)
    if (!usesLiveStock(settings)) await AddQueuedStatusUpdate(jobId, JobStatus.Accepted, {}, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Accepted, tx)
    await claimJob(jobId, tx)
    // Another fitter can have begun it on this device.
    await changeJob(jobId, { begun: null }, failure('markAccepted', 'Failed to mark job as accepted', 202), tx)
  }, on)

/**
 * The fitter's reports on his way to the job are deleted. The answers to the risk assessment are sent before the start.
 * If the warehouse has said in the meantime that the job is not his, it is accepted again, since he works on it.
 */
export const markStarted = (jobId: string, answers: RiskAnswers, on: Queries = database) =>
  transaction(async tx => {
    await DeleteQueuedFitterStatusUpdate(jobId, tx)
    await QueueRiskAnswers(jobId, answers, tx)
    await claimJob(jobId, tx)
    await UpdateJobStartedDate_ForJobId(jobId, Date.now(), tx)
    const status = await GetCurrentJobStatus_ForJobId(jobId, tx)
    if (status === JobStatus.Rejected) await UpdateJobStatus_ForJobId(jobId, JobStatus.Accepted, tx)
    await AddQueuedStatusUpdate(jobId, JobStatus.Started, {}, tx)
  }, on)

/** From now on the fitter works on the device's copy, so it is no longer replaced by the server's. */
export async function markOpened(jobId: string, on: Queries) {
  const failed = failure('markResumed', 'Failed to mark job as resumed', 202)
  await changeJob(jobId, { begun: 'true', resting: 'false' }, failed, on)
  await claimJob(jobId, on)
}

/**
 * The status stays until the job is paused or ended: the device's copy can be one that was only accepted, while the job
 * was paused on another device.
 */
export const markResumed = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    await markOpened(jobId, tx)
    await AddQueuedStatusUpdate(jobId, JobStatus.Resumed, {}, tx)
  }, on)
