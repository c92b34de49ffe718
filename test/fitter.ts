import { session } from '@/device/stores'
import type { CompanySettings } from '@/server/companySettings'
import { setCurrentVehicle, type CurrentVehicle } from '@/vehicles/current'

export const liveStock = { CompanyHasLiveStock: true, LocationHasLiveStock: true }

/** Stores the settings of the fitter's company where the sign-in stores them. */
export const setCompany = (settings: CompanySettings) => session.set('KorvelCompanySettings', JSON.stringify(settings))

/** Sets the vehicle of the current job. What the test does not give is as in `workedJob`. */
export const setVehicle = (vehicle: Partial<CurrentVehicle>) =>
  setCurrentVehicle({
    vehicleId: '3001',
    vrm: null,
    make: null,
    fleetId: 4,
    fleetNumber: null,
    axles: [],
    wheelPositions: [],
    ...vehicle,
  })
