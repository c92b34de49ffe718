/*
 * Maintains the device's copy of the fleets and answers questions about them by id. Fleets arrive
 * in bulk through UpdateCachedFleets, or singly through CheckIfFleetExists when one is missing.
 * Deactivated fleets are removed unless a job still needs them, which the shared condition
 * keepsFleet decides for both the bulk update and the removal. The yes-or-no settings are stored
 * as text, so the readers compare them with 'true'.
 */
import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { alert } from '@/device/prompts'
import { database, type Queries } from '@/database/connection'
import { UpdateCache_GetLastDeletedDate, UpdateCache_UpdateLastDeletedDate } from '@/database/dating'
import { CreateIndex_FleetName } from '@/database/indexes'
import { JobStatus } from '@/database/kinds'
import { failure, message, Reported, statementText, timedFailure } from '@/database/log'
import { progress } from '@/database/progress'
import { allDecoded, one, oneDecoded, orNull, run } from '@/database/query'
import { datedWriter, requiredId, textOr } from '@/database/rows'
import { flagOf, wholeNumber, type Id } from '@/database/text'
import { GetActiveFleets, GetDeactivatedFleets, type Fleet } from '@/server/pulls'
import { pullFleet } from '@/server/vehicles'

/**
 * Used for bulk and single downloads, so that both store the same names. "North" with the code
 * "N1" gives the full name "North [N1]", and without a code just "North".
 */
function namesOf({ FleetName, FleetCode }: Pick<Fleet, 'FleetName' | 'FleetCode'>) {
  const name = textOr(FleetName, '')
  // A missing code is stored as the text 'null', not as an SQL null. The trim matters when only
  // the name is missing: " [N1]" becomes "[N1]".
  return {
    name,
    fleetcode: textOr(FleetCode, 'null'),
    fullname: FleetCode ? `${name} [${textOr(FleetCode, '')}]`.trim() : name,
  }
}

/** Jobs that still need their fleet: all but those that were sent or have no status yet. */
const keepsFleet = sql<boolean>`status not in (${JobStatus.Sent}, ${String(JobStatus.Sent)})`

/**
 * The needed condition picks the fleets of jobs that keepsFleet covers. Its cast lets a job's
 * fleet id stored as text match the numeric id here.
 */
export const UpdateCachedFleets = datedWriter({
  location: 'UpdateCachedFleets',
  label: 'Processing Fleet Data...',
  pull: GetActiveFleets,
  table: 'cache_fleetdata',
  columns: [
    'id',
    'name',
    'fleetcode',
    'fullname',
    'companyid',
    'active',
    'isOnStop',
    'allowFollowupWork',
    'ThirdPartyFleetId',
    'allowVehicleCreation',
  ],
  // The order of the values must match the columns above; a new column needs its value at the same
  // place.
  row: (fleet: Fleet) => {
    const { name, fleetcode, fullname } = namesOf(fleet)
    return [
      requiredId(fleet.FleetId),
      name,
      fleetcode,
      fullname,
      fleet.CompanyId,
      flagOf(fleet.Active),
      flagOf(fleet.OnStop),
      flagOf(fleet.CreateFollowUpJobs),
      fleet.ThirdPartyFleetId ?? null,
      flagOf(fleet.VehicleCreationAllowed),
    ]
  },
  indexes: [CreateIndex_FleetName],
  needed: sql`id in (select cast(fleetid as integer) from jobs where fleetid is not null and ${keepsFleet})`,
})

/**
 * A job can hold its fleet id as a number or as text, so fleet 12 is looked for as both 12 and
 * '12'.
 */
async function CheckIfJobsExistForFleet(fleetId: number): Promise<boolean> {
  const jobs = database
    .selectFrom('jobs')
    .select('id')
    .where('fleetid', 'in', [fleetId, String(fleetId)])
    .where(keepsFleet)
  const failed = failure('CheckIfJobsExistForFleet', `Unable to get job records for fleet ID ${fleetId}`, 201)
  return (await one(jobs.limit(1), failed)) !== null
}

const DeleteFleetById = (fleetId: number) =>
  run(
    database.deleteFrom('cache_fleetdata').where('id', '=', fleetId),
    failure('DeleteFleetById', `Unable to delete fleet records for fleet ID ${fleetId}`, 201),
  )

/** Gives whether a fleet was kept because a job on the device needs it. */
export async function DeleteDeactivatedFleets(fleetIds: readonly number[]): Promise<boolean> {
  let kept = false
  // The progress text counts the fleets already dealt with: while the third of ten is handled it
  // says 2/10. For the first one the earlier text stays.
  for (const [place, fleetId] of fleetIds.entries()) {
    if (place) progress.value = `Deleting deactivated fleet data... ${place}/${fleetIds.length}`
    // A needed fleet does not stop the loop; the others are still deleted, and the result tells
    // that at least one stayed.
    if (await CheckIfJobsExistForFleet(fleetId)) kept = true
    else await DeleteFleetById(fleetId)
  }
  return kept
}

/** Where a fleet had to be kept, the date stays, so that the next time asks for it again. */
export async function RemoveDeactivatedFleets() {
  // Taken before the request, so that a fleet deactivated while this runs is not skipped by the
  // next one, which asks from the stored date.
  const asked = Date.now()
  const fleetIds = await GetDeactivatedFleets(await UpdateCache_GetLastDeletedDate('cache_fleetdata'))
  if (!(await DeleteDeactivatedFleets(fleetIds))) await UpdateCache_UpdateLastDeletedDate(asked, 'cache_fleetdata')
}

/**
 * Builds the query without running it; each caller adds its columns. An id that is no number
 * matches no row.
 */
const selectFleet = (fleetId: Id, on: Queries) =>
  on.selectFrom('cache_fleetdata').where('id', '=', wholeNumber(fleetId))

/** Gives "Unknown" without an id, and an empty text where the device does not know the fleet. */
export async function GetFleetName_ForFleetId(fleetId: Id, on: Queries = database): Promise<string> {
  // Only null and undefined count as no id. Zero or an unusable text goes on to the query.
  if (fleetId === null || fleetId === undefined) return 'Unknown'
  const row = await oneDecoded(selectFleet(fleetId, on).select('fullname'), {
    location: 'GetFleetName_ForFleetId',
    description: 'Failed to retrive fleet name',
    code: 203,
    details: message,
  })
  return row?.fullname ?? ''
}

/** Adds the names of its fleet to each vehicle. */
export async function GetFleetName_ForFleetId_Recursively<Vehicle extends { fleetid: Id }>(
  vehicles: Vehicle[],
  on: Queries = database,
) {
  // One query serves all vehicles, and the set drops repeated ids. The -1 keeps the list from
  // being empty when there are no vehicles.
  const fleets = await allDecoded(
    on
      .selectFrom('cache_fleetdata')
      .select(['id', 'name', 'fullname'])
      .where('id', 'in', [-1, ...new Set(vehicles.map(({ fleetid }) => wholeNumber(fleetid)))]),
    {
      location: 'GetFleetName_ForFleetId_Recursively',
      description: 'Failed to retrive fleet name',
      code: 203,
      details: error =>
        `Time Stamp = ${localDateTimeText()}|    Error: ${message(error)}|    Vehicle Details: ${JSON.stringify(vehicles)}`,
    },
  )
  // The key type admits null because wholeNumber can return it for a vehicle's fleet id.
  const fleetsById = new Map<number | null, (typeof fleets)[number]>(fleets.map(row => [row.id, row]))
  for (const vehicle of vehicles) {
    const row = fleetsById.get(wholeNumber(vehicle.fleetid))
    // Changes the vehicles themselves. Without a fleet id only fullfleetname is set, to "Unknown";
    // with an id that the device lacks, both names become empty texts.
    Object.assign(
      vehicle,
      vehicle.fleetid === null || vehicle.fleetid === undefined
        ? { fullfleetname: 'Unknown' }
        : { fullfleetname: row?.fullname ?? '', KorvelFleetName: row?.name ?? '' },
    )
  }
  // This is the array that was passed in, under a type that includes the added names.
  return vehicles as (Vehicle & { fullfleetname: string; KorvelFleetName?: string })[]
}

export const GetFleetRecord_ByFleetId = (fleetId: Id, on: Queries = database) =>
  oneDecoded(
    selectFleet(fleetId, on).select(['id', 'fullname', 'ThirdPartyFleetId', 'companyid']),
    timedFailure('GetFleetRecord_ByFleetId', `Failed to get fleet for fleet id ${fleetId}`),
  )

export const GetFleetCompanyId = (fleetId: Id, on: Queries = database) =>
  one(selectFleet(fleetId, on).select('companyid'), timedFailure('GetTabletFleet_ById', 'Failed to get fleet'))

/**
 * Goes from fleet to company in two reads. Both failures share one location, so the description
 * tells which read failed.
 */
export async function GetCompanyByFleetId(fleetId: Id, on: Queries = database) {
  const location = 'GetCompanyByFleetId'
  const row = await one(
    selectFleet(fleetId, on).select('companyid'),
    timedFailure(location, `Failed to get fleet for Fleet ID ${fleetId}.`),
  )
  // An unknown fleet ends here with null, before the company is looked for.
  if (!row) return null
  return oneDecoded(
    on.selectFrom('cache_companydata').selectAll().where('id', '=', row.companyid),
    timedFailure(location, `Failed to get Company from Fleet company ID ${row.companyid}.`),
  )
}

export async function IsFleetOnStop(fleetId: Id, on: Queries = database): Promise<boolean> {
  const row = await one(
    selectFleet(fleetId, on).select('isOnStop'),
    failure('IsFleetOnStop', `Failed to get on stop status for fleet ${fleetId}`, 203),
  )
  // The comparison is needed because the text 'false' would itself count as true. An unknown fleet
  // is not on stop.
  return row?.isOnStop === 'true'
}

/** No value means yes: an older version of the app has stored fleets without one. */
export async function AllowFollowUpWorkForFleet(fleetId: Id, on: Queries = database): Promise<boolean> {
  const row = await one(
    selectFleet(fleetId, on).select('allowFollowupWork'),
    timedFailure('AllowFollowUpWorkForFleet', `Failed to get followup setting for fleet ID ${fleetId}`),
  )
  // The default also applies to a fleet that the device does not know, so it allows follow-up
  // work.
  return (row?.allowFollowupWork ?? 'true') === 'true'
}

export const GetAllCompanyDetails = async (on: Queries = database) =>
  orNull(
    await allDecoded(
      on.selectFrom('cache_companydata').selectAll(),
      failure('GetAllCompanyDetails', 'Failed to get company records.', 205),
    ),
  )

export const GetInspectionLocationDetails = (locationId: Id, on: Queries = database) =>
  oneDecoded(
    on.selectFrom('cache_locations').select('locationname').where('id', '=', wholeNumber(locationId)),
    failure('GetInspectionLocationDetails', `Failed to get Inspection Location Details for ID: ${locationId}`, 203),
  )

async function DownloadAndStoreFleetDetails_ForFleetid(fleetId: number) {
  const record = await pullFleet(fleetId)
  // The alert is not awaited, so the error is thrown at once and nothing is stored.
  if (!record) {
    void alert('No fleet data for fleet id')
    throw new Reported(`The server has no fleet ${fleetId}`, true)
  }
  // The single record has the follow-up setting as FollowUpJobsEnabled, while the bulk list calls
  // it CreateFollowUpJobs. Both end in allowFollowupWork.
  await run(
    database
      .insertInto('cache_fleetdata')
      .orReplace()
      .values({
        id: fleetId,
        ...namesOf(record),
        companyid: record.CompanyId,
        isOnStop: flagOf(record.OnStop),
        allowFollowupWork: flagOf(record.FollowUpJobsEnabled),
        ThirdPartyFleetId: record.ThirdPartyFleetId ?? null,
        allowVehicleCreation: flagOf(record.VehicleCreationAllowed),
      }),
    {
      location: 'DownloadAndStoreFleetDetails_ForFleetid',
      description: `Failed to store fleet ${fleetId}`,
      code: 201,
      details: statementText,
    },
  )
}

/** Fetches the fleet if the device does not have it. Don't call it in a transaction, since it can ask the server. */
export async function CheckIfFleetExists(fleetId: Id) {
  // Without a usable id, zero included, there is nothing to fetch, and the caller gets no error.
  const number = wholeNumber(fleetId)
  if (!number) return
  const row = await one(
    selectFleet(number, database).select('id'),
    failure('CheckIfFleetExists', 'Failed to check if fleet exists in local cache', 203),
  )
  // A fleet that is already stored is not refreshed here, whatever its age.
  if (!row) await DownloadAndStoreFleetDetails_ForFleetid(number)
}
