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

/** The vehicle of the job to be made, as the screen shows it. */
export interface ChosenVehicle {
  /** One that the device holds, or one that the fitter has entered: that is made with the job. */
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

/** Where the server knows such a vehicle of the fleet, it is that one. */
export async function chooseEntered(entry: VehicleEntry, fleet: Choice): Promise<ChosenVehicle> {
  const { vrm, fleetNumber } = entry
  return {
    is: (await CheckIfVehicleExists(entry, fleet.value, 'newjob')) ?? entry,
    fleetId: Number(fleet.value),
    fleetName: fleet.text,
    vrm,
    fleetNumber,
  }
}

async function storeEntered(entry: VehicleEntry, fleetId: number | null, tx: Queries) {
  const vehicle = { ...entry, vrm: entry.vrm || entry.fleetNumber, fleetId }
  const id = await enterVehicle(vehicle, tx)
  return { id, vrm: vehicle.vrm, fleetnumber: entry.fleetNumber, fleetid: fleetId, osvaxleconfig: null }
}

/** Its id can have changed since it was chosen. */
async function readHeld(vehicleId: string, tx: Queries) {
  const vehicle = await GetVehicleDetailsById(vehicleId, tx)
  if (!vehicle) throw new Reported(`The device no longer holds vehicle ${vehicleId}`)
  return vehicle
}

interface Start {
  jobTypeId: number
  location: string
  vehicle: ChosenVehicle
  /** Where the company has them. */
  vehicleType: Choice | null
  answers: RiskAnswers
}

/**
 * Makes the job, and its vehicle where that is new, and makes it the current one. Gives the screen on which it is
 * worked on.
 */
export async function ProcessStart({
  jobTypeId,
  location,
  vehicle: { is, fleetId },
  vehicleType,
  answers,
}: Start): Promise<ScreenName> {
  const vehicleTypeId = vehicleType && Number(vehicleType.value)
  const jobId = await transaction(async tx => {
    const vehicle = typeof is === 'string' ? await readHeld(is, tx) : await storeEntered(is, fleetId, tx)
    const vrm = vehicle.vrm ?? ''
    return CreateNewJob(
      {
        jobTypeId,
        location,
        fleetId: wholeNumber(vehicle.fleetid),
        vehicleId: vehicle.id,
        startedDate: Date.now(),
        // The server gets a name in any case, the job has what its vehicle has.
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
