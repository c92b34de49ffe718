import { device } from '@/device/stores'
import { insertRows } from '@/database/batches'
import { database, transaction, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, run } from '@/database/query'
import { asSent, storeRows } from '@/database/rows'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { inPassing } from '@/server/failures'
import { GetInvoiceDepots, GetJobStockDepots, GetRequests, type StockDepot, type StockRequest } from '@/server/stock'

export const DeleteJobStockDepotsByJobId = (jobId: string, on: Queries = database) =>
  run(on.deleteFrom('cache_jobstockdepots').where('jobId', '=', jobId),
    timedFailure('DeleteJobStockDepotsByJobId', `Failed to delete stock locations for job ID ${jobId}`))

/** The stock that was asked for. */
export const DeleteRequestByJobId = (jobId: string, on: Queries = database) =>
  run(on.deleteFrom('cache_requeststock').where('jobId', '=', jobId),
    timedFailure('DeleteRequestByJobId', `Failed to delete requests for job ID ${jobId}`))

/** The job is done: nothing more is loaded for it. */
export const CompleteRequestByJobId = (jobId: string, on: Queries = database) =>
  run(on.updateTable('cache_requeststock').set({ jobComplete: 'true' }).where('jobId', '=', jobId),
    timedFailure('CompleteRequestByJobId', `Failed to complete request for job ${jobId}`))

const depotsOf = (jobIds: readonly string[], on: Queries) =>
  all(on.selectFrom('cache_jobstockdepots').select(['jobId', 'depotId', 'depotName']).where('jobId', 'in', jobIds).groupBy(['jobId', 'depotId']),
    timedFailure('GetJobStockDepotsByJobId', `Failed to get job stock depots for Job ID ${jobIds.join(', ')}`))

export const GetJobStockDepotsByJobId = (jobId: string, on: Queries = database) => depotsOf([jobId], on)

/** What the device knows already stays. */
const InsertJobStockDepots = (jobId: string, depots: readonly StockDepot[]) =>
  transaction(async tx => {
    const held = await depotsOf([jobId], tx)
    const added = depots.filter(({ Id }) => !held.some(({ depotId }) => depotId === Id))
    if (!added.length) return
    await run(tx.insertInto('cache_jobstockdepots').values(added.map(({ Id, BranchName }) => ({ depotId: Id, depotName: BranchName, jobId }))),
      timedFailure('InsertJobStockDepot', `Failed to insert job stock depot. Job ID: ${jobId}`))
  })

type Depot = Awaited<ReturnType<typeof depotsOf>>[number]

/** One without a place to pick from is no request. What is listed again is open again. */
async function CacheLiveStockRequests(requests: readonly StockRequest[], { depotId, depotName }: Depot) {
  const rows = requests.filter(({ Origin }) => Origin).map(request => [
    request.RequestId, asSent(request.VantroID), request.Origin, asSent(request.StockCode), asSent(request.StockLongDescription), request.StockId,
    depotName, depotId, request.Quantity,
  ])
  const columns = ['requestId', 'jobId', 'origin', 'stockCode', 'stockLongDescription', 'stockId', 'depotName', 'depotId', 'quantity'] as const
  await storeRows(insertRows('insert or replace', 'cache_requeststock', columns, rows),
    timedFailure('InsertOrReplaceRequest', 'Failed to insert or replace request'))
}

/**
 * Fetches where the warehouse holds stock for these jobs, and what it holds there for the van. A job or a depot that can't be asked
 * about keeps what is known of it.
 */
export async function ProcessLiveStockRequests(jobIds: readonly string[], settings: CompanySettings) {
  if (!usesLiveStock(settings) || !jobIds.length) return
  for (const jobId of jobIds) {
    const depots = await inPassing(GetJobStockDepots(jobId))
    if (depots) await InsertJobStockDepots(jobId, depots)
  }
  const depots = new Map((await depotsOf(jobIds, database)).map(depot => [depot.depotId, depot]))
  for (const depot of depots.values()) {
    const requests = await inPassing(GetRequests(device.get('currentWmsVehicleId'), depot.depotId))
    if (requests) await CacheLiveStockRequests(requests, depot)
  }
}

/** For the fitter: of an accepted job what the device knows, of another what the server says. Empty where that can't be had. */
export async function GetStockLocations(jobId: string, isAccepted: boolean): Promise<{ depotId: string; depotName: string }[]> {
  if (isAccepted) {
    return (await GetJobStockDepotsByJobId(jobId)).map(({ depotId, depotName }) => ({ depotId: String(depotId), depotName: depotName ?? '' }))
  }
  const depots = await inPassing(GetInvoiceDepots(jobId))
  return (depots ?? []).map(({ Id, BranchName }) => ({ depotId: String(Id), depotName: BranchName ?? '' }))
}
