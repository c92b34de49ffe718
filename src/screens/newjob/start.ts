import type { ScreenName } from '@/device/page'
import { transaction, type Queries } from '@/database/connection'
import { Reported } from '@/database/log'
import type { Choice } from '@/database/query'
import { requiredText } from '@/database/rows'
import { isSet, wholeNumber } from '@/database/text'
import { CreateNewJob } from '@/jobs/newJob'
import { openJob } from '@/jobs/currentJob'
import type { RiskAnswers } from '@/jobs/riskAssessment'
import { enterVehicle } from '@/upload/newVehicles'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import type { FoundVehicle } from '@/vehicles/contracts'
import { CheckIfVehicleExists, type VehicleEntry } from '@/vehicles/entry'
import { setCurrentVehicleType } from '@/vehicles/type'

/**
 * The vehicle that the fitter has chosen for the new job. It is stored as a draft, so its properties must keep their
 * names.
 */
export interface ChosenVehicle {
  /** The id of a vehicle that the device has, or a new vehicle that is to be made with the job. */
  is: string | VehicleEntry
  fleetId: number | null
  fleetName: string
  vrm: string | null
  fleetNumber: string | null
}

export const chooseFound = ({ id, fleetid, fullfleetname, vrm, fleetnumber }: FoundVehicle): ChosenVehicle => ({
  is: id,
  fleetId: wholeNumber(fleetid),
  fleetName: fullfleetname,
  vrm,
  fleetNumber: fleetnumber,
})

/** If the fleet already has such a vehicle on the server, that one is chosen instead of a new one. */
export async function chooseEntered(entry: VehicleEntry, fleet: Choice): Promise<ChosenVehicle> {
  const { vrm, fleetNumber } = entry
  const existingId = await CheckIfVehicleExists(entry, fleet.value, 'newjob')
  return {
    is: existingId ?? entry,
    fleetId: Number(fleet.value),
    fleetName: fleet.text,
    vrm,
    fleetNumber,
  }
}

async function storeNewVehicle(entry: VehicleEntry, fleetId: number | null, tx: Queries) {
  const vehicle = { ...entry, vrm: entry.vrm || entry.fleetNumber, fleetId }
  const id = await enterVehicle(vehicle, tx)
  return { id, vrm: vehicle.vrm, fleetnumber: entry.fleetNumber, fleetid: fleetId, osvaxleconfig: null }
}

/** The vehicle is read again, since its id can have changed after it was chosen. */
async function readVehicle(vehicleId: string, tx: Queries) {
  const vehicle = await GetVehicleDetailsById(vehicleId, tx)
  if (!vehicle) throw new Reported(`The device no longer holds vehicle ${vehicleId}`)
  return vehicle
}

interface Start {
  jobTypeId: number
  location: string
  vehicle: ChosenVehicle
  /** Null if the company has no vehicle types. */
  vehicleType: Choice | null
  answers: RiskAnswers
}

/** Makes the job, with its vehicle if that is new, and opens it as the current one. Gives the screen for its work. */
export async function ProcessStart({
  jobTypeId,
  location,
  vehicle: { is: idOrEntry, fleetId },
  vehicleType,
  answers,
}: Start): Promise<ScreenName> {
  const vehicleTypeId = vehicleType && Number(vehicleType.value)
  const jobId = await transaction(async tx => {
    const vehicle =
      typeof idOrEntry === 'string' ? await readVehicle(idOrEntry, tx) : await storeNewVehicle(idOrEntry, fleetId, tx)
    const vrm = vehicle.vrm ?? ''
    return CreateNewJob(
      {
        jobTypeId,
        location,
        fleetId: wholeNumber(vehicle.fleetid),
        vehicleId: vehicle.id,
        startedDate: Date.now(),
        // The server gets the fleet number if there is no registration. The job's own row keeps the vehicle's value.
        vrm: isSet(vrm) ? vrm : vehicle.fleetnumber,
      },
      answers,
      { vehiclevrm: requiredText(vrm), drivername: '', vehicleTypeId, osvaxleconfig: vehicle.osvaxleconfig },
      tx,
    )
  })
  setCurrentVehicleType(vehicleType && { vehicleTypeId: vehicleTypeId!, vehicleTypeName: vehicleType.text })
  return openJob(jobId, jobTypeId)
}
