import { sql } from 'kysely'
import { session } from '@/device/stores'
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { allDecoded, beginsWith, contains, type Choice } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'

const shown = 15

const fleets = (typed: string) =>
  database
    .selectFrom('cache_fleetdata')
    .select([sql<number>`id`.as('value'), sql<string>`fullname`.as('text')])
    .where(contains('fullname', typed))
    .orderBy('name')
    .limit(shown)

/** Finds fleets whose full name contains the text. */
export const findFleets = (typed: string, screen: string): Promise<Choice[]> =>
  allDecoded(fleets(typed), failure('RefreshDataSource', 'Failed to search for fleet', 203, screen))

/** Finds only fleets of the fitter's own company to which he may add vehicles. */
export const findFleetsForNewVehicle = (typed: string, screen: string): Promise<Choice[]> =>
  allDecoded(
    fleets(typed)
      .where('allowVehicleCreation', '=', 'true')
      .where('companyid', '=', wholeNumber(session.get('usercompanyid'))),
    failure('RefreshDataSource', 'Failed to search for fleet for new vehicle', 203, screen),
  )

/** The row that stands for "no vehicle" is never offered. */
const vehicles = (fleetId: Id) =>
  database
    .selectFrom('cache_vehicledata')
    .where('id', '!=', '0')
    .where(sql`cast(fleetid as integer)`, '=', Number(fleetId))
    .limit(shown)

export const findRegistrations = (typed: string, fleetId: Id, screen: string): Promise<Choice[]> =>
  allDecoded(
    vehicles(fleetId)
      .select([sql<string>`id`.as('value'), sql<string>`vrm`.as('text')])
      .where(beginsWith('vrm', typed))
      .orderBy('vrm'),
    failure('RefreshDataSource', 'Failed to search for vrm', 203, screen),
  )

export const findFleetNumbers = (typed: string, fleetId: Id, screen: string): Promise<Choice[]> =>
  allDecoded(
    vehicles(fleetId)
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
      .where('vehicle.id', '!=', '0')
      .where(contains('vrm', typed))
      .orderBy('vrm')
      .limit(shown),
    failure('RefreshDataSource', 'Failed to search for vehicle vrm (just vrm)', 203, screen),
  )
