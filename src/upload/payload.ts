import type { Selectable } from 'kysely'
import { device } from '@/device/stores'
import type { Value } from '@/database/schema/columns'
import type { Schema } from '@/database/schema/schema'
import { decodeText, isServerId, wholeNumber } from '@/database/text'

/** What each field is read from, as it is or converted. The server gets them in this order. */
type Fields<From> = Readonly<Record<string, keyof From | readonly [from: keyof From, conversion: (value: Value) => unknown]>>

type Read<From, Table extends Fields<From>> = {
  -readonly [Name in keyof Table]: Table[Name] extends keyof From ? From[Table[Name]]
    : Table[Name] extends readonly [unknown, (value: never) => infer Converted] ? Converted : never
}

export const read = <From extends object, const Table extends Fields<From>>(fields: Table, from: From) =>
  Object.fromEntries(Object.entries(fields).map(([name, field]) => {
    if (typeof field !== 'object') return [name, from[field]]
    const [source, conversion] = field
    return [name, conversion(from[source] as Value)]
  })) as Read<From, Table>

const flag = (value: Value) => value === 'true'
const flagOrNull = (value: Value) => (value === 'true' || value === 'false' ? flag(value) : null)
const whole = (value: Value) => wholeNumber(value)
const wholeOrZero = (value: Value) => (value === null ? 0 : wholeNumber(value))
const orZero = (value: Value) => value ?? 0
const atLeastZero = (value: Value) => (Number(value) < 0 ? 0 : orZero(value))
const measured = (value: Value) => Number(value) || null
const serverId = (value: Value) => (isServerId(value) ? Number(value) : null)
const text = (value: Value) => value ?? ''
const orNull = (value: Value) => (value === 'null' ? null : value)
const textOrEmpty = (value: Value) => text(orNull(value))
const decoded = (value: Value) => decodeText(String(text(value)))
const decodedIfHeld = (value: Value) => (value === null ? null : decoded(value))
const decodedUnlessEmpty = (value: Value) => decoded(value) || null
/** A time that can't be read counts as none. */
const dateText = (value: Value) => `/Date(${new Date(value ?? 0).getTime() || 0})/`
const empty = () => ''

type QueuedJob = Selectable<Schema['queue_jobs']>

export const jobFields = {
  id: ['jobid', Number],
  companyJobId: ['companyjobid', whole],
  distanceCovered: ['mileage', whole],
  mileageNotAvailable: ['mileagenotavailable', flag],
  driverName: ['drivername', decoded],
  driverTelephone: ['drivertelephone', text],
  sigDriver_Name: ['drivername', decoded],
  sigImage_Driver: 'driversignatureimage',
  sigFitter_Name: ['fittername', decoded],
  sigImage_Fitter: 'fittersignatureimage',
  signature_DriverNotAvailable: ['drivernotavailable', flag],
  signature_CustomerRole: ['authbyrole', decoded],
  goodsCertified: ['goodscertified', flag],
  signature_Timestamp: ['signaturestimestamp', whole],
  torqueTarget: ['torquetarget', whole],
  torqueTagNumber: ['torquetagnumber', text],
  torqueWrenchNumber: ['torquewrenchnumber', text],
  wheelRemoved: ['wheelremoved', flag],
  adminFee: ['adminfee', flag],
  siteCharge: ['sitecharge', flag],
  dayRate: ['dayrate', flag],
  nightRate: ['nightrate', flag],
  fittersNotes: ['fitternotes', decoded],
  orderNumber: ['ordernumber', text],
  thirdPartyReference: ['thirdpartyref', text],
  location: ['location', decoded],
  lastModifiedDate: ['lastmodifieddate', whole],
  startedDate: ['starteddate', whole],
  completedDate: ['completeddate', whole],
  totalMinutesWorked: ['totalminutesworked', whole],
  parentJobId: ['parentjobid', serverId],
  locationId: ['locationid', whole],
  quickInspectComplete: ['quickinspectcomplete', flag],
  fullInspectComplete: ['fullinspectcomplete', flag],
  isFleetAuditParent: ['isFleetAuditParent', flag],
  vehicleId: 'vehicleid',
  hasVehicleChanged: 'hasVehicleChanged',
  rates_LabourCharge: 'rates_LabourCharge',
  additionalEmailDestination: ['additionalEmailDestination', decodedUnlessEmpty],
  transactionCount: 'transactionCount',
  jobType: ['jobType', whole],
  siteCondition: 'sitecondition',
  osvAxleConfig: 'osvaxleconfig',
  versionNumOnPause: 'VersionNumOnPause',
} as const satisfies Fields<QueuedJob>

type QueuedJobRecord = Read<QueuedJob, typeof jobFields>

export type QueuedWorkItem = Selectable<Schema['queue_workitems']>

interface WorkInWords {
  removalReason: string
  allComments: string
}

export const workItemFields = {
  WorkItemId: ['apiid', orZero],
  ParentWorkItemId: ['apiparentworkitemid', wholeOrZero],
  Tablet_WorkItemId: 'workitemid',
  Tablet_ParentWorkItemId: 'parentworkitemid',
  Tablet_CreatedOnTablet: ['tabletinitiated', flag],
  Barcode: ['barcode', text],
  CasingBarcode: ['casingbarcode', textOrEmpty],
  CasingDestinationId: ['casingdestinationid', orZero],
  Comments: 'allComments',
  EANNumber: ['barcode', empty],
  HasBeenRegrooved: ['hasbeenregrooved', flag],
  HasRfid: ['hasrfid', flag],
  IsNew: ['isnew', flag],
  IsRemould: ['isremould', flag],
  JobId: ['jobid', Number],
  IsParent: ['isparent', flag],
  Pressure: ['pressure', atLeastZero],
  Quantity: ['quantity', wholeOrZero],
  SerialNumber: ['serialnumber', decoded],
  SwapFromPosition: ['swapfromposition', text],
  TorquedTo: ['torque', orZero],
  TorqueTags: ['torquetag', decoded],
  TorqueWrenchNumber: ['torquewrenchnumber', decoded],
  TreadDepth_Inner: 'treaddepthinner',
  TreadDepth_Middle: 'treaddepthmiddle',
  TreadDepth_Outer: 'treaddepthouter',
  TyreBrandId: ['tyrebrandid', orZero],
  TyrePatternId: ['tyrepatternid', orZero],
  TyreSizeId: ['tyresizeid', orZero],
  TyreRemovalReason: 'removalReason',
  WheelPosition: ['wheelposition', text],
  WorkItemTypeId: ['workitemtypeid', orZero],
  WheelRemoved: ['wheelremoved', flag],
  FollowUpWorkRequired: ['followupworkrequired', flag],
  NoTyreRemoved: ['notyreremoved', flag],
  CompletedDate: ['completeddate', wholeOrZero],
  TreadDepth_RegroovedTo: ['TreadDepth_RegroovedTo', measured],
  ReTorqueTime_Original: ['ReTorqueTime_Original', dateText],
  InitialTorqueTime_Original: ['InitialTorqueTime_Original', dateText],
  ReTorqueTime: ['ReTorqueTime', dateText],
  InitialTorqueTime: ['InitialTorqueTime', dateText],
  PlyRating: 'plyrating',
  StockCode: ['stockcode', orNull],
  StRecord: 'strecord',
  OtcReference: ['otc_ref', orNull],
  LoadSpeedIndex: ['LoadSpeedIndex', orNull],
  CreateFollowUpWork: ['CreateFollowupWork', flag],
  SpeedRating: ['SpeedRating', orNull],
  IsObsolete: ['isObsolete', flagOrNull],
  DotCode: ['dotCode', decodedIfHeld],
  DamageSize: 'DamageSize',
  DamageReasonId: 'DamageReason',
  IsServiceable: ['TyreServiceable', flagOrNull],
  WorkPriorityId: 'workPriority',
  PressureAfter: 'PressureAfter',
  OriginalWheelPosition: 'OriginalWheelPosition',
  TyreConditionId: 'TyreCondition',
  ThirdPartyCasingBarcode: ['ThirdPartyCasingBarcode', decodedUnlessEmpty],
} as const satisfies Fields<QueuedWorkItem & WorkInWords>

export type WorkItemPushRecord = Read<QueuedWorkItem & WorkInWords, typeof workItemFields>

type QueuedPhoto = Selectable<Schema['queue_photos']>

export const photoFields = {
  id: 'id', image: 'image', type: 'type', wheelPosition: 'position', comments: 'comment', tabletPhotoId: 'localid',
} as const satisfies Fields<QueuedPhoto>

export type PhotoPushRecord = Read<QueuedPhoto, typeof photoFields>

/** Null for what is no time. */
function isoText(milliseconds: number | null) {
  const date = new Date(milliseconds ?? NaN)
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}

/** The values of the form; those that only have another name there stand beside those that are made for it. */
const formValues = (job: QueuedJobRecord, isComplete: boolean) => ({
  ...job,
  jobId: job.id,
  completed: isComplete,
  fitterId: wholeNumber(device.get('userid')),
  lastModifiedDate: isoText(job.lastModifiedDate),
  startedDate: isoText(job.startedDate),
  signature_Timestamp: isoText(job.signature_Timestamp ?? 0),
  completedDate: isoText(job.completedDate ?? 0),
  rates_AdminFee: job.adminFee,
  rates_SiteCharge: job.siteCharge,
  rates_DayRate: job.dayRate,
  rates_NightRate: job.nightRate,
  fittersNotes: job.siteCondition ? `Site Condition: ${job.siteCondition}| ${job.fittersNotes}` : job.fittersNotes,
  FullInspectionCompleted: job.fullInspectComplete,
  QuickInspectionCompleted: job.quickInspectComplete,
  InspectionLocationId: job.locationId,
  osvaxleconfig: job.osvAxleConfig,
  tabletVersionNumberWhenPaused: job.versionNumOnPause,
  tabletVersionNumberAtCompletion: isComplete ? device.get('app_version') : null,
})

type FormField = keyof ReturnType<typeof formValues>

const work: readonly FormField[] = [
  'jobId', 'distanceCovered', 'mileageNotAvailable', 'torqueTarget', 'torqueTagNumber', 'torqueWrenchNumber', 'wheelRemoved', 'completed',
  'fitterId', 'lastModifiedDate', 'startedDate',
]
/** All of them, once the job is signed or inspected. */
const signatures: readonly FormField[] = [
  'driverName', 'driverTelephone', 'sigDriver_Name', 'sigFitter_Name', 'sigImage_Driver', 'sigImage_Fitter', 'signature_DriverNotAvailable',
  'signature_CustomerRole', 'goodsCertified', 'signature_Timestamp', 'completedDate', 'totalMinutesWorked',
]
const order: readonly FormField[] = [
  'rates_AdminFee', 'rates_SiteCharge', 'rates_DayRate', 'rates_NightRate', 'fittersNotes', 'thirdPartyReference', 'orderNumber', 'location',
  'FullInspectionCompleted', 'QuickInspectionCompleted', 'InspectionLocationId', 'isFleetAuditParent', 'vehicleId', 'rates_LabourCharge',
  'additionalEmailDestination', 'osvaxleconfig', 'tabletVersionNumberWhenPaused', 'tabletVersionNumberAtCompletion',
]
const unlogged: readonly string[] = [
  'sigImage_Driver', 'sigImage_Fitter', 'osvaxleconfig', 'tabletVersionNumberWhenPaused', 'tabletVersionNumberAtCompletion',
] satisfies FormField[]

export interface QueuedJobDetails {
  job: QueuedJobRecord
  workItems: WorkItemPushRecord[]
  photos: PhotoPushRecord[]
}

/** A job as the server gets it, and what the log is told of that. */
export function JobPushForm({ job, workItems, photos }: QueuedJobDetails, isComplete: boolean) {
  const isSigned = job.signature_Timestamp !== null || job.quickInspectComplete || job.fullInspectComplete
  const values = formValues(job, isComplete)
  const fields = [...work, ...(isSigned ? signatures : []), ...order].map(name => [name, values[name]] as const)
  const lists = [['workItemList[]', workItems], ['photos[]', photos]] as const
  return {
    parts: [
      ...fields.map(([name, value]) => [name, value === null ? 'null' : decodeText(String(value))] as const),
      ...lists.flatMap(([name, records]) => records.map(record => [name, JSON.stringify(record)] as const)),
    ],
    logged: JSON.stringify({ ...Object.fromEntries(fields.filter(([name]) => !unlogged.includes(name))), photos: [] }),
  }
}
