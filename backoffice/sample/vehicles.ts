import { Chance, times } from './chance.ts'
import { companies, fleets, locations } from './fleets.ts'

const makes = ['Norvane', 'Castell', 'Brammer', 'Otterline', 'Strand', 'Hulme']
const layouts = ['2S;2D;', '2S;4D;', '2S;4D;4D;', '2S;2S;4D;4D;', '2S;4D;2L;', null]
const trailers = ['4T;4T;', '2T;2T;2T;', '4T;4T;4T;']
const axleTypes: Record<string, string> = { S: 'axle_steer', D: 'axle_drive', T: 'axle_trailer', F: 'axle_free_rolling' }

const letter = (number: number) => String.fromCharCode(65 + (number % 26))
const registration = (place: number) =>
  `${letter(place)}${letter(Math.floor(place / 26))}${String(place % 90 + 10)} ${letter(place * 7)}${letter(place * 3)}${letter(Math.floor(place / 676))}`

export const axlesOf = (vehicleId: number, layout: string | null) =>
  (layout ?? '').split(';').filter(Boolean).map((token, axleOrder) => ({
    axleConfigId: vehicleId * 10 + axleOrder,
    numTyres: Number(token[0]),
    axleOrder,
    axleType: axleTypes[token[1]!] ? { AxleTypeName: axleTypes[token[1]!]! } : null,
    vehicleId,
  }))

/** As the chunks list them; the server's other answers are made from these. */
export function sampleVehicles(count: number) {
  const chance = new Chance(37)
  return times(count, place => {
    const fleet = fleets[place % fleets.length]!
    const IsTrailer = chance.in(0.25)
    return {
      VehicleId: 10_000 + place,
      RegistrationNumber: registration(place),
      Make: chance.of(makes),
      FleetId: place % 200 === 199 ? null : fleet.FleetId,
      CompanyId: fleet.CompanyId,
      CompanyName: companies.find(({ companyId }) => companyId === fleet.CompanyId)!.companyName,
      FleetNumber: chance.in(0.8) ? `F${place + 1}` : null,
      IsTrailer,
      OsvAxleConfig: chance.of(IsTrailer ? trailers : layouts),
      LocationId: locations[(place % fleets.length) * 2 + (place % 2)]!.FleetLocationId,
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
