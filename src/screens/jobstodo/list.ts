import { GenerateDisplayDate, GenerateDisplayTime } from '@/device/clock'
import { device } from '@/device/stores'
import { database, transaction } from '@/database/connection'
import { JobStatus, JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded } from '@/database/query'
import { isSet } from '@/database/text'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import { countsAsAccepted, isHis, isToDo, isUnfinished } from '@/jobs/lists'
import { GetListOfJobIds_ForListOfStatusIds, GetListOfJobIdsForPendingStatusUpdate_ForStatusId } from '@/jobs/lookups'
import { forgetRecalledJobs, readSentJobs, reopenJobs } from '@/jobs/serversLists'
import { GetJobTypeDisplayName_All } from '@/reference/jobTypes'
import type { CompanySettings } from '@/server/companySettings'
import { isServerThere } from '@/server/connection'
import { nullIfFailed } from '@/server/failures'
import { LoadJobsToDo, serverTime, type AvailableJobRecord } from '@/server/jobs'

export interface ToDoJob {
  jobId: string
  /** The company's own number, or the server's if the company has none. */
  companyJobId: string
  jobTypeId: number
  type: string
  location: string
  contact: string
  phone: string
  /** The number that a tap dials. Empty without a number. */
  dials: string
  scheduled: string
  /** When the vehicle is free for the work, as "(07:00 - 18:30)". Mostly empty. */
  available: string
  details: string
  isAccepted: boolean
  /** The fitter has told when he expects to be done. */
  hasEstimate: boolean
}

export interface ToDoList {
  jobs: ToDoJob[]
  /** These can include jobs that the server does not list. */
  acceptedJobs: string[]
  isOnline: boolean
}

/** Gives only digits and "+". A number without a country code is taken for a British one. */
export function PreparePhoneNumber(phone: string): string {
  const number = phone.replace(/[^\d+]/g, '')
  if (!number || number.startsWith('+')) return number
  return number.startsWith('00') ? `+${number.slice(2)}` : `+44${number.replace(/^0/, '')}`
}

/** A job as the server lists it, except for its ids and its date. */
type ListedJob = Omit<AvailableJobRecord, 'jobId' | 'companyJobId' | 'vehicleId' | 'scheduledDate' | 'jobStatusId'> & {
  jobId: string
  companyJobId: string | number | null
  /** In milliseconds. */
  scheduled: number | null
}

function availabilityOf({ vehicleAvailableStart, vehicleAvailableEnd }: ListedJob): string {
  const [start, end] = [vehicleAvailableStart, vehicleAvailableEnd].map(GenerateDisplayTime)
  return start === -1 || end === -1 || start === end ? '' : `(${start} - ${end})`
}

async function readJobsWithEstimate() {
  const estimates = await all(
    database.selectFrom('cache_statusupdates').select('jobId').where('statusId', '=', JobStatus.EstimatedCompletion),
    failure(
      'FindExistingEstimatedCompletionStatus',
      'Failed to find estimated completion status updates',
      203,
      'jobstodo',
    ),
  )
  return estimates.map(({ jobId }) => jobId)
}

async function buildRows(jobs: readonly ListedJob[], acceptedJobs: readonly string[]): Promise<ToDoJob[]> {
  const types = await GetJobTypeDisplayName_All()
  const jobsWithEstimate = await readJobsWithEstimate()
  return jobs.map(job => {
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
      available: availabilityOf(job),
      details: job.additionalDetails ?? '',
      isAccepted: acceptedJobs.includes(job.jobId),
      hasEstimate: jobsWithEstimate.includes(job.jobId),
    }
  })
}

/** Lists all accepted jobs that the device has, of any type. */
async function readOfflineList(): Promise<ToDoList> {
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
  return { jobs: await buildRows(listed, acceptedJobs), acceptedJobs, isOnline: false }
}

const ended: readonly (number | null)[] = [JobStatus.Completed, JobStatus.Cancelled]

/** Gives the fitter's jobs. One that another fitter has ended on this device counts too, until the server knows that. */
const readJobsOnDevice = () =>
  all(
    database
      .selectFrom('jobs')
      .select(['id', 'status', 'jobtypeid', isToDo().as('isToDo'), isUnfinished.as('isUnfinished')])
      .where(job => job.or([isHis(), job('status', 'in', ended)])),
    failure('PopulateToDoList', 'Failed to read the jobs held', 203, 'jobstodo'),
  )

type JobOnDevice = Awaited<ReturnType<typeof readJobsOnDevice>>[number]

const isOfAudit = ({ jobtypeid }: JobOnDevice) =>
  jobtypeid === null || jobtypeid === JobType.FleetAudit || jobtypeid === JobType.FleetInspection

const pausedOrSent: readonly (number | null)[] = [JobStatus.Paused, JobStatus.Sent]
const ordinaryTypes: readonly (number | null)[] = [JobType.Breakdown, JobType.ScheduledWork, JobType.SupplyOnly]

/**
 * Tells whether the fitter has begun or ended the job on this device. The server may not know that yet and still list
 * the job.
 */
const isBegunOrEnded = ({ status, jobtypeid, isUnfinished }: JobOnDevice) =>
  isUnfinished || ended.includes(status) || (pausedOrSent.includes(status) && ordinaryTypes.includes(jobtypeid))

/**
 * Deletes the jobs that were accepted before the server was asked and are no longer the fitter's. Only audits and
 * inspections can be among them: `acceptedJobs` has every other accepted job of the device.
 */
async function CheckForRecalledJobs(
  jobsOnDevice: readonly JobOnDevice[],
  acceptedBefore: readonly string[],
  acceptedJobs: readonly string[],
) {
  const recalled = jobsOnDevice
    .filter(job => job.status === JobStatus.Accepted && !job.isUnfinished)
    .filter(({ id }) => acceptedBefore.includes(id) && !acceptedJobs.includes(id))
  if (!recalled.length) return
  await transaction(async tx => {
    for (const { id } of recalled) await DeleteJob_ForJobId(id, tx)
  })
}

/** The server has yet to hear of the acceptances and rejections that wait. */
const readFittersAnswers = async () => ({
  accepted: await GetListOfJobIds_ForListOfStatusIds([JobStatus.Accepted]),
  waitingAcceptances: await GetListOfJobIdsForPendingStatusUpdate_ForStatusId(JobStatus.Accepted),
  waitingRejections: await GetListOfJobIdsForPendingStatusUpdate_ForStatusId(JobStatus.Rejected),
})

async function buildOnlineList(
  available: readonly AvailableJobRecord[],
  answersBefore: Awaited<ReturnType<typeof readFittersAnswers>>,
): Promise<ToDoList> {
  const acceptedOnServer = available
    .filter(({ jobStatusId }) => countsAsAccepted(jobStatusId))
    .map(({ jobId }) => String(jobId))
  const jobsOnDevice = await readJobsOnDevice()
  const acceptedOnDevice = jobsOnDevice
    .filter(job => job.isToDo && (!isOfAudit(job) || answersBefore.waitingAcceptances.includes(job.id)))
    .map(({ id }) => id)
  const begunOrEnded = jobsOnDevice.filter(isBegunOrEnded).map(({ id }) => id)
  const hidden = [...answersBefore.waitingRejections, ...begunOrEnded]
  // The warehouse has refused these jobs to the fitter. If the server still lists one for him, he can accept it again.
  const refused = jobsOnDevice.filter(({ status }) => status === JobStatus.Rejected).map(({ id }) => id)
  const accepted = new Set([...acceptedOnDevice, ...acceptedOnServer])
  const acceptedJobs = [...accepted].filter(id => !refused.includes(id))
  await CheckForRecalledJobs(jobsOnDevice, answersBefore.accepted, acceptedJobs)
  const listed = available
    .filter(({ jobId }) => !hidden.includes(String(jobId)))
    .map(job => ({ ...job, jobId: String(job.jobId), scheduled: serverTime(job.scheduledDate) }))
  return { jobs: await buildRows(listed, acceptedJobs), acceptedJobs, isOnline: true }
}

/** Gives the server's list, or the device's where the server can't be asked. */
export async function PopulateToDoList(): Promise<ToDoList> {
  if (!(await isServerThere())) return readOfflineList()
  // The answers that wait have to be read before the server makes its list. One that is sent while it does so would
  // otherwise be missing from both.
  const answersBefore = await readFittersAnswers()
  const sentBefore = await readSentJobs()
  const available = await nullIfFailed(LoadJobsToDo())
  if (!available) return readOfflineList()
  await reopenJobs(available, sentBefore)
  await forgetRecalledJobs(available.map(({ jobId }) => String(jobId)))
  return buildOnlineList(available, answersBefore)
}

/** With fitter statuses a job can't start before the fitter has told when he expects to be done. */
export const canStart = ({ isAccepted, hasEstimate }: ToDoJob, { AdditionalStatusUpdates }: CompanySettings) =>
  AdditionalStatusUpdates ? hasEstimate : isAccepted

/** Marks a job as accepted until the list is read again. */
export function showAccepted({ jobs, acceptedJobs }: ToDoList, jobId: string) {
  if (!acceptedJobs.includes(jobId)) acceptedJobs.push(jobId)
  device.set('acceptedjobs', acceptedJobs.join(','))
  for (const job of jobs) if (job.jobId === jobId) job.isAccepted = true
}

/** Call it for a job that is rejected or no longer the fitter's. */
export function removeRow(list: ToDoList, jobId: string) {
  list.jobs = list.jobs.filter(job => job.jobId !== jobId)
}
