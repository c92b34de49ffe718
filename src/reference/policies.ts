/*
 * Keeps policies and their links to fleets in step with the server, and reads out those that apply
 * to a fleet or a company. An initial install loads everything; later updates ask only for what
 * came after a date stored for each table, and withdrawn links have a date of their own. Each run
 * notes the time before it asks the server and stores it only after the rows are written. A run
 * that fails in between therefore leaves the old date, and the next one asks for the same span
 * again.
 */
import { insertRows } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import {
  UpdateCache_GetLastDeletedDate,
  UpdateCache_GetLastUpdatedDate,
  UpdateCache_UpdateLastDeletedDate,
  UpdateCache_UpdateLastUpdatedDate,
} from '@/database/dating'
import { failure, timedFailure } from '@/database/log'
import { progress } from '@/database/progress'
import { allDecoded, orNull } from '@/database/query'
import {
  textAsSent,
  DeleteAllFromCacheTable_ForTableName,
  deleteRows,
  requiredId,
  rowsOf,
  storeRows,
  textOr,
} from '@/database/rows'
import { wholeNumber, type Id } from '@/database/text'
import {
  CacheDataPull_CreatedPolicyDetails,
  CacheDataPull_PolicyFleetLinks,
  CacheDataPull_UpdatedPolicyDetails,
  GetDeactivatedPolicyFleetLinks,
  type Policy,
  type PolicyFleetLink,
} from '@/server/pulls'

const columns = [
  'PolicyId',
  'FleetId',
  'PolicyName',
  'PolicyContent',
  'LastModifiedDate',
  'StartDate',
  'EndDate',
  'CompanyId',
] as const

/**
 * The caller passes the location and description under which a failure to store is logged. A
 * failure while the rows are being built has its own description and code 0, which tells the two
 * apart.
 */
export async function storePolicies(policies: readonly Policy[], location: string, description: string) {
  const rows = rowsOf(
    policies,
    policy => [
      requiredId(policy.PolicyId),
      policy.FleetId ?? null,
      textOr(policy.PolicyName, ''),
      textOr(policy.PolicyContent, ''),
      textAsSent(policy.LastModifiedDate),
      textAsSent(policy.StartDate),
      textAsSent(policy.EndDate),
      policy.CompanyId ?? null,
    ],
    {
      location,
      description: 'Failed to compile query string for Inserting/Updating cache_policydetails table',
      code: 0,
      details: fault => `Time stamp=${new Date().toISOString()}|   Stack trace=${(fault as Error).stack}`,
    },
  )
  await storeRows(
    insertRows('insert or replace', 'cache_policydetails', columns, rows),
    failure(location, description, 205),
  )
}

export const UpdatePolicyDetails = (policies: readonly Policy[]) =>
  storePolicies(policies, 'UpdatePolicyDetails', 'Failed to update policy data')

export const DeletePolicies = (policyIds: readonly number[]) =>
  deleteRows('cache_policydetails', 'PolicyId', policyIds, timedFailure('DeletePolicies', 'Failed to delete policies'))

/**
 * The connection can be passed in so that the initial install writes the links within its
 * transaction.
 */
export async function UpdatePolicyFleetLinks(links: readonly PolicyFleetLink[], on: Queries = database) {
  const location = 'UpdatePolicyFleetLinks'
  const rows = rowsOf(
    links,
    ({ PolicyMapId, PolicyId, FleetId }) => [requiredId(PolicyMapId), requiredId(PolicyId), requiredId(FleetId)],
    location,
  )
  await storeRows(
    insertRows('insert or replace', 'cache_policyfleetlinks', ['id', 'policyId', 'fleetId'], rows),
    failure(location, 'Failed to update policy fleet link data', 205),
    on,
  )
}

export const DeletePolicyFleetLinks = (linkIds: readonly number[]) =>
  deleteRows(
    'cache_policyfleetlinks',
    'id',
    linkIds,
    timedFailure('DeletePolicyFleetLinks', 'Failed to delete policy fleet links'),
  )

export const cachingPolicies = 'Caching policy details...'

/** Downloads policies in chunks. Each asks for the ids above the last one of the chunk before. */
async function cachePolicies(pull: typeof CacheDataPull_CreatedPolicyDetails, since: number) {
  let count = 0
  // Ids start above 0, and only an empty chunk ends the loop. If a chunk ends with policy 40, the
  // next request asks for ids above 40, so the server must send each chunk in ascending order or
  // policies would be skipped or sent again.
  let lastId = 0
  for (;;) {
    const chunk = await pull(since, lastId)
    count += chunk.length
    // Set before the check for an empty chunk, so a download without any policies still shows a
    // count of 0. Chunks of 25 and 10 show 25 and then 35.
    progress.value = `${cachingPolicies}${count}`
    if (!chunk.length) return
    await UpdatePolicyDetails(chunk)
    lastId = chunk.at(-1)!.PolicyId
  }
}

export async function PolicyDetailsInitialInstall() {
  const asked = Date.now()
  await cachePolicies(CacheDataPull_CreatedPolicyDetails, 0)
  await UpdateCache_UpdateLastUpdatedDate(asked, 'cache_policydetails')
}

/** Downloads the policies that are new since the last time, and then those that have changed. */
export async function Update_PolicyDetails() {
  // Taken before the first request. A policy that changes during the download is then later than
  // the stored date and is asked for next time; at worst it comes twice and replaces itself.
  const asked = Date.now()
  const since = await UpdateCache_GetLastUpdatedDate('cache_policydetails')
  await cachePolicies(CacheDataPull_CreatedPolicyDetails, since)
  // Starts again from id 0 with the same date, since a changed policy can have any id. The date
  // moves on only when both passes are through.
  await cachePolicies(CacheDataPull_UpdatedPolicyDetails, since)
  await UpdateCache_UpdateLastUpdatedDate(asked, 'cache_policydetails')
}

/**
 * Downloads all links, and deletes first what an earlier attempt has stored. From now on the device only asks which
 * links were withdrawn later than this.
 */
export async function PolicyFleetLinksInitialInstall() {
  const asked = Date.now()
  const links = await CacheDataPull_PolicyFleetLinks(0)
  // The download is done by now, so the transaction doesn't stay open while waiting for the
  // server. Clearing, storing and both dates succeed or fail together; otherwise a fault could
  // leave an empty table with a date that says it is up to date.
  await transaction(async tx => {
    await DeleteAllFromCacheTable_ForTableName(true, 'cache_policyfleetlinks', tx)
    await UpdatePolicyFleetLinks(links, tx)
    await UpdateCache_UpdateLastUpdatedDate(asked, 'cache_policyfleetlinks', tx)
    await UpdateCache_UpdateLastDeletedDate(asked, 'cache_policyfleetlinks', tx)
  })
}

export async function Update_PolicyFleetLinks() {
  const asked = Date.now()
  const since = await UpdateCache_GetLastUpdatedDate('cache_policyfleetlinks')
  await UpdatePolicyFleetLinks(await CacheDataPull_PolicyFleetLinks(since))
  await UpdateCache_UpdateLastUpdatedDate(asked, 'cache_policyfleetlinks')
}

export async function RemoveDeactivatedPolicyFleetLinks() {
  const asked = Date.now()
  const linkIds = await GetDeactivatedPolicyFleetLinks(await UpdateCache_GetLastDeletedDate('cache_policyfleetlinks'))
  // With nothing withdrawn, the date stays as it was and the next run asks from the same point.
  if (!linkIds.length) return
  await DeletePolicyFleetLinks(linkIds)
  await UpdateCache_UpdateLastDeletedDate(asked, 'cache_policyfleetlinks')
}

/**
 * PolicyId carries its table because the links have a policyId too, and SQLite ignores case in
 * column names: without it the join would be ambiguous.
 */
const shownColumns = ['cache_policydetails.PolicyId', 'PolicyName', 'PolicyContent'] as const

/** Gives the policies linked to the fleet, or null. */
export const GetTabletPolicyDetails_ByFleetId = async (fleetId: Id, on: Queries = database) =>
  orNull(
    await allDecoded(
      on
        .selectFrom('cache_policydetails')
        .innerJoin('cache_policyfleetlinks', 'cache_policyfleetlinks.policyId', 'cache_policydetails.PolicyId')
        .where('cache_policyfleetlinks.fleetId', '=', wholeNumber(fleetId))
        .select(shownColumns),
      failure('GetTabletPolicyDetails_ByFleetId', 'Failed to retrieve policy details', 205),
    ),
  )

/** Gives the policies that hold for all fleets of the company, or null. */
export const GetCompanyPolicies_ByFleetCompanyId = (companyId: Id, on: Queries = database) =>
  allDecoded(
    on
      .selectFrom('cache_policydetails')
      .select(shownColumns)
      .where('FleetId', '=', 0)
      .where('CompanyId', '=', wholeNumber(companyId)),
    failure('GetCompanyPolicies_ByFleetCompanyId', 'Failed to retrieve policy details', 205),
  )
