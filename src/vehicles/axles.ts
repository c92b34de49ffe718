import { sql } from 'kysely'
import { inGroups, inserter, SqliteBatchTransaction } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { UpdateCache_UpdateLastUpdatedDate } from '@/database/dating'
import { failure } from '@/database/log'
import { all, run } from '@/database/query'
import { requiredId, rowsOf } from '@/database/rows'
import type { VehicleChunkRecord } from '@/server/vehicles'
import { ConvertAxleConfigString, type ParsedAxle } from './axleConfig'

/** Gives the vehicles whose axles the fitter has changed. Until the server knows them, nothing may overwrite them. */
export async function GetVehicleIdsWithOwnAxles(on: Queries = database): Promise<Set<unknown>> {
  const changes = on.selectFrom('queue_axleconfigs').innerJoin('cache_vehicledata', 'cache_vehicledata.id', 'vehicleid')
  const vehicles = await all(
    changes.select('vehicleid'),
    failure('GetVehicleIdsWithOwnAxles', 'Failed to get axle changes', 203),
  )
  return new Set(vehicles.map(({ vehicleid }) => vehicleid))
}

/** Adds the vehicles' axles to the list. */
export function InitialCacheAxleData(vehicles: readonly VehicleChunkRecord[], axleList: ParsedAxle[]) {
  for (const vehicle of vehicles) {
    try {
      axleList.push(...(ConvertAxleConfigString(vehicle) ?? []))
    } catch {
      // It is logged already, and the other vehicles still get their axles.
    }
  }
}

const insertAxles = inserter('insert', 'cache_vehicleaxledata', ['vehicleid', 'axleOrder', 'axleType', 'numWheels'])

function* axleInserts(axles: readonly ParsedAxle[]) {
  for (const group of inGroups(axles)) {
    yield insertAxles(
      rowsOf(
        group,
        ({ vehicleId, axleOrder, axleType = '', numTyres = 0 }) => [
          String(requiredId(vehicleId)),
          axleOrder,
          axleType,
          numTyres,
        ],
        'UpdateCache_VehicleAxleData',
      ),
    )
  }
}

/** Deletes the axles of all vehicles except those of jobs on the device and those that were changed or entered here. */
export const SignInRefreshAxleData = (on: Queries = database) =>
  run(
    on.deleteFrom('cache_vehicleaxledata').where(sql<boolean>`vehicleid not in (
    select cast(vehicleid as text) from jobs where vehicleid is not null
    union select vehicleid from queue_axleconfigs where vehicleid is not null
    union select id from pending_newvehicles
  )`),
    failure('SignInRefreshAxleData', 'Failed to delete axle data', 205),
  )

/**
 * Replaces the axles of the vehicles in the list. A complete refresh also deletes those of vehicles that no job here
 * needs. Axles that the fitter has changed stay.
 */
export const UpdateCache_VehicleAxleData = (
  axles: readonly ParsedAxle[],
  completeRefresh: boolean,
  on: Queries = database,
) =>
  transaction(async tx => {
    if (completeRefresh) await SignInRefreshAxleData(tx)
    const ownAxles = await GetVehicleIdsWithOwnAxles(tx)
    const others = ownAxles.size ? axles.filter(({ vehicleId }) => !ownAxles.has(String(vehicleId))) : axles
    const ids = others.map(({ vehicleId }) => vehicleId).filter((vehicleId, place, all) => vehicleId !== all[place - 1])
    await run(
      tx
        .deleteFrom('cache_vehicleaxledata')
        .where(sql<boolean>`vehicleid in (select cast(value as text) from json_each(${JSON.stringify(ids)}))`),
      failure('UpdateCache_VehicleAxleData', 'Failed to delete existing axles in cache', 204),
    )
    if (!axles.length) return
    await SqliteBatchTransaction(axleInserts(others), tx)
    await UpdateCache_UpdateLastUpdatedDate(Date.now(), 'cache_vehicleaxledata', tx)
  }, on)
