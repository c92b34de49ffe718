/*
 * Builds the customers of the sample data: fleets, two yards for each, and policies with their
 * links to fleets. Most special cases come from remainders of the place, so they fall on the same
 * entries whatever the generator draws. The yards and policies refer to fleets by id, so the
 * fleets must be made first.
 */
import { Chance, times } from './chance.ts'

const chance = new Chance(23)

export const ownCompany = { CompanyId: 3, CompanyName: 'Harrow Tyre Services' }
export const companies = [
  { companyId: ownCompany.CompanyId, companyName: ownCompany.CompanyName },
  { companyId: 4, companyName: 'Penmoor Fleet Care' },
  { companyId: 5, companyName: "Dunley's Haulage" },
  { companyId: 6, companyName: 'Westmark Logistics' },
]

const places = [
  'Ardenham',
  'Belcombe',
  'Corley',
  'Dunmere',
  'Elmstow',
  'Fenwick Vale',
  'Garrow',
  'Hestleigh',
  'Ivybank',
  'Kelsford',
]
const trades = ['Haulage', 'Logistics', 'Coaches', 'Groundworks', 'Foods', 'Aggregates', 'Waste', 'Couriers']

/**
 * Place 3 gives fleet 103, "Dunmere's" with a drawn trade, the code "DU4" and company 6. Places
 * 12, 25 and 38 are on stop.
 */
export const fleets = times(40, place => ({
  FleetId: 100 + place,
  FleetName: `${places[place % places.length]}${place % 7 === 3 ? "'s" : ''} ${chance.of(trades)}`,
  FleetCode: place % 9 === 8 ? null : `${places[place % places.length]!.slice(0, 2).toUpperCase()}${place + 1}`,
  CompanyId: companies[place % companies.length]!.companyId,
  Active: true,
  OnStop: place % 13 === 12,
  CreateFollowUpJobs: place % 11 !== 10,
  ThirdPartyFleetId: chance.in(0.5) ? 7000 + place : null,
  VehicleCreationAllowed: place % 17 !== 16,
}))

/**
 * Fleet place 3 gets the yards 7 and 8. The yards made from places 9, 19, 29 and 39 have no fleet,
 * so `sampleJobs` passes over vehicles that stand there.
 */
export const locations = fleets.flatMap((fleet, place) =>
  times(2, again => ({
    FleetLocationId: place * 2 + again + 1,
    Address1: `${chance.below(90) + 1} ${chance.of(['Mill Lane', 'Dock Road', 'Station Yard', 'Forge Way'])}`,
    Address2: chance.in(0.3) ? 'Unit 4' : null,
    City: places[(place + again) % places.length]!,
    CompanyId: fleet.CompanyId,
    CountryId: 1,
    CountryName: 'Westland',
    County: chance.in(0.5) ? 'Northshire' : null,
    CreatedBy: 1,
    CreatedDate: '2024-03-04T09:30:00',
    LocationName: `${fleet.FleetName} ${again ? 'South' : 'Main'} Yard`,
    Postcode: `BN${place + 1} ${again + 1}AA`,
    TelephoneNumber: `01632 960${String(place * 2 + again).padStart(3, '0')}`,
    FleetId: place % 10 === 9 ? null : fleet.FleetId,
  })),
)

/**
 * Every sixth policy has the fleet id 0 and so gets no link below.
 */
export const policies = times(60, place => ({
  PolicyId: place + 1,
  FleetId: place % 6 === 0 ? 0 : fleets[place % fleets.length]!.FleetId,
  PolicyName: `${chance.of(['Torque', 'Tread depth', 'Casing', 'Breakdown', 'Retread'])} rule ${place + 1}`,
  PolicyContent: `Check "${chance.of(['wheel nuts', 'valve', 'rim', 'pressure'])}" before the driver's sign-off.`,
  LastModifiedDate: '2025-11-02T10:00:00',
  StartDate: '2025-01-01T00:00:00',
  EndDate: place % 5 === 0 ? null : '2027-12-31T00:00:00',
  CompanyId: companies[place % companies.length]!.companyId,
}))

/**
 * `place` counts after the filter, so the link ids run from 1 to 100 without gaps. Both links can
 * name one fleet: policy 10 is at place 7, and 7 * 7 % 40 is 9, its own fleet 109.
 */
export const policyLinks = policies
  .filter(({ FleetId }) => FleetId)
  .flatMap(({ PolicyId, FleetId }, place) => [
    { PolicyMapId: place * 2 + 1, PolicyId, FleetId },
    { PolicyMapId: place * 2 + 2, PolicyId, FleetId: fleets[(place * 7) % fleets.length]!.FleetId },
  ])
