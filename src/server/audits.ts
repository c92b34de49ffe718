import { endpoint, listOf } from './endpoint'
import { linkToParent, newJobFields, type JobListRecord, type NewJob, type NewJobReply } from './jobs'
import type { Field } from './transport'

export interface FleetAuditJobRecord extends JobListRecord {
  vehicleId: number
  InspectionLocationId: number
}

interface Audits {
  parents: FleetAuditJobRecord[]
  all: FleetAuditJobRecord[]
}

const Audit = 4
const ToDo = 1
const Paused = 9

const initiate = endpoint<NewJobReply | 0, [job: NewJob, locationId: Field]>(
  '/TabletAPI/InitiateTabletFleetAudit',
  ['fleetauditmain', 'InitiateTabletFleetAudit'],
  { fields: (job, locationId) => newJobFields(job, { InspectionLocationId: locationId }) },
)

export const InitiateTabletFleetAudit = async (job: NewJob, locationId: Field) => linkToParent(await initiate(job, locationId), job)

const audits = <Answer>(location: string, take: (jobs: FleetAuditJobRecord[]) => Answer) =>
  endpoint<Answer>('/TabletAPI/GetAllFleetAuditJobs_ForFitter', ['apicommon', location], {
    take: (jobs: FleetAuditJobRecord[]) => take(listOf(jobs)),
  })

function inStatus(jobs: FleetAuditJobRecord[], status: number): Audits {
  const all = jobs.filter(({ jobStatusId }) => Number(jobStatusId) === status)
  return { all, parents: all.filter(({ jobTypeId }) => Number(jobTypeId) === Audit) }
}

export const GetKorvelPausedFleetAuditJobs = audits('GetAllFleetInspectionJobs', jobs => ({
  paused: inStatus(jobs, Paused),
  toDo: inStatus(jobs, ToDo),
}))
export const GetAllFleetAudits = audits('GetAllFleetAudits', jobs => jobs)
export const GetAllFleetAuditsToDo = audits('GetAllFleetAuditsToDo', jobs => inStatus(jobs, ToDo))

export const GetAllFleetAuditJobs_Count = endpoint<number>(
  '/KorvelAPI/GetAllFleetAuditJobs_COUNT',
  ['apicommon', 'GetAllFleetAuditJobs_COUNT'],
)
