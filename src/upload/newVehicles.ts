import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { forgetId } from '@/database/presentIds'
import { all, one, run } from '@/database/query'
import { wordsOr } from '@/database/rows'
import { flagOf, isSet, wholeNumber } from '@/database/text'
import { UpdateVehicleId_All } from '@/jobs/ids'
import { CallFailed, inPassing } from '@/server/failures'
import { SendNewVehicleDetails, type NewVehicle } from '@/server/newVehicles'
import { CheckIfVehicleExists_ByRegOrFleetNumber } from '@/server/vehicles'
import { chosenVehicle } from '@/vehicles/current'
import { duringDatabaseUpdate } from './databaseUpdate'
import { isRefusal } from './outcome'
import { uploading } from './progress'
import { forgetSignOfLife, isServerReached } from './reach'
import { holdNewJob } from './refusedJobs'

const file = 'backgroundupload'

const failed = (description: string, code: number) => failure('AddNewVehicleToUploadQueue', description, code, file)

/**
 * The vehicle waits to be made on the server, which is asked first whether it has one that was attempted. Gives its temporary id, which an
 * earlier vehicle can have had.
 */
export const AddNewVehicleToUploadQueue = (vehicle: NewVehicle & { attempted?: boolean }, on: Queries = database) =>
  transaction(async tx => {
    const waiting = await all(tx.selectFrom('pending_newvehicles').select('id'), failed('Failed to get next available temporary vehicle Id', 203))
    const id = `T${Math.max(0, ...waiting.map(({ id }) => Number(id.slice(1)))) + 1}`
    await run(tx.insertInto('pending_newvehicles').values({
      id, vrm: wordsOr(vehicle.vrm, null), make: wordsOr(vehicle.make, null), fleetid: vehicle.fleetId,
      fleetnumber: wordsOr(vehicle.fleetNumber, null), istrailer: flagOf(vehicle.isTrailer), holdinqueue: 'false',
      attempted: flagOf(vehicle.attempted),
    }), failed('Failed to add new vehicle to upload queue', 201))
    forgetId(id)
    return id
  }, on)

/** Null where the server has the vehicle: till then nothing that names it can go. */
export async function newVehicleState(vehicleId: string | null, on: Queries = database): Promise<'waits' | 'refused' | null> {
  const vehicle = await one(on.selectFrom('pending_newvehicles').select('holdinqueue').where('id', '=', vehicleId),
    failure('isUnsentVehicle', `Failed to find vehicle ${vehicleId} among the new ones`, 203, file))
  return vehicle && (vehicle.holdinqueue === 'true' ? 'refused' : 'waits')
}

export const isUnsentVehicle = async (vehicleId: string | null, on: Queries = database): Promise<boolean> =>
  (await newVehicleState(vehicleId, on)) !== null

const RemoveNewVehicleFromUploadQueue = (id: string, on: Queries = database) =>
  run(on.deleteFrom('pending_newvehicles').where('id', '=', id),
    failure('RemoveNewVehicleFromUploadQueue', 'Failed to remove new vehicle details from upload queue', 204, file))

const isNeeded = async (vehicleId: string, tx: Queries) =>
  chosenVehicle()?.vehicleId === vehicleId || (await one(tx.selectFrom('jobs').select('id').where('vehicleid', '=', vehicleId).limit(1),
    failure('isNeeded', `Failed to find jobs of vehicle ${vehicleId}`, 203, file))) !== null

/**
 * It waits with the jobs that the fitter has made for it, and its axles, until all that is held is released. Where he has given the
 * jobs another or cancelled them, it leaves the device. Gives whether it is still there.
 */
const ErrorHandler_FailedToUpload = (vehicleId: string): Promise<boolean> =>
  transaction(async tx => {
    const location = 'BatchUploadNewVehicles/ErrorHandler_FailedToUpload'
    const failed = failure(location, 'Batch database transaction failed', 202, file)
    const held = { holdinqueue: 'true' } as const
    const jobs = await all(tx.updateTable('pending_newjobs').set(held).where('vehicleid', '=', vehicleId).returning('id'), failed)
    const heldJobs: string[] = []
    for (const { id } of jobs) if (await holdNewJob(id, tx)) heldJobs.push(id)
    const axles = tx.selectFrom('queue_axleconfigs').select('id').where('vehicleid', '=', vehicleId)
    const axleItems = sql<boolean>`type = 'axleconfig' and itemid in ${axles}`
    if (!heldJobs.length && !(await isNeeded(vehicleId, tx))) {
      await run(tx.deleteFrom('uploadqueue').where(axleItems), failed)
      await run(tx.deleteFrom('queue_axles').where('axleconfigqueueid', 'in', axles), failed)
      await run(tx.deleteFrom('queue_axleconfigs').where('vehicleid', '=', vehicleId), failed)
      await RemoveNewVehicleFromUploadQueue(vehicleId, tx)
      return false
    }
    await run(tx.updateTable('pending_newvehicles').set(held).where('id', '=', vehicleId), failed)
    await run(tx.updateTable('uploadqueue').set(held).where(axleItems), failed)
    if (heldJobs.length) {
      whenCommitted(() => void logInfo({ file, location, description: `Suspending uploads of data relating to jobs ${heldJobs.join()}` }))
    }
    return true
  })

/** The vehicle's id there, null for none; "unreached" where the server did not say. */
async function lookUp({ vrm, fleetNumber, fleetId }: NewVehicle): Promise<number | 'unreached' | null> {
  const name = isSet(vrm) ? vrm : fleetNumber
  // Any other without a name would do.
  if (!isSet(name)) return null
  try {
    return (await CheckIfVehicleExists_ByRegOrFleetNumber(name!, fleetId))?.vehicleId || null
  } catch (error) {
    if (error instanceof CallFailed) return isRefusal(error) ? null : 'unreached'
    throw error
  }
}

const tries = 3
/** After these the server can have made it all the same. */
const isUncertain = ({ status }: CallFailed) => status < 400 || status === 404 || status === 500

function logFailed({ vrm, fleetId, fleetNumber, isTrailer, make }: NewVehicle, code: number) {
  const vehicle = `VRM: ${vrm} Fleet ID: ${fleetId} Fleet Number: ${fleetNumber} Is Trailer: ${isTrailer} Make: ${make}`
  void CreateLogEntry({
    file, location: 'BatchUploadNewVehicles', isApiCall: true, description: 'Error 500 Returned on Attempt to Create Vehicle',
    details: `Time Stamp = ${localDateTimeText()}|   Vehicle Details = ${vehicle}`, code,
  })
}

/** An earlier run can have had it made without hearing of it, or have ended before that was written. */
async function findMade(id: string, vehicle: NewVehicle, wasAttempted: boolean): Promise<number | 'unreached' | null> {
  if (wasAttempted) return lookUp(vehicle)
  await run(database.updateTable('pending_newvehicles').set({ attempted: 'true' }).where('id', '=', id),
    failure('BatchUploadNewVehicles', `Failed to note the attempt to make vehicle ${id}`, 202, file))
  return null
}

/** Has the server make the vehicle. Without an id it is "refused", or "unreached" where the server did not say. */
async function makeVehicle(vehicle: NewVehicle): Promise<number | 'refused' | 'unreached'> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await SendNewVehicleDetails(vehicle)
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      if (!isUncertain(error)) return isRefusal(error) ? 'refused' : 'unreached'
      logFailed(vehicle, error.status)
      // Where the server does not say either, the next run looks it up first: made once more, it would be there twice.
      const known = await lookUp(vehicle)
      if (known !== null) return known
      if (attempt === tries) return isRefusal(error) ? 'refused' : 'unreached'
    }
  }
}

/** While the fitter waits: one attempt. Null where nobody knows whether it is made; a refusal rejects. */
export async function makeVehicleAtOnce(vehicle: NewVehicle): Promise<number | null> {
  // The answer to an earlier attempt can have been lost.
  const known = await lookUp(vehicle)
  if (known !== null) return known === 'unreached' ? null : known
  try {
    return (await SendNewVehicleDetails(vehicle)) || null
  } catch (error) {
    if (!(error instanceof CallFailed) || (isRefusal(error) && !isUncertain(error))) throw error
    return null
  }
}

/**
 * Has the server make the vehicles that the fitter has entered, and puts its ids in place of theirs. What names one that is not made
 * waits for it.
 */
export async function UploadPendingNewVehicles(goesOn: () => Promise<boolean>) {
  const waiting = await all(database.selectFrom('pending_newvehicles').selectAll().where('holdinqueue', '=', 'false'),
    failure('UploadPendingNewVehicles', 'Failed to read pending, new vehicles from upload queue', 203, file))
  let isHeld = false
  for (const { id, vrm, fleetid: fleetId, fleetnumber: fleetNumber, make, istrailer, attempted } of waiting) {
    if (!(await goesOn()) || !(await isServerReached())) break
    const vehicle = { vrm, fleetId: wholeNumber(fleetId), fleetNumber, make, isTrailer: istrailer === 'true' }
    const made = (await findMade(id, vehicle, attempted === 'true')) ?? (await makeVehicle(vehicle))
    if (made === 'unreached') forgetSignOfLife()
    else if (made === 'refused') {
      void CreateLogEntry({ file, location: 'BatchUploadNewVehicles', description: 'Failed to upload pending new vehicle details', code: 202 })
      if (await inPassing(ErrorHandler_FailedToUpload(id))) isHeld = true
    } else {
      await duringDatabaseUpdate(() => transaction(async tx => {
        await UpdateVehicleId_All(id, String(made), tx)
        await RemoveNewVehicleFromUploadQueue(id, tx)
      }))
      uploading.done++
    }
  }
  if (isHeld) void alert('Unable to create new vehicle - uploads of related data have been supended')
}
