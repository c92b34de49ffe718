import type { TableName } from '@/database/schema/schema'
import { ProcessNewInspectionAuditId } from './auditLinks'
import { refuseAxleConfig, UploadAxleConfigChanges } from './axleChanges'
import { ProcessCancelJobUpdate, refuseCancellation } from './cancellations'
import { sendUnlessEnded } from './endedJobs'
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
  /** The table with the item's details. If the row is missing or belongs to another job, there is nothing to send. */
  details?: TableName & `queue_${string}`
  /** The item belongs to a job, and waits until the server knows that. */
  namesJob?: true
  /** Some items of the type have no job, as when stock goes to another van. */
  mayLackJob?: true
  /**
   * It changes the status of the server's job. Such items are sent in order, since a late one would bring an old status
   * back.
   */
  setsStatus?: true
  /** Sends the item. A failed call is simply thrown on, unless the type has its own way to handle it. */
  handle: (item: QueuedItem) => Promise<Outcome>
  /** What becomes of the item when the server refuses it. */
  refused: (item: QueuedItem, status: number) => Promise<Outcome>
  /** How many uploads may fail to send it while the server answers, if not the usual number. */
  patience?: number
  /** An error inside the server (500) does not count as a refusal. */
  outlastsTrouble?: true
  /** The log entry for an error in the app's own code. */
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
    handle: item => sendUnlessEnded(item, UploadStatusUpdate),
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
    outlastsTrouble: true,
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
    handle: item => sendUnlessEnded(item, ProcessFitterStatusUpdate),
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
  /** Answers that the server refuses stay on the device. */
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
