import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { database, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, timedFailure } from '@/database/log'
import { allDecoded, orNull } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { GetCompanyByFleetId } from '@/reference/fleets'
import type { TabletVehicleRecord } from './cache'
import { hasName } from './identity'

/** By the whole registration or fleet number. What stands for "no vehicle" is not found; what only the device knows comes last. */
const named = (typed: string, searchByVrm: boolean, on: Queries) =>
  on
    .selectFrom('cache_vehicledata as vehicle')
    .where(hasName(searchByVrm ? 'vehicle.vrm' : 'vehicle.fleetnumber', typed))
    .where('vehicle.id', '!=', '0')
    .orderBy(sql`vehicle.id like 'T%'`)

const unread = (location: string, typed: string, searchByVrm: boolean) =>
  failure(location, `Failed to get vehicle record for ${searchByVrm ? 'VRM' : 'Fleet Code'} ${typed}`, 205)

/** In all fleets. Null where there is none. */
export const GetVehicleByRegOrFleetCode = async (typed: string, searchByVrm: boolean, on: Queries = database) =>
  orNull(
    await allDecoded(
      named(typed, searchByVrm, on).selectAll(),
      unread('GetVehicleByRegOrFleetCode', typed, searchByVrm),
    ),
  )

/** The only one in the fleet: of two with one name, neither is meant. */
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

/** In the fleets of the company, whoever the vehicle belongs to. */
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

/** In all fleets of the company that has this one. Null where there is none. */
export async function GetVehiclesForFleetAudit(
  fleetId: Id,
  typed: string,
  searchByVrm: boolean,
  on: Queries = database,
) {
  const company = await GetCompanyByFleetId(fleetId, on)
  return company && orNull(await GetFleetVehiclesByCompany(company.id, typed, searchByVrm, on))
}
