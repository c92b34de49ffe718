import { WorkItemType } from '@/database/kinds'
import type { Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, run } from '@/database/query'
import { isServerId } from '@/database/text'
import { GetWorkitemsByJobId, placeOf, type WorkItem } from '@/jobs/workItems'

// What earlier work took can be sold long ago, or come from a colleague's van. The device lacks that stock, and must not
// ask for it: the customer would pay twice.

/** The work came from the server. What the fitter does here needs stock from his van, also once it was sent. */
const isFromServer = ({ apiid, needsStock }: Pick<WorkItem, 'apiid' | 'needsStock'>) =>
  isServerId(apiid) && needsStock !== 'true'

/** The work at a wheel came from the server, done. */
export const isEarlierWork = (item: Pick<WorkItem, 'apiid' | 'needsStock' | 'completeddate'>) =>
  isFromServer(item) && Number(item.completeddate) > 0

const selectTypes = (jobId: string, position: string, on: Queries) =>
  on
    .selectFrom('workitems')
    .select(['workitemtypeid', 'WmsFitCop', 'apiid', 'needsStock', 'completeddate'])
    .where('jobid', '=', jobId)
    .where('wheelposition', '=', position)

/**
 * Gives the types of the earlier work at a wheel. The server does not say whether "Casing Fit" took a casing of the
 * warehouse, so only a "No" that was answered here tells that it did not.
 */
export async function readEarlierTypes(jobId: string, position: string, on: Queries): Promise<(number | null)[]> {
  const work = await all(
    selectTypes(jobId, position, on),
    timedFailure('readEarlierTypes', `Failed to read the earlier work of job ${jobId} at ${position}`),
  )
  return work
    .filter(isEarlierWork)
    .filter(({ workitemtypeid, WmsFitCop }) => workitemtypeid !== WorkItemType.WarehouseFit || WmsFitCop !== 'false')
    .map(({ workitemtypeid }) => workitemtypeid)
}

/** Notes which work at a wheel the fitter has done here: all but what was there already. */
export const noteStockNeeded = (
  jobId: string,
  position: string,
  earlierTypes: readonly (number | null)[],
  tx: Queries,
) =>
  run(
    tx
      .updateTable('workitems')
      .set({ needsStock: 'true' })
      .where('jobid', '=', jobId)
      .where('wheelposition', '=', position)
      .where('workitemtypeid', 'not in', earlierTypes),
    timedFailure('noteStockNeeded', `Failed to note what the work of job ${jobId} at ${position} needs`),
  )

const notNoted = (jobId: string) =>
  timedFailure('noteStockOfLines', `Failed to note what the lines of job ${jobId} need`)

// The server does not say whether the tyres of a supply-only job were handed over. Each pause and completion signs such
// a job, so on one that came without a signature they were not. On any other the fitter has to say it.

/** Gives the lines whose tyres can have been handed over by others, or before the clean-up has deleted the job. */
export async function readEarlierLines(jobId: string, on: Queries): Promise<number[]> {
  const lines = await all(
    on
      .selectFrom('workitems')
      .innerJoin('jobs', 'jobs.id', 'jobid')
      .select(['workitems.id', 'apiid', 'needsStock'])
      .where('jobid', '=', jobId)
      .where('signaturestimestamp', '>', 0),
    timedFailure('readEarlierLines', `Failed to read the earlier lines of job ${jobId}`),
  )
  return lines.filter(isFromServer).map(({ id }) => id)
}

/** Notes which lines need tyres of the van. Call it before the job gets the signature of this pause or completion. */
export const noteStockOfLines = async (jobId: string, tx: Queries) =>
  run(
    tx
      .updateTable('workitems')
      .set({ needsStock: 'true' })
      .where('jobid', '=', jobId)
      .where('id', 'not in', await readEarlierLines(jobId, tx)),
    notNoted(jobId),
  )

/**
 * Notes of lines that the server knows whether they need tyres of the van: of all, or of those at some places. Once
 * others have signed the job, they can have handed over any of them. Until then a new line is only planned, though the
 * job can have the signature of a pause here.
 */
export async function noteLinesOfOthers(jobId: string, needsStock: 'true' | 'false', tx: Queries, places?: string[]) {
  const ids = ((await GetWorkitemsByJobId(jobId, tx)) ?? [])
    .filter(item => item.workitemtypeid === WorkItemType.SuppliedTyre && isServerId(item.apiid))
    .filter(line => places?.includes(placeOf(line)) ?? true)
    .map(({ id }) => id)
  await run(tx.updateTable('workitems').set({ needsStock }).where('id', 'in', ids), notNoted(jobId))
}
