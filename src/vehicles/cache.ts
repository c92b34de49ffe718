import { sql, type CompiledQuery, type Selectable } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { inGroups, inserter, insertRows, SqliteNewBatchTransaction } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { UpdateCache_UpdateLastUpdatedDate } from '@/database/dating'
import { CreateIndex_VehicleVRM } from '@/database/indexes'
import { JobStatus, JobType } from '@/database/kinds'
import { failure, logInfo, Reported, logFailure } from '@/database/log'
import { progress } from '@/database/progress'
import { all, listOfValues, oneDecoded } from '@/database/query'
import { requiredId, keepLatest, rowsOf, storeRows, requiredText, textOr } from '@/database/rows'
import type { Schema } from '@/database/schema/schema'
import { flagOf, wholeNumber, type Id } from '@/database/text'
import type { NewVehicle } from '@/server/newVehicles'
import { CacheChunkDataPull_Vehicles, type VehicleChunkRecord } from '@/server/vehicles'
import type { ParsedAxle } from './axleConfig'
import { GetVehicleIdsWithOwnAxles, InitialCacheAxleData } from './axles'

export type TabletVehicleRecord = Selectable<Schema['cache_vehicledata']>

interface JobVehicle {
  jobId: string | null
  vehicleId: string | number | null
  /** Missing where the device does not have the vehicle. */
  vehicleInfo?: TabletVehicleRecord
}

/**
 * Jobs that the server does not have in full. A job that was sent when it was paused has a `sentdate` too: if it was
 * completed after that, it still waits.
 */
const isStillToSend = sql<boolean>`not (status is ${JobStatus.Sent} or (
  status is ${JobStatus.Completed} and coalesce(sentdate, '') not in ('', 'NULL', 'null') and synced is not 'false'))`

/** Gives the vehicles of all jobs that the server does not have in full. */
export async function CheckJobsForVehicleId(on: Queries = database): Promise<JobVehicle[]> {
  const location = 'CheckJobsForVehicleId'
  const jobs = await all(
    on.selectFrom('jobs').select(['id as jobId', 'vehicleid as vehicleId']).where(isStillToSend),
    failure(location, 'Failed to get jobs', 201),
  )
  if (!jobs.length) return []
  const ids = jobs.map(({ vehicleId }) => String(vehicleId))
  const vehicles = await all(
    on.selectFrom('cache_vehicledata').selectAll().where('id', 'in', ids),
    failure(location, 'Failed to get vehicles', 201),
  )
  const vehiclesById = new Map(vehicles.map(vehicle => [vehicle.id, vehicle]))
  return jobs.map(job => ({ ...job, vehicleInfo: vehiclesById.get(String(job.vehicleId)) }))
}

/**
 * Gives the vehicles that were inspected here. Until the server has the inspection, the device's date and location are
 * newer than the server's.
 */
export async function GetVehicleIdsWithOwnInspection(on: Queries = database): Promise<Set<unknown>> {
  const inspections = on
    .selectFrom('jobs')
    .where('jobtypeid', '=', JobType.FleetInspection)
    .where('status', '!=', JobStatus.Cancelled)
    .where(isStillToSend)
  const vehicles = await all(
    inspections.select('vehicleid'),
    failure('GetVehicleIdsWithOwnInspection', 'Failed to get inspections', 203),
  )
  return new Set(vehicles.map(({ vehicleid }) => String(vehicleid)))
}

const columns = [
  'id',
  'make',
  'fleetid',
  'companyid',
  'osvaxleconfig',
  'istrailer',
  'lastinspected',
  // Vehicles of jobs on the device keep their own values of these.
  'vrm',
  'companyname',
  'fleetnumber',
  'locationid',
] as const

const rowOf = (vehicle: VehicleChunkRecord) => [
  String(requiredId(vehicle.VehicleId)),
  textOr(vehicle.Make, ''),
  vehicle.FleetId,
  vehicle.CompanyId,
  vehicle.OsvAxleConfig || 'NULL',
  flagOf(vehicle.IsTrailer),
  textOr(vehicle.LastInspectedDate, 'NULL'),
  textOr(vehicle.RegistrationNumber, ''),
  textOr(vehicle.CompanyName, ''),
  textOr(vehicle.FleetNumber, ''),
  vehicle.LocationId,
]

const insertVehicles = inserter('insert', 'cache_vehicledata', columns)

/** Makes the statements one by one as they run: all at once would freeze the page. */
function* replaceVehicles(
  vehicles: readonly VehicleChunkRecord[],
  kept: Set<unknown>,
  ownAxles: Set<unknown>,
  inspected: Set<unknown>,
  axles: ParsedAxle[],
): Generator<CompiledQuery> {
  yield sql`delete from cache_vehicledata where id not in ${listOfValues([...kept])}`.compile(database)
  const updates = []
  let readCount = 0
  for (const group of inGroups(vehicles)) {
    InitialCacheAxleData(group, axles)
    const rows = rowsOf(group, rowOf, 'UpdateCache_VehicleData')
    readCount += rows.length
    const added = rows.filter(([vehicleId]) => !kept.has(vehicleId))
    if (added.length) yield insertVehicles(added)
    updates.push(...rows.filter(([vehicleId]) => kept.has(vehicleId)))
  }
  if (!readCount) throw new Reported('No vehicle could be read')
  if (updates.length) {
    const hasOwnAxles = sql`cache_vehicledata.id in ${listOfValues([...ownAxles])}`
    const isInspectedHere = sql`cache_vehicledata.id in ${listOfValues([...inspected])}`
    yield sql`update cache_vehicledata set make = value->>1, fleetid = value->>2, companyid = value->>3,
      osvaxleconfig = iif(${hasOwnAxles}, osvaxleconfig, value->>4), istrailer = value->>5,
      lastinspected = iif(${isInspectedHere}, lastinspected, value->>6)
      from json_each(${JSON.stringify(updates)}) as vehicle where cache_vehicledata.id = vehicle.value->>0`.compile(
      database,
    )
  }
}

/** What the sign-in screen shows meanwhile. */
interface ProgressTexts {
  count: string
  downloaded: string
  processing: string
}

/**
 * Replaces all vehicles by the server's, except those that jobs here still need. Their axles are stored in the same
 * transaction.
 */
export async function UpdateCache_VehicleData(
  texts: ProgressTexts,
  storeAxles: (axles: ParsedAxle[], tx: Queries) => Promise<void>,
) {
  // The time of the question, not of the answer: what the server changes in between is asked for next time.
  const asked = Date.now()
  const vehicles = keepLatest(
    await CacheChunkDataPull_Vehicles(texts.count),
    ({ VehicleId }) => VehicleId,
    'UpdateCache_VehicleData',
  )
  if (!vehicles.length) throw new Reported('The server sent no vehicles')
  progress.value = texts.downloaded
  const axles: ParsedAxle[] = []
  await transaction(async tx => {
    const ownAxles = await GetVehicleIdsWithOwnAxles(tx)
    const jobVehicleIds = (await CheckJobsForVehicleId(tx)).flatMap(({ vehicleInfo }) => vehicleInfo?.id ?? [])
    const entered = await all(
      tx.selectFrom('pending_newvehicles').select('id'),
      failure('UpdateCache_VehicleData', 'Failed to get the vehicles that wait for upload', 201),
    )
    const kept = new Set([...jobVehicleIds, ...ownAxles, ...entered.map(({ id }) => id)])
    const statements = replaceVehicles(vehicles, kept, ownAxles, await GetVehicleIdsWithOwnInspection(tx), axles)
    const total = vehicles.length
    progress.value = `${texts.processing}${total}`
    await SqliteNewBatchTransaction(statements, { label: texts.processing, total, rowless: 2 }, tx)
    await storeAxles(axles, tx)
    await CreateIndex_VehicleVRM(tx)
    await UpdateCache_UpdateLastUpdatedDate(asked, 'cache_vehicledata', tx)
  })
}

interface EnteredVehicle extends NewVehicle {
  /** A temporary id until the server has made the vehicle. */
  vehicleId: string
  companyId?: Id
  locationId?: number | null
  lastInspected?: string | null
}

/** Stores a vehicle as the fitter has entered it. */
export async function AddNewVehicleToDatabase(vehicle: EnteredVehicle, on: Queries = database) {
  const failed = failure('AddNewVehicleToDatabase', 'Failed to add new vehicle to local cache', 201)
  const rows = rowsOf(
    [vehicle],
    ({ vehicleId, vrm, fleetId, fleetNumber, make, isTrailer, companyId, locationId = null, lastInspected }) => [
      vehicleId,
      requiredText(vrm),
      fleetId,
      requiredText(fleetNumber),
      requiredText(make),
      flagOf(isTrailer),
      wholeNumber(companyId),
      locationId,
      lastInspected ?? 'NULL',
    ],
    failed.location,
  )
  if (!rows.length) throw logFailure(null, { ...failed, details: () => '' })
  const ownColumns = [
    'id',
    'vrm',
    'fleetid',
    'fleetnumber',
    'make',
    'istrailer',
    'companyid',
    'locationid',
    'lastinspected',
  ] as const
  await storeRows(insertRows('insert or replace', 'cache_vehicledata', ownColumns, rows), failed, on)
}

/** Gives the vehicle with decoded texts, so that they can be compared with the server's. */
export async function GetVehicleDetailsById(
  vehicleId: string | number,
  on: Queries = database,
): Promise<TabletVehicleRecord | null> {
  const location = 'GetVehicleDetailsById'
  const vehicle = await oneDecoded(
    on.selectFrom('cache_vehicledata').selectAll().where('id', '=', String(vehicleId)),
    failure(location, 'Failed to find tablet vehicle data', 205),
  )
  if (!vehicle) {
    await logInfo(
      {
        file: 'datacommon',
        location,
        description: 'Failed to find single vehicle record.',
        details: `Time Stamp = ${localDateTimeText()}| Failed to find a single record matching vehicle ID ${vehicleId}. Results length = 0`,
      },
      on,
    )
  }
  return vehicle
}
