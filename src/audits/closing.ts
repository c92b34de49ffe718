import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { isSet } from '@/database/text'
import { UpdateJobLocalCopy, UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { AddCancelledJobToUploadQueue } from '@/upload/cancellations'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { forgetAddedVehicles } from './addedVehicles'
import { CheckForChildJobs, isInspected, isSent, type AuditChildJob } from './inspections'

/** How the fitter leaves an audit, and how the log tells of it for each inspection and for the audit itself. */
interface Ending {
  close: (jobId: string, tx: Queries) => Promise<unknown>
  done: string
  file: string
  inspectionEntry: { location: string; details: string }
  auditEntry: { location: string; details: string }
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

const pause: Ending = {
  close: (jobId, tx) => finish(jobId, false, tx),
  done: 'Paused',
  file: 'fleetauditmain',
  inspectionEntry: { location: 'modal_areyousure_savprogress confirm', details: 'Fleet Inspection' },
  auditEntry: { location: 'modal_areyousure_pause confirm', details: 'Fleet Inspection' },
}
const complete: Ending = {
  close: (jobId, tx) => finish(jobId, true, tx),
  done: 'Completed',
  file: 'fleetauditmain',
  inspectionEntry: { location: 'modal_areyousure_complete confirm', details: 'Fleet Audit' },
  auditEntry: { location: 'modal_areyousure_complete confirm', details: 'Fleet Audit' },
}
const cancel: Ending = {
  close: cancelAuditJob,
  done: 'Cancelled',
  file: 'fleetaudithome',
  inspectionEntry: { location: 'modal_areyousure_cancel confirm', details: 'Audit Child' },
  auditEntry: { location: 'modal_areyousure_cancel confirm', details: 'Fleet Inspection' },
}

/** Queues the inspections before their audit, since the server needs them first. */
async function closeAll(
  inspections: readonly AuditChildJob[],
  audit: AuditChildJob | null,
  { close, done, file, inspectionEntry, auditEntry }: Ending,
  tx: Queries,
) {
  for (const job of audit ? [...inspections, audit] : inspections) {
    await close(job.id, tx)
    const entry = job === audit ? auditEntry : inspectionEntry
    whenCommitted(() => void logInfo({ file, ...entry, description: `${done} job ${job.id} (awaiting upload)` }))
  }
}

/** The office has cancelled the audit, and it is no longer on the device. */
type Gone = 'gone'

export const pauseAudit = (auditId: string, on: Queries = database): Promise<Gone | null> =>
  transaction(async tx => {
    const { audit, inspections } = await CheckForChildJobs(auditId, tx)
    if (!audit) return 'gone'
    const unsent = inspections.filter(inspection => !isSent(inspection))
    await closeAll(unsent, audit, pause, tx)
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
    const unsent = inspections.filter(inspection => !isSent(inspection))
    await closeAll(unsent, audit, complete, tx)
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
