import { UpdateCache_GetLastDeletedDate as deleted, UpdateCache_GetLastUpdatedDate as updated } from '@/database/dating'
import { DeletePolicies } from '@/reference/policies'
import { CallFailed } from '@/server/failures'
import * as pulls from '@/server/pulls'

export const noCounts = {
  numberOfNewFleets: 0,
  numberOfNewVehicles: 0,
  numberOfNewTyreSizes: 0,
  numberOfNewTyreBrands: 0,
  numberOfNewTyrePatterns: 0,
  numberOfNewOrUpdatedPolicyDetails: 0,
  numberOfNewOtcLinks: 0,
  numberOfDeactivatedFleets: 0,
  policyFleetLinkCount: 0,
  policyFleetLinksToDeleteCount: 0,
}

export type CountName = keyof typeof noCounts
/** Null where the server gave no count: the list is asked for all the same. */
export type Counts = Record<CountName, number | null>

/** What has expired goes at once, whatever the person then decides. */
async function policyCount() {
  const expired = await pulls.GetDeactivatedOrExpiredPolicies().catch((error: unknown) => {
    if (error instanceof CallFailed) return []
    throw error
  })
  await DeletePolicies(expired)
  return pulls.GetPolicyCount(await updated('cache_policydetails'))
}

/** What the server has new, asked in this order. The first that fails ends it. */
export const GetCountsOfAllPendingNewItems = async (): Promise<Counts> => ({
  numberOfNewFleets: await pulls.CacheDataPull_CountOfNewFleets(await updated('cache_fleetdata')),
  // Vehicles whose axles have never been written are not there yet.
  numberOfNewVehicles: await pulls.CacheDataPull_CountOfNewVehicles(
    (await updated('cache_vehicleaxledata')) && (await updated('cache_vehicledata')),
  ),
  numberOfNewTyreSizes: await pulls.CacheDataPull_GetCountOfNewTyreSizes(await updated('cache_tyresizedata')),
  numberOfNewTyreBrands: await pulls.CacheDataPull_GetCountOfNewTyreBrands(await updated('cache_tyrebranddata')),
  numberOfNewTyrePatterns: await pulls.CacheDataPull_GetCountOfNewTyrePatterns(await updated('cache_tyrepatterndata')),
  numberOfNewOrUpdatedPolicyDetails: await policyCount(),
  numberOfNewOtcLinks: await pulls.GetOtcTyreLinksCount(await updated('cache_otclinks')),
  numberOfDeactivatedFleets: await pulls.GetCountOfDeactivatedFleets(await deleted('cache_fleetdata')),
  policyFleetLinkCount: await pulls.GetCountOfPolicyFleetLinks(await updated('cache_policyfleetlinks')),
  policyFleetLinksToDeleteCount: await pulls.GetCountOfPolicyFleetLinksToDelete(
    await deleted('cache_policyfleetlinks'),
  ),
})
