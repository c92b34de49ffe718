import { sql, type SqlBool } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, one, run } from '@/database/query'
import type { QueueItemType } from '@/upload/queue'
import { dropCopies } from '@/upload/snapshots'

// An audit and its inspections end together: the audit goes to the server after them, it is on hold as long as one of
// them is open, and they are deleted together. The upload, the screens and the clean-up all ask here.

const failed = (location: string, description: string, code = 203) =>
  failure(location, description, code, 'fleetauditmain')

/** The inspection belongs to the audit. It can still name the audit by its temporary id. */
const isPair = sql<SqlBool>`(
  audit.jobtypeid = ${JobType.FleetAudit}
  and inspection.jobtypeid = ${JobType.FleetInspection}
  and inspection.parentjobid in (audit.id, audit.batchnumber)
  and inspection.parentjobid not in ('', 'null', 'NULL')
)`

/** Each audit on the device with each of its inspections. */
const selectPairs = (on: Queries) =>
  on.selectFrom('jobs as audit').innerJoin('jobs as inspection', join => join.on(isPair))

export async function readInspectionIds(auditIds: readonly string[], on: Queries = database): Promise<string[]> {
  const inspections = await all(
    selectPairs(on).where('audit.id', 'in', auditIds).select('inspection.id'),
    failed('readInspectionIds', 'Failed to read the inspections of audits'),
  )
  return inspections.map(({ id }) => id)
}

/** Gives the id of the inspection's audit, and an audit's own. Null for any other job. */
export async function readAuditId(jobId: string, tx: Queries): Promise<string | null> {
  const query = selectPairs(tx)
    .where(pair => pair.or([pair('inspection.id', '=', jobId), pair('audit.id', '=', jobId)]))
    .select('audit.id')
    .limit(1)
  const audit = await one(query, failed('readAuditId', `Failed to find the audit of job ${jobId}`))
  return audit?.id ?? null
}

/** True for an inspection whose audit the office has cancelled: the audit is no longer on the device. */
export async function hasLostAudit(jobId: string, on: Queries = database): Promise<boolean> {
  const query = on
    .selectFrom('jobs')
    .select('id')
    .where('id', '=', jobId)
    .where('jobtypeid', '=', JobType.FleetInspection)
    .where('id', 'not in', selectPairs(on).select('inspection.id'))
  const lost = await one(query, failed('hasLostAudit', `Failed to find the audit of inspection ${jobId}`))
  return lost !== null
}

const inspectionItems: QueueItemType[] = ['PendingNewJob', 'pause', 'complete', 'cancel']

/**
 * Tells whether the audit has to wait because something of its inspections is still to be sent. A cancelled audit does
 * not wait for inspections that the server has refused, nor for the links that tell whose they are.
 */
export async function isBehindInspections(auditId: string, isCancelled: boolean, on: Queries = database) {
  const waiting = selectPairs(on)
    .where('audit.id', '=', auditId)
    .innerJoin('uploadqueue as item', 'item.jobid', 'inspection.id')
    .select('item.id')
    .limit(1)
  const refused = on
    .selectFrom('uploadqueue')
    .select('jobid')
    .where('holdinqueue', '=', 'true')
    .where('jobid', 'is not', null)
  const blocking = isCancelled
    ? waiting.where('item.type', 'in', inspectionItems).where('inspection.id', 'not in', refused)
    : waiting.where('item.type', 'in', [...inspectionItems, 'SetInspectionAuditId'])
  const notFound = failed('isBehindInspections', `Failed to find what waits of the inspections of ${auditId}`)
  return (await one(blocking, notFound)) !== null
}

/**
 * Puts ended audits on hold again where one of their inspections is unfinished, or has work that the server lacks. The
 * fitter gets to an inspection only through its audit, and has to end both anew.
 */
export async function reopenAudits(tx: Queries) {
  const notReopened = failed('reopenAudits', 'Failed to reopen the audit of an open inspection', 202)
  const isOpen = sql<SqlBool>`(
    inspection.status is null or inspection.status = ${JobStatus.Paused} and inspection.synced = 'false'
  )`
  const reopened = await all(
    tx
      .updateTable('jobs')
      .set({ status: JobStatus.Paused, paused: 'true', synced: 'false' })
      .where('status', 'in', [JobStatus.Completed, JobStatus.Sent, JobStatus.Cancelled])
      .where('id', 'in', selectPairs(tx).where(isOpen).select('audit.id'))
      .returning('id'),
    notReopened,
  )
  for (const { id } of reopened) {
    await dropCopies(id, 'complete', notReopened, tx)
    await run(tx.deleteFrom('uploadqueue').where('jobid', '=', id).where('type', '=', 'cancel'), notReopened)
    await run(tx.deleteFrom('queue_cancellations').where('jobid', '=', id), notReopened)
  }
}

/**
 * For the clean-up of `jobs`: an inspection stays as long as its audit does, and an audit as long as something of its
 * inspections waits for upload.
 */
export const staysForOthers = sql<SqlBool>`exists (
  select 1 from jobs as audit join jobs as inspection on ${isPair}
  where inspection.id = jobs.id
    or audit.id = jobs.id and inspection.id in (select jobid from uploadqueue)
)`
