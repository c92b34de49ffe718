/*
 * Counts all rows of one table. A query that fails throws what logFailure returns, with code 203.
 */
import { database, type Queries } from './connection'
import { failure } from './log'
import { count } from './query'
import type { TableName } from './schema/schema'

export const GetNumberOfItems_ForTableName = (table: TableName, on: Queries = database) =>
  count(table, failure('GetNumberOfItems_ForTableName', `Failed to get number of items in the table ${table}`, 203), on)
