import { database, type Queries } from '@/database/connection'
import { timedStatement } from '@/database/log'
import { all, one } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { orNull } from './lists'

const failure = (location: string, description: string) => ({ location, description, code: 205, details: timedStatement })

/** The reasons offered with a fitter status, or null. */
const reasonReader = (statusTypeId: number, location: string, told: string) => async (on: Queries = database) =>
  orNull(await all(on.selectFrom('cache_statusupdatereasons').selectAll().where('statusTypeId', '=', statusTypeId),
    failure(location, `Failed to get status update reasons for ${told}`)))

export const GetStatusUpdateReasons_Eta = reasonReader(23, 'GetStatusUpdateReasons_Eta', 'ETA status update')
export const GetStatusUpdateReasons_ArrivedAtSite = reasonReader(24, 'GetStatusUpdateReasons_ArrivedAtSite', 'Arrived At Site status')
export const GetStatusUpdateReasons_EstCompletion = reasonReader(25, 'GetStatusUpdateReasons_EstCompletion', 'Estimated Completion status update')

export const GetAllVehicleTypes = (on: Queries = database) =>
  all(on.selectFrom('cache_vehicletypes').selectAll(), failure('GetAllVehicleTypes', 'Failed to get vehicle types'))

/** The field rules of the job's vehicle type; null where the company uses none or the type is unknown. */
export async function GetFullVehicleTypeSettings(vehicleType: { vehicleTypeId: Id } | null, vehicleTypesEnabled: boolean, on: Queries = database) {
  if (!vehicleTypesEnabled || !vehicleType) return null
  const type = on.selectFrom('cache_vehicletypes').selectAll().where('vehicleTypeId', '=', wholeNumber(vehicleType.vehicleTypeId))
  return one(type, failure('GetFullVehicleTypeSettings', 'Failed to get vehicle type'))
}
