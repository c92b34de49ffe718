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

/** A job has one photo of each kind. The last one is optional. */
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
  /** The latest one, as the fitter typed it: local time without a zone. Empty if there is none. */
  eta: string
  /** Null until he has arrived. */
  arrivalComment: string | null
  /** Null until the fitter has sent it. */
  estimate: { time: string; comments: string; siteCondition: string; siteComments: string } | null
  photos: Record<PhotoKind, string | null>
}

type Reported = Omit<FitterStatus, 'stage'>

/** Gives the first step that is missing, even if later ones are done. */
function stageOf(
  { eta, arrivalComment, estimate, photos }: Reported,
  { AdditionalPhotosEnabled }: CompanySettings,
): FitterStatusStage {
  if (!eta) return 'AwaitingEta'
  if (arrivalComment === null) return 'Travelling'
  if (AdditionalPhotosEnabled && !photos.signIn) return 'AwaitingSignInPhoto'
  if (!photos.exclusionZone) return 'AwaitingExclusionZonePhoto'
  if (!photos.ppe) return 'AwaitingPpePhoto'
  return estimate ? 'ReadyToStart' : 'AwaitingCompletionEstimate'
}

/** The chosen condition stands before the first ". ", and the fitter's comments after it. */
function splitSiteCondition(stored: string | null | undefined) {
  const text = stored ?? ''
  const end = text.indexOf('. ')
  return end < 0
    ? { siteCondition: text, siteComments: '' }
    : { siteCondition: text.slice(0, end), siteComments: text.slice(end + 2) }
}

const readReports = (jobId: string) =>
  allDecoded(
    database
      .selectFrom('cache_statusupdates')
      .select(['statusId', 'eta', 'comments', 'sitecondition'])
      .where('jobId', '=', jobId)
      .orderBy('id'),
    failure('LoadFitterStatusModal', `Failed to find status updates for job ${jobId}`, 203, 'jobstodo'),
  )

async function readPhotos(jobId: string): Promise<FitterStatus['photos']> {
  const kinds = Object.entries(photoKinds)
  const types = kinds.map(([, { type }]) => type)
  const photos = await all(
    database
      .selectFrom('photos')
      .select(['type', 'image'])
      .where('jobid', '=', jobId)
      .where('type', 'in', types)
      .orderBy('id'),
    failure('LoadFitterStatusModal', 'Unable to find photo details', 201, 'jobstodo'),
  )
  return Object.fromEntries(
    kinds.map(([kind, { type }]) => [kind, photos.find(photo => photo.type === type)?.image ?? null]),
  ) as FitterStatus['photos']
}

/** Reads all from the database, since the fitter can leave at any step. Call it again after each report and photo. */
export async function readFitterStatus(jobId: string, settings: CompanySettings): Promise<FitterStatus> {
  const reports = await readReports(jobId)
  const reportsWith = (statusId: number) => reports.filter(report => report.statusId === statusId)
  const arrival = reportsWith(JobStatus.ArrivedOnSite)[0]
  const estimate = reportsWith(JobStatus.EstimatedCompletion)[0]
  const reported = {
    eta: reportsWith(JobStatus.EtaToSite).at(-1)?.eta?.split('.')[0] ?? '',
    arrivalComment: arrival ? (arrival.comments ?? '') : null,
    estimate: estimate
      ? { time: estimate.eta ?? '', comments: estimate.comments ?? '', ...splitSiteCondition(estimate.sitecondition) }
      : null,
    photos: await readPhotos(jobId),
  }
  return { ...reported, stage: stageOf(reported, settings) }
}

/** Gives empty lists if they can't be read. */
export const readChoices = async () => ({
  delayReasons: (await GetStatusUpdateReasons_Eta().catch(() => null)) ?? [],
  siteConditions: await GetTabletSiteConditions().catch(() => []),
})

export type TimeFault = 'invalid' | 'earlier'

/** Takes a date and time as the browser's fields give them, without seconds. */
export function faultOfTime(time: string): TimeFault | null {
  const milliseconds = new Date(time).getTime()
  if (Number.isNaN(milliseconds)) return 'invalid'
  return milliseconds > Date.now() ? null : 'earlier'
}

export const SendFirstEta = (jobId: string, time: string) =>
  CacheNewStatusUpdate(jobId, JobStatus.EtaToSite, { eta: time })

/** Every estimated arrival after the first needs a reason. */
export const SendChangedEta = (jobId: string, time: string, reasonId: number, comments: string) =>
  CacheNewStatusUpdate(jobId, JobStatus.EtaToSite, { eta: time, comments, reasonId })

export const SendStatus_ArrivedOnSite = (jobId: string, comments: string) =>
  CacheNewStatusUpdate(jobId, JobStatus.ArrivedOnSite, { comments })

interface Estimate {
  time: string
  comments: string
  siteCondition: string
  siteComments: string
}

/** An invalid time is told first, then a missing site condition, then a time that has passed. */
export function faultOfEstimate({ time, siteCondition }: Estimate): TimeFault | 'siteCondition' | null {
  const timeFault = faultOfTime(time)
  if (timeFault === 'invalid') return timeFault
  return siteCondition ? timeFault : 'siteCondition'
}

/**
 * Stores the estimate and the condition of the site. If the device does not have the job, it is fetched first. If that
 * fails, the estimate is stored all the same, and the job takes over the condition when it comes. "noVehicle" means
 * that the job's vehicle is missing.
 */
export async function SendStatus_EstimatedCompletion(
  jobId: string,
  { time, comments, siteCondition, siteComments }: Estimate,
): Promise<'noVehicle' | null> {
  const downloaded = (await CheckIfJobExists(jobId)) ? null : await downloadJob(jobId)
  const newJob = isHindrance(downloaded) ? null : downloaded
  const vehicleHindrance = newJob && (await downloadFleetAndVehicle(newJob))
  const site = `${siteCondition}. ${siteComments}`
  await transaction(async tx => {
    if (newJob && !vehicleHindrance) await storeJob(newJob, tx)
    await CacheNewStatusUpdate(jobId, JobStatus.EstimatedCompletion, { eta: time, comments, siteCondition: site }, tx)
    await UpdateJobSiteCondition(jobId, site, tx)
  })
  return vehicleHindrance === 'noVehicle' ? vehicleHindrance : null
}

/** Replaces the job's photo of this kind. */
export const storeStatusPhoto = (jobId: string, kind: PhotoKind, image: string) =>
  storeOnlyPhoto(jobId, { ...photoKinds[kind], image })
