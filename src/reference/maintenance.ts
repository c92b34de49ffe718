/*
 * Clears cache tables, counts their rows and creates the indexes for searching them. Two builders,
 * counter and index, take the names and the failure texts once and return the functions that are
 * exported, so nothing touches the database until one of these is called. Each takes an optional
 * connection, which lets a caller run it within its own transaction.
 */
import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { count, raw, run } from '@/database/query'
import type { schema, TableName } from '@/database/schema/schema'
import { clearTable, storeRows } from './lists'

export async function DeleteAllFromCacheTable_ForTableName(clear: boolean, table: TableName, on: Queries = database) {
  // With false the call does nothing and still resolves, so callers can pass their condition
  // straight through.
  if (!clear) return
  await storeRows([clearTable(table)], {
    location: 'DeleteAllFromCacheTable_ForTableName',
    description: `Failed to clear ${table} cache table`,
    code: 204,
  }, on)
}

export const GetNumberOfItems_ForTableName = (table: TableName, on: Queries = database) =>
  count(table, {
    location: 'GetNumberOfItems_ForTableName', description: `Failed to get number of items in the table ${table}`, code: 203,
  }, on)

/**
 * The name goes into the log location and the told text into the description: 'Axles' and 'axles'
 * give GetNumberOfItemsCached_Axles and 'Failed to get number of cached axles', with code 203
 * unless another is passed.
 */
const counter = (name: string, table: TableName, told: string, code = 203) => (on: Queries = database) =>
  count(table, { location: `GetNumberOfItemsCached_${name}`, description: `Failed to get number of cached ${told}`, code }, on)

export const GetNumberOfItemsCached_Fleets = counter('Fleets', 'cache_fleetdata', 'fleets', 204)
export const GetNumberOfItemsCached_Vehicles = counter('Vehicles', 'cache_vehicledata', 'vehicles')
export const GetNumberOfItemsCached_Axles = counter('Axles', 'cache_vehicleaxledata', 'axles')
export const GetNumberOfItemsCached_TyreBrands = counter('TyreBrands', 'cache_tyrebranddata', 'tyre brands')
export const GetNumberOfItemsCached_TyrePatterns = counter('TyrePatterns', 'cache_tyrepatterndata', 'tyre patterns')
export const GetNumberOfItemsCached_TyreSizes = counter('TyreSizes', 'cache_tyresizedata', 'tyre sizes')

/** Built after the first download; from then on SQLite keeps it. */
const index = <Name extends TableName>(
  name: string,
  table: Name,
  column: keyof (typeof schema)[Name]['columns'] & string,
  location: string,
  told: string,
) => (on: Queries = database) =>
  run(raw(sql`create index if not exists ${sql.ref(name)} on ${sql.table(table)} (${sql.ref(column)})`, on), {
    location,
    description: `Failed to create ${told} table`,
    code: 205,
  })

/**
 * The column is checked against the schema of the table named before it, so a misspelt one doesn't
 * compile. The last text is set into a sentence: 'name index on fleet' becomes 'Failed to create
 * name index on fleet table'.
 */
export const CreateIndex_FleetName = index('index_fleetname', 'cache_fleetdata', 'name', 'CreateIndex_FleetName', 'name index on fleet')
export const CreateIndex_VehicleVRM = index('index_vrm', 'cache_vehicledata', 'vrm', 'CreateIndex_VehicleVRM', 'vrm index on vehicle')
export const CreateIndex_SizeDescription = index('index_size', 'cache_tyresizedata', 'size', 'CreateIndex_SizeDescription', 'description index on size')
export const CreateIndex_SizeKey_2 = index('index_sizekey2', 'cache_tyresizedata', 'sizekey_2', 'CreateIndex_SizeKey_2', 'sizekey_2 index on size')
export const CreateIndex_BrandName = index('index_brandname', 'cache_tyrebranddata', 'name', 'CreateIndex_BrandName', 'name index on brand')
export const CreateIndex_PatternCombinedName = index('index_pattern_combined', 'cache_tyrepatterndata', 'pattern_combined', 'CreateIndex_PatternName', 'name index on pattern')
