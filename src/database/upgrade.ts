import { sql } from 'kysely'
import { device } from '@/device/stores'
import { transaction, type Queries } from './connection'
import { addDatingRows, UpdateTableNameTranslations } from './dating'
import { giveIdsOnce } from './idsOnce'
import { CreateLogEntry, message, logFailure } from './log'
import { run } from './query'
import { tableNames } from './schema/schema'
import { completeTable } from './tables'

const entry = { file: 'index', location: 'UpdateDatabase' }

// Versions of the database whose rows need a change. Missing tables and columns are added whatever the version.
const versionsThatHoldNewVehicles = [
  '1.17.03.02',
  '1.17.03.03',
  '1.17.04.01',
  '1.17.05.01',
  '2.1.1.0',
  '2.1.2.0',
  '2.1.3.0',
  '2.1.4.0',
  '2.1.5.0',
  '2.2.1.0',
  '2.2.2.0',
  '2.2.3.0',
  '2.2.4.0',
]
const versionsThatQueueLostAxles = [
  ...versionsThatHoldNewVehicles,
  '2.3.1.0',
  '2.3.2.0',
  '2.3.3.0',
  '2.3.5.0',
  '2.3.5.1',
  '2.5.1.0',
]

/** Deletes changes of axles that name no vehicle: they can never be sent. */
async function dropAxlesWithoutVehicle(tx: Queries) {
  const isWithoutVehicle = sql<boolean>`coalesce(vehicleid, '') in ('', 'undefined')`
  const configs = tx.selectFrom('queue_axleconfigs').select('id').where(isWithoutVehicle)
  await tx.deleteFrom('queue_axles').where('axleconfigqueueid', 'in', configs).execute()
  await tx.deleteFrom('queue_axleconfigs').where(isWithoutVehicle).execute()
}

/** The old rows lack a code. Without them the next sign-in loads the whole list again. */
async function forgetProductLinks(tx: Queries) {
  await tx.deleteFrom('cache_otclinks').execute()
  await tx.updateTable('cache_lastupdated').set({ lastupdated: null }).where('name', '=', 'cache_otclinks').execute()
}

/** Answers that still wait belong to the fitter who signed in last. */
const claimVehicleCheckAnswers = (tx: Queries) =>
  tx
    .updateTable('cache_vehiclecheckanswers')
    .set({ userid: device.get('userid') })
    .execute()

/** Older versions did not note for which work the fitter has taken stock from his van. */
const noteStockNeeded = (tx: Queries) =>
  sql`update workitems set needsStock = 'true' where exists (
    select 1 from (
      select jobId, wheelPosition from cache_vehiclestock union all select jobId, wheelPosition from cache_casings
    ) as stock
    where cast(stock.jobId as text) = workitems.jobid
      and stock.wheelPosition = coalesce(workitems.lostposition, workitems.wheelposition)
  )`.execute(tx)

const releaseNewVehicles = (tx: Queries) =>
  run(tx.updateTable('pending_newvehicles').set({ holdinqueue: 'false' }), {
    ...entry,
    description: 'Failed to release lock on pending new vehicles',
    code: 202,
    details: message,
  })

/** A function that fails has logged that, and the others still run. */
async function RunRequiredFunctions(requiredFunctions: readonly ((tx: Queries) => Promise<void>)[], tx: Queries) {
  for (const required of requiredFunctions) await transaction(required, tx).catch(() => {})
}

export async function UpdateDatabase(currentDatabaseVersion: string, newDatabaseVersion: string) {
  const comesFrom = (versions: readonly string[]) => versions.includes(currentDatabaseVersion)
  try {
    await transaction(async tx => {
      let lacksStockNeeded = false
      for (const name of tableNames) {
        const added = await completeTable(name, tx)
        if (name === 'cache_otclinks' && added.includes('ipc')) await forgetProductLinks(tx)
        if (name === 'cache_vehiclecheckanswers' && added.includes('userid')) await claimVehicleCheckAnswers(tx)
        if (name === 'workitems' && added.includes('needsStock')) lacksStockNeeded = true
      }
      // Both tables have to be there.
      if (lacksStockNeeded) await noteStockNeeded(tx)
      await giveIdsOnce(tx)
      await addDatingRows(tx)
      if (comesFrom(versionsThatQueueLostAxles)) await dropAxlesWithoutVehicle(tx)
      await RunRequiredFunctions(
        [UpdateTableNameTranslations, ...(comesFrom(versionsThatHoldNewVehicles) ? [releaseNewVehicles] : [])],
        tx,
      )
      await tx
        .updateTable('tabletdetails')
        .set({ value: newDatabaseVersion })
        .where('id', '=', 'databaseversion')
        .execute()
    })
  } catch (error) {
    throw logFailure(error, {
      ...entry,
      description: `Failed to update database from version ${currentDatabaseVersion}`,
      code: 202,
      details: message,
      alert: 'An error has occured when trying to update the database to the latest version.',
    })
  }
  await CreateLogEntry({
    ...entry,
    description: `Successfully updated database to version${newDatabaseVersion}`,
    code: 0,
  })
}
