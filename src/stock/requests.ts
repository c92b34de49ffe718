import { sql } from 'kysely'
import { device } from '@/device/stores'
import { insertRows } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { logInfo, Reported, timedFailure } from '@/database/log'
import { all, allDecoded, run } from '@/database/query'
import { textAsSent, storeRows } from '@/database/rows'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { askForServer } from '@/server/connection'
import type { Names } from '@/server/endpoint'
import { nullIfFailed, isSilence, mostSilences } from '@/server/failures'
import { GetInvoiceDepots, GetJobStockDepots, GetRequests, type StockDepot, type StockRequest } from '@/server/stock'

export const DeleteJobStockDepotsByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('cache_jobstockdepots').where('jobId', '=', jobId),
    timedFailure('DeleteJobStockDepotsByJobId', `Failed to delete stock locations for job ID ${jobId}`),
  )

export const DeleteRequestByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('cache_requeststock').where('jobId', '=', jobId),
    timedFailure('DeleteRequestByJobId', `Failed to delete requests for job ID ${jobId}`),
  )

/** Closes the requests of a completed job, so that nothing more is loaded for it. */
export const CompleteRequestByJobId = (jobId: string, on: Queries = database) =>
  run(
    on.updateTable('cache_requeststock').set({ jobComplete: 'true' }).where('jobId', '=', jobId),
    timedFailure('CompleteRequestByJobId', `Failed to complete request for job ${jobId}`),
  )

const readJobDepots = (jobIds: readonly string[], on: Queries) =>
  all(
    on
      .selectFrom('cache_jobstockdepots')
      .select(['jobId', 'depotId', 'depotName'])
      .where('jobId', 'in', jobIds)
      .groupBy(['jobId', 'depotId']),
    timedFailure('GetJobStockDepotsByJobId', `Failed to get job stock depots for Job ID ${jobIds.join(', ')}`),
  )

const GetJobStockDepotsByJobId = (jobId: string, on: Queries = database) => readJobDepots([jobId], on)

/** Adds the depots that the device doesn't know yet for the job. */
const InsertJobStockDepots = (jobId: string, depots: readonly StockDepot[]) =>
  transaction(async tx => {
    const known = await readJobDepots([jobId], tx)
    const added = depots.filter(({ Id }) => !known.some(({ depotId }) => depotId === Id))
    if (!added.length) return
    await run(
      tx
        .insertInto('cache_jobstockdepots')
        .values(added.map(({ Id, BranchName }) => ({ depotId: Id, depotName: BranchName, jobId }))),
      timedFailure('InsertJobStockDepot', `Failed to insert job stock depot. Job ID: ${jobId}`),
    )
  })

type Depot = Awaited<ReturnType<typeof readJobDepots>>[number]

/** Gives the ids of requests whose stock is on the van, or whose job is completed. */
async function readClosedRequests(on: Queries = database) {
  const isClosed = sql<boolean>`'true' in (hasStockBeenPicked, jobComplete)`
  const closed = await all(
    on.selectFrom('cache_requeststock').select('requestId').where(isClosed),
    timedFailure('GetTabletRequestIds', 'Failed to get request Ids'),
  )
  return new Set(closed.map(({ requestId }) => requestId))
}

/**
 * Stores what the warehouse lists at a depot. A closed request that it still lists is opened again, unless it was
 * closed after the refresh began: then the list is older than that. An entry without a place to pick from is no
 * request.
 */
const CacheLiveStockRequests = (
  requests: readonly StockRequest[],
  { depotId, depotName }: Depot,
  closedBefore: ReadonlySet<unknown>,
) =>
  transaction(async tx => {
    const closed = await readClosedRequests(tx)
    const isCurrent = ({ RequestId }: StockRequest) => !closed.has(RequestId) || closedBefore.has(RequestId)
    const rows = requests
      .filter(request => request.Origin && isCurrent(request))
      .map(request => [
        request.RequestId,
        textAsSent(request.VantroID),
        request.Origin,
        textAsSent(request.StockCode),
        textAsSent(request.StockLongDescription),
        request.StockId,
        depotName,
        depotId,
        request.Quantity,
      ])
    const columns = [
      'requestId',
      'jobId',
      'origin',
      'stockCode',
      'stockLongDescription',
      'stockId',
      'depotName',
      'depotId',
      'quantity',
    ] as const
    await storeRows(
      insertRows('insert or replace', 'cache_requeststock', columns, rows),
      timedFailure('InsertOrReplaceRequest', 'Failed to insert or replace request'),
      tx,
    )
  })

const GetTabletRequestIds = (on: Queries = database) =>
  all(
    on.selectFrom('cache_requeststock').select('requestId').orderBy('requestId'),
    timedFailure('GetTabletRequestIds', 'Failed to get request Ids'),
  )

/** How a refresh appears in the log. The screens that start one have their own entries. */
export interface RefreshLog {
  /** Writes an entry about what was found. */
  note: (description: string, ...details: readonly string[]) => unknown
  /** The names under which failed calls are logged. */
  depots: (jobId: string) => Names
  requests: Names
}

const logOfJobsToDo: RefreshLog = {
  note: () => {},
  depots: () => ['jobstodo', 'ProcessLiveStockRequests/GetJobStockDepots'],
  requests: ['jobstodo', 'GetRequestsToProcess/GetRequestStock'],
}

let lastRefresh: Promise<unknown> = Promise.resolve()

/** Runs one refresh at a time: the late answer of an older one would open requests again that were loaded since. */
export function refreshInTurn<Outcome>(refresh: () => Promise<Outcome>): Promise<Outcome> {
  const turn = lastRefresh.then(refresh)
  lastRefresh = turn.catch(() => {})
  return turn
}

/**
 * Gives the function by which a refresh asks the warehouse. A call that fails gives null. Once the warehouse has stayed
 * silent several times in a row, nothing more is asked.
 */
function askUntilSilent() {
  let silences = 0
  return async <Answer>(call: () => Promise<Answer>): Promise<Answer | null> => {
    if (silences === mostSilences) return null
    const answer = await nullIfFailed(
      call().catch((error: unknown) => {
        silences = isSilence(error) ? silences + 1 : 0
        throw error
      }),
    )
    if (answer) silences = 0
    return answer
  }
}

type Ask = ReturnType<typeof askUntilSilent>

/** Stores at which depots the warehouse holds stock for the jobs. Gives whether it has answered for all of them. */
async function refreshJobDepots(jobIds: readonly string[], ask: Ask, { note, ...names }: RefreshLog) {
  const knownRequests = (await GetTabletRequestIds().catch(() => [])).map(({ requestId }) => requestId)
  let isComplete = true
  for (const [place, jobId] of jobIds.entries()) {
    const depots = await ask(() => GetJobStockDepots(jobId, names.depots(jobId)))
    if (!depots) {
      isComplete = false
      continue
    }
    const depotsText = JSON.stringify(depots)
    const context = [
      `currentIndex: ${place}, acceptedJobs: ${JSON.stringify(jobIds)}`,
      `tabletRequestIds: ${JSON.stringify(knownRequests)}`,
    ]
    if (depots.length) note(`Depots found for accepted job ${jobId}`, `Depots returned: ${depotsText}`, ...context)
    else note(`Depots not found for accepted job ${jobId}`, ...context)
    for (const index of depots.keys())
      note('Inserting job depots', `index: ${index}, depots: ${depotsText}`, `jobId: ${jobId}`)
    await InsertJobStockDepots(jobId, depots)
  }
  return isComplete
}

function noteRequests(
  jobId: string,
  depots: readonly Depot[],
  requests: readonly StockRequest[],
  { note }: RefreshLog,
) {
  const depotsText = JSON.stringify(depots)
  const requestsText = `requests: ${JSON.stringify(requests)}`
  note(
    `Job Depots retreived from tablet database for accepted job ${jobId}`,
    `Accepted Job: ${jobId}, job Depots: ${depotsText}`,
  )
  if (requests.length) {
    note(`Requests Found  for accepted job ${jobId}`, requestsText, `Depots passed in: ${depotsText}`)
    note(`Caching Requests for accepted job ${jobId}`, requestsText)
  } else note(`Requests Not Found for accepted job ${jobId}`, `Requests Not Found. Depots passed in: ${depotsText}`)
}

/**
 * Asks the warehouse at which depots it holds stock for the jobs, and then each depot what it holds for the van. Where
 * a call fails, the device keeps what it knows. Gives all requests of the van, or null where the list has gaps: then
 * nothing may be deleted by it. Callers use `refreshInTurn`.
 */
export async function ProcessLiveStockRequests(
  jobIds: readonly string[],
  settings: CompanySettings,
  log: RefreshLog = logOfJobsToDo,
): Promise<StockRequest[] | null> {
  if (!usesLiveStock(settings) || !jobIds.length) return null
  const closedBefore = await readClosedRequests()
  const ask = askUntilSilent()
  const hasAllDepots = await refreshJobDepots(jobIds, ask, log)

  const jobDepots = await readJobDepots(jobIds, database)
  const depots = new Map(jobDepots.map(depot => [depot.depotId, depot]))
  const listed = new Map<unknown, StockRequest[]>()
  for (const depot of depots.values()) {
    const requests = await ask(() => GetRequests(device.get('currentWmsVehicleId'), depot.depotId, log.requests))
    if (!requests) continue
    listed.set(depot.depotId, requests)
    await CacheLiveStockRequests(requests, depot, closedBefore)
  }
  for (const jobId of jobIds) {
    const ownDepots = jobDepots.filter(depot => depot.jobId === jobId)
    const requests = ownDepots.flatMap(({ depotId }) => listed.get(depotId) ?? [])
    if (ownDepots.length) noteRequests(jobId, ownDepots, requests, log)
  }
  return hasAllDepots && listed.size === depots.size ? [...listed.values()].flat() : null
}

/** Deletes the requests that the warehouse no longer lists. */
export async function ClearDeletedRequests(listed: readonly Pick<StockRequest, 'RequestId'>[], on: Queries = database) {
  const ids = listed.map(({ RequestId }) => RequestId)
  const deleted = await all(
    on.deleteFrom('cache_requeststock').where('requestId', 'not in', ids).returning('requestId'),
    timedFailure('DeleteRequestsByListOfRequestIds', 'Failed to delete requests that are no longer listed'),
  )
  if (!deleted.length) return
  void logInfo({
    file: 'datacommon',
    location: 'ClearDeletedRequests',
    description: 'Deleting Requests',
    details: `requestsToDelete: ${JSON.stringify(deleted.map(({ requestId }) => requestId))}`,
  })
}

const selectUnpicked = (on: Queries) =>
  on.selectFrom('cache_requeststock').selectAll().where('hasStockBeenPicked', '=', 'false').orderBy('requestId')

/** Gives what the fitter still has to fetch. */
export async function GetNoncompleteTabletRequests(on: Queries = database) {
  const requests = await allDecoded(
    selectUnpicked(on).where('jobComplete', '=', 'false'),
    timedFailure('GetNoncompleteTabletRequests', 'Failed to get requests'),
  )
  void logInfo({
    file: 'datacommon',
    location: 'GetNoncompleteTabletRequests',
    description: `${requests.length} Incomplete Tablet Requests returned`,
  })
  return requests
}

/** Gives those of completed jobs too. */
export const GetTabletRequestsByDepotId = (depotId: number, on: Queries = database) =>
  allDecoded(
    selectUnpicked(on).where('depotId', '=', depotId),
    timedFailure('GetTabletRequestsByDepotId', `Failed to get requests by depot ID ${depotId}`),
  )

export const UpdateTabletRequest_ItemPicked = (requestId: number, on: Queries = database) =>
  run(
    on.updateTable('cache_requeststock').set({ hasStockBeenPicked: 'true' }).where('requestId', '=', requestId),
    timedFailure('UpdateTabletRequest_ItemPicked', `Failed to update hasStockBeenPicked for request ID ${requestId}`),
  )

/**
 * Gives the depots that hold stock for a job. The device knows them only for accepted jobs: else the server is asked.
 */
export async function GetStockLocations(
  jobId: string,
  isAccepted: boolean,
): Promise<{ depotId: string; depotName: string }[]> {
  if (isAccepted) {
    return (await GetJobStockDepotsByJobId(jobId)).map(({ depotId, depotName }) => ({
      depotId: String(depotId),
      depotName: depotName ?? '',
    }))
  }
  if (!(await askForServer())) throw new Reported('The server is not there')
  return (await GetInvoiceDepots(jobId)).map(({ Id, BranchName }) => ({
    depotId: String(Id),
    depotName: BranchName ?? '',
  }))
}
