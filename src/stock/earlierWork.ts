import { WorkItemType } from '@/database/kinds'
import type { Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { all, run } from '@/database/query'
import { isServerId } from '@/database/text'
import type { WorkItem } from '@/jobs/workItems'

// What earlier work took can be sold long ago, or come from a colleague's van. The device lacks that stock, and must not
// ask for it: the customer would pay twice.

/** The work came from the server, done. What the fitter does here needs stock from his van, also once it was sent. */
export const isEarlierWork = ({
  apiid,
  needsStock,
  completeddate,
}: Pick<WorkItem, 'apiid' | 'needsStock' | 'completeddate'>) =>
  isServerId(apiid) && needsStock !== 'true' && Number(completeddate) > 0

const selectTypes = (jobId: string, position: string, on: Queries) =>
  on
    .selectFrom('workitems')
    .select(['workitemtypeid', 'WmsFitCop', 'apiid', 'needsStock', 'completeddate'])
    .where('jobid', '=', jobId)
    .where('wheelposition', '=', position)

/** Gives the types of the earlier work at a wheel. */
export async function readEarlierTypes(jobId: string, position: string, on: Queries): Promise<(number | null)[]> {
  const work = await all(
    selectTypes(jobId, position, on),
    timedFailure('readEarlierTypes', `Failed to read the earlier work of job ${jobId} at ${position}`),
  )
  return work
    .filter(isEarlierWork)
    .filter(({ workitemtypeid, WmsFitCop }) => workitemtypeid !== WorkItemType.WarehouseFit || WmsFitCop === 'true')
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
