import { session } from '@/device/stores'
import type { Flag } from '@/database/schema/columns'
import type { VehicleAxle } from './axleConfig'

/** What the screens of one job share of its vehicle. Its texts are decoded: what is stored of them is encoded again. */
export interface CurrentVehicle {
  /** The server's id, or the temporary one. */
  vehicleId: string
  vrm: string | null
  make: string | null
  fleetId: number | null
  fleetNumber: string | null
  isTrailer?: Flag | null
  /** From the front. */
  axles: VehicleAxle[]
  /** Of the same axles, in the order in which the screens go through them. */
  wheelPositions: string[]
  /** The text that the axles were made from, where it is the job's own or an audit's. */
  osvaxleconfig?: string | null
  /** The vehicle's own text, where a change of vehicle needs it. */
  osvAxleConfig?: string | null
  /** Where an audit has found the vehicle. */
  locationid?: string | number | null
}

type Key = 'vehicledata' | 'chosenVehicleDetails'

const read = (key: Key) => JSON.parse(session.get(key) ?? 'null') as CurrentVehicle | null

function write(key: Key, vehicle: CurrentVehicle | null) {
  if (vehicle) session.set(key, JSON.stringify(vehicle))
  else session.remove(key)
}

/** The vehicle of the current job. Its id may change at any moment: read it where it is used, and keep no copy. */
export const currentVehicle = () => read('vehicledata')
export const setCurrentVehicle = (vehicle: CurrentVehicle | null) => write('vehicledata', vehicle)

/** The one that the fitter is about to change the job's vehicle to. */
export const chosenVehicle = () => read('chosenVehicleDetails')
export const setChosenVehicle = (vehicle: CurrentVehicle | null) => write('chosenVehicleDetails', vehicle)

/** Where either has the old id, it goes on under the new one. */
export function renameVehicle(oldId: string, newId: string) {
  for (const key of ['vehicledata', 'chosenVehicleDetails'] as const) {
    const vehicle = read(key)
    if (vehicle?.vehicleId === oldId) write(key, { ...vehicle, vehicleId: newId })
  }
}
