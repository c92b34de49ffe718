/*
 * Declares, in tables of tuples, how the columns of queued jobs, work items and photos are filled
 * and sent. `makeList` puts the copying half of a row into an insert that runs inside the
 * database; the conversion half turns a value read from the copy into a field of the request. Both
 * halves must agree on the marks for a missing value, such as -1, '' or the text 'null'. The
 * conversions share no state, but two rows read the device's stores when they run, so those fields
 * tell the state at sending and not at queueing.
 */
import { sql, type RawBuilder, type Selectable } from 'kysely'
import { device } from '@/device/stores'
import type { Value } from '@/database/schema/columns'
import type { Schema, TableName } from '@/database/schema/schema'
import { decodeText, wholeNumber } from '@/database/text'

// How a paused or completed job gets to the server, with one row for each column: how the column is copied into the
// queue, its name in the request, and how the copied value is converted. The server gets the fields in this order. A
// column of the queue that has no row here is a type error.

type Copying = (column: RawBuilder<unknown>) => RawBuilder<unknown>
/**
 * `from` is the whole record that the value was read from, for fields that depend on more than
 * their own column. With `From` left at `never`, a `Row` accepts a conversion whatever record it
 * asks for, so one type can check all the tables.
 */
type Conversion<From> = (value: Value, from: From) => Value | boolean

/** Stands in the place of the server's name in rows whose value is not sent. */
const notSent = null

/**
 * A null column marks a field of the request that no column feeds, and a null copying leaves the
 * column out of the insert's own values. Where the name is null, the type allows no conversion.
 */
export type Row<From = never> =
  | readonly [column: string | null, copying: Copying | null, name: string, conversion: Conversion<From>]
  | readonly [column: string | null, copying: Copying | null, name: typeof notSent, conversion?: undefined]

/**
 * Works only on literal column names. If a table were widened to plain `string` columns, `Exclude`
 * would remove every key and no gap would be reported, hence the `as const` on the tables that are
 * spread below.
 */
type ColumnsWithoutRow<Table extends TableName, Rows extends readonly Row[]> = Exclude<
  keyof Schema[Table],
  Rows[number][0]
>

/** Gives the rows unchanged. Its type makes the compiler name the columns that have no row. */
const withAllColumns =
  <Table extends TableName>() =>
  <const Rows extends readonly Row[]>(
    rows: [ColumnsWithoutRow<Table, Rows>] extends [never] ? Rows : { hasNoRowFor: ColumnsWithoutRow<Table, Rows> },
  ) =>
    rows as Rows

// How a value is copied. The columns of the job can hold a value as text or number; the copy always has the right type.

const text =
  (missing: string | null = null, emptyMark: string | null = null): Copying =>
  column =>
    sql`coalesce(nullif(cast(${column} as text), ${emptyMark}), ${missing})`
/**
 * The empty text and the text 'null' both count as missing. With `number(-1)` they become -1,
 * while '14.5' becomes 14.5.
 */
const number =
  (missing: number | null = null): Copying =>
  column =>
    sql`coalesce(cast(nullif(nullif(${column}, ''), 'null') as numeric), ${missing})`
/**
 * The cast drops a fraction, so '12.7' is copied as 12. Null and '' give `missing`.
 */
const whole =
  (missing: number): Copying =>
  column =>
    sql`coalesce(cast(nullif(${column}, '') as integer), ${missing})`
/**
 * Null and whatever else is not the text 'true' become 'false', so a copied flag is never null.
 */
const flag: Copying = column => sql`iif(${column} = 'true', 'true', 'false')`
/**
 * Stores an apostrophe as %27: O'Dell is copied as O%27Dell. The rows that copy this way are sent
 * through `decoded`.
 */
const name: Copying = column => sql`replace(${column}, '''', '%27')`
/** Copies from a column with another name. */
const from =
  (column: string, copying: Copying = same => same): Copying =>
  () =>
    copying(sql.ref(column))
/** The column keeps its default, or gets its value where the copy is made. */
const notCopied = null

// How a copied value is sent.

const asCopied = (value: Value) => value
const toNumber = (value: Value) => Number(value)
const toWhole = (value: Value) => wholeNumber(value)
const toWholeOrZero = (value: Value) => (value === null ? 0 : wholeNumber(value))
/**
 * A missing flag is sent as false whichever mark it was copied with, since '', 'null' and '-1' all
 * differ from 'true'.
 */
const toBoolean = (value: Value) => value === 'true'
/**
 * Keeps a third state: a flag copied as 'null' or null is sent as null, not as false.
 */
const toBooleanOrNull = (value: Value) => (value === 'true' || value === 'false' ? toBoolean(value) : null)
/**
 * Replaces null but not the mark -1, so an id that `number(-1)` found missing goes out as -1.
 */
const orZero = (value: Value) => value ?? 0
/**
 * Turns the mark -1 of a missing pressure into 0, while 120 stays 120.
 */
const atLeastZero = (value: Value) => (Number(value) < 0 ? 0 : orZero(value))
/**
 * Zero counts as no measurement: 0, null and text that is no number become null, while 3.5 stays
 * 3.5.
 */
const measured = (value: Value) => Number(value) || null
const orEmpty = (value: Value) => value ?? ''
const orNull = (value: Value) => (value === 'null' ? null : value)
/**
 * The text 'null' has to become null first, or `orEmpty` would let it pass and the field would not
 * be empty.
 */
const orNullAsEmpty = (value: Value) => orEmpty(orNull(value))
/**
 * Null is replaced before `String` sees it, which would otherwise make it the text 'null'.
 */
const decoded = (value: Value) => decodeText(String(orEmpty(value)))
const decodedOrNull = (value: Value) => (value === null ? null : decoded(value))
const decodedUnlessEmpty = (value: Value) => decoded(value) || null
/** A time that can't be read becomes 0. */
const toDateText = (value: Value) => `/Date(${new Date(value ?? 0).getTime() || 0})/`
/** Gives null for anything that is no time. */
function toIsoText(value: Value) {
  const date = new Date(wholeNumber(value) ?? NaN)
  // `toISOString` throws on an invalid date, so this check must come first.
  return Number.isNaN(date.getTime()) ? null : date.toISOString()
}
/**
 * Where `wholeNumber` finds nothing, 0 takes its place, so a missing time is sent as the start of
 * 1970 and not as null.
 */
const toIsoTextFromStart = (value: Value) => toIsoText(wholeNumber(value) ?? 0)

export type QueuedJob = Selectable<Schema['queue_jobs']>
/**
 * `isComplete` is no column of the queue, so whoever builds the request has to add it to the
 * record. It decides the field `completed` and whether the version of the app is sent.
 */
export type PushedJob = QueuedJob & { isComplete: boolean }

/**
 * The condition comes from the same record, which is why it is copied although it has no field of
 * its own. Condition 'wet' with notes 'gate' gives 'Site Condition: wet| gate'; without a
 * condition the notes go alone.
 */
const withSiteCondition = (notes: Value, { sitecondition }: PushedJob) =>
  sitecondition ? `Site Condition: ${sitecondition}| ${decoded(notes)}` : decoded(notes)

/**
 * The job's own `id` becomes `jobid` in the copy, because the copy gets an `id` of its own. The
 * two rows without a column take their value from the record or the device.
 */
const workColumns = [
  ['jobid', from('id'), 'jobId', toNumber],
  ['mileage', whole(0), 'distanceCovered', toWhole],
  ['mileagenotavailable', flag, 'mileageNotAvailable', toBoolean],
  ['torquetarget', whole(0), 'torqueTarget', toWhole],
  ['torquetagnumber', text(''), 'torqueTagNumber', orEmpty],
  ['torquewrenchnumber', text(''), 'torqueWrenchNumber', orEmpty],
  ['wheelremoved', flag, 'wheelRemoved', toBoolean],
  [null, null, 'completed', (_: Value, { isComplete }: PushedJob) => isComplete],
  [null, null, 'fitterId', () => wholeNumber(device.get('userid'))],
  ['lastmodifieddate', number(), 'lastModifiedDate', toIsoText],
  ['starteddate', number(), 'startedDate', toIsoText],
] as const

/** These are sent only once the job is signed or inspected. */
const signatureColumns = [
  ['drivername', name, 'driverName', decoded],
  ['drivertelephone', text(), 'driverTelephone', orEmpty],
  ['drivername', name, 'sigDriver_Name', decoded],
  ['fittername', name, 'sigFitter_Name', decoded],
  ['driversignatureimage', text(), 'sigImage_Driver', asCopied],
  ['fittersignatureimage', text(), 'sigImage_Fitter', asCopied],
  ['drivernotavailable', flag, 'signature_DriverNotAvailable', toBoolean],
  ['authbyrole', text(), 'signature_CustomerRole', decoded],
  ['goodscertified', flag, 'goodsCertified', toBoolean],
  ['signaturestimestamp', text(), 'signature_Timestamp', toIsoTextFromStart],
  ['completeddate', number(), 'completedDate', toIsoTextFromStart],
  ['totalminutesworked', number(), 'totalMinutesWorked', toWhole],
] as const

/**
 * Missing values differ by row: `locationid` turns both null and 'NULL' into '-1', `vehicleid`
 * turns null into 'NULL' and sends it so, and an empty email destination is copied as null.
 * `rates_LabourCharge` goes out as the text 'true' or 'false', unlike the four rates above it,
 * which are sent as booleans.
 */
const orderColumns = [
  ['adminfee', flag, 'rates_AdminFee', toBoolean],
  ['sitecharge', flag, 'rates_SiteCharge', toBoolean],
  ['dayrate', flag, 'rates_DayRate', toBoolean],
  ['nightrate', flag, 'rates_NightRate', toBoolean],
  ['fitternotes', text(''), 'fittersNotes', withSiteCondition],
  ['thirdpartyref', text(''), 'thirdPartyReference', orEmpty],
  ['ordernumber', text(''), 'orderNumber', orEmpty],
  ['location', text(''), 'location', decoded],
  ['fullinspectcomplete', flag, 'FullInspectionCompleted', toBoolean],
  ['quickinspectcomplete', flag, 'QuickInspectionCompleted', toBoolean],
  ['locationid', text('-1', 'NULL'), 'InspectionLocationId', toWhole],
  ['isFleetAuditParent', flag, 'isFleetAuditParent', toBoolean],
  ['vehicleid', text('NULL'), 'vehicleId', asCopied],
  ['rates_LabourCharge', flag, 'rates_LabourCharge', asCopied],
  ['additionalEmailDestination', text(null, ''), 'additionalEmailDestination', decodedUnlessEmpty],
  ['osvaxleconfig', text(), 'osvaxleconfig', asCopied],
  // A completed job has null here. Only a pause tells the version of the app.
  ['VersionNumOnPause', text('null'), 'tabletVersionNumberWhenPaused', asCopied],
  [
    null,
    null,
    'tabletVersionNumberAtCompletion',
    (_: Value, { isComplete }: PushedJob) => (isComplete ? device.get('app_version') : null),
  ],
] as const

/** These are not sent. The upload uses some of them itself. */
const unsentJobColumns = [
  ['companyjobid', number(), notSent],
  ['status', number(), notSent],
  ['transactionCount', number(), notSent],
  ['jobType', from('jobtypeid', number()), notSent],
  ['parentjobid', text('NULL'), notSent],
  ['hasVehicleChanged', flag, notSent],
  ['sitecondition', text(), notSent],
  ['axleconfigchanged', text(), notSent],
  ['device_platform', text(null, `''`), notSent],
  ['device_model', text(), notSent],
  ['device_UUID', text(), notSent],
  ['probeid', text(), notSent],
  ['id', notCopied, notSent],
  ['addedtoqueuedate', notCopied, notSent],
  ['userid', notCopied, notSent],
  ['longitude', notCopied, notSent],
  ['latitude', notCopied, notSent],
  ['vehicleTypeId', notCopied, notSent],
] as const

/**
 * The four tables are checked together, since none of them covers the queue's columns alone.
 * `drivername` has two rows because it fills two fields; `makeList` collects values by column, so
 * it is still copied once.
 */
export const jobColumns = withAllColumns<'queue_jobs'>()([
  ...workColumns,
  ...signatureColumns,
  ...orderColumns,
  ...unsentJobColumns,
])

/** The parts of the request in their order. */
export const jobForm = { work: workColumns, signatures: signatureColumns, order: orderColumns }

/**
 * Besides copying and sending, these rows feed the comparison of saved work with its copy: a
 * copied column joins it unless it is one of the ids. `jobqueueid` and `addedtoqueuedate` count as
 * not copied because `makeList` gets or makes their values itself. `completeddate` passes through
 * two copyings, first to a whole number and then to text, so a missing date is stored as '-1'.
 */
export const workItemColumns = withAllColumns<'queue_workitems'>()([
  ['apiid', number(-1), 'WorkItemId', orZero],
  ['apiparentworkitemid', number(-1), 'ParentWorkItemId', toWholeOrZero],
  ['workitemid', from('id'), 'Tablet_WorkItemId', asCopied],
  ['parentworkitemid', number(-1), 'Tablet_ParentWorkItemId', asCopied],
  ['tabletinitiated', text(''), 'Tablet_CreatedOnTablet', toBoolean],
  ['barcode', text(''), 'Barcode', orEmpty],
  ['casingbarcode', text(''), 'CasingBarcode', orNullAsEmpty],
  ['casingdestinationid', number(-1), 'CasingDestinationId', orZero],
  // Replaced by a text that also names what the work item has as ids.
  ['comments', text(''), 'Comments', asCopied],
  [null, null, 'EANNumber', () => ''],
  ['hasbeenregrooved', flag, 'HasBeenRegrooved', toBoolean],
  ['hasrfid', flag, 'HasRfid', toBoolean],
  ['isnew', flag, 'IsNew', toBoolean],
  ['isremould', flag, 'IsRemould', toBoolean],
  ['jobid', text(), 'JobId', toNumber],
  ['isparent', flag, 'IsParent', toBoolean],
  ['pressure', number(-1), 'Pressure', atLeastZero],
  ['quantity', whole(-1), 'Quantity', toWholeOrZero],
  ['serialnumber', text(''), 'SerialNumber', decoded],
  ['swapfromposition', text(''), 'SwapFromPosition', orEmpty],
  ['torque', number(-1), 'TorquedTo', orZero],
  ['torquetag', text(''), 'TorqueTags', decoded],
  ['torquewrenchnumber', text(''), 'TorqueWrenchNumber', decoded],
  ['treaddepthinner', number(), 'TreadDepth_Inner', asCopied],
  ['treaddepthmiddle', number(), 'TreadDepth_Middle', asCopied],
  ['treaddepthouter', number(), 'TreadDepth_Outer', asCopied],
  ['tyrebrandid', number(-1), 'TyreBrandId', orZero],
  ['tyrepatternid', number(-1), 'TyrePatternId', orZero],
  ['tyresizeid', number(-1), 'TyreSizeId', orZero],
  // Replaced by the text of the reason.
  ['tyreremovalreason', number(0), 'TyreRemovalReason', asCopied],
  ['wheelposition', text(''), 'WheelPosition', orEmpty],
  ['workitemtypeid', number(-1), 'WorkItemTypeId', orZero],
  ['wheelremoved', text('-1'), 'WheelRemoved', toBoolean],
  ['followupworkrequired', flag, 'FollowUpWorkRequired', toBoolean],
  ['notyreremoved', flag, 'NoTyreRemoved', toBoolean],
  ['completeddate', column => text()(whole(-1)(column)), 'CompletedDate', toWholeOrZero],
  ['TreadDepth_RegroovedTo', number(), 'TreadDepth_RegroovedTo', measured],
  ['ReTorqueTime_Original', text(), 'ReTorqueTime_Original', toDateText],
  ['InitialTorqueTime_Original', text(), 'InitialTorqueTime_Original', toDateText],
  ['ReTorqueTime', text(), 'ReTorqueTime', toDateText],
  ['InitialTorqueTime', text(), 'InitialTorqueTime', toDateText],
  ['plyrating', number(), 'PlyRating', asCopied],
  ['stockcode', text('null'), 'StockCode', orNull],
  ['strecord', number(), 'StRecord', asCopied],
  ['otc_ref', text('null'), 'OtcReference', orNull],
  ['LoadSpeedIndex', text(), 'LoadSpeedIndex', orNull],
  ['CreateFollowupWork', text('null'), 'CreateFollowUpWork', toBoolean],
  ['SpeedRating', text(), 'SpeedRating', orNull],
  ['isObsolete', text('null'), 'IsObsolete', toBooleanOrNull],
  ['dotCode', text(), 'DotCode', decodedOrNull],
  ['DamageSize', number(), 'DamageSize', asCopied],
  ['DamageReason', number(), 'DamageReasonId', asCopied],
  ['TyreServiceable', text(), 'IsServiceable', toBooleanOrNull],
  ['workPriority', number(), 'WorkPriorityId', asCopied],
  ['PressureAfter', number(), 'PressureAfter', asCopied],
  ['OriginalWheelPosition', text(), 'OriginalWheelPosition', asCopied],
  ['TyreCondition', number(), 'TyreConditionId', asCopied],
  ['ThirdPartyCasingBarcode', text(), 'ThirdPartyCasingBarcode', decodedUnlessEmpty],
  // These are only part of the texts above.
  ['additionaltyreremovalreasons', text('', 'null'), notSent],
  ['othertyreremovalreason', text(''), notSent],
  ['unknownremovalreason', text(), notSent],
  ['RepairTypeId', number(), notSent],
  ['followUpWorkOption', number(), notSent],
  ['cost', () => sql`-1`, notSent],
  ['id', notCopied, notSent],
  ['addedtoqueuedate', notCopied, notSent],
  ['jobqueueid', notCopied, notSent],
  ['wheelremovedreason', notCopied, notSent],
  ['ExtensionTypeId', notCopied, notSent],
  ['WmsFitCop', notCopied, notSent],
])

/**
 * `time` and `position` must keep the marks 'null' and '' for missing values.
 * `UpdatePhotoSyncedStatus_ForLIstOfIds` builds the same marks from the photo to see whether it is
 * still the one in the copy, and with other marks such a photo would not be marked as sent. `id`
 * is given by the database on insert and sent all the same, next to the photo's own id.
 */
export const photoColumns = withAllColumns<'queue_photos'>()([
  ['id', notCopied, 'id', asCopied],
  ['image', text('null'), 'image', asCopied],
  ['type', text(''), 'type', asCopied],
  ['position', text(''), 'wheelPosition', asCopied],
  ['comment', text(), 'comments', asCopied],
  ['localid', from('id'), 'tabletPhotoId', asCopied],
  ['apiid', number(), notSent],
  ['jobid', text(), notSent],
  ['time', text('null'), notSent],
  ['addedtoqueuedate', notCopied, notSent],
  ['jobqueueid', notCopied, notSent],
])
