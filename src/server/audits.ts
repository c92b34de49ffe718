/*
 * Fetches the fitter's fleet audit jobs and sorts them for the screens that list them. The lists
 * share one request and differ only in what they take from its answer: all jobs, or those of one
 * status, each paired with the subset that are fleet audits themselves. The count comes from a
 * request of its own.
 */
import { JobStatus, JobType } from '@/database/kinds'
import { endpoint, listOf } from './endpoint'
import type { ServerJobRecord } from './jobs'

/** All of the job but its work items. */
export interface FleetAuditJobRecord extends ServerJobRecord {
  jobStatus_Display: string | null
}

export interface Audits {
  parents: FleetAuditJobRecord[]
  all: FleetAuditJobRecord[]
}

const auditsEndpoint = <Answer>(location: string, take: (jobs: FleetAuditJobRecord[]) => Answer) =>
  endpoint<Answer>('/TabletAPI/GetAllFleetAuditJobs_ForFitter', ['apicommon', location], {
    take: (jobs: FleetAuditJobRecord[]) => take(listOf(jobs)),
  })

/**
 * The type is turned into a number first, so that '5' and 5 compare alike. A fleet audit stands in
 * both lists.
 */
export const withParents = (all: FleetAuditJobRecord[]): Audits => ({
  all,
  parents: all.filter(({ jobTypeId }) => Number(jobTypeId) === JobType.FleetAudit),
})

const inStatus = (jobs: FleetAuditJobRecord[], status: number) =>
  withParents(jobs.filter(({ jobStatusId }) => Number(jobStatusId) === status))

export const GetKorvelPausedFleetAuditJobs = auditsEndpoint('GetAllFleetInspectionJobs', jobs => ({
  paused: inStatus(jobs, JobStatus.Paused),
  toDo: inStatus(jobs, JobStatus.ToDo),
}))
export const GetAllFleetAudits = auditsEndpoint('GetAllFleetAudits', jobs => jobs)
export const GetAllFleetAuditsToDo = auditsEndpoint('GetAllFleetAuditsToDo', jobs => inStatus(jobs, JobStatus.ToDo))

export const GetAllFleetAuditJobs_Count = endpoint<number>('/KorvelAPI/GetAllFleetAuditJobs_COUNT', [
  'apicommon',
  'GetAllFleetAuditJobs_COUNT',
])
