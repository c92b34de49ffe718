/*
 * Generates the sample vehicles and translates their axle layouts between the forms that the
 * program uses. A layout is a text such as "2S;4D;", with the number of tyres, a type code and a
 * semicolon for each axle, from front to back. axlesOf takes it apart for the server's records and
 * for wheel names, and layoutOf and layoutWith build one from sent axles or from wheel names.
 */
import { Chance, times } from './chance.ts'
import { companies, fleets, locations, ownCompany } from './fleets.ts'

const makes = ['Norvane', 'Castell', 'Brammer', 'Otterline', 'Strand', 'Hulme']
/**
 * The code L has no name in axleTypes, so axlesOf gives that axle a null type.
 */
const layouts = ['2S;2D;', '2S;4D;', '2S;4D;4D;', '2S;2S;4D;4D;', '2S;4D;2L;']
const trailers = ['4T;4T;', '2T;2T;2T;', '4T;4T;4T;']
/**
 * layoutOf searches this table by name and takes the first match, so two codes must not share a
 * name.
 */
const axleTypes: Record<string, string> = {
  S: 'axle_steer',
  D: 'axle_drive',
  T: 'axle_trailer',
  F: 'axle_free_rolling',
  X: 'axle_spare',
  SD: 'axle_steer_drive',
  SL: 'axle_steer_lift',
  TL: 'axle_trailer_lift',
  TS: 'axle_trailer_steer',
}

const letter = (number: number) => String.fromCharCode(65 + (number % 26))
/**
 * The first, second and last letters spell the place in base 26, so no two places below 17,576
 * give the same text. Place 27 gives "BB37 HDA".
 */
const registration = (place: number) =>
  `${letter(place)}${letter(Math.floor(place / 26))}${String((place % 90) + 10)} ${letter(place * 7)}${letter(place * 3)}${letter(Math.floor(place / 676))}`

/**
 * The number of tyres is read from one character, so it must be a single digit. A null layout
 * gives no axles.
 */
export const axlesOf = (vehicleId: number, layout: string | null) =>
  (layout ?? '')
    .split(';')
    .filter(Boolean)
    .map((token, axleOrder) => ({
      axleConfigId: vehicleId * 10 + axleOrder,
      numTyres: Number(token[0]),
      axleOrder,
      axleType: axleTypes[token.slice(1)] ? { AxleTypeName: axleTypes[token.slice(1)]! } : null,
      vehicleId,
    }))

/** An axle as devices send it. */
export interface SentAxle {
  axleType: string
  axleOrder: number
  numTires: number
}

/**
 * Sorts a copy, since the caller's axles are read-only. An unknown type name leaves just the
 * number, as in "2;".
 */
export const layoutOf = (axles: readonly SentAxle[]) =>
  axles
    .toSorted((one, other) => one.axleOrder - other.axleOrder)
    .map(
      ({ axleType, numTires }) =>
        `${numTires}${Object.entries(axleTypes).find(([, name]) => name === axleType)?.[0] ?? ''};`,
    )
    .join('')

/** Gives the names of the wheels of a layout, such as "A1". */
export const wheelsOf = (layout: string) =>
  axlesOf(0, layout).flatMap(({ axleOrder, numTyres }) => times(numTyres, wheel => `${letter(axleOrder)}${wheel + 1}`))

/** Gives a layout that has the wheels named in the text. */
export function layoutWith(wheels: string) {
  const axles = [2]
  for (const [, axle, wheel] of wheels.matchAll(/\b([A-Z])([1-8])\b/g)) {
    const place = axle!.charCodeAt(0) - 65
    // Rounds up to an even number of tyres, so B3 makes an axle of four.
    axles[place] = Math.max(axles[place] ?? 2, Number(wheel) + (Number(wheel) % 2))
  }
  // Array.from also visits the gaps, which map would skip. "C3" alone gives "2S;2D;4D;".
  return Array.from(axles, (tyres = 2, place) => `${tyres}${place ? 'D' : 'S'};`).join('')
}

/** Gives the company that owns the vehicles of a fleet. */
export function ownerOf(fleetId: number) {
  const CompanyId = fleets.find(({ FleetId }) => FleetId === fleetId)?.CompanyId ?? ownCompany.CompanyId
  return { CompanyId, CompanyName: companies.find(({ companyId }) => companyId === CompanyId)!.companyName }
}

/** Makes the vehicles as the download of all vehicles lists them. `vehicleRecord` makes the server's other form. */
export function sampleVehicles(count: number) {
  const chance = new Chance(37)
  return times(count, place => {
    // The owner comes from this fleet even where the vehicle's own FleetId is set to null.
    const { FleetId } = fleets[place % fleets.length]!
    // Most vehicles stand in one of the two yards of their fleet, and some in a yard of the next fleet.
    const yard = (place % fleets.length) * 2 + (place % 11 === 10 ? 2 : Math.floor(place / fleets.length) % 2)
    const IsTrailer = chance.in(0.25)
    return {
      VehicleId: 10_000 + place,
      RegistrationNumber: registration(place),
      Make: chance.of(makes),
      FleetId: place % 200 === 199 ? null : FleetId,
      ...ownerOf(FleetId),
      FleetNumber: chance.in(0.8) ? `F${place + 1}` : null,
      IsTrailer,
      OsvAxleConfig: place % 12 === 11 ? null : chance.of(IsTrailer ? trailers : layouts),
      LocationId: place % 17 === 16 ? null : locations[yard % locations.length]!.FleetLocationId,
      LastInspectedDate: chance.in(0.7) ? `2026-0${chance.below(9) + 1}-1${chance.below(9)}T10:00:00` : null,
    }
  })
}

export type SampleVehicle = ReturnType<typeof sampleVehicles>[number]

export const vehicleRecord = (vehicle: SampleVehicle) => ({
  vehicleId: vehicle.VehicleId,
  vrm: vehicle.RegistrationNumber,
  make: vehicle.Make,
  fleetId: vehicle.FleetId,
  companyId: vehicle.CompanyId,
  companyName: vehicle.CompanyName,
  fleetNumber: vehicle.FleetNumber,
  isTrailer: vehicle.IsTrailer,
  locationId: vehicle.LocationId,
  lastInspected: vehicle.LastInspectedDate,
  OsvAxleConfig: vehicle.OsvAxleConfig,
  axles: axlesOf(vehicle.VehicleId, vehicle.OsvAxleConfig),
})
