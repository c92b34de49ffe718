/*
 * Turns a stored vehicle row into the object that a job's screens use, with axles read from its
 * layout text and wheel positions worked out from those axles.
 */
import { database, type Queries } from '@/database/connection'
import { axlesOf } from './axleConfig'
import type { TabletVehicleRecord } from './cache'
import type { CurrentVehicle } from './current'
import { CalculateWheelPositions } from './wheelPositions'

/** Makes what the screens of a job know of a vehicle. */
export async function vehicleOf(row: TabletVehicleRecord, on: Queries = database): Promise<CurrentVehicle> {
  const axles = axlesOf(row.osvaxleconfig)
  // The positions follow the order setting at this moment; changing it later does not alter an
  // object already made.
  return {
    vehicleId: row.id,
    vrm: row.vrm,
    make: row.make,
    fleetId: row.fleetid,
    fleetNumber: row.fleetnumber,
    isTrailer: row.istrailer,
    osvAxleConfig: row.osvaxleconfig,
    axles,
    wheelPositions: await CalculateWheelPositions(axles, on),
  }
}
