import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { database, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, timedFailure } from '@/database/log'
import { allDecoded, orNull } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { GetCompanyByFleetId } from '@/reference/fleets'
import type { TabletVehicleRecord } from './cache'
import { hasName } from './identity'

/** Vehicles with exactly this registration or fleet number. Those that the server does not know yet come last. */
const named = (typed: string, searchByVrm: boolean, on: Queries) =>
  on
    .selectFrom('cache_vehicledata as vehicle')
    .where(hasName(searchByVrm ? 'vehicle.vrm' : 'vehicle.fleetnumber', typed))
    .where('vehicle.id', '!=', '0')
    .orderBy(sql`vehicle.id like 'T%'`)

const unread = (location: string, typed: string, searchByVrm: boolean) =>
  failure(location, `Failed to get vehicle record for ${searchByVrm ? 'VRM' : 'Fleet Code'} ${typed}`, 205)

/** Searches all fleets. Null where there is no such vehicle. */
export const GetVehicleByRegOrFleetCode = async (typed: string, searchByVrm: boolean, on: Queries = database) =>
  orNull(
    await allDecoded(
      named(typed, searchByVrm, on).selectAll(),
      unread('GetVehicleByRegOrFleetCode', typed, searchByVrm),
    ),
  )

/** Searches one fleet. Where it has two vehicles of that name, nobody knows which is meant, so this gives null. */
export async function GetVehicleByRegOrFleetCode_Exact(
  typed: string,
  searchByVrm: boolean,
  fleetId: Id,
  on: Queries = database,
): Promise<TabletVehicleRecord | null> {
  const location = 'GetVehicleByRegOrFleetCode_Exact'
  const ofFleet = named(typed, searchByVrm, on).selectAll().where('fleetid', '=', wholeNumber(fleetId))
  const vehicles = await allDecoded(ofFleet, unread(location, typed, searchByVrm))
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

/** Searches all fleets of the company. */
function GetFleetVehiclesByCompany(companyId: number, typed: string, searchByVrm: boolean, on: Queries = database) {
  const vehicles = named(typed, searchByVrm, on)
    .innerJoin('cache_fleetdata as fleet', 'fleet.id', 'vehicle.fleetid')
    .where('fleet.companyid', '=', companyId)
    .selectAll('vehicle')
  return allDecoded(
    vehicles,
    timedFailure(
      'GetFleetVehiclesByCompany',
      `Failed to get vehicles for Company ID ${companyId} and ${searchByVrm ? 'vrm' : 'Fleet Number'} ${typed}.`,
    ),
  )
}

/** Searches all fleets of the company to which this fleet belongs. Null where there is no such vehicle. */
export async function GetVehiclesForFleetAudit(
  fleetId: Id,
  typed: string,
  searchByVrm: boolean,
  on: Queries = database,
) {
  const company = await GetCompanyByFleetId(fleetId, on)
  return company && orNull(await GetFleetVehiclesByCompany(company.id, typed, searchByVrm, on))
}
