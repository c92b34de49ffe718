import { sql, type RawBuilder } from 'kysely'
import type { Value } from '@/database/schema/columns'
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
  const named = Object.entries(values).map(([column, value]) => sql`${value} as ${sql.ref(column)}`)
  return { columns: Object.keys(values), rows: sql`select ${sql.join(named)} from ${source}` }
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

const ids = ['apiid', 'apiparentworkitemid', 'workitemid', 'parentworkitemid', 'jobid']
const workValues = workItemColumns.filter(([column, copying]) => column && copying && !ids.includes(column))
export const comparedColumns = workValues.map(([column]) => column!)

/** A save can store an empty value in another way, and work that was done as done just now. Neither is a change. */
function comparable([column, copying]: Row, isCopy: boolean) {
  const value = isCopy ? sql.ref(column!) : copying!(sql.ref(column!))
  return column === 'completeddate' ? sql`cast(${value} as integer) > 0` : sql`nullif(nullif(${value}, ''), 'null')`
}

/** Gives the values that each work item has in these columns, as a text that can be compared. */
export function valuesOfWork(jobId: string, columns: readonly string[], copyId?: number) {
  const isCopy = copyId !== undefined
  const [id, source] = isCopy
    ? [sql.ref('workitemid'), sql`queue_workitems where jobqueueid = ${copyId}`]
    : [sql.ref('id'), sql`workitems where jobid = ${jobId}`]
  const compared = columns.flatMap(column => workValues.filter(([name]) => name === column))
  const content = sql.join(compared.map(row => comparable(row, isCopy)))
  return sql<{ id: number; apiid: Value; wheelposition: string | null; content: string }>`
    select ${id} as id, apiid, wheelposition, json_array(${content}) as content from ${source}`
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
