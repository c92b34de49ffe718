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
 * Makes the job's vehicle the current one; null where the device does not hold it. The job's own axles go before the
 * vehicle's.
 */
export async function FindVehicleDetails(vehicleId: Id, jobAxleConfig: string | null): Promise<CurrentVehicle | null> {
  const id = String(vehicleId)
  const held = currentJob().vehicle
  const vehicle = held && String(held.vehicleId) === id && id !== placeholder ? held : await readVehicle(id)
  if (!vehicle) return null
  if (jobAxleConfig) {
    const axles = axlesOf(jobAxleConfig)
    Object.assign(vehicle, { axles, wheelPositions: await CalculateWheelPositions(axles) })
  }
  setCurrentVehicle(vehicle)
  return vehicle
}
