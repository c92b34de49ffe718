import { sql } from 'kysely'
import { isAddedToAudit } from '@/audits/addedVehicles'
import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { session } from '@/device/stores'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { forgetId } from '@/database/presentIds'
import { all, one, raw, run } from '@/database/query'
import { textOr } from '@/database/rows'
import { flagOf, isServerId, wholeNumber, type Id } from '@/database/text'
import { UpdateVehicleId_All, vehicleIdColumns } from '@/jobs/ids'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { SendNewVehicleDetails, type NewVehicle } from '@/server/newVehicles'
import type { KorvelVehicleRecord } from '@/server/vehicles'
import { AddNewVehicleToDatabase } from '@/vehicles/cache'
import { chosenVehicle } from '@/vehicles/current'
import { storeVehicleWithAxles } from '@/vehicles/download'
import { findOnServer, isSameVehicle, type VehicleNames } from '@/vehicles/identity'
import { duringDatabaseUpdate } from './databaseUpdate'
import { isRefusal } from './outcome'
import { uploadProgress } from './progress'
import { forgetSignOfLife, isServerReached } from './reach'
import { holdNewJob } from './refusedJobs'

// A vehicle that the fitter enters has a temporary id until the server gives its own: as the vehicle is made, or with the first completed
// job that names it. Till then it is two rows, one that waits for the server and one for the screens, which begin and end here together.

const file = 'backgroundupload'

const failed = (description: string, code: number) => failure('AddNewVehicleToUploadQueue', description, code, file)

/** One more than the highest number that anything names: work must never find itself at the vehicle of another. */
async function nextTemporaryId(tx: Queries): Promise<string> {
  const places = vehicleIdColumns.map(
    ([table, column]) =>
      sql`select ${sql.ref(column)} as id from ${sql.table(table)} where ${sql.ref(column)} >= 'T' and ${sql.ref(column)} < 'U'`,
  )
  const highest = await one(
    raw(
      sql<{ number: number | null }>`select max(cast(substr(id, 2) as integer)) as number
    from (${sql.join(places, sql` union all `)})`,
      tx,
    ),
    failed('Failed to get next available temporary vehicle Id', 203),
  )
  return `T${(highest!.number ?? 0) + 1}`
}

/** The vehicle waits to be made on the server. Gives its temporary id. */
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
      failed('Failed to add new vehicle to upload queue', 201),
    )
    return id
  }, on)

/** Only fleets of the fitter's own company are offered for a new vehicle. */
const storeEntry = (vehicleId: string, vehicle: NewVehicle, tx: Queries) =>
  AddNewVehicleToDatabase({ ...vehicle, vehicleId, companyId: session.get('usercompanyid') }, tx)

/** A vehicle that the server does not know stands on the device, in the search too, and waits to be made. Gives its temporary id. */
export const enterVehicle = (vehicle: NewVehicle, on: Queries = database): Promise<string> =>
  transaction(async tx => {
    const id = await AddNewVehicleToUploadQueue(vehicle, tx)
    await storeEntry(id, vehicle, tx)
    return id
  }, on)

/** As the server has it, or as it was entered where the server has just made it so. */
type ServersVehicle = { record: KorvelVehicleRecord } | { made: NewVehicle & { vehicleId: number } }

const vehicleOf = (vehicle: ServersVehicle) => ('record' in vehicle ? vehicle.record : vehicle.made)

/**
 * The server's vehicle takes the place of what was entered of it: under the temporary id that is given, and under any other of the same fleet
 * that means the same vehicle.
 */
export async function replaceEntered(
  vehicle: VehicleNames & { vehicleId: number; fleetId: number | null },
  temporaryId: string | null,
  tx: Queries,
) {
  const entered = await all(
    tx.selectFrom('pending_newvehicles').select(['id', 'fleetid', 'vrm', 'fleetnumber as fleetNumber']),
    failure('UploadPendingNewVehicles', 'Failed to read pending, new vehicles from upload queue', 203, file),
  )
  const isMeant = ({ id, fleetid, ...names }: (typeof entered)[number]) =>
    id === temporaryId || (wholeNumber(fleetid) === vehicle.fleetId && isSameVehicle(names, vehicle))
  for (const { id } of entered.filter(isMeant)) {
    await UpdateVehicleId_All(id, String(vehicle.vehicleId), tx)
    await RemoveNewVehicleFromUploadQueue(id, tx)
  }
}

/** What the server knows of it is stored as the server has it. */
const takeServersVehicle = (vehicle: ServersVehicle, temporaryId: string | null) =>
  transaction(async tx => {
    const failed = failure('takeServersVehicle', 'Failed to store a vehicle of the server', 202, file)
    await replaceEntered(vehicleOf(vehicle), temporaryId, tx)
    const id = String(vehicleOf(vehicle).vehicleId)
    if ('record' in vehicle) return storeVehicleWithAxles(id, vehicle.record, failed, tx)
    const held = await one(tx.selectFrom('cache_vehicledata').select('id').where('id', '=', id), failed)
    if (!held) await storeEntry(id, vehicle.made, tx)
  })

/** After so many refusals a vehicle holds up nothing more. The number outlasts the release of all that is held. */
const mostRefusals = 2

/**
 * "waits" until the next upload makes it; "held" after a refusal, until all that is held is released; "unmade" where nobody will make it
 * but the server's repair of a completed job: it was refused again, or the job never had a vehicle.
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

/** Till then nothing that names it can go. */
export const isVehicleAwaited = async (vehicleId: Id, on: Queries = database): Promise<boolean> =>
  ['waits', 'held'].includes(await vehicleState(vehicleId, on))

/** The server's id of a job's vehicle; 0 for one that is not made: the server finds or makes it when the job is completed. */
export const vehicleIdToSend = (vehicleId: string | null) => (/^T\d+$/.test(vehicleId ?? '') ? '0' : vehicleId)

const RemoveNewVehicleFromUploadQueue = (id: string, on: Queries = database) =>
  run(
    on.deleteFrom('pending_newvehicles').where('id', '=', id),
    failure('RemoveNewVehicleFromUploadQueue', 'Failed to remove new vehicle details from upload queue', 204, file),
  )

async function isNeeded(vehicleId: string, tx: Queries): Promise<boolean> {
  if (chosenVehicle()?.vehicleId === vehicleId || isAddedToAudit(vehicleId)) return true
  const jobs = tx
    .selectFrom('jobs')
    .select('id')
    .where('vehicleid', '=', vehicleId)
    .union(tx.selectFrom('pending_newjobs').select('id').where('vehicleid', '=', vehicleId))
    .limit(1)
  return (await one(jobs, failure('isNeeded', `Failed to find jobs of vehicle ${vehicleId}`, 203, file))) !== null
}

const notHeld = failure(
  'BatchUploadNewVehicles/ErrorHandler_FailedToUpload',
  'Batch database transaction failed',
  202,
  file,
)

const axleChanges = (vehicleId: string, tx: Queries) =>
  tx.selectFrom('queue_axleconfigs').select('id').where('vehicleid', '=', vehicleId)

/** With its axles, and what was to be told of them. */
async function forgetVehicle(id: string, tx: Queries) {
  const changes = axleChanges(id, tx)
  await run(tx.deleteFrom('uploadqueue').where('type', '=', 'axleconfig').where('itemid', 'in', changes), notHeld)
  await run(tx.deleteFrom('queue_axles').where('axleconfigqueueid', 'in', changes), notHeld)
  await run(tx.deleteFrom('queue_axleconfigs').where('vehicleid', '=', id), notHeld)
  await run(tx.deleteFrom('cache_vehicleaxledata').where('vehicleid', '=', id), notHeld)
  await run(tx.deleteFrom('cache_vehicledata').where('id', '=', id), notHeld)
  await RemoveNewVehicleFromUploadQueue(id, tx)
}

/** Where the fitter has given their jobs another vehicle, or the jobs are gone. */
const forgetUnneededVehicles = () =>
  transaction(async tx => {
    for (const { id } of await all(
      tx.selectFrom('pending_newvehicles').select('id').where('refusals', '>', 0),
      notHeld,
    )) {
      if (!(await isNeeded(id, tx))) await forgetVehicle(id, tx)
    }
  })

/** It waits with the jobs that the fitter has made for it, and its axles, until all that is held is released. */
const ErrorHandler_FailedToUpload = (vehicleId: string) =>
  transaction(async tx => {
    const held = { holdinqueue: 'true' } as const
    const jobs = await all(
      tx.updateTable('pending_newjobs').set(held).where('vehicleid', '=', vehicleId).returning('id'),
      notHeld,
    )
    const heldJobs: string[] = []
    for (const { id } of jobs) if (await holdNewJob(id, tx)) heldJobs.push(id)
    await run(
      tx
        .updateTable('pending_newvehicles')
        .set({ ...held, refusals: 1 })
        .where('id', '=', vehicleId),
      notHeld,
    )
    await run(
      tx
        .updateTable('uploadqueue')
        .set(held)
        .where('type', '=', 'axleconfig')
        .where('itemid', 'in', axleChanges(vehicleId, tx)),
      notHeld,
    )
    if (!heldJobs.length) return
    const description = `Suspending uploads of data relating to jobs ${heldJobs.join()}`
    whenCommitted(() => void logInfo({ file, location: notHeld.location, description }))
  })

/** Its jobs go without it: once one is completed, the server finds or makes it. */
const letJobsGo = (vehicleId: string) =>
  transaction(async tx => {
    await run(
      tx.updateTable('pending_newvehicles').set({ refusals: mostRefusals }).where('id', '=', vehicleId),
      notHeld,
    )
    await run(
      tx.updateTable('pending_newjobs').set({ holdinqueue: 'false' }).where('vehicleid', '=', vehicleId),
      notHeld,
    )
  })

/** Null where the server has none; "unreached" where it did not say, and "refused" where it would not. */
async function lookUp(vehicle: NewVehicle): Promise<ServersVehicle | 'unreached' | 'refused' | null> {
  try {
    const record = await findOnServer(vehicle, vehicle.fleetId)
    return record?.vehicleId ? { record } : null
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.status === 404 ? null : isRefusal(error) ? 'refused' : 'unreached'
  }
}

/**
 * Before it is made: another fitter can have entered it too, and the answer to an earlier attempt can have been lost. A search that the
 * server refuses keeps no vehicle from being made.
 */
async function findBefore(vehicle: NewVehicle): Promise<ServersVehicle | 'unreached' | null> {
  const known = await lookUp(vehicle)
  return known === 'refused' ? null : known
}

const tries = 3
/** After these the server can have made it all the same. */
const isUncertain = ({ status }: CallFailed) => status < 400 || status === 404 || status === 500

function logFailed({ vrm, fleetId, fleetNumber, isTrailer, make }: NewVehicle, code: number) {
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

/** Has the server make the vehicle. It is "unreached" where the server did not say, and "nameless" where it named no vehicle. */
async function makeVehicle(vehicle: NewVehicle): Promise<ServersVehicle | 'refused' | 'nameless' | 'unreached'> {
  for (let attempt = 1; ; attempt++) {
    try {
      const vehicleId = await SendNewVehicleDetails(vehicle)
      return vehicleId ? { made: { ...vehicle, vehicleId } } : 'nameless'
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      if (!isUncertain(error)) return isRefusal(error) ? 'refused' : 'unreached'
      logFailed(vehicle, error.status)
      // Where the server does not say either, the next run looks it up first: made once more, it would be there twice.
      const known = await lookUp(vehicle)
      if (known !== null && known !== 'refused') return known
      if (known === 'refused' || attempt === tries) return isRefusal(error) ? 'refused' : 'unreached'
    }
  }
}

/** While the fitter waits: one attempt. Null where nobody knows whether it is made; a refusal rejects. */
async function makeVehicleAtOnce(vehicle: NewVehicle): Promise<ServersVehicle | null> {
  const known = await findBefore(vehicle)
  if (known !== null) return known === 'unreached' ? null : known
  try {
    const vehicleId = await SendNewVehicleDetails(vehicle)
    return vehicleId ? { made: { ...vehicle, vehicleId } } : null
  } catch (error) {
    if (!(error instanceof CallFailed) || (isRefusal(error) && !isUncertain(error))) throw error
    return null
  }
}

/** The server makes the vehicle at once where it can be asked; else it waits for the next upload. Gives the id that it has now. */
export async function createVehicle(vehicle: NewVehicle, isServerThere: boolean): Promise<string> {
  const made = isServerThere ? await makeVehicleAtOnce(vehicle) : null
  if (!made) return enterVehicle(vehicle)
  await takeServersVehicle(made, null)
  return String(vehicleOf(made).vehicleId)
}

/**
 * Has the server make the vehicles that the fitter has entered, and puts its ids in place of theirs. What names one that is not made
 * waits for it.
 */
export async function UploadPendingNewVehicles(mayGoOn: () => Promise<boolean>) {
  const waiting = await all(
    database
      .selectFrom('pending_newvehicles')
      .selectAll()
      .where('holdinqueue', '=', 'false')
      .where('refusals', '<', mostRefusals),
    failure('UploadPendingNewVehicles', 'Failed to read pending, new vehicles from upload queue', 203, file),
  )
  const held: string[] = []
  for (const { id, vrm, fleetid: fleetId, fleetnumber: fleetNumber, make, istrailer, refusals } of waiting) {
    if (!(await mayGoOn()) || !(await isServerReached())) break
    // The server can have made it under the name of one before it.
    if ((await vehicleState(id)) !== 'waits') continue
    const vehicle = { vrm, fleetId: wholeNumber(fleetId), fleetNumber, make, isTrailer: istrailer === 'true' }
    const made = (await findBefore(vehicle)) ?? (await makeVehicle(vehicle))
    if (made === 'unreached') forgetSignOfLife()
    else if (made === 'refused' || made === 'nameless') {
      void CreateLogEntry({
        file,
        location: 'BatchUploadNewVehicles',
        description: 'Failed to upload pending new vehicle details',
        code: 202,
      })
      if (made === 'nameless' || refusals) await nullIfFailed(letJobsGo(id))
      else if (await nullIfFailed(ErrorHandler_FailedToUpload(id).then(() => true))) held.push(id)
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
