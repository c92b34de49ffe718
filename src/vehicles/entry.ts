import { sql } from 'kysely'
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { one } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { hasName } from './identity'

/**
 * A vehicle as the fitter has entered it. Registration and fleet number are in capitals, and at least one of them is
 * given.
 */
export interface VehicleEntry {
  vrm: string
  fleetNumber: string
  make: string
  isTrailer: boolean
}

/**
 * Finds the fleet's vehicle with this registration, or with this fleet number where no registration was entered.
 * Vehicles that still wait to be made on the server don't count.
 */
export async function CheckIfVehicleExists(
  { vrm, fleetNumber }: VehicleEntry,
  fleetId: Id,
  screen: string,
): Promise<string | null> {
  const existing = await one(
    database
      .selectFrom('cache_vehicledata')
      .select('id')
      .where(sql`cast(fleetid as integer)`, '=', wholeNumber(fleetId))
      .where(vrm ? hasName('vrm', vrm) : hasName('fleetnumber', fleetNumber))
      .where(sql<boolean>`cast(id as integer) > 0`),
    failure('CheckIfVehicleExists', 'Failed to check if vehicle exists', 203, screen),
  )
  return existing?.id ?? null
}
