import { sql, type Selectable } from 'kysely'
import { isAddedToAudit } from '@/audits/addedVehicles'
import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { session } from '@/device/stores'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { forgetId } from '@/database/presentIds'
import { all, one, raw, run } from '@/database/query'
import { textOr } from '@/database/rows'
import type { Schema } from '@/database/schema/schema'
import { flagOf, isServerId, wholeNumber, type Id } from '@/database/text'
import { mostRefusals } from '@/jobs/counts'
import { idOfChosenVehicle } from '@/jobs/drafts'
import { UpdateVehicleId_All, vehicleIdPlaces } from '@/jobs/ids'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { SendNewVehicleDetails, type NewVehicle } from '@/server/newVehicles'
import type { KorvelVehicleRecord } from '@/server/vehicles'
import { AddNewVehicleToDatabase } from '@/vehicles/cache'
import { chosenVehicle } from '@/vehicles/current'
import { storeVehicleWithAxles } from '@/vehicles/download'
import { findOnServer, isSameVehicle, type VehicleNames } from '@/vehicles/identity'
import { duringDatabaseUpdate } from './databaseUpdate'
import { askPastFaults, isRefusal } from './outcome'
import { uploadProgress } from './progress'
import { forgetSignOfLife, isServerReached } from './reach'
import { holdNewJob } from './refusedJobs'

// A vehicle that the fitter enters has a temporary id until the server gives it one: when the server makes the vehicle,
// or with the first completed job that names it. Until then it has two rows, one in the queue for the server and one
// for the screens. Both are made and deleted here, always together.

const file = 'backgroundupload'

const notQueued = (description: string, code: number) => failure('AddNewVehicleToUploadQueue', description, code, file)

/**
 * Takes the number after the highest one in use anywhere. If a number were given out again while something still names
 * it, that would belong to the wrong vehicle.
 */
async function nextTemporaryId(tx: Queries): Promise<string> {
  const idsInUse = vehicleIdPlaces.map(
    ([table, id]) => sql`select ${id} as id from ${sql.table(table)} where ${id} >= 'T' and ${id} < 'U'`,
  )
  const highest = await one(
    raw(
      sql<{ number: number | null }>`select max(cast(substr(id, 2) as integer)) as number
    from (${sql.join(idsInUse, sql` union all `)})`,
      tx,
    ),
    notQueued('Failed to get next available temporary vehicle Id', 203),
  )
  return `T${(highest!.number ?? 0) + 1}`
}

/** Queues a vehicle that the server is to make, and gives its temporary id. */
export const AddNewVehicleToUploadQueue = (vehicle: NewVehicle, on: Queries = database) =>
  transaction(async tx => {
    const id = await nextTemporaryId(tx)
    forgetId(id)
    await run(
      tx.insertInto('pending_newvehicles').values({
        id,
        vrm: textOr(vehicle.vrm, null),
        make: textOr(vehicle.make, null),
        fleetid: vehicle.fleetId,
        fleetnumber: textOr(vehicle.fleetNumber, null),
        istrailer: flagOf(vehicle.isTrailer),
        holdinqueue: 'false',
      }),
      notQueued('Failed to add new vehicle to upload queue', 201),
    )
    return id
  }, on)

/** The vehicle belongs to the fitter's own company, since he can choose only fleets of that. */
const storeForScreens = (vehicleId: string, vehicle: NewVehicle, tx: Queries) =>
  AddNewVehicleToDatabase({ ...vehicle, vehicleId, companyId: session.get('usercompanyid') }, tx)

/** Stores a new vehicle for the screens and queues it for the server. Gives its temporary id. */
export const enterVehicle = (vehicle: NewVehicle, on: Queries = database): Promise<string> =>
  transaction(async tx => {
    const id = await AddNewVehicleToUploadQueue(vehicle, tx)
    await storeForScreens(id, vehicle, tx)
    return id
  }, on)

/** A vehicle that the server knew already, or one that it has just made as it was entered. */
type ServersVehicle = { record: KorvelVehicleRecord } | { made: NewVehicle & { vehicleId: number } }

const detailsOf = (vehicle: ServersVehicle) => ('record' in vehicle ? vehicle.record : vehicle.made)

/** Releases all that was held of the jobs that were made for the vehicle. */
const releaseJobs = (vehicleId: string, tx: Queries) =>
  run(
    tx
      .updateTable('uploadqueue')
      .set({ holdinqueue: 'false' })
      .where('jobid', 'in', tx.selectFrom('pending_newjobs').select('id').where('vehicleid', '=', vehicleId)),
    failure('releaseJobs', `Failed to release the jobs of vehicle ${vehicleId}`, 202, file),
  )

const notRead = failure('UploadPendingNewVehicles', 'Failed to read pending, new vehicles from upload queue', 203, file)

/**
 * Puts the server's vehicle in the place of the entered one, and of every other entry of the same fleet that means the
 * same vehicle.
 */
export async function replaceEntered(
  vehicle: VehicleNames & { vehicleId: number; fleetId: number | null },
  temporaryId: string | null,
  tx: Queries,
) {
  const entered = await all(
    tx.selectFrom('pending_newvehicles').select(['id', 'fleetid', 'vrm', 'fleetnumber as fleetNumber']),
    notRead,
  )
  const isMeant = ({ id, fleetid, ...names }: (typeof entered)[number]) =>
    id === temporaryId || (wholeNumber(fleetid) === vehicle.fleetId && isSameVehicle(names, vehicle))
  for (const { id } of entered.filter(isMeant)) {
    await releaseJobs(id, tx)
    await UpdateVehicleId_All(id, String(vehicle.vehicleId), tx)
    await RemoveNewVehicleFromUploadQueue(id, tx)
  }
}

/** Stores the server's vehicle and replaces what was entered. */
const takeServersVehicle = (vehicle: ServersVehicle, temporaryId: string | null) =>
  transaction(async tx => {
    const failed = failure('takeServersVehicle', 'Failed to store a vehicle of the server', 202, file)
    await replaceEntered(detailsOf(vehicle), temporaryId, tx)
    const id = String(detailsOf(vehicle).vehicleId)
    if ('record' in vehicle) return storeVehicleWithAxles(id, vehicle.record, failed, tx)
    const stored = await one(tx.selectFrom('cache_vehicledata').select('id').where('id', '=', id), failed)
    if (!stored) await storeForScreens(id, vehicle.made, tx)
  })

/**
 * "waits": the next upload has the server make it. "held": the server has refused it once, and it waits until all held
 * items are released. "unmade": the server has refused it again, or the job never had a vehicle. It then gets one when
 * the first of its jobs is completed.
 */
export async function vehicleState(
  vehicleId: Id,
  on: Queries = database,
): Promise<'onServer' | 'waits' | 'held' | 'unmade'> {
  if (isServerId(vehicleId)) return 'onServer'
  const vehicle = await one(
    on.selectFrom('pending_newvehicles').select(['holdinqueue', 'refusals']).where('id', '=', String(vehicleId)),
    failure('vehicleState', `Failed to find vehicle ${vehicleId} among the new ones`, 203, file),
  )
  if (!vehicle || vehicle.refusals! >= mostRefusals) return 'unmade'
  return vehicle.holdinqueue === 'true' ? 'held' : 'waits'
}

/** While this is true, nothing that names the vehicle can be sent. */
export const isVehicleAwaited = async (vehicleId: Id, on: Queries = database): Promise<boolean> =>
  ['waits', 'held'].includes(await vehicleState(vehicleId, on))

/** The vehicle's id as the server gets it: "0" instead of a temporary id, which the server takes for "no vehicle". */
export const vehicleIdToSend = (vehicleId: string | null) => (/^T\d+$/.test(vehicleId ?? '') ? '0' : vehicleId)

const RemoveNewVehicleFromUploadQueue = (id: string, on: Queries = database) =>
  run(
    on.deleteFrom('pending_newvehicles').where('id', '=', id),
    failure('RemoveNewVehicleFromUploadQueue', 'Failed to remove new vehicle details from upload queue', 204, file),
  )

async function isNeeded(vehicleId: string, tx: Queries): Promise<boolean> {
  if (chosenVehicle()?.vehicleId === vehicleId || isAddedToAudit(vehicleId)) return true
  const users = tx
    .selectFrom('jobs')
    .select('id')
    .where('vehicleid', '=', vehicleId)
    .union(tx.selectFrom('pending_newjobs').select('id').where('vehicleid', '=', vehicleId))
    .union(tx.selectFrom('drafts').select('id').where(idOfChosenVehicle, '=', vehicleId))
    .limit(1)
  const user = await one(users, failure('isNeeded', `Failed to find jobs of vehicle ${vehicleId}`, 203, file))
  return user !== null
}

const batchFailed = failure(
  'BatchUploadNewVehicles/ErrorHandler_FailedToUpload',
  'Batch database transaction failed',
  202,
  file,
)

const selectAxleChanges = (vehicleId: string, tx: Queries) =>
  tx.selectFrom('queue_axleconfigs').select('id').where('vehicleid', '=', vehicleId)

/** Deletes the vehicle with its axles and what waits of them in the queue. */
async function forgetVehicle(id: string, tx: Queries) {
  const changes = selectAxleChanges(id, tx)
  await run(tx.deleteFrom('uploadqueue').where('type', '=', 'axleconfig').where('itemid', 'in', changes), batchFailed)
  await run(tx.deleteFrom('queue_axles').where('axleconfigqueueid', 'in', changes), batchFailed)
  await run(tx.deleteFrom('queue_axleconfigs').where('vehicleid', '=', id), batchFailed)
  await run(tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', id), batchFailed)
  await run(tx.deleteFrom('cache_vehicledata').where('id', '=', id), batchFailed)
  await RemoveNewVehicleFromUploadQueue(id, tx)
}

/** Deletes refused vehicles that no job needs any more. */
const forgetUnneededVehicles = () =>
  transaction(async tx => {
    const refused = await all(tx.selectFrom('pending_newvehicles').select('id').where('refusals', '>', 0), batchFailed)
    for (const { id } of refused) if (!(await isNeeded(id, tx))) await forgetVehicle(id, tx)
  })

/** Holds the vehicle, the jobs that were made for it and its axles until all held items are released. */
const ErrorHandler_FailedToUpload = (vehicleId: string) =>
  transaction(async tx => {
    const held = { holdinqueue: 'true' } as const
    const jobs = await all(
      tx.updateTable('pending_newjobs').set(held).where('vehicleid', '=', vehicleId).returning('id'),
      batchFailed,
    )
    const heldJobs: string[] = []
    for (const { id } of jobs) if (await holdNewJob(id, tx)) heldJobs.push(id)
    await run(
      tx
        .updateTable('pending_newvehicles')
        .set({ ...held, refusals: 1 })
        .where('id', '=', vehicleId),
      batchFailed,
    )
    await run(
      tx
        .updateTable('uploadqueue')
        .set(held)
        .where('type', '=', 'axleconfig')
        .where('itemid', 'in', selectAxleChanges(vehicleId, tx)),
      batchFailed,
    )
    if (!heldJobs.length) return
    const description = `Suspending uploads of data relating to jobs ${heldJobs.join()}`
    whenCommitted(() => void logInfo({ file, location: batchFailed.location, description }))
  })

/**
 * Lets the jobs of the vehicle go on without it. When one of them is completed, the server finds or makes the vehicle.
 */
const letJobsGo = (vehicleId: string) =>
  transaction(async tx => {
    await run(
      tx.updateTable('pending_newvehicles').set({ refusals: mostRefusals }).where('id', '=', vehicleId),
      batchFailed,
    )
    await run(
      tx.updateTable('pending_newjobs').set({ holdinqueue: 'false' }).where('vehicleid', '=', vehicleId),
      batchFailed,
    )
  })

/**
 * Gives null where the server has no such vehicle, "unreached" where it did not answer, and "refused" where it would
 * not say.
 */
async function lookUpVehicle(vehicle: NewVehicle): Promise<ServersVehicle | 'unreached' | 'refused' | null> {
  try {
    const record = await askPastFaults(() => findOnServer(vehicle, vehicle.fleetId))
    return record?.vehicleId ? { record } : null
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    if (error.status === 404) return null
    return isRefusal(error) ? 'refused' : 'unreached'
  }
}

/**
 * Looks for the vehicle before it is made: another fitter can have entered it too, and the answer to an earlier attempt
 * can have been lost. If the server refuses the search, the vehicle is made all the same.
 */
async function findExisting(vehicle: NewVehicle): Promise<ServersVehicle | 'unreached' | null> {
  const found = await lookUpVehicle(vehicle)
  return found === 'refused' ? null : found
}

const mostAttempts = 3
/** After these answers the server may have made the vehicle all the same. */
const isUncertain = ({ status }: CallFailed) => status < 400 || status === 404 || status === 500

function logFailedAttempt({ vrm, fleetId, fleetNumber, isTrailer, make }: NewVehicle, code: number) {
  const vehicle = `VRM: ${vrm} Fleet ID: ${fleetId} Fleet Number: ${fleetNumber} Is Trailer: ${isTrailer} Make: ${make}`
  void CreateLogEntry({
    file,
    location: 'BatchUploadNewVehicles',
    isApiCall: true,
    description: 'Error 500 Returned on Attempt to Create Vehicle',
    details: `Time Stamp = ${localDateTimeText()}|   Vehicle Details = ${vehicle}`,
    code,
  })
}

/** Has the server make the vehicle. "unreached" means that it did not answer, "nameless" that its answer has no id. */
async function makeVehicle(vehicle: NewVehicle): Promise<ServersVehicle | 'refused' | 'nameless' | 'unreached'> {
  for (let attempt = 1; ; attempt++) {
    try {
      const vehicleId = await SendNewVehicleDetails(vehicle)
      return vehicleId ? { made: { ...vehicle, vehicleId } } : 'nameless'
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      if (!isUncertain(error)) return isRefusal(error) ? 'refused' : 'unreached'
      logFailedAttempt(vehicle, error.status)
      // If this gets no answer either, the next upload looks for the vehicle first, since it must not be made twice.
      const found = await lookUpVehicle(vehicle)
      if (found !== null && found !== 'refused') return found
      if (found === 'refused' || attempt === mostAttempts) return isRefusal(error) ? 'refused' : 'unreached'
    }
  }
}

/**
 * Makes a single attempt, since the fitter waits. Null means that nobody knows whether the vehicle was made. A refusal
 * rejects.
 */
async function makeVehicleAtOnce(vehicle: NewVehicle): Promise<ServersVehicle | null> {
  const found = await findExisting(vehicle)
  if (found !== null) return found === 'unreached' ? null : found
  try {
    const vehicleId = await SendNewVehicleDetails(vehicle)
    return vehicleId ? { made: { ...vehicle, vehicleId } } : null
  } catch (error) {
    if (!(error instanceof CallFailed) || (isRefusal(error) && !isUncertain(error))) throw error
    return null
  }
}

/**
 * Has the server make the vehicle at once, or queues it where the server can't be asked. Gives the id that the vehicle
 * has for now.
 */
export async function createVehicle(vehicle: NewVehicle, isServerThere: boolean): Promise<string> {
  const made = isServerThere ? await makeVehicleAtOnce(vehicle) : null
  if (!made) return enterVehicle(vehicle)
  await takeServersVehicle(made, null)
  return String(detailsOf(made).vehicleId)
}

/**
 * After a final refusal the jobs of the vehicle go on without it. After any other the vehicle is held with them. Gives
 * whether it is held now.
 */
async function settleRefusal(vehicleId: string, isFinal: boolean): Promise<boolean> {
  void CreateLogEntry({
    file,
    location: 'BatchUploadNewVehicles',
    description: 'Failed to upload pending new vehicle details',
    code: 202,
  })
  if (isFinal) {
    await nullIfFailed(letJobsGo(vehicleId))
    return false
  }
  const held = await nullIfFailed(ErrorHandler_FailedToUpload(vehicleId).then(() => true))
  return held === true
}

const selectEntered = () => database.selectFrom('pending_newvehicles').selectAll().where('holdinqueue', '=', 'false')

const asEntered = ({ vrm, fleetid, fleetnumber, make, istrailer }: Selectable<Schema['pending_newvehicles']>) => ({
  vrm,
  fleetId: wholeNumber(fleetid),
  fleetNumber: fleetnumber,
  make,
  isTrailer: istrailer === 'true',
})

/**
 * Looks for vehicles that the server would not make: somebody else can have had them made since. Only those count whose
 * jobs have something to send, so that an upload asks for nothing in vain.
 */
async function findRefusedVehicles(mayGoOn: () => Promise<boolean>) {
  const vehiclesToSend = database
    .selectFrom('jobs')
    .innerJoin('uploadqueue as item', 'item.jobid', 'jobs.id')
    .where('item.holdinqueue', '=', 'false')
    .select(sql<string>`jobs.vehicleid`.as('id'))
  const refused = await all(
    selectEntered().where('refusals', '>=', mostRefusals).where('id', 'in', vehiclesToSend),
    notRead,
  )
  for (const entry of refused) {
    if (!(await mayGoOn()) || !(await isServerReached())) return
    const found = await lookUpVehicle(asEntered(entry))
    if (found === 'unreached') forgetSignOfLife()
    else if (found && found !== 'refused') await duringDatabaseUpdate(() => takeServersVehicle(found, entry.id))
  }
}

/** Has the server make the vehicles that wait, and replaces their temporary ids. */
export async function UploadPendingNewVehicles(mayGoOn: () => Promise<boolean>) {
  await findRefusedVehicles(mayGoOn)
  const waiting = await all(selectEntered().where('refusals', '<', mostRefusals), notRead)
  const held: string[] = []
  for (const entry of waiting) {
    const { id, refusals } = entry
    if (!(await mayGoOn()) || !(await isServerReached())) break
    // An entry before this one can have been the same vehicle, and the server's has taken the place of both.
    if ((await vehicleState(id)) !== 'waits') continue
    const vehicle = asEntered(entry)
    const made = (await findExisting(vehicle)) ?? (await makeVehicle(vehicle))
    if (made === 'unreached') {
      forgetSignOfLife()
    } else if (made === 'refused' || made === 'nameless') {
      const isFinal = made === 'nameless' || refusals! > 0
      if (await settleRefusal(id, isFinal)) held.push(id)
    } else {
      await duringDatabaseUpdate(() => takeServersVehicle(made, id))
      uploadProgress.done++
    }
  }
  await nullIfFailed(forgetUnneededVehicles())
  for (const id of held)
    if ((await vehicleState(id)) === 'held')
      return void alert('Unable to create new vehicle - uploads of related data have been supended')
}
