import { sql, type SqlBool } from 'kysely'
import { decodeText, encodeText, isSet, type Id } from '@/database/text'
import {
  CheckIfVehicleExists_ByRegOrFleetNumber,
  GetKorvelVehicleByRegOrFleetNumber,
  type KorvelVehicleRecord,
} from '@/server/vehicles'

// Two vehicles are one where their registrations are the same. Only one that was entered without a registration goes by its fleet number.

/** A vehicle that was entered without a registration has its fleet number in both places. */
export interface VehicleNames {
  vrm: string | null
  fleetNumber: string | null
}

/** Blanks and capitals make no difference. */
const plainName = (name: string | null | undefined) =>
  isSet(name) ? decodeText(name!).replace(/\s/g, '').toUpperCase() : ''

/** For the `where` of a search. */
export const hasName = (column: string, typed: string) =>
  sql<SqlBool>`replace(upper(${sql.ref(column)}), ' ', '') = ${encodeText(plainName(typed))}`

const hasOnlyFleetNumber = ({ vrm, fleetNumber }: VehicleNames) =>
  !isSet(vrm) || plainName(vrm) === plainName(fleetNumber)

export function isSameVehicle(
  entered: VehicleNames,
  record: Pick<KorvelVehicleRecord, 'vrm' | 'vehicleVRM' | 'fleetNumber'>,
): boolean {
  const fleetNumber = plainName(record.fleetNumber)
  if (hasOnlyFleetNumber(entered)) return fleetNumber !== '' && fleetNumber === plainName(entered.fleetNumber)
  const registration = plainName(record.vrm) || plainName(record.vehicleVRM) || fleetNumber
  return registration === plainName(entered.vrm)
}

/** The server's vehicle of that name in the fleet; null where it has none. */
export async function findOnServer(entered: VehicleNames, fleetId: Id): Promise<KorvelVehicleRecord | null> {
  const name = isSet(entered.vrm) ? entered.vrm : entered.fleetNumber
  // Any other without a name would do.
  if (!isSet(name)) return null
  const found = await CheckIfVehicleExists_ByRegOrFleetNumber(name!, fleetId)
  if (!found?.vehicleId || isSameVehicle(entered, found)) return found
  // The answer was for either name: it can hide the vehicle that is meant.
  const exact = await GetKorvelVehicleByRegOrFleetNumber(name!, 0, hasOnlyFleetNumber(entered), fleetId)
  return exact && isSameVehicle(entered, exact) ? exact : null
}
