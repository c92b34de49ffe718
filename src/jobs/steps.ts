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
import { changeJob, UpdateJobStartedDate_ForJobId, UpdateJobStatus_ForJobId } from './updates'

// What becomes of a job, each with all that has to be true together.

/** With live stock the server has agreed before, and the warehouse hears of it; else the server hears of it in its turn. */
export const markAccepted = (job: ServerJobRecord, settings: CompanySettings, on: Queries = database) =>
  transaction(async tx => {
    const jobId = String(job.jobId)
    if (usesLiveStock(settings)) await InsertLiveStockTransaction({ type: 'AcceptInvoice', jobId }, tx)
    await takeServersCopy(job, tx)
    if (!usesLiveStock(settings)) await AddQueuedStatusUpdate(jobId, JobStatus.Accepted, {}, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Accepted, tx)
  }, on)

/**
 * The reports of the way to the job are over. Answers to the risk assessment go to the server before the start. The
 * warehouse can have said meanwhile that the job is not the fitter's: started, it is.
 */
export const markStarted = (jobId: string, answers: RiskAnswers, on: Queries = database) =>
  transaction(async tx => {
    await DeleteQueuedFitterStatusUpdate(jobId, tx)
    await QueueRiskAnswers(jobId, answers, tx)
    await UpdateJobStartedDate_ForJobId(jobId, Date.now(), tx)
    const status = await GetCurrentJobStatus_ForJobId(jobId, tx)
    if (status === JobStatus.Rejected) await UpdateJobStatus_ForJobId(jobId, JobStatus.Accepted, tx)
    await AddQueuedStatusUpdate(jobId, JobStatus.Started, {}, tx)
  }, on)

/** Its status stays until the next exit: the device's copy can have been accepted only, and the job paused elsewhere. */
export const markResumed = (jobId: string, on: Queries = database) =>
  transaction(async tx => {
    await changeJob(
      jobId,
      { begun: 'true', resting: 'false' },
      failure('markResumed', 'Failed to mark job as resumed', 202),
      tx,
    )
    await AddQueuedStatusUpdate(jobId, JobStatus.Resumed, {}, tx)
  }, on)
