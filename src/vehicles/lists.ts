/*
 * Offers fleets to choose from, out of the device's own fleet table. Both searches build on one
 * query for the typed text; the second adds the session's company and the permission to create
 * vehicles before the query runs.
 */
import { sql } from 'kysely'
import { session } from '@/device/stores'
import { database } from '@/database/connection'
import { failure } from '@/database/log'
import { allDecoded, contains, type Choice } from '@/database/query'
import { wholeNumber } from '@/database/text'

const mostOffered = 15

/**
 * A caller's further conditions join the same statement, so the limit counts only rows that meet
 * them too. The list shows `fullname` but is sorted by `name`.
 */
const selectFleets = (typed: string) =>
  database
    .selectFrom('cache_fleetdata')
    .select([sql<number>`id`.as('value'), sql<string>`fullname`.as('text')])
    .where(contains('fullname', typed))
    .orderBy('name')
    .limit(mostOffered)

/** Finds fleets whose full name contains the text. */
export const findFleets = (typed: string, screen: string): Promise<Choice[]> =>
  allDecoded(selectFleets(typed), failure('RefreshDataSource', 'Failed to search for fleet', 203, screen))

/** Finds only fleets of the fitter's own company to which he may add vehicles. */
export const findFleetsForNewVehicle = (typed: string, screen: string): Promise<Choice[]> =>
  allDecoded(
    selectFleets(typed)
      .where('allowVehicleCreation', '=', 'true')
      .where('companyid', '=', wholeNumber(session.get('usercompanyid'))),
    failure('RefreshDataSource', 'Failed to search for fleet for new vehicle', 203, screen),
  )
