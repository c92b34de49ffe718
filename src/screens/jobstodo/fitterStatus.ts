import { database, transaction } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded } from '@/database/query'
import { downloadFleetAndVehicle, downloadJob, isHindrance } from '@/jobs/download'
import { CacheNewStatusUpdate } from '@/jobs/fitterStatus'
import { CheckIfJobExists } from '@/jobs/lookups'
import { storeOnlyPhoto } from '@/jobs/photos'
import { storeJob } from '@/jobs/saveLocally'
import { UpdateJobSiteCondition } from '@/jobs/updates'
import { GetTabletSiteConditions } from '@/reference/choices'
import { GetStatusUpdateReasons_Eta } from '@/reference/vehicleTypes'
import type { CompanySettings } from '@/server/companySettings'

export type FitterStatusStage =
  | 'AwaitingEta'
  | 'Travelling'
  | 'AwaitingSignInPhoto'
  | 'AwaitingExclusionZonePhoto'
  | 'AwaitingPpePhoto'
  | 'AwaitingCompletionEstimate'
  | 'ReadyToStart'

/** One of each kind. The last is optional. */
export const photoKinds = {
  signIn: { type: 'SignIn', comment: 'Arrived on Site' },
  exclusionZone: { type: 'ExclusionZone', comment: 'Exclusion Zone' },
  ppe: { type: 'ppe', comment: 'PPE' },
  vehicleBefore: { type: 'VehicleBefore', comment: 'Vehicle Image - Before Work' },
} as const

export type PhotoKind = keyof typeof photoKinds

/** What the fitter has reported of a job before he starts it. */
export interface FitterStatus {
  stage: FitterStatusStage
  /** The newest, as typed: local time without a zone. */
  eta: string
  /** Null until he has arrived. */
  arrivalComment: string | null
  /** Null until it has been told. */
  estimate: { time: string; comments: string; siteCondition: string; siteComments: string } | null
  photos: Record<PhotoKind, string | null>
}

type Known = Omit<FitterStatus, 'stage'>

/** The first step that is missing, whatever comes later. */
function stageOf(
  { eta, arrivalComment, estimate, photos }: Known,
  { AdditionalPhotosEnabled }: CompanySettings,
): FitterStatusStage {
  if (!eta) return 'AwaitingEta'
  if (arrivalComment === null) return 'Travelling'
  if (AdditionalPhotosEnabled && !photos.signIn) return 'AwaitingSignInPhoto'
  if (!photos.exclusionZone) return 'AwaitingExclusionZonePhoto'
  if (!photos.ppe) return 'AwaitingPpePhoto'
  return estimate ? 'ReadyToStart' : 'AwaitingCompletionEstimate'
}

/** The condition's own text stands before the first ". ", whatever the fitter has typed after it. */
function siteOf(stored: string | null | undefined) {
  const text = stored ?? ''
  const end = text.indexOf('. ')
  return end < 0
    ? { siteCondition: text, siteComments: '' }
    : { siteCondition: text.slice(0, end), siteComments: text.slice(end + 2) }
}

const reportsOf = (jobId: string) =>
  allDecoded(
    database
      .selectFrom('cache_statusupdates')
      .select(['statusId', 'eta', 'comments', 'sitecondition'])
      .where('jobId', '=', jobId)
      .orderBy('id'),
    failure('LoadFitterStatusModal', `Failed to find status updates for job ${jobId}`, 203, 'jobstodo'),
  )

async function photosOf(jobId: string): Promise<FitterStatus['photos']> {
  const kinds = Object.entries(photoKinds)
  const photos = await all(
    database
      .selectFrom('photos')
      .select(['type', 'image'])
      .where('jobid', '=', jobId)
      .where(
        'type',
        'in',
        kinds.map(([, { type }]) => type),
      )
      .orderBy('id'),
    failure('LoadFitterStatusModal', 'Unable to find photo details', 201, 'jobstodo'),
  )
  return Object.fromEntries(
    kinds.map(([kind, { type }]) => [kind, photos.find(photo => photo.type === type)?.image ?? null]),
  ) as FitterStatus['photos']
}

/** From what is stored: the fitter can leave at any step. Read again after each report and photo. */
export async function readFitterStatus(jobId: string, settings: CompanySettings): Promise<FitterStatus> {
  const reports = await reportsOf(jobId)
  const told = (statusId: number) => reports.filter(report => report.statusId === statusId)
  const arrival = told(JobStatus.ArrivedOnSite)[0]
  const estimate = told(JobStatus.EstimatedCompletion)[0]
  const known = {
    eta: told(JobStatus.EtaToSite).at(-1)?.eta?.split('.')[0] ?? '',
    arrivalComment: arrival ? (arrival.comments ?? '') : null,
    estimate: estimate
      ? { time: estimate.eta ?? '', comments: estimate.comments ?? '', ...siteOf(estimate.sitecondition) }
      : null,
    photos: await photosOf(jobId),
  }
  return { ...known, stage: stageOf(known, settings) }
}

/** Empty where they can't be read. */
export const readChoices = async () => ({
  delayReasons: (await GetStatusUpdateReasons_Eta().catch(() => null)) ?? [],
  siteConditions: await GetTabletSiteConditions().catch(() => []),
})

/** "Please enter a valid time", "Cannot be earlier than now". */
export type TimeFault = 'invalid' | 'earlier'

/** Of a date and time as the browser's field gives it, without seconds. */
export function faultOf(time: string): TimeFault | null {
  const read = new Date(time).getTime()
  return Number.isNaN(read) ? 'invalid' : read > Date.now() ? null : 'earlier'
}

export const SendFirstEta = (jobId: string, time: string) =>
  CacheNewStatusUpdate(jobId, JobStatus.EtaToSite, { eta: time })

/** A later one says why. */
export const SendChangedEta = (jobId: string, time: string, reasonId: number, comments: string) =>
  CacheNewStatusUpdate(jobId, JobStatus.EtaToSite, { eta: time, comments, reasonId })

export const SendStatus_ArrivedOnSite = (jobId: string, comments: string) =>
  CacheNewStatusUpdate(jobId, JobStatus.ArrivedOnSite, { comments })

interface Estimate {
  time: string
  comments: string
  /** The text of the chosen one. */
  siteCondition: string
  siteComments: string
}

/** What is wrong with it, in the order in which it is told; "Must be Provided" for the site condition. */
export function faultOfEstimate({ time, siteCondition }: Estimate): TimeFault | 'siteCondition' | null {
  const fault = faultOf(time)
  return fault === 'invalid' ? fault : siteCondition ? fault : 'siteCondition'
}

/**
 * Stores the estimate with the condition of the site. A job that the device does not hold is fetched for it; where that
 * can't be, it takes the condition when it comes. Gives whether the job's vehicle is missing.
 */
export async function SendStatus_EstimatedCompletion(
  jobId: string,
  { time, comments, siteCondition, siteComments }: Estimate,
): Promise<'noVehicle' | null> {
  const job = (await CheckIfJobExists(jobId)) ? null : await downloadJob(jobId)
  const hindrance = job && (isHindrance(job) ? job : await downloadFleetAndVehicle(job))
  const site = `${siteCondition}. ${siteComments}`
  await transaction(async tx => {
    if (job && !isHindrance(job) && !hindrance) await storeJob(job, tx)
    await CacheNewStatusUpdate(jobId, JobStatus.EstimatedCompletion, { eta: time, comments, siteCondition: site }, tx)
    await UpdateJobSiteCondition(jobId, site, tx)
  })
  return hindrance === 'noVehicle' ? hindrance : null
}

/** At once, in place of the job's photo of that kind. */
export const storeStatusPhoto = (jobId: string, kind: PhotoKind, image: string) =>
  storeOnlyPhoto(jobId, { ...photoKinds[kind], image })
