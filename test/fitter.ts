import { session } from '@/device/stores'
import type { CompanySettings } from '@/server/companySettings'
import { setCurrentVehicle, type CurrentVehicle } from '@/vehicles/current'

export const liveStock = { CompanyHasLiveStock: true, LocationHasLiveStock: true }

/** What the fitter's company has chosen, as the sign-in leaves it. */
export const setCompany = (settings: CompanySettings) => session.set('KorvelCompanySettings', JSON.stringify(settings))

/** The vehicle of the job in hand: that of `workedJob` where a test names no other. */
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
