import { UpdateCache_GetLastDeletedDate as deleted, UpdateCache_GetLastUpdatedDate as updated } from '@/database/dating'
import { DeletePolicies } from '@/reference/policies'
import { CallFailed } from '@/server/failures'
import * as pulls from '@/server/pulls'
import { doAtOnce } from './atOnce'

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

async function deleteExpiredPolicies() {
  const expired = await pulls.GetDeactivatedOrExpiredPolicies().catch((error: unknown) => {
    if (error instanceof CallFailed) return []
    throw error
  })
  await DeletePolicies(expired)
}

/**
 * Asks the server how much new data it has, for all lists at once. It fails with the first count that does. Expired
 * policies are deleted whether or not the fitter then accepts the new data.
 */
export async function GetCountsOfAllPendingNewItems(): Promise<Counts> {
  await deleteExpiredPolicies()
  // Vehicles are stored with their axles: as long as there are no axles, all vehicles count as new.
  const vehiclesDate = async () => (await updated('cache_vehicleaxledata')) && updated('cache_vehicledata')
  const questions: Record<CountName, () => Promise<number | null>> = {
    numberOfNewFleets: () => updated('cache_fleetdata').then(pulls.CacheDataPull_CountOfNewFleets),
    numberOfNewVehicles: () => vehiclesDate().then(pulls.CacheDataPull_CountOfNewVehicles),
    numberOfNewTyreSizes: () => updated('cache_tyresizedata').then(pulls.CacheDataPull_GetCountOfNewTyreSizes),
    numberOfNewTyreBrands: () => updated('cache_tyrebranddata').then(pulls.CacheDataPull_GetCountOfNewTyreBrands),
    numberOfNewTyrePatterns: () => updated('cache_tyrepatterndata').then(pulls.CacheDataPull_GetCountOfNewTyrePatterns),
    numberOfNewOrUpdatedPolicyDetails: () => updated('cache_policydetails').then(pulls.GetPolicyCount),
    numberOfNewOtcLinks: () => updated('cache_otclinks').then(pulls.GetOtcTyreLinksCount),
    numberOfDeactivatedFleets: () => deleted('cache_fleetdata').then(pulls.GetCountOfDeactivatedFleets),
    policyFleetLinkCount: () => updated('cache_policyfleetlinks').then(pulls.GetCountOfPolicyFleetLinks),
    policyFleetLinksToDeleteCount: () =>
      deleted('cache_policyfleetlinks').then(pulls.GetCountOfPolicyFleetLinksToDelete),
  }
  const counts: Counts = { ...noCounts }
  await doAtOnce(Object.keys(questions) as CountName[], async name => {
    counts[name] = await questions[name]()
  })
  return counts
}
