/*
 * Defines the index operations for the reference tables, each made by one builder that fixes the
 * index name, table, column and log texts. Importing them creates nothing: an index is built when
 * its function is called, and calling it again is harmless, since an existing name is skipped.
 */
import { sql } from 'kysely'
import { database, type Queries } from './connection'
import { failure } from './log'
import { raw, run } from './query'
import type { schema, TableName } from './schema/schema'

/**
 * Gives the operation that builds an index. It runs after the first download: the rows are written faster without one.
 */
const indexBuilder =
  <Name extends TableName>(
    name: string,
    table: Name,
    column: keyof (typeof schema)[Name]['columns'] & string,
    location: string,
    subject: string,
  ) =>
  (on: Queries = database) =>
    run(
      raw(sql`create index if not exists ${sql.ref(name)} on ${sql.table(table)} (${sql.ref(column)})`, on),
      failure(location, `Failed to create ${subject} table`, 205),
    )

export const CreateIndex_FleetName = indexBuilder(
  'index_fleetname',
  'cache_fleetdata',
  'name',
  'CreateIndex_FleetName',
  'name index on fleet',
)
export const CreateIndex_VehicleVRM = indexBuilder(
  'index_vrm',
  'cache_vehicledata',
  'vrm',
  'CreateIndex_VehicleVRM',
  'vrm index on vehicle',
)
export const CreateIndex_SizeDescription = indexBuilder(
  'index_size',
  'cache_tyresizedata',
  'size',
  'CreateIndex_SizeDescription',
  'description index on size',
)
/**
 * A second index on the same table needs a name of its own, as SQLite would otherwise find the
 * name present and build nothing. For the same reason, a new column under an old name doesn't
 * reach databases that have the index.
 */
export const CreateIndex_SizeKey_2 = indexBuilder(
  'index_sizekey2',
  'cache_tyresizedata',
  'sizekey_2',
  'CreateIndex_SizeKey_2',
  'sizekey_2 index on size',
)
export const CreateIndex_BrandName = indexBuilder(
  'index_brandname',
  'cache_tyrebranddata',
  'name',
  'CreateIndex_BrandName',
  'name index on brand',
)
/**
 * Failures are logged under 'CreateIndex_PatternName', so search the log for that.
 */
export const CreateIndex_PatternCombinedName = indexBuilder(
  'index_pattern_combined',
  'cache_tyrepatterndata',
  'pattern_combined',
  'CreateIndex_PatternName',
  'name index on pattern',
)
