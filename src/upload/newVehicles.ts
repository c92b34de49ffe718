import { database, transaction, type Queries } from '@/database/connection'
import { failure } from '@/database/log'
import { forgetId } from '@/database/presentIds'
import { all, one, run } from '@/database/query'
import { wordsOr } from '@/database/rows'
import { flagOf } from '@/database/text'
import type { NewVehicle } from '@/server/newVehicles'

const failed = (description: string, code: number) => failure('AddNewVehicleToUploadQueue', description, code, 'backgroundupload')

/** The vehicle waits to be made on the server. Gives its temporary id, which an earlier vehicle can have had. */
export const AddNewVehicleToUploadQueue = (vehicle: NewVehicle, on: Queries = database) =>
  transaction(async tx => {
    const waiting = await all(tx.selectFrom('pending_newvehicles').select('id'), failed('Failed to get next available temporary vehicle Id', 203))
    const id = `T${Math.max(0, ...waiting.map(({ id }) => Number(id!.slice(1)))) + 1}`
    await run(tx.insertInto('pending_newvehicles').values({
      id, vrm: wordsOr(vehicle.vrm, null), make: wordsOr(vehicle.make, null), fleetid: vehicle.fleetId,
      fleetnumber: wordsOr(vehicle.fleetNumber, null), istrailer: flagOf(vehicle.isTrailer), holdinqueue: 'false',
    }), failed('Failed to add new vehicle to upload queue', 201))
    forgetId(id)
    return id
  }, on)

/** Whether the server has yet to make it: till then nothing that names it can go. */
export const isUnsentVehicle = async (vehicleId: string | null, on: Queries = database): Promise<boolean> =>
  (await one(on.selectFrom('pending_newvehicles').select('id').where('id', '=', vehicleId),
    failure('isUnsentVehicle', `Failed to find vehicle ${vehicleId} among the new ones`, 203, 'backgroundupload'))) !== null
