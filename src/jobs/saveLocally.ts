import { sql, type Insertable, type SqlBool } from 'kysely'
import { alert } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { database, StatementFailed, transaction, type Queries } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure, Reported, logFailure, timedFault } from '@/database/log'
import { all, one, run } from '@/database/query'
import { textOr } from '@/database/rows'
import type { Schema } from '@/database/schema/schema'
import { encodeText, flagOf, isServerId } from '@/database/text'
import { GetTyreRemovalReasonId_ForDescription } from '@/reference/descriptions'
import {
  timeOrNull,
  LoadJobPhotos_ForJobId,
  serverTime,
  type ServerJobRecord,
  type ServerPhotoRecord,
  type ServerWorkItemRecord,
} from '@/server/jobs'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { DownloadAndStoreVehicleDetails_ForVehicleId } from '@/vehicles/download'
import { CheckIfJobExists } from './lookups'
import { listedWork, noteStored } from './seen'
import { noteMadeCasings } from '@/stock/queuedCasings'
import { GetWorkItemId_ForApiId } from './workItems'

/** Gives milliseconds, or 0 without a date. */
function timeOf(date: string | Date | null): number {
  const time = date instanceof Date ? date.getTime() : (serverTime(date) ?? 0)
  if (Number.isNaN(time)) throw new RangeError(`No date: ${String(date)}`)
  return time
}

/** The server sends 0 or -1 for readings that were not taken. */
const measured = (value: number | null) => (value === -1 ? null : value || null)

export const jobRow = (job: ServerJobRecord): Insertable<Schema['jobs']> => ({
  id: String(job.jobId),
  companyjobid: job.companyJobId,
  jobtypeid: job.jobTypeId,
  status: job.jobStatusId,
  fleetid: job.fleetId,
  vehicleid: job.vehicleId,
  vehiclevrm: textOr(job.vehicleVRM, ''),
  mileage: job.recordedDistanceCovered,
  mileagenotavailable: flagOf(job.mileageNotAvailable),
  location: textOr(job.location, ''),
  drivername: textOr(job.driverName ?? job.signature_DriverName, ''),
  drivertelephone: textOr(job.driverTelephone, ''),
  scheduleddate: timeOf(job.scheduledDate),
  lastmodifieddate: timeOf(job.lastModifiedDate),
  tabletinitiated: flagOf(job.TabletInitiatedJob),
  starteddate: timeOf(job.startedDate),
  dayrate: flagOf(job.rates_DayRate),
  nightrate: flagOf(job.rates_NightRate),
  adminfee: flagOf(job.rates_AdminFree),
  sitecharge: flagOf(job.rates_SiteCharge),
  ordernumber: textOr(job.orderNumber, ''),
  thirdpartyref: textOr(job.thirdPartyReference, ''),
  fittername: encodeText(job.signature_FitterName || session.get('username') || ''),
  fittersignatureimage: job.signatureImage_Fitter ?? '',
  driversignatureimage: job.signatureImage_Driver ?? '',
  drivernotavailable: flagOf(job.signature_DriverNotAvailable),
  authbyrole: textOr(job.signature_CustomerRole, ''),
  signaturestimestamp: timeOrNull(serverTime(job.signature_Timestamp)),
  goodscertified: flagOf(job.certifiedGoods),
  additionaldetails: textOr(job.additionalDetails, ''),
  locationid: job.InspectionLocationId === -1 ? 'NULL' : String(job.InspectionLocationId ?? 'NULL'),
  parentjobid: String(job.referralParentJobId || 'NULL'),
  externaljobid: textOr(job.externalJobId, null),
  TyreReportMandatory: flagOf(job.TyreReport),
})

export type WorkItemRow = Insertable<Schema['workitems']>
/** Values that have to be looked up on the device first. */
type Found = Pick<WorkItemRow, 'parentworkitemid' | 'tyreremovalreason' | 'unknownremovalreason'>

const workItemRow = (
  item: ServerWorkItemRecord,
  torqueTag: string,
  torqueWrench: string,
  found: Found,
): WorkItemRow => ({
  ...found,
  apiid: item.WorkItemId,
  apiparentworkitemid: item.ParentWorkItemId,
  workitemtypeid: item.WorkItemTypeId,
  jobid: String(item.JobId),
  wheelposition: (item.WheelPosition ?? '').toUpperCase(),
  swapfromposition: item.SwapFromPosition ?? 'null',
  additionaltyreremovalreasons: textOr(item.AdditionalTyreRemovalReasons, null),
  othertyreremovalreason: textOr(item.OtherTyreRemovalReason, null),
  tyrebrandid: item.TyreBrandId ?? -1,
  tyrepatternid: item.TyrePatternId ?? -1,
  tyresizeid: item.TyreSizeId ?? -1,
  isnew: flagOf(item.IsNew),
  isremould: flagOf(item.IsRemould),
  barcode: textOr(item.Barcode, null),
  treaddepthouter: item.TreadDepth_Outer,
  treaddepthmiddle: item.TreadDepth_Middle,
  treaddepthinner: item.TreadDepth_Inner,
  pressure: measured(item.Pressure),
  torque: measured(item.TorquedTo),
  torquetag: torqueTag,
  torquewrenchnumber: torqueWrench,
  quantity: measured(item.Quantity),
  serialnumber: textOr(item.SerialNumber, ''),
  casingbarcode: item.CasingBarcode ?? 'null',
  casingdestinationid: item.CasingDestinationId || null,
  comments: textOr(item.Comments, ''),
  wheelremoved: flagOf(item.WheelRemoved),
  notyreremoved: flagOf(item.NoTyreRemoved),
  // For work that is not done the server sends a date before 1970.
  completeddate: item.CompletedDate && Math.max(item.CompletedDate, 0),
  tabletinitiated: flagOf(item.TabletInitiated),
  TreadDepth_RegroovedTo: item.TreadDepth_RegroovedTo,
  isparent: flagOf(item.IsParent),
  dotCode: textOr(item.DotCode, ''),
  LoadSpeedIndex: item.LoadSpeedIndex,
  SpeedRating: item.SpeedRating,
  otc_ref: item.OtcReference,
  needsStock: 'false',
})

const photoRow = (jobid: string, photo: ServerPhotoRecord): Insertable<Schema['photos']> => ({
  jobid,
  apiid: photo.PhotoId,
  type: photo.ImageType,
  position: '',
  time: timeOf(photo.Timestamp) || null,
  image: photo.ImageContent,
  // The server has the photo already.
  synced: 'true',
})

/** Makes a row of the server's record. A record that can't be read is logged. */
export function buildRow<Row>(row: () => Row, location: string): Row {
  try {
    return row()
  } catch (fault) {
    throw logFailure(fault, { location, description: 'Failed to generate SQL query', code: 100, details: timedFault })
  }
}

/** An unreadable record is logged, and nothing of it is taken. */
export const readRow = (job: ServerJobRecord) => buildRow(() => jobRow(job), 'takeServersCopy')

export function parentsFirst(items: readonly ServerWorkItemRecord[]): readonly ServerWorkItemRecord[] {
  const ids = new Set(items.map(({ WorkItemId }) => WorkItemId))
  const hasParentInList = ({ ParentWorkItemId }: ServerWorkItemRecord) => ids.has(ParentWorkItemId!)
  const withoutParent = items.filter(item => !hasParentInList(item))
  // If items name each other as parents, their order makes no difference.
  return withoutParent.length ? [...withoutParent, ...parentsFirst(items.filter(hasParentInList))] : items
}

/** Makes a row of the server's work item, with what the device has under other ids. */
export async function readWorkItem(item: ServerWorkItemRecord, torqueTag: string, torqueWrench: string, tx: Queries) {
  const reason = await GetTyreRemovalReasonId_ForDescription(item.TyreRemovalReason, tx)
  const found = {
    parentworkitemid: await GetWorkItemId_ForApiId(item.ParentWorkItemId, tx),
    tyreremovalreason: reason,
    unknownremovalreason: reason === null ? textOr(item.TyreRemovalReason, null) : null,
  }
  return buildRow(() => workItemRow(item, torqueTag, torqueWrench, found), 'SaveWorkItemDetailsLocally')
}

export async function SaveWorkItemDetailsLocally(
  items: readonly ServerWorkItemRecord[],
  torqueTag: string,
  torqueWrench: string,
  tx: Queries,
) {
  for (const item of parentsFirst(items)) {
    // The server marks items to be left out with this position.
    if (item.WheelPosition === 'DELETE') continue
    const row = await readWorkItem(item, torqueTag, torqueWrench, tx)
    await run(
      tx.insertInto('workitems').values(row),
      failure('SaveWorkItemDetailsLocally', 'Failed to save work item details to cache', 201),
    )
  }
}

/**
 * Stores a job unless the device has it: the fitter may have worked on that copy. Gives whether the job is new here.
 */
export const storeJob = (job: ServerJobRecord, on: Queries = database) =>
  transaction(async tx => {
    const location = 'SaveJobDetailsLocally'
    if (await CheckIfJobExists(String(job.jobId), tx)) return false
    // The fitter can have reported the condition of the site before the job was on the device.
    const sitecondition = tx
      .selectFrom('cache_statusupdates')
      .select('sitecondition')
      .where('jobId', '=', String(job.jobId))
      .where('sitecondition', 'is not', null)
      .orderBy('id', 'desc')
      .limit(1)
    const row = buildRow(() => jobRow(job), location)
    await run(
      tx.insertInto('jobs').values({ ...row, sitecondition, userid: device.get('userid') }),
      failure(location, `Failed to save job details for job ${job.jobId}`, 201),
    )
    await SaveWorkItemDetailsLocally(
      job.workItemList ?? [],
      job.torqueTagNumber ?? '',
      job.torqueWrenchNumber ?? '',
      tx,
    )
    await noteMadeCasings(String(job.jobId), [], tx)
    await noteStored(String(job.jobId), listedWork(job), tx)
    return true
  }, on)

/** Fetches the job's vehicle. Where that fails, an older copy on the device is good enough. */
async function fetchVehicle(vehicleId: number) {
  try {
    await DownloadAndStoreVehicleDetails_ForVehicleId(vehicleId)
  } catch (error) {
    if (!(error instanceof Reported) || error.cause instanceof StatementFailed) throw error
    if (await GetVehicleDetailsById(vehicleId)) return
    void alert('The vehicle associated with this job does not exist, please contact the issuer of the job.')
  }
}

const storing = new Map<number, Promise<void>>()

/** Stores a job with its work items, and fetches its vehicle. */
export async function SaveJobDetailsLocally(job: ServerJobRecord): Promise<void> {
  while (storing.has(job.jobId)) await storing.get(job.jobId)!.catch(() => {})
  const store = async () => {
    const isNew = await storeJob(job)
    if (job.jobTypeId === JobType.SupplyOnly || job.jobTypeId === JobType.FleetAudit || !isServerId(job.vehicleId))
      return
    // The page can have ended after the job was stored and before its vehicle came.
    if (isNew || !(await GetVehicleDetailsById(job.vehicleId))) await fetchVehicle(job.vehicleId)
  }
  const stored = store().finally(() => storing.delete(job.jobId))
  storing.set(job.jobId, stored)
  await stored
}

const notSaved = failure('SaveJobPhotosLocally', 'Failed to save photos to local cache', 201)

/**
 * Tells whether the server's photos of a job are still to be fetched. Once photos were sent from here the answer is no:
 * the server would give them back too, and nothing tells them from the others.
 */
export const lacksPhotos = async (jobId: string): Promise<boolean> =>
  isServerId(jobId) &&
  (await one(
    database.selectFrom('jobs').select('id').where('id', '=', jobId).where(sql<SqlBool>`photosfetched is not 'true'
    and not exists (select 1 from photos where photos.jobid = jobs.id and apiid is null and photos.synced = 'true')
    and not exists (select 1 from queue_photos where queue_photos.jobid = jobs.id)`),
    notSaved,
  )) !== null

/** Fetches and stores the photos that the job does not have yet. */
export async function SaveJobPhotosLocally(jobId: string): Promise<void> {
  const photos = await LoadJobPhotos_ForJobId(jobId)
  const rows = buildRow(() => photos.map(photo => photoRow(jobId, photo)), 'SaveJobPhotosLocally')
  await transaction(async tx => {
    const held = await all(tx.selectFrom('photos').select('apiid').where('jobid', '=', jobId), notSaved)
    const missing = rows.filter(({ apiid }) => !held.some(photo => photo.apiid === apiid))
    if (missing.length) await run(tx.insertInto('photos').values(missing), notSaved)
    await run(tx.updateTable('jobs').set({ photosfetched: 'true' }).where('id', '=', jobId), notSaved)
  })
}
