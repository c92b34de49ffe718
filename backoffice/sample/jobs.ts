/*
 * Makes the sample jobs, and defines the job shape that pushed jobs are merged into as well.
 * `plainJob` gives a job with every field at its empty value, and `sampleJobs` spreads that and
 * overrides what the type, the status and the yard call for. Yards and fleet names are looked up
 * in the fleet lists, while the vehicles come from the caller.
 */
import { Chance, times } from './chance.ts'
import { fleets, locations } from './fleets.ts'
import { signed } from './signatures.ts'
import type { SampleVehicle } from './vehicles.ts'
import { inspectedWheels, orderedWork, type WorkItem } from './work.ts'

/** The server's way to say that there is no date. */
export const noDate = '0001-01-01T00:00:00'
/**
 * A status that is missing here is displayed as "In Progress".
 */
const statuses: Record<number, string> = {
  1: 'Allocated',
  4: 'Accepted',
  6: 'Rejected',
  9: 'Paused',
  13: 'Completed',
  15: 'Cancelled',
}

/**
 * Sets the id and its text together, so spreading the result into a job keeps the two in step: 13
 * comes with "Completed".
 */
export const statusOf = (jobStatusId: number) => ({
  jobStatusId,
  jobStatus_Display: statuses[jobStatusId] ?? 'In Progress',
})

/**
 * Gives undefined if no yard has the vehicle's `LocationId`.
 */
const yardOf = ({ LocationId }: SampleVehicle) =>
  locations.find(({ FleetLocationId }) => FleetLocationId === LocationId)

/** Makes a job of which only the type, the status, the fleet and the vehicle are known. */
export const plainJob = (
  jobId: number,
  jobTypeId: number,
  jobStatusId: number,
  fleetId: number,
  vehicle?: SampleVehicle,
) => ({
  jobId,
  companyJobId: jobId - 49_000,
  jobTypeId,
  ...statusOf(jobStatusId),
  fleetId,
  fleetName: fleets.find(({ FleetId }) => FleetId === fleetId)?.FleetName ?? '',
  vehicleId: vehicle?.VehicleId ?? 0,
  vehicleVRM: vehicle?.RegistrationNumber ?? '',
  recordedDistanceCovered: null as number | null,
  mileageNotAvailable: false,
  location: '',
  driverName: null as string | null,
  signature_DriverName: null as string | null,
  driverTelephone: null as string | null,
  scheduledDate: null as string | null,
  vehicleAvailableStart: null as string | null,
  vehicleAvailableEnd: null as string | null,
  lastModifiedDate: noDate,
  startedDate: noDate,
  TabletInitiatedJob: false,
  rates_DayRate: false,
  rates_NightRate: false,
  rates_AdminFree: false,
  rates_SiteCharge: false,
  orderNumber: null as string | null,
  thirdPartyReference: null as string | null,
  signature_FitterName: null as string | null,
  signatureImage_Fitter: null as string | null,
  signatureImage_Driver: null as string | null,
  signature_DriverNotAvailable: false,
  signature_CustomerRole: null as string | null,
  signature_Timestamp: noDate,
  certifiedGoods: false,
  additionalDetails: null as string | null,
  InspectionLocationId: -1,
  referralParentJobId: 0,
  externalJobId: null as string | null,
  TyreReport: false,
  torqueTagNumber: null as string | null,
  torqueWrenchNumber: null as string | null,
  workItemList: [] as WorkItem[],
})

/**
 * Follows from `plainJob`, so a new field is added there with its empty value. A field that starts
 * as null needs a cast there, or its type would admit nothing but null.
 */
export type SampleJob = ReturnType<typeof plainJob>

/** Makes jobs of every type in every status that the server keeps. The place of each job is the yard of its vehicle. */
export function sampleJobs(vehicles: readonly SampleVehicle[]): SampleJob[] {
  // Made inside the function, so a second call with the same vehicles gives the same jobs.
  const chance = new Chance(53)
  // The `!` marks below rely on this filter: a vehicle that passes has a fleet, and a yard of that
  // same fleet. At least one vehicle must pass, because with an empty list the remainder is NaN,
  // no vehicle is found and `yardOf` throws.
  const atHome = vehicles.filter(
    vehicle => vehicle.FleetId && vehicle.OsvAxleConfig && yardOf(vehicle)?.FleetId === vehicle.FleetId,
  )
  // 72 is six types times six status slots, gone through twice.
  return times(72, place => {
    const jobId = 50_001 + place
    const jobTypeId = (place % 6) + 1
    // The type changes with each job and the status after every six. Job 50052 has place 51, so
    // its type is 51 % 6 + 1 = 4, and its slot is 8 % 6 = 2, which is status 9. Status 1 fills two
    // slots.
    const jobStatusId = [1, 4, 9, 1, 13, 15][Math.floor(place / 6) % 6]!
    const isBegun = jobStatusId === 9 || jobStatusId === 13
    // Supply and audit jobs carry no vehicle, yet their location still comes from the yard of the
    // one chosen below.
    const isSupplyOnly = jobTypeId === 3
    const isAudit = jobTypeId === 4
    // An inspection belongs to the audit right before it, and is in the same yard.
    const isInspection = jobTypeId === 5
    // Place 4 is an inspection and reuses place 3, the audit, so both take entry 39 % length.
    // `referralParentJobId` points to the same audit.
    const vehicle = atHome[((isInspection ? place - 1 : place) * 13) % atHome.length]!
    const yard = yardOf(vehicle)!
    // Gives the days 20 to 27, which need no padding, unlike the hour.
    const day = `2026-12-${chance.below(8) + 20}`
    // Drawn once, so that the start and the end of the window are either both set or both null.
    const hasTimeWindow = chance.in(0.4)
    return {
      ...plainJob(jobId, jobTypeId, jobStatusId, vehicle.FleetId!, isSupplyOnly || isAudit ? undefined : vehicle),
      recordedDistanceCovered: chance.in(0.5) ? chance.below(800_000) : null,
      location: `${yard.LocationName}, ${yard.City}`,
      driverName: chance.of(['Ann Birch', "Pat O'Keefe", 'Lee Marsh', null]),
      driverTelephone: '01632 960777',
      scheduledDate: `${day}T${String(chance.below(9) + 8).padStart(2, '0')}:30:00`,
      vehicleAvailableStart: hasTimeWindow ? `${day}T07:00:00` : null,
      vehicleAvailableEnd: hasTimeWindow ? `${day}T18:30:00` : null,
      lastModifiedDate: '2026-12-20T07:45:00',
      startedDate: isBegun ? '2026-12-20T08:15:00' : noDate,
      // The fitter himself has begun this audit, the last one on hold.
      TabletInitiatedJob: jobId === 50_052,
      ...(isBegun && signed(place % 5 !== 4)),
      ...(isBegun && place % 2 === 0 && { torqueTagNumber: `TT-${jobId}`, torqueWrenchNumber: 'W-17' }),
      rates_DayRate: true,
      orderNumber: chance.in(0.6) ? `PO-${4000 + place}` : null,
      additionalDetails: chance.of([
        'Flat tyre, driver waiting.\r\nCall on arrival.',
        'Fit two "Haul" on the drive axle',
        'Yard check',
      ]),
      InspectionLocationId: isAudit || isInspection ? yard.FleetLocationId : -1,
      referralParentJobId: isInspection ? jobId - 1 : 0,
      externalJobId: place % 7 === 0 ? `EX/${7100 + place}` : null,
      TyreReport: place % 8 === 1,
      workItemList:
        isInspection && isBegun ? inspectedWheels(jobId, vehicle, place < 36) : orderedWork(jobId, jobTypeId, isBegun),
    }
  })
}
