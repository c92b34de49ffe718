/*
 * Replaces the temporary id of a job or vehicle with the server's id. Two lists name the columns
 * where such an id stands, and one loop runs through them inside a transaction, after the record's
 * own row has been dealt with. The session, the vehicle in hand and the memory of replaced ids
 * follow only once the transaction has committed, so a failure leaves them as they were. A new
 * column with such an id belongs in the matching list.
 */
import { sql, type RawBuilder } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { session } from '@/device/stores'
import { replaceAddedId } from '@/audits/addedVehicles'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { failure, logInfo, message, logFailure, type Failure } from '@/database/log'
import { forgetId, rememberId } from '@/database/presentIds'
import { one, raw, run } from '@/database/query'
import type { schema, TableName } from '@/database/schema/schema'
import { renameVehicle } from '@/vehicles/current'
import { idOfChosenVehicle, renameChosenVehicle } from './drafts'

/** A column that holds an id, and what else changes in the row together with it. */
type Place = {
  /**
   * A union with one member for each table, so the compiler rejects a column that belongs to a
   * different table.
   */
  [Name in TableName]: [
    table: Name,
    column: keyof (typeof schema)[Name]['columns'],
    failure: Failure,
    also?: RawBuilder<unknown>,
  ]
}[TableName]

const jobFailure = (subject: string) =>
  failure('UpdateJobWithNewJobId_All', `Failed to update job Id in ${subject}`, 202)
const queueFailure = {
  ...failure('UpdateInUploadQueue', 'Failed to update temp. job Ids in upload queue', 202),
  details: message,
}
const vehicleFailure = failure('UpdateVehicleId_All', 'Failed to update vehicle id in local database', 202)

/**
 * Starts with a comma because it is appended to the set clause. It lets go of rows that were held
 * in the queue.
 */
const released = sql`, holdinqueue = 'false'`

/** All columns with a job's id, except in the job's own row. */
const jobPlaces: Place[] = [
  ['workitems', 'jobid', jobFailure('work items cache')],
  ['photos', 'jobid', jobFailure('photos cache')],
  ['drafts', 'jobid', jobFailure('drafts')],
  ['cache_vehiclestock', 'jobId', jobFailure('cache_vehiclestock')],
  ['livestock_transactions', 'jobId', jobFailure('livestock_transactions'), sql`, jobInitiated = 'true'`],
  ['queue_casings', 'jobId', jobFailure('queue_casings')],
  // Casings without a serial number have the job's id here.
  ['queue_casings', 'casingSerialNumber', jobFailure('queue_casings')],
  ['cache_casings', 'jobId', jobFailure('cache_casings')],
  ['cache_riskassessmentanswers', 'jobId', jobFailure('cache_riskassessmentanswers')],
  ['queue_statusupdates', 'jobid', queueFailure],
  ['queue_jobs', 'jobid', queueFailure],
  ['queue_workitems', 'jobid', queueFailure],
  ['queue_photos', 'jobid', queueFailure],
  ['queue_cancellations', 'jobid', queueFailure],
  ['uploadqueue', 'jobid', queueFailure, released],
]

/** All columns with a vehicle's id, except in the vehicle's own row. */
const vehiclePlaces: Place[] = [
  ['cache_vehicleaxledata', 'vehicleid', vehicleFailure],
  ['jobs', 'vehicleid', vehicleFailure],
  ['pending_newjobs', 'vehicleid', vehicleFailure, released],
  ['queue_jobs', 'vehicleid', vehicleFailure],
  ['queue_axleconfigs', 'vehicleid', vehicleFailure],
  ['uploadqueue', 'vehicleid', vehicleFailure, released],
  // Drafts of a vehicle's axles have its id here.
  ['drafts', 'position', vehicleFailure],
]

/** All places in which a vehicle's id can stand. */
export const vehicleIdPlaces = [
  ...vehiclePlaces.map(([table, column]) => [table, sql.ref(column)] as const),
  ['cache_vehicledata', sql.ref('id')],
  ['pending_newvehicles', sql.ref('id')],
  ['jobs', sql.ref('originalVehicleId')],
  ['drafts', idOfChosenVehicle],
] as const

async function replaceId(places: readonly Place[], oldId: string, newId: string, tx: Queries) {
  // For the upload queue this gives: set jobid = new, holdinqueue = 'false' where jobid = old.
  // Rows without the old id stay untouched, so a second run does no harm. The first failure ends
  // the loop and undoes the transaction.
  for (const [table, column, failed, also = sql``] of places) {
    const id = sql.ref(column)
    await run(raw(sql`update ${sql.table(table)} set ${id} = ${newId}${also} where ${id} = ${oldId}`, tx), failed)
  }
}

/**
 * Replaces a job's temporary id everywhere. It can run again for rows that were written with the old id since. If the
 * device has the job under the new id too, both rows stay.
 */
export const UpdateJobWithNewJobId_All = (newJobId: string, oldJobId: string, on: Queries = database) =>
  transaction(async tx => {
    // The statements below look for the old id itself, so a pair remembered from an earlier run
    // has to go first.
    forgetId(oldJobId)
    const failed = jobFailure('jobs cache')
    // If the new id is taken, SQLite skips the row instead of failing, and the batch number stays
    // unchanged too.
    const job = sql`update or ignore jobs set id = ${newJobId}, batchnumber = ${oldJobId} where id = ${oldJobId}`
    await run(raw(job, tx), failed)
    // A row found here is one that could not be renamed.
    const remaining = await one(tx.selectFrom('jobs').select('id').where('id', '=', oldJobId), failed)
    await replaceId(jobPlaces, oldJobId, newJobId, tx)
    whenCommitted(() => {
      // If the old row is still there, its id must go on meaning that row, or nobody could delete
      // it. The column jobs.id is therefore left out in that case.
      rememberId(oldJobId, newJobId, remaining ? jobPlaces : [...jobPlaces, ['jobs', 'id']])
      for (const key of ['currentjobid', 'parentjobid'] as const)
        if (session.get(key) === oldJobId) session.set(key, newJobId)
      replaceAddedId('jobid', oldJobId, newJobId)
    })
  }, on)

/**
 * Stores the number as text, 12 as '12', in the job and in its queued copies. Both change or
 * neither does.
 */
export const UpdateCompanyJobId_ForJobId = (newCompanyJobId: number, jobId: string, on: Queries = database) =>
  transaction(async tx => {
    const companyjobid = String(newCompanyJobId)
    const failed = (subject: string) =>
      failure('UpdateCompanyJobId_ForJobId', `Failed to update company job Id in ${subject}`, 202)
    await run(tx.updateTable('jobs').set({ companyjobid }).where('id', '=', jobId), failed('jobs cache'))
    await run(
      tx.updateTable('queue_jobs').set({ companyjobid }).where('jobid', '=', jobId),
      failed('jobs upload queue'),
    )
  }, on)

/**
 * Nobody waits for the entry, and it is not given the transaction of the renaming.
 */
function logRenaming(description: string, ...details: string[]) {
  const text = [`Time Stamp = ${localDateTimeText()}`, ...details].join('| ')
  void logInfo({ file: 'datacommon', location: 'UpdateVehicleId_All', description, details: text })
}

/**
 * The device has the server's vehicle already, so the temporary row is deleted. Its axles replace the others only if
 * there are none, or if the fitter's are on their way to the server.
 */
async function removeTemporaryVehicle(oldId: string, newId: string, tx: Queries) {
  logRenaming('Vehicle already exists in the database - remove the temp. record', `Removing vehicle ${oldId}`)
  // Has to be read before the caller moves the vehicle's places, because the queued change then
  // stands under the new id.
  const queuedChange = await one(
    tx.selectFrom('queue_axleconfigs').select('id').where('vehicleid', '=', oldId),
    vehicleFailure,
  )
  const [kept, dropped] = queuedChange ? [oldId, newId] : [newId, oldId]
  const axles = await one(
    tx.selectFrom('cache_vehicleaxledata').select('id').where('vehicleid', '=', kept),
    vehicleFailure,
  )
  // Without axles on the preferred side the others stay. If those are the temporary vehicle's,
  // they get the new id when the caller moves the places.
  if (axles) await run(tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', dropped), vehicleFailure)
  const ownAxles = tx.selectFrom('cache_vehicledata').select('osvaxleconfig').where('id', '=', oldId)
  // A queued change makes this true for the row in any case. Otherwise only a configuration that
  // is null, empty or the text NULL is filled.
  const takesAxles = sql<boolean>`${queuedChange !== null} or coalesce(osvaxleconfig, '') in ('', 'NULL')`
  await run(
    tx.updateTable('cache_vehicledata').set({ osvaxleconfig: ownAxles }).where('id', '=', newId).where(takesAxles),
    vehicleFailure,
  )
  // Comes last, since the update above reads the configuration from this row.
  await run(tx.deleteFrom('cache_vehicledata').where('id', '=', oldId), vehicleFailure)
}

/**
 * Takes the old id first, the other way round from UpdateJobWithNewJobId_All. Both are strings, so
 * the compiler does not notice a mix-up.
 */
export async function UpdateVehicleId_All(oldId: string, newId: string, on: Queries = database) {
  const page = `Current page: ${session.get('currentPage')}`
  logRenaming(`UpdateVehicleId_All function Called. ${page}`, oldId, newId, 'AWAITING CALLBACK')
  await transaction(async tx => {
    forgetId(oldId)
    const rename = tx.updateTable('cache_vehicledata').set({ id: newId }).where('id', '=', oldId)
    logRenaming('Update cache_vehicledata query created', rename.compile().sql)
    try {
      // Executed directly, because an error is an expected outcome here: the new id may exist
      // already. SQLite takes back only the failed statement, so the transaction can go on.
      await rename.execute()
      logRenaming('Update cache_vehicledata query SUCCESS')
    } catch (error) {
      logRenaming(`Update cache_vehicledata query FAILED. ${page}`, message(error))
      const existing = await one(tx.selectFrom('cache_vehicledata').select('id').where('id', '=', newId), {
        location: 'UpdateVehicleId_All',
        description: `Failed to get number of vehicles with id ${newId}`,
        code: 100,
        details: () => '',
      })
      // The new id is not taken, so the rename failed for another reason. Throwing undoes the
      // whole replacement.
      if (!existing) {
        const description = 'Failed to update vehicle Id in the vehicle cache table'
        throw logFailure(error, { location: 'UpdateVehicleId_All', description, code: 100 })
      }
      await removeTemporaryVehicle(oldId, newId, tx)
    }
    // Runs after the temporary vehicle is removed, so that only the axles that were kept move to
    // the new id.
    await replaceId(vehiclePlaces, oldId, newId, tx)
    await renameChosenVehicle(oldId, newId, tx)
    whenCommitted(() => {
      // Unlike with a job, no row is left under the old id on either path, so the vehicle's own
      // column is included without a condition.
      rememberId(oldId, newId, [...vehiclePlaces, ['cache_vehicledata', 'id']])
      renameVehicle(oldId, newId)
      replaceAddedId('vehicleid', oldId, newId)
    })
  }, on)
}
