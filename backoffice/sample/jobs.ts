import { Chance, times } from './chance.ts'
import { locations } from './fleets.ts'
import type { SampleVehicle } from './vehicles.ts'

const none = '0001-01-01T00:00:00'

const workItem = (jobId: number, place: number, over: object) => ({
  WorkItemId: jobId * 100 + place, ParentWorkItemId: 0, WorkItemTypeId: 1, JobId: jobId, WheelPosition: '', IsParent: true,
  SwapFromPosition: null, TyreRemovalReason: null, AdditionalTyreRemovalReasons: null, OtherTyreRemovalReason: null,
  TyreBrandId: -1, TyrePatternId: -1, TyreSizeId: -1, IsNew: false, IsRemould: false, Barcode: null,
  TreadDepth_Outer: null, TreadDepth_Middle: null, TreadDepth_Inner: null, TreadDepth_RegroovedTo: null, Pressure: 0, TorquedTo: 0,
  Quantity: 0, SerialNumber: null, CasingBarcode: null, CasingDestinationId: 0, Comments: null, WheelRemoved: false,
  NoTyreRemoved: false, CompletedDate: null, TabletInitiated: false, DotCode: null, LoadSpeedIndex: null, SpeedRating: null,
  OtcReference: null, ...over,
})

/** A breakdown has the work that the control room was told of; the others start empty. */
const workOf = (jobId: number, jobTypeId: number) =>
  jobTypeId === 1
    ? [
        workItem(jobId, 1, { WheelPosition: 'A1', TyreBrandId: 1, TyrePatternId: 1000, TyreSizeId: 1001, IsNew: true, Comments: "Driver's side front" }),
        workItem(jobId, 2, { WheelPosition: 'A1', ParentWorkItemId: jobId * 100 + 1, WorkItemTypeId: 2, IsParent: false, TyreRemovalReason: 'Puncture' }),
      ]
    : []

/** Jobs of every type in every state that the server keeps. */
export function sampleJobs(vehicles: readonly SampleVehicle[]) {
  const chance = new Chance(53)
  return times(72, place => {
    const jobId = 50_001 + place
    const jobTypeId = (place % 6) + 1
    const jobStatusId = [1, 4, 9, 1, 13, 15][Math.floor(place / 6) % 6]!
    const vehicle = vehicles[place * 13 % vehicles.length]!
    const location = locations[place % locations.length]!
    const audit = jobTypeId === 4
    return {
      jobId, companyJobId: 900 + place, jobTypeId, jobStatusId,
      fleetId: vehicle.FleetId ?? 100,
      vehicleId: audit ? 0 : vehicle.VehicleId,
      vehicleVRM: audit ? '' : vehicle.RegistrationNumber,
      recordedDistanceCovered: chance.in(0.5) ? chance.below(800_000) : null,
      mileageNotAvailable: false,
      location: `${location.LocationName}, ${location.City}`,
      driverName: chance.of(['Ann Birch', "Pat O'Keefe", 'Lee Marsh', null]),
      signature_DriverName: null,
      driverTelephone: '01632 960777',
      scheduledDate: `2026-12-${String(chance.below(8) + 20)}T${String(chance.below(9) + 8).padStart(2, '0')}:30:00`,
      lastModifiedDate: '2026-12-20T07:45:00',
      startedDate: jobStatusId === 9 ? '2026-12-20T08:15:00' : none,
      TabletInitiatedJob: false,
      rates_DayRate: true, rates_NightRate: false, rates_AdminFree: false, rates_SiteCharge: false,
      orderNumber: chance.in(0.6) ? `PO-${4000 + place}` : null,
      thirdPartyReference: null,
      signature_FitterName: null, signatureImage_Fitter: null, signatureImage_Driver: null, signature_DriverNotAvailable: false,
      signature_CustomerRole: null, signature_Timestamp: none, certifiedGoods: false,
      additionalDetails: chance.of(['Flat tyre, driver waiting.\nCall on arrival.', 'Fit two "Haul" on the drive axle', 'Yard check']),
      InspectionLocationId: audit || jobTypeId === 5 ? location.FleetLocationId : -1,
      referralParentJobId: jobTypeId === 5 ? jobId - 1 : 0,
      externalJobId: null,
      TyreReport: place % 8 === 1,
      torqueTagNumber: null, torqueWrenchNumber: null,
      workItemList: workOf(jobId, jobTypeId),
    }
  })
}

export type SampleJob = ReturnType<typeof sampleJobs>[number]
