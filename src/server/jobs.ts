import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { JobType } from '@/database/kinds'
import { logInfo } from '@/database/log'
import { isServerId } from '@/database/text'
import { isServerThere } from './connection'
import { endpoint, listOf, recordOf } from './endpoint'
import { CallFailed } from './failures'
import { callServer, type Call, type Field, type Fields } from './transport'

/** What every list of jobs has. */
interface JobListRecord {
  jobId: number
  jobTypeId: number
  jobStatusId: number
}

/** A job that waits for the fitter, whether he has accepted it or not. */
export interface AvailableJobRecord extends JobListRecord {
  companyJobId: number | null
  vehicleId: number | null
  location: string | null
  driverName: string | null
  driverTelephone: string | null
  additionalDetails: string | null
  scheduledDate: string | null
  /** Unlike the other dates it is in local time. */
  vehicleAvailableStart: string | null
  vehicleAvailableEnd: string | null
}

interface OnHoldJobRecord extends JobListRecord {
  companyJobId?: number | null
  fleetName: string | null
  vehicleVRM: string | null
  lastModifiedDate: string | null
}

/**
 * For "no date" the server sends the first day of the calendar, and devices have stored it so. Any time before 1970
 * gives null.
 */
export const timeOrNull = (time: number | null) => (time !== null && time > 0 ? time : null)

/**
 * Reads a date of the server as milliseconds. It is in UTC even where it names no zone. Null means no date, NaN one
 * that can't be read.
 */
export function serverTime(date: string | null | undefined): number | null {
  if (!date) return null
  const isWithoutZone = /^[\d-]+T[\d:.]+$/.test(date)
  const time = new Date(isWithoutZone ? `${date}Z` : date).getTime()
  return Number.isNaN(time) ? time : timeOrNull(time)
}

/** A whole job. Its dates are ISO texts unless it says otherwise. */
export interface ServerJobRecord extends JobListRecord {
  companyJobId: number | null
  fleetId: number
  fleetName: string | null
  vehicleId: number
  vehicleVRM: string | null
  recordedDistanceCovered: number | null
  mileageNotAvailable: boolean
  location: string | null
  driverName: string | null
  driverTelephone: string | null
  scheduledDate: string | null
  lastModifiedDate: string | null
  startedDate: string | Date | null
  TabletInitiatedJob: boolean
  rates_DayRate: boolean
  rates_NightRate: boolean
  rates_AdminFree: boolean
  rates_SiteCharge: boolean
  orderNumber: string | null
  thirdPartyReference: string | null
  externalJobId: string | null
  additionalDetails: string | null
  signature_FitterName: string | null
  signatureImage_Fitter: string | null
  signature_DriverName: string | null
  signatureImage_Driver: string | null
  signature_DriverNotAvailable: boolean
  signature_CustomerRole: string | null
  signature_Timestamp: string | null
  certifiedGoods: boolean
  /** -1 where there is none. */
  InspectionLocationId: number | null
  /** 0 where there is none. */
  referralParentJobId: number | null
  TyreReport: boolean
  torqueTagNumber: string | null
  torqueWrenchNumber: string | null
  workItemList: ServerWorkItemRecord[] | null
}

export interface ServerWorkItemRecord {
  WorkItemId: number
  /** 0 for the first item of a wheel. */
  ParentWorkItemId: number | null
  IsParent: boolean
  WorkItemTypeId: number
  JobId: number
  WheelPosition: string | null
  SwapFromPosition: string | null
  /** The names of the ids above. */
  WorkItemType_Display: string | null
  TyreSize_Display: string | null
  TyreBrand_Display: string | null
  TyrePattern_Display: string | null
  /** The text of the reason, not its id. */
  TyreRemovalReason: string | null
  AdditionalTyreRemovalReasons: string | null
  OtherTyreRemovalReason: string | null
  TyreBrandId: number | null
  TyrePatternId: number | null
  TyreSizeId: number | null
  IsNew: boolean
  IsRemould: boolean
  LoadSpeedIndex: string | null
  SpeedRating: string | null
  DotCode: string | null
  OtcReference: number | null
  TreadDepth_Outer: number | null
  TreadDepth_Middle: number | null
  TreadDepth_Inner: number | null
  TreadDepth_RegroovedTo: number | null
  Pressure: number | null
  TorquedTo: number | null
  Quantity: number | null
  Barcode: string | null
  SerialNumber: string | null
  CasingBarcode: string | null
  CasingDestinationId: number | null
  Comments: string | null
  WheelRemoved: boolean
  NoTyreRemoved: boolean
  /** In milliseconds. */
  CompletedDate: number | null
  TabletInitiated: boolean
}

export interface ServerPhotoRecord {
  PhotoId: number
  ImageType: string | null
  Timestamp: string | null
  ImageContent: string
}

/** The ids that the server has given to a job that was made on the device. */
export interface NewJobReply {
  KorvelUniqueJobId: number
  JobSeedId: number
  /** The server does not know yet to which audit the inspection belongs. */
  isUnlinked?: true
}

export interface NewJob {
  jobTypeId: number
  location: string
  fleetId: Field
  vehicleId: Field
  startedDate: string
  jobCompositeId: string
  parentjobid?: string | number | null
}

const idsAsTexts = (ids: number[] | null) => listOf(ids).map(String)
const withoutAudits = (jobs: OnHoldJobRecord[]) =>
  jobs.filter(({ jobTypeId }) => jobTypeId !== JobType.FleetAudit && jobTypeId !== JobType.FleetInspection)

const fetchJobDetails = endpoint<ServerJobRecord, [jobId: Field]>(
  '/TabletAPI/GetJobDetails_ForJobId',
  ['apicommon', 'TabletAPI/GetJobDetails_ForJobId'],
  { fields: jobId => ({ jobId }), take: recordOf<ServerJobRecord> },
)

const timesOfQuestions = new WeakMap<ServerJobRecord, number>()

/** When the server was asked for a record, by `performance.now()`. */
export const whenAsked = (job: ServerJobRecord) => timesOfQuestions.get(job)

export async function LoadJobDetails(jobId: Field): Promise<ServerJobRecord> {
  const asked = performance.now()
  const job = await fetchJobDetails(jobId)
  timesOfQuestions.set(job, asked)
  return job
}

export const LoadJobPhotos_ForJobId = endpoint<ServerPhotoRecord[], [jobId: Field]>(
  '/KorvelAPI/GetAllPhotos_ForJobId',
  ['apicommon', 'KorvelAPI/GetAllPhotos_ForJobId'],
  { fields: jobId => ({ jobId }), take: (answer: { Data: ServerPhotoRecord[] } | null) => listOf(answer?.Data) },
)

/** Gives the ids as texts, as the device stores them. */
export const GetNumberOfJobsOnHold = endpoint<string[]>(
  '/TabletAPI/GetAllJobIDsOfPausedJobs',
  ['home', 'GetNumberOfJobsToDo'],
  { take: idsAsTexts },
)

/** Fleet audits and their inspections are left out: they have lists of their own. */
export const LoadJobsOnHold = endpoint<OnHoldJobRecord[]>(
  '/TabletAPI/GetAllJobsOnHold_NoTyres_ForFitterId',
  ['jobsonhold', 'LoadJobsOnHold'],
  { take: (jobs: OnHoldJobRecord[]) => withoutAudits(listOf(jobs)) },
)

export const GetListOfAvailableJobIds = endpoint<string[], [showPaused: boolean]>(
  '/TabletAPI/GetCountOfAvailableJobs',
  ['apicommon', 'TabletAPI/GetCountOfAvailableJobs'],
  { fields: showPaused => ({ showPaused }), take: idsAsTexts },
)

export const LoadJobsToDo = endpoint<AvailableJobRecord[]>(
  '/TabletAPI/GetAvailableJobs_ForFitterId',
  ['jobstodo', 'LoadJobsToDo'],
  { fields: () => ({ showPaused: false }), take: listOf<AvailableJobRecord> },
)

/** Gives whether the server has accepted it. */
export const SetParentJobId = endpoint<boolean, [childJobId: Field, parentJobId: Field]>(
  '/KorvelAPI/SetParentJobId',
  ['apicommon', 'SetParentJobId'],
  {
    fields: (jobId, parentJobId) => ({ jobId, parentJobId }),
    take: (answer: unknown) => answer !== false && answer !== 0 && answer !== '',
  },
)

export const PushCancelJobUpdate = endpoint<unknown, [jobId: Field]>(
  '/KorvelAPI/CancelJob',
  ['jobstodo', 'UpdateJobStatus'],
  { fields: jobId => ({ jobId }) },
)

/** Gives a JSON text that maps the server's ids of the work items to the device's. */
export const CompleteOrPauseJob = (parts: Call['parts']) =>
  callServer<unknown>(
    { path: '/TabletAPI/CompleteOrPauseJob', form: 'multipart', parts },
    'backgroundupload',
    'PushJob',
  )

export const isJobAllocated = endpoint<boolean, [jobId: Field]>(
  '/KorvelAPI/JobAllocationCheck',
  ['apicommon', 'KorvelAPI/JobAllocationCheck'],
  { fields: jobId => ({ jobId, userId: null }), take: recordOf<boolean> },
)

/** Tells whether the job is still the fitter's. Without a connection it says yes. */
export async function CheckJobAllocation(jobId: Field): Promise<boolean> {
  return (await isServerThere()) ? isJobAllocated(jobId) : true
}

/**
 * Tells the server to which audit a new inspection belongs. Where that fails, or the audit has only a temporary id, the
 * inspection is made all the same, and `isUnlinked` says that the link is still to be sent.
 */
export async function linkToParent(
  reply: NewJobReply | 0,
  { jobTypeId, parentjobid }: NewJob,
): Promise<NewJobReply | 0> {
  if (!reply || jobTypeId !== JobType.FleetInspection) return reply
  try {
    if (isServerId(parentjobid) && (await SetParentJobId(reply.KorvelUniqueJobId, parentjobid))) return reply
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
  }
  return { ...reply, isUnlinked: true }
}

const logInitiation = (description: string, details: string) =>
  logInfo({
    file: 'jobcommon',
    location: 'InitiateTabletJob',
    description,
    details: `Time Stamp = ${localDateTimeText()}| Details = ${details}`,
  })

/** The fields of a request for a new job, with those that only its type has. */
export const newJobFields = (
  { jobTypeId, location, fleetId, vehicleId, startedDate, jobCompositeId }: NewJob,
  added: Fields,
): Fields => ({
  jobTypeId,
  location,
  fleetId,
  vehicleId,
  startedDate,
  jobCompositeId,
  ...added,
  tabletVersionNumberAtInitiation: device.get('app_version'),
})

const sendNewJob = endpoint<NewJobReply | 0, [job: NewJob, transactionCount: Field]>(
  '/TabletAPI/InitiateTabletJob',
  ['jobcommon', 'InitiateTabletJob'],
  {
    fields: (job, transactionCount) => newJobFields(job, { transactionCount }),
    failed: ({ request: { kind, status, statusText, responseText } }) => {
      const response = JSON.stringify({ status, statusText, responseText })
      return logInitiation(
        'Initiation of Job FAILED',
        `Response: ${response} | Status: ${kind} | Error Details: ${statusText}`,
      )
    },
  },
)

/** Has the server create a job that was made on the device. Gives 0 where it did not. */
export async function InitiateTabletJob(job: NewJob, transactionCount: Field = null): Promise<NewJobReply | 0> {
  const sentValues: [string, unknown][] = [
    ['Job Type ID', job.jobTypeId],
    ['Location', job.location],
    ['Fleet ID', job.fleetId],
    ['Vehicle ID', job.vehicleId],
    ['Started Date', job.startedDate],
    ['Job Composite ID', job.jobCompositeId],
    ['Parent Job ID', job.parentjobid],
    ['Transaction Count', transactionCount],
  ]
  const details = sentValues.map(([label, value]) => `${label}: ${String(value)}`).join(' | ')
  await logInitiation('Attempting to initiate tablet job.', `${details}.`)
  const reply = await sendNewJob(job, transactionCount)
  await logInitiation('Initiation of Tablet Job succeeded', `Data: ${JSON.stringify(reply)}`)
  return linkToParent(reply, job)
}
