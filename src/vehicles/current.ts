import { session } from '@/device/stores'
import { latestId } from '@/database/presentIds'
import type { Flag } from '@/database/schema/columns'
import type { VehicleAxle } from './axleConfig'

/** What the screens of a job know of its vehicle. The texts are decoded, so encode them again before you store them. */
export interface CurrentVehicle {
  /** The server's id or a temporary one. */
  vehicleId: string
  vrm: string | null
  make: string | null
  fleetId: number | null
  fleetNumber: string | null
  isTrailer?: Flag | null
  /** From front to back. */
  axles: VehicleAxle[]
  /** In the order in which the fitter goes through the wheels. */
  wheelPositions: string[]
  /** The vehicle's description of its axles. A change of vehicle copies it to the job. */
  osvAxleConfig?: string | null
  /** The location at which an audit has found the vehicle. */
  locationid?: string | number | null
}

/** Gives the registration and the fleet number, without an empty one and without a repetition. */
export const plateOf = ({ vrm, fleetNumber }: Pick<CurrentVehicle, 'vrm' | 'fleetNumber'>) => [
  ...new Set([vrm, fleetNumber].filter((name): name is string => Boolean(name?.trim()))),
]

type Key = 'vehicledata' | 'chosenVehicleDetails'

const read = (key: Key) => JSON.parse(session.get(key) ?? 'null') as CurrentVehicle | null

function write(key: Key, vehicle: CurrentVehicle | null) {
  if (vehicle) session.set(key, JSON.stringify({ ...vehicle, vehicleId: latestId(vehicle.vehicleId) }))
  else session.remove(key)
}

/**
 * The vehicle of the current job. An upload can change its id at any moment, so read it where you need it and keep no
 * copy.
 */
export const currentVehicle = () => read('vehicledata')
export const setCurrentVehicle = (vehicle: CurrentVehicle | null) => write('vehicledata', vehicle)

/** The vehicle that the fitter has chosen for the job but not accepted yet. */
export const chosenVehicle = () => read('chosenVehicleDetails')
export const setChosenVehicle = (vehicle: CurrentVehicle | null) => write('chosenVehicleDetails', vehicle)

/** The server has given a vehicle its own id: both of the above follow. */
export function renameVehicle(oldId: string, newId: string) {
  for (const key of ['vehicledata', 'chosenVehicleDetails'] as const) {
    const vehicle = read(key)
    if (vehicle?.vehicleId === oldId) write(key, { ...vehicle, vehicleId: newId })
  }
}
