import { GenerateDisplayDate, GenerateDisplayTime } from '@/device/clock'
import { device } from '@/device/stores'
import { database, transaction } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded } from '@/database/query'
import { isSet } from '@/database/text'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { countsAsAccepted, isCutShort, isToDo } from '@/jobs/lists'
import { GetListOfJobIds_ForListOfStatusIds, GetListOfJobIdsForPendingStatusUpdate_ForStatusId } from '@/jobs/lookups'
import { GetJobTypeDisplayName_All } from '@/reference/jobTypes'
import type { CompanySettings } from '@/server/companySettings'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { LoadJobsToDo, serverTime, type AvailableJobRecord } from '@/server/jobs'

export interface ToDoJob {
  jobId: string
  /** The company's own number; the server's where it has none. */
  companyJobId: string
  jobTypeId: number
  type: string
  location: string
  contact: string
  phone: string
  /** What the telephone's link dials; empty without a number. */
  dials: string
  scheduled: string
  /** When the vehicle can be had, as "(07:00 - 18:30)"; mostly empty. */
  available: string
  details: string
  isAccepted: boolean
  /** The fitter has said when he will be done. */
  hasEstimate: boolean
}

export interface ToDoList {
  jobs: ToDoJob[]
  /** Also those that the server does not list. */
  acceptedJobs: string[]
  isOnline: boolean
}

/** Of its digits and "+" alone. A number without its country is British. */
export function PreparePhoneNumber(phone: string): string {
  const number = phone.replace(/[^\d+]/g, '')
  if (!number || number.startsWith('+')) return number
  return number.startsWith('00') ? `+${number.slice(2)}` : `+44${number.replace(/^0/, '')}`
}

/** As the server lists a job, but for the date. */
type Listed = Omit<AvailableJobRecord, 'jobId' | 'companyJobId' | 'vehicleId' | 'scheduledDate' | 'jobStatusId'> & {
  jobId: string
  companyJobId: string | number | null
  /** In milliseconds. */
  scheduled: number | null
}

function availability({ vehicleAvailableStart, vehicleAvailableEnd }: Listed) {
  const [start, end] = [vehicleAvailableStart, vehicleAvailableEnd].map(GenerateDisplayTime)
  return start === -1 || end === -1 || start === end ? '' : `(${start} - ${end})`
}

const jobsWithEstimate = async () =>
  (
    await all(
      database.selectFrom('cache_statusupdates').select('jobId').where('statusId', '=', JobStatus.EstimatedCompletion),
      failure(
        'FindExistingEstimatedCompletionStatus',
        'Failed to find estimated completion status updates',
        203,
        'jobstodo',
      ),
    )
  ).map(({ jobId }) => jobId)

async function rowsOf(listed: readonly Listed[], acceptedJobs: readonly string[]): Promise<ToDoJob[]> {
  const types = await GetJobTypeDisplayName_All()
  const estimated = await jobsWithEstimate()
  return listed.map(job => {
    const date = GenerateDisplayDate(job.scheduled)
    return {
      jobId: job.jobId,
      companyJobId: isSet(job.companyJobId) ? String(job.companyJobId) : job.jobId,
      jobTypeId: job.jobTypeId,
      type: types.get(job.jobTypeId) ?? '',
      location: job.location ?? '',
      contact: job.driverName ?? '',
      phone: job.driverTelephone ?? '',
      dials: PreparePhoneNumber(job.driverTelephone ?? ''),
      scheduled: date === -1 ? 'Not Specified' : date,
      available: availability(job),
      details: job.additionalDetails ?? '',
      isAccepted: acceptedJobs.includes(job.jobId),
      hasEstimate: estimated.includes(job.jobId),
    }
  })
}

/** What the device holds: every accepted job, of any type. */
async function offlineList(): Promise<ToDoList> {
  const jobs = await allDecoded(
    database
      .selectFrom('jobs')
      .select([
        'id',
        'companyjobid',
        'jobtypeid',
        'location',
        'drivername',
        'drivertelephone',
        'additionaldetails',
        'scheduleddate',
      ])
      .where(isToDo),
    {
      ...failure('PopulateToDoList', 'Failed to read accepted job details', 203, 'jobstodo'),
      alert: 'Failed to read accepted job details from database',
    },
  )
  const acceptedJobs = jobs.map(({ id }) => id)
  const listed = jobs.map(job => ({
    jobId: job.id,
    companyJobId: job.companyjobid,
    jobTypeId: job.jobtypeid!,
    location: job.location,
    driverName: job.drivername,
    driverTelephone: job.drivertelephone,
    additionalDetails: job.additionaldetails,
    scheduled: job.scheduleddate,
    vehicleAvailableStart: null,
    vehicleAvailableEnd: null,
  }))
  return { jobs: await rowsOf(listed, acceptedJobs), acceptedJobs, isOnline: false }
}

const heldJobs = () =>
  all(
    database.selectFrom('jobs').select(['id', 'status', 'jobtypeid', isToDo.as('isToDo'), isCutShort.as('isCutShort')]),
    failure('PopulateToDoList', 'Failed to read the jobs held', 203, 'jobstodo'),
  )

type Held = Awaited<ReturnType<typeof heldJobs>>[number]

const isOfAudit = ({ jobtypeid }: Held) =>
  jobtypeid === null || jobtypeid === JobType.FleetAudit || jobtypeid === JobType.FleetInspection

const left = [JobStatus.Paused, JobStatus.Sent] as const
/** The server has yet to hear of it. */
const ended = [JobStatus.Completed, JobStatus.Cancelled] as const
const ordinary = [JobType.Breakdown, JobType.ScheduledWork, JobType.SupplyOnly] as const
const among = (list: readonly number[], value: number | null) => list.includes(value!)

/** Begun here, or done with: whatever the server says, it waits for the fitter no more, or on another list. */
const isInHand = ({ status, jobtypeid, isCutShort }: Held) =>
  isCutShort || among(ended, status) || (among(left, status) && among(ordinary, jobtypeid))

/** Audits and inspections that the fitter had accepted before the server was asked, and that are no longer his. */
async function CheckForRecalledJobs(
  held: readonly Held[],
  acceptedBefore: readonly string[],
  acceptedJobs: readonly string[],
) {
  const recalled = held
    .filter(job => job.status === JobStatus.Accepted && !job.isCutShort)
    .filter(({ id }) => acceptedBefore.includes(id) && !acceptedJobs.includes(id))
  if (!recalled.length) return
  await transaction(async tx => {
    for (const { id } of recalled) await DeleteJob_ForJobId(id, tx)
  })
}

/**
 * The jobs that are accepted, and those of which the server has yet to hear that they are, or that they are rejected.
 */
const knownJobs = async () => ({
  held: await GetListOfJobIds_ForListOfStatusIds([JobStatus.Accepted]),
  accepted: await GetListOfJobIdsForPendingStatusUpdate_ForStatusId(JobStatus.Accepted),
  rejected: await GetListOfJobIdsForPendingStatusUpdate_ForStatusId(JobStatus.Rejected),
})

async function onlineList(
  available: readonly AvailableJobRecord[],
  before: Awaited<ReturnType<typeof knownJobs>>,
): Promise<ToDoList> {
  const acceptedOnServer = available
    .filter(({ jobStatusId }) => countsAsAccepted(jobStatusId))
    .map(({ jobId }) => String(jobId))
  const held = await heldJobs()
  const acceptedHere = held
    .filter(job => job.isToDo && (!isOfAudit(job) || before.accepted.includes(job.id)))
    .map(({ id }) => id)
  const hidden = [...before.rejected, ...held.filter(isInHand).map(({ id }) => id)]
  // The warehouse has said that it is not his. The server gives it to him all the same: he can accept it again.
  const refused = held.filter(({ status }) => status === JobStatus.Rejected).map(({ id }) => id)
  const acceptedJobs = [...new Set([...acceptedHere, ...acceptedOnServer])].filter(id => !refused.includes(id))
  await CheckForRecalledJobs(held, before.held, acceptedJobs)
  const listed = available
    .filter(({ jobId }) => !hidden.includes(String(jobId)))
    .map(job => ({ ...job, jobId: String(job.jobId), scheduled: serverTime(job.scheduledDate) }))
  return { jobs: await rowsOf(listed, acceptedJobs), acceptedJobs, isOnline: true }
}

/** The server's list, or the device's where the server can't be asked. */
export async function PopulateToDoList(): Promise<ToDoList> {
  if (!(await isServerThere())) return offlineList()
  // Before the server makes its list: it can hear of them meanwhile.
  const before = await knownJobs()
  const available = await nullIfFailed(LoadJobsToDo())
  return available ? onlineList(available, before) : offlineList()
}

/** With fitter statuses a job starts once its estimated completion has been told. */
export const canStart = ({ isAccepted, hasEstimate }: ToDoJob, { AdditionalStatusUpdates }: CompanySettings) =>
  AdditionalStatusUpdates ? hasEstimate : isAccepted

/** After an acceptance, until the list is filled again. */
export function showAccepted({ jobs, acceptedJobs }: ToDoList, jobId: string) {
  if (!acceptedJobs.includes(jobId)) acceptedJobs.push(jobId)
  device.set('acceptedjobs', acceptedJobs.join(','))
  for (const job of jobs) if (job.jobId === jobId) job.isAccepted = true
}

/** Of a job that is rejected, or no longer the fitter's. */
export function removeRow(list: ToDoList, jobId: string) {
  list.jobs = list.jobs.filter(job => job.jobId !== jobId)
}
