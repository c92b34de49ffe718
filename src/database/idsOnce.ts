import { sql } from 'kysely'
import type { Queries } from './connection'
import { tableNames, tableOf, type TableName } from './schema/schema'

/** Where the ids of a table stand beside the table itself. They can outlast their rows there. */
const places: Partial<Record<TableName, readonly (readonly [TableName, column: string])[]>> = {
  workitems: [
    ['workitems', 'parentworkitemid'],
    ['photos', 'workitemid'],
    ['queue_workitems', 'workitemid'],
    ['queue_workitems', 'parentworkitemid'],
    ['cache_vehiclestock', 'workitemId'],
  ],
  photos: [['queue_photos', 'localid']],
}

/** Gives the tables of an older database in which new rows can get the ids of deleted ones, against the schema. */
export async function findReusedIds(on: Queries): Promise<TableName[]> {
  const { rows } = await sql<{ name: string }>`select name from sqlite_master
    where type = 'table' and sql not like '%autoincrement%'`.execute(on)
  const present = new Set(rows.map(({ name }) => name))
  return tableNames.filter(name => tableOf(name).key.endsWith('autoincrement') && present.has(name))
}

async function startAboveKnownIds(name: TableName, tx: Queries) {
  const known = [[name, 'id'] as const, ...(places[name] ?? [])].map(
    ([table, column]) => sql`select max(cast(${sql.ref(column)} as integer)) as id from ${sql.table(table)}`,
  )
  await sql`insert into sqlite_sequence (name, seq)
    select ${name}, coalesce(max(id), 0) from (${sql.join(known, sql` union all `)})`.execute(tx)
}

/**
 * Changes the declaration of such tables and none of their rows, which are stored alike either way. To copy the photos
 * into new tables would need as much free storage again.
 */
export async function giveIdsOnce(tx: Queries) {
  const names = await findReusedIds(tx)
  if (!names.length) return
  // SQLite makes its table of the last ids with the first table that needs it.
  await sql`create table trial (id integer primary key autoincrement)`.execute(tx)
  await sql`drop table trial`.execute(tx)
  await sql`pragma writable_schema = on`.execute(tx)
  await sql`update sqlite_master set sql = replace(sql, 'integer primary key', 'integer primary key autoincrement')
    where type = 'table' and name in (${sql.join(names)})`.execute(tx)
  await sql`pragma writable_schema = reset`.execute(tx)
  for (const name of names) await startAboveKnownIds(name, tx)
}
