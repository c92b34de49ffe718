import { sql } from 'kysely'
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { one } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { hasName } from './identity'

/** What the fitter has entered of a vehicle: registration and fleet number in capitals, one of them at least. */
export interface VehicleEntry {
  vrm: string
  fleetNumber: string
  make: string
  isTrailer: boolean
}

/**
 * The id of the fleet's vehicle that the server knows by this registration; only where none was entered, by the fleet number.
 * One that was made here and still waits for the server does not count.
 */
export async function CheckIfVehicleExists(
  { vrm, fleetNumber }: VehicleEntry,
  fleetId: Id,
  screen: string,
): Promise<string | null> {
  const known = await one(
    database
      .selectFrom('cache_vehicledata')
      .select('id')
      .where(sql`cast(fleetid as integer)`, '=', wholeNumber(fleetId))
      .where(vrm ? hasName('vrm', vrm) : hasName('fleetnumber', fleetNumber))
      .where(sql<boolean>`cast(id as integer) > 0`),
    failure('CheckIfVehicleExists', 'Failed to check if vehicle exists', 203, screen),
  )
  return known?.id ?? null
}
