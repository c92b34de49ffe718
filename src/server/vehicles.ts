/*
 * Declares the server calls about vehicles and fleets as typed functions. Apart from the axle
 * upload, which hands its multipart parts straight to callServer, each one is built by endpoint
 * from a path, a pair of names and a mapping of arguments to fields. Vehicle lookups answer with a
 * nested record that includes the axles, the bulk pull with flat ones. That pull repeats one
 * request, resuming after the last vehicle it holds, and shows its running count in the shared
 * progress value.
 */
import { progress } from '@/database/progress'
import { decodeText } from '@/database/text'
import { chunkOf, endpoint } from './endpoint'
import { callServer, type Call, type Field } from './transport'

/**
 * The lookups are typed to give null too, so a caller has two ways to learn that nothing was
 * found: null, and a record whose vehicleId is 0. A test for null alone lets the second through.
 */
export interface KorvelVehicleRecord {
  /** Is 0 where the server has no such vehicle. */
  vehicleId: number
  vrm: string | null
  /** Some answers have the registration here. */
  vehicleVRM?: string | null
  make: string | null
  fleetId: number | null
  companyId: number
  companyName: string | null
  fleetNumber: string | null
  isTrailer: boolean
  locationId: number | null
  lastInspected: string | null
  OsvAxleConfig: string | null
  axles: {
    axleConfigId: number
    numTyres: number
    axleOrder: number
    axleType: { AxleTypeName: string } | null
    vehicleId: number
  }[]
}

export interface VehicleChunkRecord {
  VehicleId: number
  RegistrationNumber: string
  Make: string | null
  FleetId: number | null
  CompanyId: number
  CompanyName: string | null
  FleetNumber: string | null
  IsTrailer: boolean
  OsvAxleConfig: string | null
  LocationId: number | null
  LastInspectedDate: string | null
}

interface ServerFleetRecord {
  FleetName: string | null
  FleetCode: string | null
  CompanyId: number
  OnStop: boolean
  FollowUpJobsEnabled: boolean
  ThirdPartyFleetId: number | null
  VehicleCreationAllowed: boolean
}

const detailsEndpoint = (location: string, file = 'apicommon') =>
  endpoint<KorvelVehicleRecord | null, [vehicleId: Field]>('/KorvelAPI/GetVehicleDetails', [file, location], {
    fields: vehicleId => ({ vehicleId }),
  })

export const GetKorvelVehicleDetailsById = detailsEndpoint('GetKorvelVehicleDetailsById')
export const pullVehicle = detailsEndpoint('LoadJobDetails', 'jobsonhold')

export const pullFleet = endpoint<ServerFleetRecord | null, [fleetId: number]>(
  '/KorvelFleetAPI/LoadFleetDetails',
  ['jobsonhold', 'LoadJobDetails'],
  { fields: fleetId => ({ fleetId }) },
)

export const GetKorvelVehicleByRegOrFleetNumber = endpoint<
  KorvelVehicleRecord | null,
  [regOrFleetNumber: string, vehicleId: Field, matchOnFleetNumber: boolean, fleetId: Field]
>('/TabletAPI/GetVehicle_ForVrmOrFleetNumber', ['apicommon', 'GetKorvelVehicleByRegOrFleetNumber'], {
  fields: (regOrFleetNumber, vehicleId, matchOnFleetNumber, fleetId) => ({
    vehicleId,
    vehicleVrmOrFleetNumber: decodeText(regOrFleetNumber),
    matchOnFleetNumber,
    fleetId,
  }),
})

export const CheckIfVehicleExists_ByRegOrFleetNumber = endpoint<
  KorvelVehicleRecord | null,
  [regOrFleetNumber: string, fleetId: Field]
>('/TabletAPI/GetVehicle_ForVrmAndFleetNumber', ['apicommon', 'CheckIfVehicleExists_ByRegOrFleetNumber'], {
  fields: (regOrFleetNumber, fleetId) => ({ vehicleVrmOrFleetNumber: decodeText(regOrFleetNumber), fleetId }),
})

/** Sends all axles of a vehicle. */
export const UpdateListOfAxleDetails = (parts: Call['parts']) =>
  callServer<unknown>(
    { path: '/TabletAPI/UpdateListOfAxleDetails', form: 'multipart', parts },
    'backgroundupload',
    'PushAxleConfigUpdate',
  )

export const pushOsvAxleConfig = endpoint<unknown, [vehicleId: Field, osvAxleConfig: string]>(
  '/KorvelAPI/UpdateVehicleOsvAxleConfig',
  ['apicommon', 'UpdateVehicleOsvAxleConfig'],
  { answer: 'text', fields: (vehicleId, osvAxleConfig) => ({ vehicleId, osvAxleConfig }) },
)

export const ChangeVehicleOnKorvel = endpoint<unknown, [jobId: Field, vehicleId: Field]>(
  '/TabletAPI/ChangeJobVehicle',
  ['apicommon', 'ChangeVehicleOnKorvel'],
  { fields: (jobId, vehicleId) => ({ jobId, vehicleId }) },
)

/** Has the server find or create the vehicle of a completed job that it has without one. */
export const FixVehicleOnKorvel = endpoint<
  KorvelVehicleRecord,
  [jobId: Field, vrm: string, fleetId: Field, wheelPositions: string]
>('/TabletAPI/FixCompletedJobWithZeroVehicleId', ['backgroundupload', 'FixVehicleOnKorvel'], {
  answer: 'marked',
  // These parameter names are also the names of the fields sent, so renaming one changes the
  // request. Unlike the two lookups by registration, this call sends the text without decodeText.
  fields: (jobId, vrmOrFleetNumber, fleetId, workpositions) => ({ jobId, vrmOrFleetNumber, fleetId, workpositions }),
})

const vehicleChunk = endpoint<VehicleChunkRecord[], [lastVehicleId: number]>(
  '/TabletAPI/CacheVehicleData_Chunk',
  ['apicommon', 'TabletAPI/CacheVehicleData_Chunk'],
  { form: 'form', fields: lastVehicleId => ({ chunkSize: 10_000, lastVehicleId }), take: chunkOf<VehicleChunkRecord> },
)

/** Gives all vehicles that the user may see. They come in chunks, and the last one is empty. */
export async function CacheChunkDataPull_Vehicles(label: string): Promise<VehicleChunkRecord[]> {
  const vehicles: VehicleChunkRecord[] = []
  for (;;) {
    // Resumes at the id of the last vehicle held, or at 0 before the first chunk: if a chunk ends
    // with vehicle 48210, the next request sends 48210. This relies on the server giving ascending
    // ids, or vehicles would be skipped or repeated.
    const chunk = await vehicleChunk(vehicles.at(-1)?.VehicleId ?? 0)
    // A short chunk doesn't end the loop: 10,000 vehicles and then 2,500 take three requests.
    if (!chunk.length) return vehicles
    // Pushed one by one, because spreading thousands of records into a single push can exceed the
    // engine's limit on arguments.
    for (const vehicle of chunk) vehicles.push(vehicle)
    progress.value = `${label}${vehicles.length}`
  }
}
