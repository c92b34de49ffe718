import { UpdateCache_GetLastDeletedDate, UpdateCache_GetLastUpdatedDate, type DatedTable } from '@/database/dating'
import { DeletePolicies } from '@/reference/policies'
import { CallFailed } from '@/server/failures'
import * as pulls from '@/server/pulls'

const changes = (table: DatedTable, count: (since: number) => Promise<number>) =>
  async () => count(await UpdateCache_GetLastUpdatedDate(table))
const withdrawals = (table: DatedTable, count: (since: number) => Promise<number>) =>
  async () => count(await UpdateCache_GetLastDeletedDate(table))

/** Vehicles whose axles have never been written are not there yet. */
const vehicles = async () =>
  pulls.CacheDataPull_CountOfNewVehicles(
    (await UpdateCache_GetLastUpdatedDate('cache_vehicleaxledata')) && (await UpdateCache_GetLastUpdatedDate('cache_vehicledata')))

/** What has expired goes at once, whatever the person then decides. */
async function policies() {
  const since = await UpdateCache_GetLastUpdatedDate('cache_policydetails')
  const expired = await pulls.GetDeactivatedOrExpiredPolicies().catch((error: unknown) => {
    if (error instanceof CallFailed) return []
    throw error
  })
  await DeletePolicies(expired)
  return pulls.GetPolicyCount(since)
}

/** What the server has new, in the order in which it is asked. */
const counters = {
  numberOfNewFleets: changes('cache_fleetdata', pulls.CacheDataPull_CountOfNewFleets),
  numberOfNewVehicles: vehicles,
  numberOfNewTyreSizes: changes('cache_tyresizedata', pulls.CacheDataPull_GetCountOfNewTyreSizes),
  numberOfNewTyreBrands: changes('cache_tyrebranddata', pulls.CacheDataPull_GetCountOfNewTyreBrands),
  numberOfNewTyrePatterns: changes('cache_tyrepatterndata', pulls.CacheDataPull_GetCountOfNewTyrePatterns),
  numberOfNewOrUpdatedPolicyDetails: policies,
  numberOfNewOtcLinks: changes('cache_otclinks', pulls.GetOtcTyreLinksCount),
  numberOfDeactivatedFleets: withdrawals('cache_fleetdata', pulls.GetCountOfDeactivatedFleets),
  policyFleetLinkCount: changes('cache_policyfleetlinks', pulls.GetCountOfPolicyFleetLinks),
  policyFleetLinksToDeleteCount: withdrawals('cache_policyfleetlinks', pulls.GetCountOfPolicyFleetLinksToDelete),
}

export type CountName = keyof typeof counters
export type Counts = Record<CountName, number>

/** The first that fails ends it. */
export async function GetCountsOfAllPendingNewItems(): Promise<Counts> {
  const counts = {} as Counts
  for (const name of Object.keys(counters) as CountName[]) counts[name] = await counters[name]()
  return counts
}

export const noCounts = Object.fromEntries(Object.keys(counters).map(name => [name, 0])) as Counts
