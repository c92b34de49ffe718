import { localDateTimeText } from '@/device/clock'
import { isOver, ScreenLeft } from '@/components/actions'
import { logFailure } from '@/database/log'
import { CheckConnectionToServer } from '@/server/connection'
import { createVehicle } from '@/upload/newVehicles'
import type { VehicleAxle } from '@/vehicles/axleConfig'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import type { FoundVehicle } from '@/vehicles/contracts'
import { setChosenVehicle, type CurrentVehicle } from '@/vehicles/current'
import type { VehicleEntry } from '@/vehicles/entry'
import { vehicleOf } from '@/vehicles/record'

/** A vehicle as the screen shows it. */
export interface ShownVehicle {
  vehicleId: string | null
  vrm: string | null
  fleetNumber: string | null
  fleetName: string
  isNew?: boolean
  /** Left out while they are not known: the card then shows no diagram. */
  axles?: VehicleAxle[]
}

type Show = (vehicle: ShownVehicle | null) => void

/** Reads the vehicle and makes it the chosen one. Gives null where the device does not have it. */
export async function GetVehicleDataForSelected(vehicleId: string): Promise<CurrentVehicle | null> {
  const row = await GetVehicleDetailsById(vehicleId)
  const vehicle = row && (await vehicleOf(row))
  if (vehicle) setChosenVehicle(vehicle)
  return vehicle
}

/**
 * Takes up the choice of a page that was closed. Gives null for a vehicle that was still being made. The fitter finds it
 * in the search.
 */
export const restoreChoice = async (shown: ShownVehicle): Promise<ShownVehicle | null> =>
  shown.vehicleId && (await GetVehicleDataForSelected(shown.vehicleId)) ? shown : null

/** Shows the vehicle and makes it the chosen one. An earlier choice is gone even if this one can't be read. */
export async function SelectCompanyVehicle({ id, vrm, fleetnumber, fullfleetname }: FoundVehicle, show: Show) {
  setChosenVehicle(null)
  const shown = { vehicleId: id, vrm, fleetNumber: fleetnumber, fleetName: fullfleetname }
  show(shown)
  const vehicle = await GetVehicleDataForSelected(id)
  if (vehicle) show({ ...shown, axles: vehicle.axles })
}

export interface Entered {
  entry: VehicleEntry
  /** The id of the vehicle if the fleet has it already, otherwise null. */
  known: string | null
}

interface Entering {
  fleetId: number | null
  fleetName: string
  show: Show
  /** Tells the fitter that the vehicle was not made. */
  tellNotCreated: () => Promise<void>
  isLeft: () => boolean
}

/**
 * Shows the vehicle that the fitter has entered, and makes it where it is new. One that the fleet has already is read
 * only when the change is accepted. If the fitter leaves while the vehicle is being made, he finds it in the search.
 */
export async function chooseEntered(
  { entry, known }: Entered,
  { fleetId, fleetName, show, tellNotCreated, isLeft }: Entering,
) {
  const { vrm, fleetNumber } = entry
  setChosenVehicle(null)
  const shown = { vehicleId: known, vrm, fleetNumber, fleetName, isNew: !known }
  show(shown)
  if (known) return
  let vehicleId: string
  try {
    const isServerThere = (await CheckConnectionToServer()).quality === 'ok'
    vehicleId = await createVehicle({ ...entry, vrm: vrm || fleetNumber, fleetId }, isServerThere)
  } catch (error) {
    show(null)
    if (isOver(error)) throw error
    const description = 'Failed to lookup/create new vehicle'
    logFailure(error, {
      file: 'changevehicle',
      location: 'button_newvehicle_add on click',
      description,
      code: 100,
      details: fault =>
        `Time Stamp = ${localDateTimeText()}|\nError occured: ${description}\n${(fault as Error).stack}`,
    })
    return tellNotCreated()
  }
  if (isLeft()) throw new ScreenLeft()
  show({ ...shown, vehicleId })
  await GetVehicleDataForSelected(vehicleId)
}
