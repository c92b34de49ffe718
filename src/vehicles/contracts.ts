import { session } from '@/device/stores'
import { wholeNumber, type Id } from '@/database/text'
import { GetAllCompanyDetails, GetFleetName_ForFleetId_Recursively } from '@/reference/fleets'
import type { TabletVehicleRecord } from './cache'
import { GetVehicleByRegOrFleetCode } from './search'

/** A vehicle with the names of its fleet and company, by which the fitter tells it from others. */
export type FoundVehicle = TabletVehicleRecord & {
  fullfleetname: string
  KorvelFleetName?: string
  /** Missing where the device does not know the company. */
  companyDataName?: string | null
}

export async function MatchCompanyNamesToVehicles(vehicles: TabletVehicleRecord[]): Promise<FoundVehicle[]> {
  const companies = await GetAllCompanyDetails()
  const companyNames = new Map<number | null, string | null>(companies?.map(({ id, name }) => [id, name]))
  return (await GetFleetName_ForFleetId_Recursively(vehicles)).map(vehicle => {
    const companyDataName = companyNames.get(vehicle.companyid)
    return { ...vehicle, companyDataName, companyname: vehicle.companyname || (companyDataName ?? null) }
  })
}

export const isOwnCompany = (companyId: Id) =>
  wholeNumber(companyId) !== null && wholeNumber(companyId) === wholeNumber(session.get('usercompanyid'))

/** The result of a search. The fitter says which of the vehicles he means. */
export interface Found {
  vehicles: FoundVehicle[]
  /** Vehicles of that name exist, but not in the fleet that was searched. */
  elsewhere?: boolean
}

/** The state of the search dialog. */
export interface VehicleSearch {
  typed: string
  /** Otherwise it searches by registration. */
  byFleetNumber: boolean
  found: Found | null
}

export const emptySearch = (): VehicleSearch => ({ typed: '', byFleetNumber: false, found: null })

/** Finds vehicles of any fleet. */
export async function findAnywhere(typed: string, byRegistration: boolean): Promise<Found> {
  const vehicles = await GetVehicleByRegOrFleetCode(typed, byRegistration)
  return { vehicles: vehicles ? await MatchCompanyNamesToVehicles(vehicles) : [] }
}

export async function findInFleet(typed: string, byRegistration: boolean, fleetId: Id): Promise<Found> {
  const vehiclesOfThatName = (await GetVehicleByRegOrFleetCode(typed, byRegistration)) ?? []
  const vehicles = vehiclesOfThatName.filter(({ fleetid }) => wholeNumber(fleetid) === wholeNumber(fleetId))
  return vehicles.length
    ? { vehicles: await MatchCompanyNamesToVehicles(vehicles) }
    : { vehicles: [], elsewhere: vehiclesOfThatName.length > 0 }
}
