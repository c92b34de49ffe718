import { sql, type RawBuilder } from 'kysely'
import type { Schema, TableName } from '@/database/schema/schema'

type Rule = (column: RawBuilder<unknown>) => RawBuilder<unknown>

/** Each rule with the columns that it copies; both tables have them. */
type Rules<Tables extends TableName> = readonly (readonly [Rule, ...(keyof Schema[Tables] & string)[]])[]

// The upload reads a copy by its kinds, and the columns have none of their own.
const text = (missing: string | null = null, emptyMark: string | null = null): Rule => column =>
  sql`coalesce(nullif(cast(${column} as text), ${emptyMark}), ${missing})`
const number = (missing: number | null = null): Rule => column =>
  sql`coalesce(cast(nullif(nullif(${column}, ''), 'null') as numeric), ${missing})`
const whole = (missing: number): Rule => column => sql`coalesce(cast(nullif(${column}, '') as integer), ${missing})`
const flag: Rule = column => sql`iif(${column} = 'true', 'true', 'false')`

const jobRules: Rules<'jobs' | 'queue_jobs'> = [
  [number(), 'companyjobid', 'status', 'starteddate', 'completeddate', 'totalminutesworked', 'lastmodifieddate', 'transactionCount'],
  [whole(0), 'mileage', 'torquetarget'],
  [flag, 'drivernotavailable', 'goodscertified', 'mileagenotavailable', 'wheelremoved', 'dayrate', 'nightrate', 'sitecharge', 'adminfee',
    'quickinspectcomplete', 'fullinspectcomplete', 'isFleetAuditParent', 'hasVehicleChanged', 'rates_LabourCharge'],
  [text(), 'axleconfigchanged', 'fittersignatureimage', 'drivertelephone', 'driversignatureimage', 'authbyrole', 'signaturestimestamp',
    'device_model', 'device_UUID', 'probeid', 'sitecondition', 'osvaxleconfig'],
  [text(''), 'torquetagnumber', 'torquewrenchnumber', 'fitternotes', 'ordernumber', 'thirdpartyref', 'location'],
  [text('NULL'), 'parentjobid', 'vehicleid'],
  [text('-1', 'NULL'), 'locationid'],
  [text(null, ''), 'additionalEmailDestination'],
  [text(null, `''`), 'device_platform'],
  [column => sql`replace(${column}, '''', '%27')`, 'fittername', 'drivername'],
]

const workRules: Rules<'workitems' | 'queue_workitems'> = [
  [number(-1), 'apiid', 'apiparentworkitemid', 'workitemtypeid', 'parentworkitemid', 'tyresizeid', 'tyrebrandid', 'tyrepatternid',
    'pressure', 'casingdestinationid', 'torque'],
  [number(0), 'tyreremovalreason'],
  [number(), 'treaddepthouter', 'treaddepthmiddle', 'treaddepthinner', 'TreadDepth_RegroovedTo', 'plyrating', 'strecord', 'DamageSize',
    'DamageReason', 'TyreCondition', 'PressureAfter', 'workPriority', 'RepairTypeId', 'followUpWorkOption'],
  [whole(-1), 'quantity'],
  [flag, 'isparent', 'isnew', 'isremould', 'hasbeenregrooved', 'hasrfid', 'notyreremoved', 'followupworkrequired'],
  [text(), 'jobid', 'ReTorqueTime_Original', 'InitialTorqueTime_Original', 'ReTorqueTime', 'InitialTorqueTime', 'LoadSpeedIndex',
    'SpeedRating', 'dotCode', 'TyreServiceable', 'OriginalWheelPosition', 'ThirdPartyCasingBarcode', 'unknownremovalreason'],
  [text(''), 'wheelposition', 'swapfromposition', 'othertyreremovalreason', 'barcode', 'casingbarcode', 'torquetag', 'torquewrenchnumber',
    'comments', 'serialnumber', 'tabletinitiated'],
  [text('', 'null'), 'additionaltyreremovalreasons'],
  [text('null'), 'stockcode', 'otc_ref', 'CreateFollowupWork', 'isObsolete'],
  [text('-1'), 'wheelremoved'],
  [column => text()(whole(-1)(column)), 'completeddate'],
]

const photoRules: Rules<'photos' | 'queue_photos'> = [
  [number(), 'apiid'],
  [text(), 'jobid', 'comment'],
  [text(''), 'type', 'position'],
  [text('null'), 'time', 'image'],
]

/** Rows as their copies hold them. */
interface List {
  columns: string[]
  rows: RawBuilder<unknown>
}

function list(rules: Rules<never>, own: Record<string, unknown>, from: RawBuilder<unknown>): List {
  const values = { ...own, addedtoqueuedate: Date.now() } as Record<string, unknown>
  for (const [rule, ...columns] of rules) for (const column of columns) values[column] = rule(sql.ref(column))
  return { columns: Object.keys(values), rows: sql`select ${sql.join(Object.values(values))} from ${from}` }
}

/** Only a pause tells the version that it was made with. */
export const jobList = (jobId: string, isComplete: boolean) =>
  list(jobRules, {
    jobid: sql.ref('id'),
    jobType: number()(sql.ref('jobtypeid')),
    VersionNumOnPause: isComplete ? null : text('null')(sql.ref('VersionNumOnPause')),
  }, sql`jobs where id = ${jobId}`)

export const ProduceWorkItemList = (jobId: string, jobQueueId: number) =>
  list(workRules, { jobqueueid: jobQueueId, workitemid: sql.ref('id'), cost: -1 },
    sql`workitems where jobid = ${jobId} order by wheelposition, id`)

/** What the server does not have yet. */
export const ProducePhotoList = (jobId: string, jobQueueId: number) =>
  list(photoRules, { jobqueueid: jobQueueId, localid: sql.ref('id') }, sql`photos where jobid = ${jobId} and synced = 'false' order by id`)

/** Copies the rows without their leaving the database, and gives the ids of the copies. */
export const copyInto = (table: TableName, { columns, rows }: List) =>
  sql<{ id: number }>`insert into ${sql.table(table)} (${sql.join(columns.map(column => sql.ref(column)))}) ${rows} returning id`
