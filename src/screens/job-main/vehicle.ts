import { database } from '@/database/connection'
import { failure, told } from '@/database/log'
import { run } from '@/database/query'
import { encodeText, type Id } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { axlesOf } from '@/vehicles/axleConfig'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { setCurrentVehicle, type CurrentVehicle } from '@/vehicles/current'
import { vehicleOf } from '@/vehicles/record'
import { CalculateWheelPositions } from '@/vehicles/wheelPositions'

/** What the jobs without a vehicle have in its place. */
const placeholder = '0'

/** A job without a vehicle is worked on the one that all such jobs share: it takes this job's registration and fleet. */
export async function ZeroVehicleIdCheck(vehicleId: Id, vrm: string | null, fleetid: Id) {
  if (String(vehicleId) !== placeholder) return
  const name = vrm === null ? null : encodeText(vrm)
  const known = { vrm: name, fleetid: fleetid as number | null, fleetnumber: name }
  await run(database.insertInto('cache_vehicledata').values({ id: placeholder, ...known }).onConflict(row => row.column('id').doUpdateSet(known)),
    failure('ZeroVehicleIdCheck', 'Failed to store the vehicle of a job without one', 201, 'job-main'))
}

async function readVehicle(vehicleId: string): Promise<CurrentVehicle | null> {
  try {
    const row = await GetVehicleDetailsById(vehicleId)
    return row && await vehicleOf(row, CalculateWheelPositions)
  } catch (error) {
    throw told('Failed to read vehicle details!', error)
  }
}

/** Makes the job's vehicle the current one; null where the device does not hold it. The job's own axles go before the vehicle's. */
export async function FindVehicleDetails(vehicleId: Id, jobAxleConfig: string | null): Promise<CurrentVehicle | null> {
  const id = String(vehicleId)
  const held = currentJob().vehicle
  const vehicle = held && String(held.vehicleId) === id && id !== placeholder ? held : await readVehicle(id)
  if (!vehicle) return null
  if (jobAxleConfig) {
    const axles = axlesOf(jobAxleConfig)
    Object.assign(vehicle, { osvaxleconfig: jobAxleConfig, axles, wheelPositions: await CalculateWheelPositions(axles) })
  }
  setCurrentVehicle(vehicle)
  return vehicle
}
