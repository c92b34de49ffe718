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

/** What the fitter looks for a fleet by, and what was found. */
export interface FleetSearch {
  typed: string
  companies: readonly Choice[]
  company: Choice | null
  fleets: readonly Fleet[]
}
export const emptyFleetSearch = (): FleetSearch => ({ typed: '', companies: [], company: null, fleets: [] })

const notFound = (what: string) => failure('RefreshDataSource', `Failed to search for ${what}`, 203, 'fleetauditmain')

const named = (typed: string) =>
  database
    .selectFrom('cache_fleetdata as fleet')
    .innerJoin('cache_companydata as company', 'company.id', 'fleet.companyid')
    .where(contains('fullname', typed))

/** Each with the number of its fleets that are meant. */
export const findCompanies = (typed: string): Promise<Choice[]> =>
  allDecoded(
    named(typed)
      .select([sql<number>`company.id`.as('value'), sql<string>`company.name || ' (' || count(*) || ')'`.as('text')])
      .groupBy('company.id')
      .orderBy('company.name'),
    notFound('companies'),
  )

export const findFleetsOf = (companyId: string | number, typed: string): Promise<Fleet[]> =>
  allDecoded(
    named(typed)
      .where('company.id', '=', wholeNumber(companyId))
      .orderBy('fullname')
      .select([
        sql<number>`fleet.id`.as('fleetId'),
        sql<string>`fullname`.as('fleetName'),
        sql<number>`company.id`.as('companyId'),
        sql<string>`company.name`.as('companyName'),
      ]),
    notFound('fleets'),
  )

const locations = (fleetId: number) =>
  database
    .selectFrom('cache_locations')
    .select([sql<number>`id`.as('value'), sql<string>`locationname`.as('text')])
    .where('fleetid', '=', fleetId)
    .orderBy('locationname')

export const locationsOf = (fleetId: number): Promise<Choice[]> => allDecoded(locations(fleetId), notFound('locations'))

export const findLocations = (fleetId: number, typed: string): Promise<Choice[]> =>
  allDecoded(locations(fleetId).where(contains('locationname', typed)).limit(15), notFound('locations'))

/** What stands above its vehicles; null where the device does not hold the audit. */
export async function LoadPausedFleetAudit(auditId: string) {
  const audit = await oneDecoded(
    database.selectFrom('jobs').select(['fleetid', 'locationid']).where('id', '=', auditId),
    failure('LoadPausedFleetAudit', 'Failed to read the audit', 203, 'fleetauditmain'),
  )
  if (!audit) return null
  const location = await GetInspectionLocationDetails(audit.locationid)
  return {
    fleetId: wholeNumber(audit.fleetid),
    fleetName: await GetFleetName_ForFleetId(audit.fleetid),
    location: location ? (location.locationname ?? '') : 'Location Not Found',
  }
}

export const listVehicles = async (auditId: string) =>
  ((await GetVehiclesByLocation(auditId)) ?? []).map(vehicle => ({
    ...vehicle,
    last: lastAudit(vehicle.lastinspected),
  }))

export type AuditVehicle = Awaited<ReturnType<typeof listVehicles>>[number]
