/*
 * Gathers what the dialog of a completed job shows. `readDetails` loads the job and then takes one
 * of two ways: the items of a supply-only job are listed one by one with their tyre names, and
 * other work is summarized by `summarizeWork`. A failed name lookup leaves an empty text, but a
 * missing job or unreadable items reject.
 */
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

/**
 * Both ways of reading the work report a failure with this same entry.
 */
const notRead = (jobId: string) =>
  failure('PopulateDetails_WorkItemTable', `Failed to read the work of job ${jobId}`, 203, 'completedjobs')

const readSuppliedItems = (jobId: string) =>
  allDecoded(
    database
      .selectFrom('workitems')
      .select(['id', 'tyresizeid', 'tyrebrandid', 'tyrepatternid', 'serialnumber', 'dotCode', 'quantity'])
      .where('jobid', '=', jobId)
      .orderBy('id'),
    notRead(jobId),
  )

type SuppliedItem = Awaited<ReturnType<typeof readSuppliedItems>>[number]

/** Gives an empty text for a name that the device does not have or can't read. */
async function nameOf(findName: (id: Id) => Promise<string | -1>, id: Id): Promise<string> {
  // A lookup answers -1 for a name it does not find. That and a rejection both end as an empty
  // text, so one bad name can't spoil the `Promise.all` over the items.
  const name = await findName(id).catch(() => '')
  return name === -1 ? '' : name
}

/**
 * The quantity is reduced to a whole number, '2.7' to '2', and is empty where there is none.
 */
const readTyre = async (item: SuppliedItem) => ({
  id: item.id,
  size: await nameOf(GetTyreSize_ForSizeId, item.tyresizeid),
  brand: await nameOf(GetTyreBrandName_ForBrandId, item.tyrebrandid),
  pattern: await nameOf(GetTyrePatternName_ForPatternId, item.tyrepatternid),
  serialNumber: item.serialnumber ?? '',
  dotCode: item.dotCode ?? '',
  quantity: String(wholeNumber(item.quantity) ?? ''),
})

async function PopulateSupplyOnlyDetails_WorkItemsTable(jobId: string) {
  const items = await readSuppliedItems(jobId)
  return Promise.all(items.map(readTyre))
}

/** Reads all that the dialog of a job shows, so that it opens with everything in place. */
export async function readDetails(jobId: string) {
  const job = await GetTabletJobById(jobId)
  if (!job) throw new Error(`Job ${jobId} is no longer on the device`)
  const isSupplyOnly = job.jobtypeid === JobType.SupplyOnly
  return {
    job,
    isSupplyOnly,
    rows: isSupplyOnly
      ? await PopulateSupplyOnlyDetails_WorkItemsTable(jobId)
      : await summarizeWork(jobId, notRead(jobId)),
  }
}

export type JobDetails = Awaited<ReturnType<typeof readDetails>>
