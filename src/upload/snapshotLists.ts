import { sql, type RawBuilder } from 'kysely'
import type { TableName } from '@/database/schema/schema'
import { jobColumns, photoColumns, workItemColumns, type Row } from './sentColumns'

/** The columns of the copies, and the query for their rows. */
interface List {
  columns: string[]
  rows: RawBuilder<unknown>
}

function makeList(columns: readonly Row[], fixedValues: Record<string, unknown>, source: RawBuilder<unknown>): List {
  const values: Record<string, unknown> = { addedtoqueuedate: Date.now() }
  for (const [column, copying] of columns) if (column && copying) values[column] = copying(sql.ref(column))
  Object.assign(values, fixedValues)
  return { columns: Object.keys(values), rows: sql`select ${sql.join(Object.values(values))} from ${source}` }
}

/** Only a paused job tells the version of the app. */
export const makeJobList = (jobId: string, isComplete: boolean) =>
  makeList(jobColumns, isComplete ? { VersionNumOnPause: null } : {}, sql`jobs where id = ${jobId}`)

/** `condition` limits the copy to a part of the work. */
export const ProduceWorkItemList = (jobId: string, jobQueueId: number, condition: RawBuilder<unknown> = sql`true`) =>
  makeList(
    workItemColumns,
    { jobqueueid: jobQueueId },
    sql`workitems where jobid = ${jobId} and ${condition} order by wheelposition, id`,
  )

// A job is compared with what the server last had of it: as it is now, or as it is in a copy that waits. Texts are enough
// for that. They leave out the ids, which the server gives, and what follows from other columns.

const ids = ['apiid', 'apiparentworkitemid', 'workitemid', 'parentworkitemid', 'jobid']
const workValues = workItemColumns.filter(([column, copying]) => column && copying && !ids.includes(column))

const entered = [
  'mileage',
  'mileagenotavailable',
  'fitternotes',
  'signaturestimestamp',
  'adminfee',
  'sitecharge',
  'dayrate',
  'nightrate',
  'rates_LabourCharge',
  'additionalEmailDestination',
]
const enteredValues = jobColumns.filter(([column]) => entered.includes(column!))

/** A save can store an empty value in another way, and work that was done as done just now. Neither is a change. */
function comparable([column, copying]: Row, isCopy: boolean) {
  const value = isCopy ? sql.ref(column!) : copying!(sql.ref(column!))
  return column === 'completeddate' ? sql`cast(${value} as integer) > 0` : sql`nullif(nullif(${value}, ''), 'null')`
}

/** Gives the work at each wheel as one text. */
export function describeWork(jobId: string, copyId?: number) {
  const isCopy = copyId !== undefined
  const source = isCopy ? sql`queue_workitems where jobqueueid = ${copyId}` : sql`workitems where jobid = ${jobId}`
  const values = workValues.map(row => comparable(row, isCopy))
  return sql<{ wheel: string; work: string }>`
    select wheel, group_concat(item, ' ' order by item) as work
    from (select coalesce(wheelposition, '') as wheel, json_array(${sql.join(values)}) as item from ${source})
    group by wheel`
}

/** Gives what the fitter has entered for the job as a whole, as a JSON object by column. */
export function describeEntries(jobId: string, copyId?: number) {
  const isCopy = copyId !== undefined
  const source = isCopy ? sql`queue_jobs where id = ${copyId}` : sql`jobs where id = ${jobId}`
  const values = enteredValues.flatMap(row => [sql.lit(row[0]), comparable(row, isCopy)])
  return sql<{ entries: string }>`select json_object(${sql.join(values)}) as entries from ${source}`
}

/** Only photos that the server does not have yet. */
export const ProducePhotoList = (jobId: string, jobQueueId: number) =>
  makeList(
    photoColumns,
    { jobqueueid: jobQueueId },
    sql`photos where jobid = ${jobId} and synced = 'false' order by id`,
  )

/** Copies the rows inside the database, and gives the ids of the copies. */
export const copyInto = (table: TableName, { columns, rows }: List) =>
  sql<{
    id: number
  }>`insert into ${sql.table(table)} (${sql.join(columns.map(column => sql.ref(column)))}) ${rows} returning id`
