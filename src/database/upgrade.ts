import { sql } from 'kysely'
import { database, transaction, type Queries } from './connection'
import { UpdateTableNameTranslations, type DatedTable } from './dating'
import { CreateLogEntry, message, reported } from './log'
import { run } from './query'
import { tableNames } from './schema/schema'
import { completeTable } from './tables'

interface Step {
  /** The stored versions that start here, as exact texts; every later step follows. */
  from: readonly string[]
  change?: (tx: Queries) => Promise<unknown>
  afterwards?: () => Promise<void>
}

/** What the versions changed in rows. Tables and columns come from the schema, whatever the stored version. */
const steps: readonly Step[] = [
  {
    from: [
      '1.17.03.02', '1.17.03.03', '1.17.04.01', '1.17.05.01', '2.1.1.0', '2.1.2.0', '2.1.3.0', '2.1.4.0', '2.1.5.0',
      '2.2.1.0', '2.2.2.0', '2.2.3.0', '2.2.4.0',
    ],
    afterwards: releaseNewVehicles,
  },
  { from: ['2.3.1.0', '2.3.2.0', '2.3.3.0', '2.3.5.0', '2.3.5.1', '2.5.1.0'], change: dropAxlesWithoutVehicle },
  {
    from: [
      '2.6.0.0', '2.6.5.0', '2.6.7.0', '2.7.2.0', '2.7.5.0', '2.7.8.0', '2.7.9.0', '2.7.10.0', '2.7.11.0', '2.7.12.0',
    ],
    change: dateAnew('cache_policydetails'),
  },
  {
    from: ['2.8.2.0', '2.8.3.0', '2.8.4.0', '2.8.5.0', '2.8.6.0', '2.8.7.0', '2.9.0.0'],
    change: dateAnew('cache_otclinks'),
  },
  { from: ['2.9.1.0', '2.9.2.0', '2.9.3.0', '2.9.4.0', '2.9.5.0', '2.9.6.0'], change: forgetProductLinks },
  {
    from: [
      '2.9.7.0', '2.9.8.0', '2.9.9.0', '2.9.10.0', '2.9.11.0', '3.0.0.0', '3.0.1.0', '3.1.0.0', '3.2.0.0', '3.2.1.0',
      '3.2.2.0', '3.2.3.0', '3.3.0.0', '3.3.1.0', '3.3.2.0', '3.3.3.0', '3.3.4.0', '3.3.5.0', '3.3.6.0', '3.3.7.0',
      '3.3.8.0', '3.4.0.0', '3.4.1.0', '3.4.2.0', '3.4.3.0', '3.4.4.0', '3.4.5.0', '3.4.6.0', '3.4.7.0',
    ],
    change: dateAnew('cache_policyfleetlinks'),
  },
]

function dateAnew(name: DatedTable) {
  return (tx: Queries) => tx.insertInto('cache_lastupdated').orReplace().values({ name }).execute()
}

/** They could never be sent. */
async function dropAxlesWithoutVehicle(tx: Queries) {
  const lost = sql<boolean>`coalesce(vehicleid, '') in ('', 'undefined')`
  const configs = tx.selectFrom('queue_axleconfigs').select('id').where(lost)
  await tx.deleteFrom('queue_axles').where('axleconfigqueueid', 'in', configs).execute()
  await tx.deleteFrom('queue_axleconfigs').where(lost).execute()
}

/** The next sign-in loads them all again, with their IPC codes. */
async function forgetProductLinks(tx: Queries) {
  await tx.deleteFrom('cache_otclinks').execute()
  await tx.updateTable('cache_lastupdated').set({ lastupdated: null }).where('name', '=', 'cache_otclinks').execute()
}

const entry = { file: 'index', location: 'UpdateDatabase' }

function releaseNewVehicles() {
  return run(database.updateTable('pending_newvehicles').set({ holdinqueue: 'false' }), {
    ...entry,
    description: 'Failed to release lock on pending new vehicles',
    code: 202,
    details: message,
  })
}

export async function UpdateDatabase(currentDatabaseVersion: string, newDatabaseVersion: string) {
  const start = steps.findIndex(({ from }) => from.includes(currentDatabaseVersion))
  const due = start < 0 ? [] : steps.slice(start)
  try {
    await transaction(async tx => {
      for (const name of tableNames) await completeTable(name, tx)
      for (const { change } of due) await change?.(tx)
      await tx.updateTable('tabletdetails').set({ value: newDatabaseVersion }).where('id', '=', 'databaseversion').execute()
    })
  } catch (error) {
    throw reported(error, {
      ...entry,
      description: `Failed to update database from version ${currentDatabaseVersion}`,
      code: 202,
      details: message,
    }, 'An error has occured when trying to update the database to the latest version.')
  }
  await CreateLogEntry({ ...entry, description: `Successfully updated database to version${newDatabaseVersion}`, code: 0 })
  await RunRequiredFunctions([UpdateTableNameTranslations, ...due.flatMap(({ afterwards }) => afterwards ?? [])])
}

/** One that fails has been logged; the others still run. */
async function RunRequiredFunctions(requiredFunctions: readonly (() => Promise<void>)[]) {
  for (const required of requiredFunctions) await required().catch(() => {})
}
