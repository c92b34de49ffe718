import { sql } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { failure, timedFailure } from '@/database/log'
import { allDecoded, orNull } from '@/database/query'
import type { Id } from '@/database/text'
import { GetCompanyByFleetId } from '@/reference/fleets'
import { hasName } from './identity'
import { placeholder } from './placeholder'

/** Vehicles with exactly this registration or fleet number. Those that the server does not know yet come last. */
const selectByName = (typed: string, searchByVrm: boolean, on: Queries) =>
  on
    .selectFrom('cache_vehicledata as vehicle')
    .where(hasName(searchByVrm ? 'vehicle.vrm' : 'vehicle.fleetnumber', typed))
    .where('vehicle.id', '!=', placeholder)
    .orderBy(sql`vehicle.id like 'T%'`)

/** Searches all fleets. Null where there is no such vehicle. */
export const GetVehicleByRegOrFleetCode = async (typed: string, searchByVrm: boolean, on: Queries = database) =>
  orNull(
    await allDecoded(
      selectByName(typed, searchByVrm, on).selectAll(),
      failure(
        'GetVehicleByRegOrFleetCode',
        `Failed to get vehicle record for ${searchByVrm ? 'VRM' : 'Fleet Code'} ${typed}`,
        205,
      ),
    ),
  )

/** Searches all fleets of the company. */
function GetFleetVehiclesByCompany(companyId: number, typed: string, searchByVrm: boolean, on: Queries = database) {
  const vehicles = selectByName(typed, searchByVrm, on)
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
