import { database } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { allDecoded } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { GetTabletJobById } from '@/jobs/lookups'
import { summarizeWork } from '@/jobs/workSummary'
import {
  GetTyreBrandName_ForBrandId,
  GetTyrePatternName_ForPatternId,
  GetTyreSize_ForSizeId,
} from '@/reference/catalogue'

const unread = (jobId: string) =>
  failure('PopulateDetails_WorkItemTable', `Failed to read the work of job ${jobId}`, 203, 'completedjobs')

const itemsOf = (jobId: string) =>
  allDecoded(
    database
      .selectFrom('workitems')
      .select(['id', 'tyresizeid', 'tyrebrandid', 'tyrepatternid', 'serialnumber', 'dotCode', 'quantity'])
      .where('jobid', '=', jobId)
      .orderBy('id'),
    unread(jobId),
  )

type Item = Awaited<ReturnType<typeof itemsOf>>[number]

/** A name that the device does not hold, or can't read, stays empty. */
async function nameOf(lookUp: (id: Id) => Promise<string | -1>, id: Id): Promise<string> {
  const name = await lookUp(id).catch(() => '')
  return name === -1 ? '' : name
}

const tyreOf = async (item: Item) => ({
  id: item.id,
  size: await nameOf(GetTyreSize_ForSizeId, item.tyresizeid),
  brand: await nameOf(GetTyreBrandName_ForBrandId, item.tyrebrandid),
  pattern: await nameOf(GetTyrePatternName_ForPatternId, item.tyrepatternid),
  serialNumber: item.serialnumber ?? '',
  dotCode: item.dotCode ?? '',
})

interface SuppliedTyre extends Awaited<ReturnType<typeof tyreOf>> {
  quantity: string
}

const PopulateSupplyOnlyDetails_WorkItemsTable = async (jobId: string): Promise<SuppliedTyre[]> =>
  Promise.all(
    (await itemsOf(jobId)).map(async item => ({
      ...(await tyreOf(item)),
      quantity: String(wholeNumber(item.quantity) ?? ''),
    })),
  )

/** All that the dialog of a job shows: it opens filled. */
export async function readDetails(jobId: string) {
  const job = await GetTabletJobById(jobId)
  if (!job) throw new Error(`Job ${jobId} is no longer on the device`)
  const isSupplyOnly = job.jobtypeid === JobType.SupplyOnly
  return {
    job,
    isSupplyOnly,
    rows: isSupplyOnly
      ? await PopulateSupplyOnlyDetails_WorkItemsTable(jobId)
      : await summarizeWork(jobId, unread(jobId)),
  }
}

export type JobDetails = Awaited<ReturnType<typeof readDetails>>
