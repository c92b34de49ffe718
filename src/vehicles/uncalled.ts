// Nothing calls these today. They stay because the company's people know them by name; each works and is tested.
// One that gets a caller moves to the file that has its like.

import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { database, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, timedFailure } from '@/database/log'
import { allDecoded, beginsWith, contains, type Choice } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import type { TabletVehicleRecord } from './cache'
import { hasName } from './identity'
import { placeholder } from './placeholder'

export const GetVehiclesByLocationId = (locationId: Id, on: Queries = database) =>
  allDecoded(
    on.selectFrom('cache_vehicledata').selectAll().where('locationid', '=', wholeNumber(locationId)),
    timedFailure('GetVehiclesByLocationId', 'Failed to get vehicles'),
  )

/** Searches one fleet. Where it has two vehicles of that name, nobody knows which is meant, so this gives null. */
export async function GetVehicleByRegOrFleetCode_Exact(
  typed: string,
  searchByVrm: boolean,
  fleetId: Id,
  on: Queries = database,
): Promise<TabletVehicleRecord | null> {
  const location = 'GetVehicleByRegOrFleetCode_Exact'
  const vehicles = await allDecoded(
    on
      .selectFrom('cache_vehicledata')
      .selectAll()
      .where(hasName(searchByVrm ? 'vrm' : 'fleetnumber', typed))
      .where('id', '!=', placeholder)
      .where('fleetid', '=', wholeNumber(fleetId)),
    failure(location, `Failed to get vehicle record for ${searchByVrm ? 'VRM' : 'Fleet Code'} ${typed}`, 205),
  )
  if (vehicles.length < 2) return vehicles[0] ?? null
  await CreateLogEntry(
    {
      file: 'datacommon',
      location,
      code: 0,
      description: `Multiple results returned for ${searchByVrm ? 'VRM' : 'Fleet Number'}: ${typed.toUpperCase()}`,
      details: `Time Stamp = ${localDateTimeText()}|   Result Count = ${vehicles.length}`,
    },
    on,
  )
  return null
}

// What follows is asked by `components/ExistingVehicle.vue`, which no control opens.

const mostOffered = 15

/** The row that stands for "no vehicle" is never offered. */
const selectVehicles = (fleetId: Id) =>
  database
    .selectFrom('cache_vehicledata')
    .where('id', '!=', placeholder)
    .where(sql`cast(fleetid as integer)`, '=', Number(fleetId))
    .limit(mostOffered)

export const findRegistrations = (typed: string, fleetId: Id, screen: string): Promise<Choice[]> =>
  allDecoded(
    selectVehicles(fleetId)
      .select([sql<string>`id`.as('value'), sql<string>`vrm`.as('text')])
      .where(beginsWith('vrm', typed))
      .orderBy('vrm'),
    failure('RefreshDataSource', 'Failed to search for vrm', 203, screen),
  )

export const findFleetNumbers = (typed: string, fleetId: Id, screen: string): Promise<Choice[]> =>
  allDecoded(
    selectVehicles(fleetId)
      .select([sql<string>`id`.as('value'), sql<string>`fleetnumber`.as('text')])
      .where(contains('fleetnumber', typed))
      .orderBy('fleetnumber'),
    failure('RefreshDataSource', 'Failed to search for fleet number', 203, screen),
  )

/** Finds vehicles of all fleets. Each option has the name of the fleet on its second line. */
export const findAllRegistrations = (typed: string, screen: string): Promise<Choice[]> =>
  allDecoded(
    database
      .selectFrom('cache_vehicledata as vehicle')
      .innerJoin('cache_fleetdata as fleet', 'fleet.id', 'vehicle.fleetid')
      .select([sql<string>`vehicle.id`.as('value'), sql<string>`vrm || char(10) || '[' || fullname || ']'`.as('text')])
      .where('vehicle.id', '!=', placeholder)
      .where(contains('vrm', typed))
      .orderBy('vrm')
      .limit(mostOffered),
    failure('RefreshDataSource', 'Failed to search for vehicle vrm (just vrm)', 203, screen),
  )
