import { axlesOf, type VehicleAxle } from './axleConfig'
import type { TabletVehicleRecord } from './cache'
import type { CurrentVehicle } from './current'

/** Makes what the screens of a job know of a vehicle. `positionsOf` gives its wheels in the fitter's order. */
export async function vehicleOf(
  row: TabletVehicleRecord,
  positionsOf: (axles: VehicleAxle[]) => string[] | Promise<string[]>,
): Promise<CurrentVehicle> {
  const axles = axlesOf(row.osvaxleconfig)
  return {
    vehicleId: row.id,
    vrm: row.vrm,
    make: row.make,
    fleetId: row.fleetid,
    fleetNumber: row.fleetnumber,
    isTrailer: row.istrailer,
    osvAxleConfig: row.osvaxleconfig,
    axles,
    wheelPositions: await positionsOf(axles),
  }
}
