import type { TableName } from '@/database/schema/schema'
import { ProcessNewInspectionAuditId } from './auditLinks'
import { refuseAxleConfig, UploadAxleConfigChanges } from './axleChanges'
import { ProcessCancelJobUpdate, refuseCancellation } from './cancellations'
import { ProcessLiveStockTransaction, refuseLiveStockTransaction } from './movements'
import { ProcessPendingNewJob, refuseNewJob } from './newJobs'
import { remove, type Outcome, type QueuedItem } from './outcome'
import { FailedToPushJobHandler, UploadQueuedJob } from './push'
import type { QueueItemType } from './queue'
import { ProcessRiskAssessmentAnswers } from './riskAnswers'
import {
  ProcessFitterStatusUpdate,
  refuseFitterStatusUpdate,
  refuseStatusUpdate,
  UploadStatusUpdate,
} from './statusUpdates'

interface ItemType {
  /** Where its details stand. Where the row is gone, or belongs to another job, there is nothing to send. */
  details?: TableName & `queue_${string}`
  /** It waits until the server knows its job. */
  namesJob?: true
  /** Some have none: stock that goes to another van. */
  mayLackJob?: true
  /** The server's job gets a status by it: it goes in its turn, as a late one would take the job back. */
  setsStatus?: true
  /** Offers it to the server. A call that fails is let through, where it says no more than that. */
  handle: (item: QueuedItem) => Promise<Outcome>
  /** Its end, where the server will not have it. */
  refused: (item: QueuedItem, status: number) => Promise<Outcome>
  /** Runs that it stays while the server is there and does not take it, if not as many as all. */
  patience?: number
  /** A fault of the server's own (500) is no refusal yet. */
  outlastsTrouble?: true
  /** What the log is told when the handler fails by a fault of its own. */
  failed: string | ((item: QueuedItem) => string)
}

const drop = async () => remove()

export const itemTypes: Record<QueueItemType, ItemType> = {
  PendingNewJob: { handle: ProcessPendingNewJob, refused: refuseNewJob, failed: 'Failed to process new job' },
  status: {
    details: 'queue_statusupdates',
    namesJob: true,
    setsStatus: true,
    outlastsTrouble: true,
    handle: UploadStatusUpdate,
    refused: refuseStatusUpdate,
    failed: 'Failed to begin processing status update',
  },
  pause: {
    details: 'queue_jobs',
    namesJob: true,
    setsStatus: true,
    handle: item => UploadQueuedJob(item, false),
    refused: FailedToPushJobHandler,
    failed: 'Failed to begin processing paused job upload',
  },
  complete: {
    details: 'queue_jobs',
    namesJob: true,
    setsStatus: true,
    handle: item => UploadQueuedJob(item, true),
    refused: FailedToPushJobHandler,
    failed: 'Failed to begin processing completed job upload',
  },
  cancel: {
    details: 'queue_cancellations',
    namesJob: true,
    setsStatus: true,
    handle: ProcessCancelJobUpdate,
    refused: refuseCancellation,
    failed: 'Failed to begin processing job cancellation',
  },
  axleconfig: {
    details: 'queue_axleconfigs',
    handle: UploadAxleConfigChanges,
    refused: refuseAxleConfig,
    failed: 'Failed to begin processing axle config upload',
  },
  fitterStatus: {
    namesJob: true,
    setsStatus: true,
    outlastsTrouble: true,
    handle: ProcessFitterStatusUpdate,
    refused: refuseFitterStatusUpdate,
    failed: 'Failed to process fitter status update',
  },
  LiveStockTransaction: {
    namesJob: true,
    mayLackJob: true,
    patience: 4000,
    handle: ProcessLiveStockTransaction,
    refused: refuseLiveStockTransaction,
    failed: 'Failed to process livestock transaction',
  },
  /** Answers that the server will not have stay on the device. */
  riskAssessmentAnswers: {
    namesJob: true,
    outlastsTrouble: true,
    handle: ProcessRiskAssessmentAnswers,
    refused: drop,
    failed: 'Failed to process Risk Assessment Answers',
  },
  SetInspectionAuditId: {
    namesJob: true,
    outlastsTrouble: true,
    handle: ProcessNewInspectionAuditId,
    refused: drop,
    failed: ({ jobid }) => `Failed to process new audit parent id for inspection job ${jobid}`,
  },
}
