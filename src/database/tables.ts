import { sql } from 'kysely'
import type { Queries } from './connection'
import { findReusedIds } from './idsOnce'
import type { Column, Table } from './schema/columns'
import { tableNames, tableOf, type TableName } from './schema/schema'

const literal = (value: string | number) => (typeof value === 'number' ? String(value) : `'${value}'`)

const declaration = (name: string, { default: value, unique }: Column) =>
  `"${name}"${value === undefined ? '' : ` default ${literal(value)}`}${unique ? ' unique' : ''}`

const declarations = ({ key, columns }: Table) =>
  Object.entries(columns).map(([name, column], place) => (place === 0 ? `"${name}" ${key}` : declaration(name, column)))

/**
 * Creates the table, or adds the columns that an existing one lacks. Gives the names of the columns that it has added.
 */
export async function completeTable(name: TableName, on: Queries): Promise<string[]> {
  const table = tableOf(name)
  await sql.raw(`create table if not exists "${name}" (${declarations(table).join(', ')})`).execute(on)
  const { rows: present } = await sql<{ name: string }>`select name from pragma_table_info(${name})`.execute(on)
  const missing = Object.entries(table.columns).filter(([column]) => !present.some(({ name }) => name === column))
  for (const [column, declared] of missing)
    await sql.raw(`alter table "${name}" add column ${declaration(column, declared)}`).execute(on)
  return missing.map(([column]) => column)
}

export async function tableExists(name: TableName, on: Queries): Promise<boolean> {
  const { rows } = await sql`select 1 from sqlite_master where type = 'table' and name = ${name}`.execute(on)
  return rows.length > 0
}

/** Whether the database has every column of the schema, and gives ids as the schema says. */
export async function isComplete(on: Queries): Promise<boolean> {
  const { rows } = await sql<{ column: string }>`select t.name || '.' || c.name as column
    from sqlite_master t, pragma_table_info(t.name) c where t.type = 'table'`.execute(on)
  const present = new Set(rows.map(({ column }) => column))
  return (
    tableNames.every(name => Object.keys(tableOf(name).columns).every(column => present.has(`${name}.${column}`))) &&
    !(await findReusedIds(on)).length
  )
}
