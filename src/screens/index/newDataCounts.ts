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
/** Null means that the server gave no count. The list is then fetched all the same. */
export type Counts = Record<CountName, number | null>

/** Deletes expired policies first, whether or not the fitter then accepts the new data. */
async function countNewPolicies() {
  const expired = await pulls.GetDeactivatedOrExpiredPolicies().catch((error: unknown) => {
    if (error instanceof CallFailed) return []
    throw error
  })
  await DeletePolicies(expired)
  return pulls.GetPolicyCount(await updated('cache_policydetails'))
}

/** Asks the server how much new data it has, one list after the other. The first failure ends it. */
export const GetCountsOfAllPendingNewItems = async (): Promise<Counts> => ({
  numberOfNewFleets: await pulls.CacheDataPull_CountOfNewFleets(await updated('cache_fleetdata')),
  // Vehicles are stored with their axles: as long as there are no axles, all vehicles count as new.
  numberOfNewVehicles: await pulls.CacheDataPull_CountOfNewVehicles(
    (await updated('cache_vehicleaxledata')) && (await updated('cache_vehicledata')),
  ),
  numberOfNewTyreSizes: await pulls.CacheDataPull_GetCountOfNewTyreSizes(await updated('cache_tyresizedata')),
  numberOfNewTyreBrands: await pulls.CacheDataPull_GetCountOfNewTyreBrands(await updated('cache_tyrebranddata')),
  numberOfNewTyrePatterns: await pulls.CacheDataPull_GetCountOfNewTyrePatterns(await updated('cache_tyrepatterndata')),
  numberOfNewOrUpdatedPolicyDetails: await countNewPolicies(),
  numberOfNewOtcLinks: await pulls.GetOtcTyreLinksCount(await updated('cache_otclinks')),
  numberOfDeactivatedFleets: await pulls.GetCountOfDeactivatedFleets(await deleted('cache_fleetdata')),
  policyFleetLinkCount: await pulls.GetCountOfPolicyFleetLinks(await updated('cache_policyfleetlinks')),
  policyFleetLinksToDeleteCount: await pulls.GetCountOfPolicyFleetLinksToDelete(
    await deleted('cache_policyfleetlinks'),
  ),
})
