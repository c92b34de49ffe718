/*
 * Joins the table groups into one map and derives from it the types that Kysely checks queries
 * against, so a column added to a group reaches its row type too.
 */
import type { ColumnType } from 'kysely'
import { cacheTables } from './cache'
import { keyed, number, text, type Column, type Table } from './columns'
import { jobTables } from './jobs'
import { queueTables } from './queue'
import { settingTables } from './settings'

const datingTables = {
  cache_lastupdated: keyed({
    name: text,
    displayname: text,
    displayname_de: text,
    displayname_es: text,
    displayname_fr: text,
    displayname_se: text,
    displayname_it: text,
    lastupdated: number,
    lastDeleted: number,
  }),
}

/** Each group is created in a transaction of its own. */
export const groups = [datingTables, jobTables, queueTables, cacheTables, settingTables] as const

/**
 * A table name must be in one group only: a later spread would replace the earlier table.
 */
export const schema = { ...datingTables, ...jobTables, ...queueTables, ...cacheTables, ...settingTables }

export type TableName = keyof typeof schema

type ClassOf<C> = C extends Column<infer T> ? T : never
/** An `id` is always the key, so it is never null. */
type Missing<C> = C extends 'id' ? never : null
type Row<T extends Table> = {
  /**
   * The types for select, insert and update, in that order. The undefined lets an insert leave the
   * column out.
   */
  [C in keyof T['columns']]: ColumnType<
    ClassOf<T['columns'][C]> | Missing<C>,
    ClassOf<T['columns'][C]> | Missing<C> | undefined,
    ClassOf<T['columns'][C]> | Missing<C>
  >
}

export type Schema = { [Name in TableName]: Row<(typeof schema)[Name]> }

export const tableNames = Object.keys(schema) as TableName[]
export const tableOf = (name: TableName): Table => schema[name]
