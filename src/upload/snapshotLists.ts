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
