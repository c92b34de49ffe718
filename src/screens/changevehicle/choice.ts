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
  /** Without them there is no diagram. */
  axles?: VehicleAxle[]
}

type Show = (vehicle: ShownVehicle | null) => void

/** Makes it the chosen vehicle. Null where the device does not hold it. */
export async function GetVehicleDataForSelected(vehicleId: string): Promise<CurrentVehicle | null> {
  const row = await GetVehicleDetailsById(vehicleId)
  const vehicle = row && (await vehicleOf(row))
  if (vehicle) setChosenVehicle(vehicle)
  return vehicle
}

/**
 * Of a page that has ended. One that was still being made, or has got the server's id since, is found in the search.
 */
export const choiceThatStands = async (shown: ShownVehicle): Promise<ShownVehicle | null> =>
  shown.vehicleId && (await GetVehicleDataForSelected(shown.vehicleId)) ? shown : null

/** It takes the place of an earlier choice, whether or not it can be read. */
export async function SelectCompanyVehicle({ id, vrm, fleetnumber, fullfleetname }: FoundVehicle, show: Show) {
  setChosenVehicle(null)
  const named = { vehicleId: id, vrm, fleetNumber: fleetnumber, fleetName: fullfleetname }
  show(named)
  const vehicle = await GetVehicleDataForSelected(id)
  if (vehicle) show({ ...named, axles: vehicle.axles })
}

export interface Entered {
  entry: VehicleEntry
  /** The id of the vehicle that the fleet has already. */
  known: string | null
}

interface Entering {
  fleetId: number | null
  fleetName: string
  show: Show
  /** Tells the fitter that there is no new vehicle. */
  refuse: () => Promise<void>
  isLeft: () => boolean
}

/**
 * A known vehicle is only named; it is read when the change is accepted. Whoever leaves meanwhile finds the new one in
 * the search.
 */
export async function chooseEntered({ entry, known }: Entered, { fleetId, fleetName, show, refuse, isLeft }: Entering) {
  const { vrm, fleetNumber } = entry
  setChosenVehicle(null)
  const named = { vehicleId: known, vrm, fleetNumber, fleetName, isNew: !known }
  show(named)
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
    return refuse()
  }
  if (isLeft()) throw new ScreenLeft()
  show({ ...named, vehicleId })
  await GetVehicleDataForSelected(vehicleId)
}
