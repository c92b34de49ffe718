import { database, type Queries } from './connection'
import { failure } from './log'
import { count } from './query'
import type { TableName } from './schema/schema'

export const GetNumberOfItems_ForTableName = (table: TableName, on: Queries = database) =>
  count(table, failure('GetNumberOfItems_ForTableName', `Failed to get number of items in the table ${table}`, 203), on)

const counter = (name: string, table: TableName, told: string, code = 203) => (on: Queries = database) =>
  count(table, { location: `GetNumberOfItemsCached_${name}`, description: `Failed to get number of cached ${told}`, code }, on)

export const GetNumberOfItemsCached_Fleets = counter('Fleets', 'cache_fleetdata', 'fleets', 204)
export const GetNumberOfItemsCached_Vehicles = counter('Vehicles', 'cache_vehicledata', 'vehicles')
export const GetNumberOfItemsCached_Axles = counter('Axles', 'cache_vehicleaxledata', 'axles')
export const GetNumberOfItemsCached_TyreBrands = counter('TyreBrands', 'cache_tyrebranddata', 'tyre brands')
export const GetNumberOfItemsCached_TyrePatterns = counter('TyrePatterns', 'cache_tyrepatterndata', 'tyre patterns')
export const GetNumberOfItemsCached_TyreSizes = counter('TyreSizes', 'cache_tyresizedata', 'tyre sizes')
