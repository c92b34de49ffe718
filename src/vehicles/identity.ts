import { sql, type SqlBool } from 'kysely'
import { decodeText, encodeText, isSet, type Id } from '@/database/text'
import {
  CheckIfVehicleExists_ByRegOrFleetNumber,
  GetKorvelVehicleByRegOrFleetNumber,
  type KorvelVehicleRecord,
} from '@/server/vehicles'

// Vehicles with the same registration are the same vehicle. Only where none was entered does the fleet number decide.

/** Where no registration was entered, `vrm` holds the fleet number too. */
export interface VehicleNames {
  vrm: string | null
  fleetNumber: string | null
}

/** Names are compared without blanks and capitals. */
const plainName = (name: string | null | undefined) =>
  isSet(name) ? decodeText(name!).replace(/\s/g, '').toUpperCase() : ''

/** The condition of a query for vehicles with this name. */
export const hasName = (column: string, typed: string) =>
  sql<SqlBool>`replace(${sql.ref(column)}, ' ', '') = ${encodeText(plainName(typed))} collate nocase`

const hasOnlyFleetNumber = ({ vrm, fleetNumber }: VehicleNames) =>
  !isSet(vrm) || plainName(vrm) === plainName(fleetNumber)

export function isSameVehicle(
  entered: VehicleNames,
  record: Pick<KorvelVehicleRecord, 'vrm' | 'vehicleVRM' | 'fleetNumber'>,
): boolean {
  const registration = plainName(record.vrm) || plainName(record.vehicleVRM)
  const fleetNumber = plainName(record.fleetNumber)
  if (!hasOnlyFleetNumber(entered)) return (registration || fleetNumber) === plainName(entered.vrm)
  // The server can have made the vehicle with its only name as the registration.
  const name = fleetNumber || registration
  return name !== '' && name === plainName(entered.fleetNumber)
}

/** Gives the server's vehicle that is meant by the entry, or null. */
export async function findOnServer(entered: VehicleNames, fleetId: Id): Promise<KorvelVehicleRecord | null> {
  const name = isSet(entered.vrm) ? entered.vrm : entered.fleetNumber
  // Without a name the server would give any vehicle that has none either.
  if (!isSet(name)) return null
  const found = await CheckIfVehicleExists_ByRegOrFleetNumber(name!, fleetId)
  const isByFleetNumber = hasOnlyFleetNumber(entered)
  const ownName = isByFleetNumber ? found?.fleetNumber : found?.vrm || found?.vehicleVRM
  if (!found?.vehicleId || plainName(ownName) === plainName(name)) return found
  // The server looks for the name among registrations and fleet numbers alike, and gives one vehicle. That can hide the
  // one that is meant, so it is asked more exactly.
  const exact = await GetKorvelVehicleByRegOrFleetNumber(name!, 0, isByFleetNumber, fleetId)
  return [exact, found].find(record => record && isSameVehicle(entered, record)) ?? null
}
