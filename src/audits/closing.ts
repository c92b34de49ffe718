import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { isSet } from '@/database/text'
import { UpdateJobLocalCopy, UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { AddCancelledJobToUploadQueue } from '@/upload/cancellations'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { forgetAddedVehicles } from './addedVehicles'
import { CheckForChildJobs, isInspected, isSent, type AuditChildJob } from './inspections'

interface Way {
  close: (jobId: string, tx: Queries) => Promise<unknown>
  done: string
  file: string
  /** The location and the first word of the log entries for an inspection and for the audit. */
  told: [inspection: [string, string], audit: [string, string]]
}

/** Audits have no stock, so the warehouse is not told: hence the empty settings. */
async function finish(jobId: string, isComplete: boolean, tx: Queries) {
  await UpdateJobLocalCopy(jobId, isComplete, {}, tx)
  await AddJobToUploadQueue(jobId, isComplete, tx)
}

/** Queues what was recorded, and then the cancellation: the server is to have the work all the same. */
export async function cancelAuditJob(jobId: string, tx: Queries) {
  await finish(jobId, false, tx)
  await AddCancelledJobToUploadQueue(jobId, tx)
  await UpdateJobStatus_ForJobId(jobId, JobStatus.Cancelled, tx)
}

const pause: Way = {
  close: (jobId, tx) => finish(jobId, false, tx),
  done: 'Paused',
  file: 'fleetauditmain',
  told: [
    ['modal_areyousure_savprogress confirm', 'Fleet Inspection'],
    ['modal_areyousure_pause confirm', 'Fleet Inspection'],
  ],
}
const complete: Way = {
  close: (jobId, tx) => finish(jobId, true, tx),
  done: 'Completed',
  file: 'fleetauditmain',
  told: [
    ['modal_areyousure_complete confirm', 'Fleet Audit'],
    ['modal_areyousure_complete confirm', 'Fleet Audit'],
  ],
}
const cancel: Way = {
  close: cancelAuditJob,
  done: 'Cancelled',
  file: 'fleetaudithome',
  told: [
    ['modal_areyousure_cancel confirm', 'Audit Child'],
    ['modal_areyousure_cancel confirm', 'Fleet Inspection'],
  ],
}

/** Queues the inspections before their audit, since the server needs them first. */
async function closeAll(
  inspections: readonly AuditChildJob[],
  audit: AuditChildJob | null,
  { close, done, file, told }: Way,
  tx: Queries,
) {
  for (const job of audit ? [...inspections, audit] : inspections) {
    await close(job.id, tx)
    const [location, details] = told[job === audit ? 1 : 0]
    whenCommitted(
      () => void logInfo({ file, location, description: `${done} job ${job.id} (awaiting upload)`, details }),
    )
  }
}

/** The office has cancelled the audit, and it is no longer on the device. */
type Gone = 'gone'

export const pauseAudit = (auditId: string, on: Queries = database): Promise<Gone | null> =>
  transaction(async tx => {
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    if (!audit) return 'gone'
    await closeAll(
      inspections.filter(inspection => !isSent(inspection)),
      audit,
      pause,
      tx,
    )
    return null
  }, on)

/** Why an audit can't be completed yet. */
type AuditRefusal = 'notSigned' | 'notAllInspected' | 'noneInspected'

export const completeAudit = (auditId: string, on: Queries = database): Promise<Gone | AuditRefusal | null> =>
  transaction(async tx => {
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    if (!audit) return 'gone'
    if (!audit.signaturestimestamp || !isSet(audit.fittersignatureimage)) return 'notSigned'
    if (!inspections.every(isInspected)) return 'notAllInspected'
    if (!inspections.length) return 'noneInspected'
    await closeAll(
      inspections.filter(inspection => !isSent(inspection)),
      audit,
      complete,
      tx,
    )
    whenCommitted(() => forgetAddedVehicles(audit.id))
    return null
  }, on)

/** Cancels an audit with all its inspections, even where the device has only these. */
export const cancelAudit = (auditId: string, on: Queries = database) =>
  transaction(async tx => {
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    await closeAll(inspections, audit, cancel, tx)
    whenCommitted(() => forgetAddedVehicles(audit?.id ?? auditId))
  }, on)
