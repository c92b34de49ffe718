import type { TableName } from '@/database/schema/schema'
import { ProcessNewInspectionAuditId } from './auditLinks'
import { UploadAxleConfigChanges } from './axleChanges'
import { ProcessCancelJobUpdate } from './cancellations'
import { ProcessPendingNewJob } from './newJobs'
import { keep, type Outcome, type QueuedItem } from './outcome'
import { UploadQueuedJob } from './push'
import type { QueueItemType } from './queue'
import { ProcessRiskAssessmentAnswers } from './riskAnswers'
import { ProcessFitterStatusUpdate, UploadStatusUpdate } from './statusUpdates'

export interface ItemType {
  /** Where its details stand. Where the row is gone, or belongs to another job, there is nothing to send. */
  details?: TableName & `queue_${string}`
  /** It waits until the server knows its job. */
  namesJob?: true
  handle: (item: QueuedItem) => Promise<Outcome>
  /** What the log is told when the handler fails by a fault of its own. */
  failed: string | ((item: QueuedItem) => string)
}

const later = async () => keep

export const itemTypes: Record<QueueItemType, ItemType> = {
  PendingNewJob: { handle: ProcessPendingNewJob, failed: 'Failed to process new job' },
  status: { details: 'queue_statusupdates', namesJob: true, handle: UploadStatusUpdate, failed: 'Failed to begin processing status update' },
  pause: {
    details: 'queue_jobs', namesJob: true, handle: item => UploadQueuedJob(item, false),
    failed: 'Failed to begin processing paused job upload',
  },
  complete: {
    details: 'queue_jobs', namesJob: true, handle: item => UploadQueuedJob(item, true),
    failed: 'Failed to begin processing completed job upload',
  },
  cancel: {
    details: 'queue_cancellations', namesJob: true, handle: ProcessCancelJobUpdate,
    failed: 'Failed to begin processing job cancellation',
  },
  axleconfig: { details: 'queue_axleconfigs', handle: UploadAxleConfigChanges, failed: 'Failed to begin processing axle config upload' },
  fitterStatus: { namesJob: true, handle: ProcessFitterStatusUpdate, failed: 'Failed to process fitter status update' },
  /** Stay until movements are replayed to the warehouse. */
  LiveStockTransaction: { handle: later, failed: 'Failed to process livestock transaction' },
  riskAssessmentAnswers: { namesJob: true, handle: ProcessRiskAssessmentAnswers, failed: 'Failed to process Risk Assessment Answers' },
  SetInspectionAuditId: {
    namesJob: true, handle: ProcessNewInspectionAuditId,
    failed: ({ jobid }) => `Failed to process new audit parent id for inspection job ${jobid}`,
  },
}
