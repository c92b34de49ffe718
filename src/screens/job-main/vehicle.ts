import { alertFailure } from '@/database/log'
import type { Id } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { axlesOf } from '@/vehicles/axleConfig'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { setCurrentVehicle, type CurrentVehicle } from '@/vehicles/current'
import { placeholder } from '@/vehicles/placeholder'
import { vehicleOf } from '@/vehicles/record'
import { CalculateWheelPositions } from '@/vehicles/wheelPositions'

async function readVehicle(vehicleId: string): Promise<CurrentVehicle | null> {
  try {
    const row = await GetVehicleDetailsById(vehicleId)
    return row && (await vehicleOf(row))
  } catch (error) {
    throw alertFailure('Failed to read vehicle details!', error)
  }
}

/**
 * Makes the job's vehicle the current one, with the job's own axles where it has some. Gives null where the device does
 * not have the vehicle.
 */
export async function FindVehicleDetails(vehicleId: Id, jobAxleConfig: string | null): Promise<CurrentVehicle | null> {
  const id = String(vehicleId)
  const current = currentJob().vehicle
  // Jobs without a vehicle share the placeholder: the current one can still show another job's registration.
  const isCurrent = current && String(current.vehicleId) === id && id !== placeholder
  const vehicle = isCurrent ? current : await readVehicle(id)
  if (!vehicle) return null
  if (jobAxleConfig) {
    const axles = axlesOf(jobAxleConfig)
    Object.assign(vehicle, { axles, wheelPositions: await CalculateWheelPositions(axles) })
  }
  setCurrentVehicle(vehicle)
  return vehicle
}
