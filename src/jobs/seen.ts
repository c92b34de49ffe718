import { failure } from '@/database/log'
import { all, one, raw } from '@/database/query'
import type { Queries } from '@/database/connection'
import type { Value } from '@/database/schema/columns'
import { decodeText, isSet, wholeNumber, type Id } from '@/database/text'
import type { ServerJobRecord, ServerWorkItemRecord } from '@/server/jobs'
import { comparedColumns, valuesOfWork } from '@/upload/snapshotLists'
import { changeJob } from './updates'
import { placeOf } from './workItems'

// A job's content is the work at each wheel, and the values for the whole job. It has no ids. The job remembers it
// twice: as the server had it, and as the device had it then. For example, a tread depth that both had as 8:
//
//   server now   device now   the job gets
//   8            6            6: the fitter has measured again
//   7            8            7: the office has corrected it
//   7            6            6: where both have changed it, the fitter's counts

/** What the server gives back of a work item, in the server's own names and without what is empty. */
export type ServersWork = Readonly<Record<string, string>>

/** The wheels of a job, by `placeOf`, or its values, by column. */
export interface Part<There> {
  /** As the server last showed or got it. */
  onServer: Record<string, There | undefined>
  /** As the device had it then. */
  onDevice: Record<string, string | undefined>
}

export interface Seen {
  /** The columns of the work that `onDevice` has: a later version of the app can compare more. */
  columns: readonly string[]
  work: Part<readonly ServersWork[]>
  values: Part<string>
}

const asText = (value: Value | boolean | undefined) => (isSet(value as Id) ? decodeText(String(value)).trim() : '')
const comparable = {
  text: (value: Value) => asText(value).toLowerCase(),
  /** For a value that was not entered the server has 0 or -1. */
  number: (value: Value) => (Number(value) > 0 ? String(wholeNumber(value)) : ''),
  /** The server has whole seconds. */
  time: (value: Value) => (Number(value) > 0 ? String(Math.floor(Number(value) / 1000)) : ''),
  flag: (value: Value) => String(value === 'true'),
}

/** The values for the whole job that the fitter enters. */
const enteredValues = {
  ordernumber: 'text',
  thirdpartyref: 'text',
  location: 'text',
  mileage: 'number',
  mileagenotavailable: 'flag',
  adminfee: 'flag',
  sitecharge: 'flag',
  dayrate: 'flag',
  nightrate: 'flag',
  drivername: 'text',
  drivertelephone: 'text',
  signaturestimestamp: 'time',
  fitternotes: 'text',
  rates_LabourCharge: 'flag',
  additionalEmailDestination: 'text',
} as const

const jobValues = {
  ...enteredValues,
  companyjobid: 'text',
  scheduleddate: 'time',
  starteddate: 'time',
  additionaldetails: 'text',
  externaljobid: 'text',
  TyreReportMandatory: 'flag',
} as const

export const isEntered = (column: string) => column in enteredValues

/** Gives what a row of a job, or of a copy, has of the values. */
export const describeValues = (row: Partial<Record<string, Value>>): Record<string, string> =>
  Object.fromEntries(
    Object.entries(jobValues).flatMap(([column, kind]) =>
      row[column] === undefined ? [] : [[column, comparable[kind](row[column])]],
    ),
  )

const comparedFields = [
  'WorkItemTypeId',
  'IsParent',
  'SwapFromPosition',
  'TyreRemovalReason',
  'TyreBrandId',
  'TyreSizeId',
  'TyrePatternId',
  'IsNew',
  'IsRemould',
  'LoadSpeedIndex',
  'SpeedRating',
  'DotCode',
  'OtcReference',
  'TreadDepth_Outer',
  'TreadDepth_Middle',
  'TreadDepth_Inner',
  'TreadDepth_RegroovedTo',
  'Pressure',
  'TorquedTo',
  'Quantity',
  'Barcode',
  'SerialNumber',
  'CasingBarcode',
  'CasingDestinationId',
  'Comments',
  'WheelRemoved',
  'NoTyreRemoved',
  'CompletedDate',
] as const satisfies (keyof ServerWorkItemRecord)[]

/** A work item of the server, or one that was made for it. */
export type WorkRecord = Partial<Record<keyof ServerWorkItemRecord | 'Tablet_WorkItemId', Value | boolean>>

const isDepth = (name: string) => /^treaddepth_?(outer|middle|inner)$/i.test(name)

/** For a value that was not entered the server can have 0 or -1. Only a tyre can be worn to 0 mm. */
export const isGiven = (name: string, value: Value | boolean | undefined) =>
  asText(value) !== '' && !(Number(value) < 0 || (Number(value) === 0 && !isDepth(name)))

export function describeRecord(item: WorkRecord): ServersWork {
  const fields = comparedFields.flatMap(field => {
    const text = asText(item[field]).toLowerCase()
    if (!isGiven(field, text) || text === 'false') return []
    // Work that was saved again is done as before.
    return [[field, field === 'CompletedDate' ? 'done' : text]]
  })
  return Object.fromEntries(fields) as ServersWork
}

export const placeOfRecord = ({ WheelPosition, WorkItemId, Tablet_WorkItemId }: WorkRecord) =>
  placeOf({ wheelposition: WheelPosition as string, apiid: WorkItemId as Id, id: Tablet_WorkItemId as Id })

export function describeRecords(items: readonly WorkRecord[]): Record<string, ServersWork[]> {
  const work: Record<string, ServersWork[]> = {}
  for (const item of items) (work[placeOfRecord(item)] ??= []).push(describeRecord(item))
  return work
}

/** The server marks work that is gone with this position. */
export const listedWork = ({ workItemList }: Pick<ServerJobRecord, 'workItemList'>) =>
  (workItemList ?? []).filter(({ WheelPosition }) => WheelPosition !== 'DELETE')

const notRead = failure('readSeen', 'Failed to read what was seen of a job', 203)

/** The columns of notes from before these were named. Don't add to them. */
export const unnamedColumns = `
  tabletinitiated barcode casingbarcode casingdestinationid comments hasbeenregrooved hasrfid isnew isremould isparent
  pressure quantity serialnumber swapfromposition torque torquetag torquewrenchnumber treaddepthinner treaddepthmiddle
  treaddepthouter tyrebrandid tyrepatternid tyresizeid tyreremovalreason wheelposition workitemtypeid wheelremoved
  followupworkrequired notyreremoved completeddate TreadDepth_RegroovedTo ReTorqueTime_Original
  InitialTorqueTime_Original ReTorqueTime InitialTorqueTime plyrating stockcode strecord otc_ref LoadSpeedIndex
  CreateFollowupWork SpeedRating isObsolete dotCode DamageSize DamageReason TyreServiceable workPriority PressureAfter
  OriginalWheelPosition TyreCondition ThirdPartyCasingBarcode additionaltyreremovalreasons othertyreremovalreason
  unknownremovalreason RepairTypeId followUpWorkOption cost`
  .trim()
  .split(/\s+/)

/** Null for a job that has no such note, or the one of an earlier version. */
export async function readSeen(jobId: string, on: Queries): Promise<Seen | null> {
  const job = await one(on.selectFrom('jobs').select('seen').where('id', '=', jobId), notRead)
  const seen = JSON.parse(job?.seen ?? 'null') as Partial<Seen> | null
  return seen?.values ? ({ columns: unnamedColumns, ...seen } as Seen) : null
}

interface Content {
  columns: readonly string[]
  work: Record<string, string>
  values: Record<string, string>
}

/**
 * Gives the content of a job as it is now, or as it is in a copy that waits for upload. To compare it with a note, ask
 * for the columns of that.
 */
export async function readContent(
  jobId: string,
  on: Queries,
  { copyId, columns = comparedColumns }: { copyId?: number; columns?: readonly string[] } = {},
): Promise<Content> {
  const items = (await all(raw(valuesOfWork(jobId, columns, copyId), on), notRead)).sort((one, other) =>
    one.content < other.content ? -1 : 1,
  )
  const work: Record<string, string> = {}
  for (const item of items) work[placeOf(item)] = `${work[placeOf(item)] ?? ''}${item.content}\n`
  const row =
    copyId === undefined
      ? await one(on.selectFrom('jobs').selectAll().where('id', '=', jobId), notRead)
      : await one(on.selectFrom('queue_jobs').selectAll().where('id', '=', copyId), notRead)
  return { columns, work, values: describeValues(row ?? {}) }
}

/** Gives the notes for a job of which the server has the same content, with the work as it has that. */
export const asSeen = (content: Content, work: readonly WorkRecord[]): Seen => ({
  columns: content.columns,
  work: { onServer: describeRecords(work), onDevice: content.work },
  values: { onServer: { ...content.values }, onDevice: { ...content.values } },
})

export const noteSeen = (jobId: string, seen: Seen, tx: Queries) =>
  changeJob(
    jobId,
    { seen: JSON.stringify(seen) },
    failure('noteSeen', 'Failed to note what was seen of a job', 202),
    tx,
  )

/** Notes that the server has the job as the device has it. Call it where the device has just stored or made it. */
export async function noteStored(jobId: string, work: readonly WorkRecord[], tx: Queries) {
  const now = await readContent(jobId, tx)
  await noteSeen(jobId, asSeen(now, work), tx)
}

const endsOfUploads = new Map<string, number>()

/** True for a record that can be older than what the server has got since from here. */
export const isOutdated = (jobId: string, askedAt: number | undefined) =>
  askedAt !== undefined && askedAt < (endsOfUploads.get(jobId) ?? 0)

/**
 * Notes that the server has got a copy of the job, with the work as it was sent. The values for the whole job stay as
 * the server last showed them, since it does not have to take them: `noteTakenValues` finds out.
 */
export async function noteSent(jobId: string, copyId: number, sentWork: readonly WorkRecord[], tx: Queries) {
  endsOfUploads.set(jobId, performance.now())
  const before = (await readSeen(jobId, tx))?.values
  const sent = asSeen(await readContent(jobId, tx, { copyId }), sentWork)
  const values = { onServer: before?.onServer ?? {}, onDevice: { ...before?.onDevice, ...sent.values.onDevice } }
  await noteSeen(jobId, { ...sent, values }, tx)
}
