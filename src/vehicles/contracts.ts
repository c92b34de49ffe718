import { session } from '@/device/stores'
import { wholeNumber, type Id } from '@/database/text'
import { GetAllCompanyDetails, GetFleetName_ForFleetId_Recursively } from '@/reference/fleets'
import type { TabletVehicleRecord } from './cache'
import { GetVehicleByRegOrFleetCode } from './search'

/** A vehicle with the names by which the fitter tells whose it is. */
export type FoundVehicle = TabletVehicleRecord & {
  fullfleetname: string
  KorvelFleetName?: string
  /** Where the device holds the company. */
  companyDataName?: string | null
}

export async function MatchCompanyNamesToVehicles(vehicles: TabletVehicleRecord[]): Promise<FoundVehicle[]> {
  const names = new Map<number | null, string | null>((await GetAllCompanyDetails())?.map(({ id, name }) => [id, name]))
  return (await GetFleetName_ForFleetId_Recursively(vehicles)).map(vehicle => {
    const companyDataName = names.get(vehicle.companyid)
    return { ...vehicle, companyDataName, companyname: vehicle.companyname || (companyDataName ?? null) }
  })
}

export const isOwnCompany = (companyId: Id) =>
  wholeNumber(companyId) !== null && wholeNumber(companyId) === wholeNumber(session.get('usercompanyid'))

/** What a search has brought; the fitter says which of the vehicles it is. */
export interface Found {
  vehicles: FoundVehicle[]
  /** There are some, but none in the fleet that was meant. */
  elsewhere?: boolean
}

/** What the fitter has typed, and what came of it. */
export interface VehicleSearch {
  typed: string
  /** Else by registration. */
  byFleetNumber: boolean
  found: Found | null
}

export const emptySearch = (): VehicleSearch => ({ typed: '', byFleetNumber: false, found: null })

/** Whoever has it. */
export async function findAnywhere(typed: string, byRegistration: boolean): Promise<Found> {
  const vehicles = await GetVehicleByRegOrFleetCode(typed, byRegistration)
  return { vehicles: vehicles ? await MatchCompanyNamesToVehicles(vehicles) : [] }
}

export async function findInFleet(typed: string, byRegistration: boolean, fleetId: Id): Promise<Found> {
  const named = (await GetVehicleByRegOrFleetCode(typed, byRegistration)) ?? []
  const vehicles = named.filter(({ fleetid }) => wholeNumber(fleetid) === wholeNumber(fleetId))
  return vehicles.length
    ? { vehicles: await MatchCompanyNamesToVehicles(vehicles) }
    : { vehicles: [], elsewhere: named.length > 0 }
}
