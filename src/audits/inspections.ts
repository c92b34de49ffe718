import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, one } from '@/database/query'
import { decodeText, isSet, wholeNumber } from '@/database/text'
import { AddQueueItem } from '@/upload/queue'
import type { TabletVehicleRecord } from '@/vehicles/cache'

const notRead = failure('CheckForChildJobs', 'Failed to read the inspections of an audit', 203, 'fleetauditmain')
const notLinked = failure(
  'CheckInspectionParentIds',
  'Failed to link inspections to their audit',
  202,
  'fleetauditmain',
)

/**
 * Inspections name an audit that was made here by its temporary id. Once the audit has an id of the server, this gives
 * it to them, and queues what tells the server to which audit they belong. Before that it changes nothing.
 */
async function CheckInspectionParentIds(auditId: string, tx: Queries) {
  const temporaryId = tx
    .selectFrom('jobs as audit')
    .select('audit.batchnumber')
    .where('audit.id', '=', auditId)
    .where('audit.batchnumber', 'not in', ['', 'null', 'NULL'])
  const linked = await all(
    tx
      .updateTable('jobs')
      .set({ parentjobid: auditId })
      .where('jobtypeid', '=', JobType.FleetInspection)
      .where('parentjobid', '=', temporaryId)
      .returning(['id', 'vehicleid']),
    notLinked,
  )
  if (!linked.length) return
  const queued = await all(
    tx.selectFrom('uploadqueue').select('jobid').where('type', '=', 'SetInspectionAuditId'),
    notLinked,
  )
  for (const { id, vehicleid } of linked) {
    if (queued.some(({ jobid }) => jobid === id)) continue
    await AddQueueItem({ type: 'SetInspectionAuditId', jobId: id, vehicleId: String(vehicleid), itemId: null }, tx)
  }
}

/**
 * Gives an audit and its inspections that are not cancelled, the oldest first. The audit is null where the device does
 * not have it.
 */
export const CheckForChildJobs = (auditId: string, on: Queries = database) =>
  transaction(async tx => {
    // The audit can have got another id since the caller read it.
    const audit = await one(
      tx.selectFrom('jobs').selectAll().where('id', '=', auditId).where('jobtypeid', '=', JobType.FleetAudit),
      notRead,
    )
    if (audit) await CheckInspectionParentIds(audit.id, tx)
    const inspections = await all(
      tx
        .selectFrom('jobs')
        .selectAll()
        .where('parentjobid', '=', audit?.id ?? auditId)
        .where('jobtypeid', '=', JobType.FleetInspection)
        .where(job => job.or([job('status', 'is', null), job('status', '!=', JobStatus.Cancelled)]))
        .orderBy(sql`rowid`),
      notRead,
    )
    return { audit, inspections }
  }, on)

export type AuditChildJob = Awaited<ReturnType<typeof CheckForChildJobs>>['inspections'][number]

/** It was completed with its audit, so nobody can change it any more. */
export const isSent = ({ status }: AuditChildJob) => status === JobStatus.Completed || status === JobStatus.Sent

export const isInspected = (inspection: AuditChildJob) =>
  isSent(inspection) || inspection.quickinspectcomplete === 'true' || inspection.fullinspectcomplete === 'true'

/** The fitter can go on with unfinished inspections, and with those that the server has refused. */
export const canResume = (inspection: AuditChildJob) =>
  !isInspected(inspection) || (!isSent(inspection) && inspection.paused === 'true')

/** Makes a vehicle of what an inspection says about it, for vehicles that the device does not have. */
export const vehicleByInspection = ({
  vehicleid,
  vehiclevrm,
  fleetid,
  osvaxleconfig,
}: AuditChildJob): TabletVehicleRecord => ({
  id: String(vehicleid),
  vrm: isSet(vehiclevrm) ? decodeText(vehiclevrm!) : null,
  fleetid: wholeNumber(fleetid),
  osvaxleconfig,
  make: null,
  companyid: null,
  companyname: null,
  fleetnumber: null,
  mileage: null,
  istrailer: null,
  active: null,
  locationid: null,
  lastinspected: null,
})
