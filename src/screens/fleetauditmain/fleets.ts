/*
 * Reads companies, fleets, locations and audits from the tables cached on the device and shapes
 * them for the fleet audit screen. The company search and the list of a company's fleets are built
 * on one shared query, so the number shown beside a company agrees with the fleets listed for it
 * when the same text is given. Rows pass through the decoding helpers, because names are stored
 * encoded, and each query brings its own description of a failure.
 */
import { sql } from 'kysely'
import { GetVehiclesByLocation } from '@/audits/vehicles'
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { allDecoded, contains, oneDecoded, type Choice } from '@/database/query'
import { wholeNumber } from '@/database/text'
import { GetFleetName_ForFleetId, GetInspectionLocationDetails } from '@/reference/fleets'
import { lastAudit } from './lastAudit'

export interface Fleet {
  fleetId: number
  fleetName: string
  companyId: number
  companyName: string
}

/** The state of the dialog in which a fleet is searched. */
export interface FleetSearch {
  typed: string
  companies: readonly Choice[]
  company: Choice | null
  fleets: readonly Fleet[]
}
/**
 * Makes a new object on each call, so that changing the state of one search can't leak into the
 * next.
 */
export const emptyFleetSearch = (): FleetSearch => ({ typed: '', companies: [], company: null, fleets: [] })

const searchFailed = (what: string) =>
  failure('RefreshDataSource', `Failed to search for ${what}`, 203, 'fleetauditmain')

/**
 * Gives an unfinished query, to which callers add columns, grouping and order. The inner join
 * leaves out fleets whose company is not in the cache.
 */
const fleetsNamed = (typed: string) =>
  database
    .selectFrom('cache_fleetdata as fleet')
    .innerJoin('cache_companydata as company', 'company.id', 'fleet.companyid')
    .where(contains('fullname', typed))

/** Gives the companies that have fleets of this name, each with the number of these fleets. */
export const findCompanies = (typed: string): Promise<Choice[]> =>
  allDecoded(
    fleetsNamed(typed)
      .select([sql<number>`company.id`.as('value'), sql<string>`company.name || ' (' || count(*) || ')'`.as('text')])
      .groupBy('company.id')
      .orderBy('company.name'),
    searchFailed('companies'),
  )

/**
 * The company's id may come as text or as a number, so it is made a whole number before it is
 * compared. Columns named id are qualified, as both joined tables have one.
 */
export const findFleetsOf = (companyId: string | number, typed: string): Promise<Fleet[]> =>
  allDecoded(
    fleetsNamed(typed)
      .where('company.id', '=', wholeNumber(companyId))
      .orderBy('fullname')
      .select([
        sql<number>`fleet.id`.as('fleetId'),
        sql<string>`fullname`.as('fleetName'),
        sql<number>`company.id`.as('companyId'),
        sql<string>`company.name`.as('companyName'),
      ]),
    searchFailed('fleets'),
  )

const locations = (fleetId: number) =>
  database
    .selectFrom('cache_locations')
    .select([sql<number>`id`.as('value'), sql<string>`locationname`.as('text')])
    .where('fleetid', '=', fleetId)
    .orderBy('locationname')

export const locationsOf = (fleetId: number): Promise<Choice[]> =>
  allDecoded(locations(fleetId), searchFailed('locations'))

/**
 * Gives the first 15 matches by name; a later one is reached by typing more. locationsOf has no
 * such limit.
 */
export const findLocations = (fleetId: number, typed: string): Promise<Choice[]> =>
  allDecoded(locations(fleetId).where(contains('locationname', typed)).limit(15), searchFailed('locations'))

/** Gives the fleet and location of an audit, or null if the device does not have it. */
export async function LoadPausedFleetAudit(auditId: string) {
  const audit = await oneDecoded(
    database.selectFrom('jobs').select(['fleetid', 'locationid']).where('id', '=', auditId),
    failure('LoadPausedFleetAudit', 'Failed to read the audit', 203, 'fleetauditmain'),
  )
  if (!audit) return null
  // A missing location row gives 'Location Not Found', while a row without a name gives an empty
  // text, so the two cases stay distinct.
  const location = await GetInspectionLocationDetails(audit.locationid)
  return {
    fleetId: wholeNumber(audit.fleetid),
    fleetName: await GetFleetName_ForFleetId(audit.fleetid),
    location: location ? (location.locationname ?? '') : 'Location Not Found',
  }
}

/**
 * A null result becomes an empty list. The age in last is worked out when the list is loaded, so
 * it changes only when the list is loaded again.
 */
export const listVehicles = async (auditId: string) =>
  ((await GetVehiclesByLocation(auditId)) ?? []).map(vehicle => ({
    ...vehicle,
    last: lastAudit(vehicle.lastinspected),
  }))

/**
 * Derived from the result of listVehicles, so a column added there appears here by itself.
 */
export type AuditVehicle = Awaited<ReturnType<typeof listVehicles>>[number]
