import { database } from '@/database/connection'
import { JobType, WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { allDecoded } from '@/database/query'
import { wholeNumber, type Id } from '@/database/text'
import { GetTabletJobById } from '@/jobs/lookups'
import { GetTyreBrandName_ForBrandId, GetTyrePatternName_ForPatternId, GetTyreSize_ForSizeId } from '@/reference/catalogue'

/** Of work item types. */
const classification = { work: 1, goods: 2, services: 3 }

const itemsOf = (jobId: string) => allDecoded(database.selectFrom('workitems').leftJoin('cache_workitemtypes as type', 'type.id', 'workitemtypeid')
  .select([
    'workitems.id', 'workitemtypeid', 'parentworkitemid', 'wheelposition', 'tyresizeid', 'tyrebrandid', 'tyrepatternid', 'serialnumber',
    'dotCode', 'quantity', 'description', 'classificationid',
  ])
  .where('jobid', '=', jobId).orderBy('workitems.id'),
failure('PopulateDetails_WorkItemTable', `Failed to read the work of job ${jobId}`, 203, 'completedjobs'))

type Item = Awaited<ReturnType<typeof itemsOf>>[number]

/** A name that the device does not hold, or can't read, stays empty. */
async function nameOf(lookUp: (id: Id) => Promise<string | -1>, id: Id): Promise<string> {
  const name = await lookUp(id).catch(() => '')
  return name === -1 ? '' : name
}

const tyreOf = async (item: Item) => ({
  id: item.id!,
  size: await nameOf(GetTyreSize_ForSizeId, item.tyresizeid),
  brand: await nameOf(GetTyreBrandName_ForBrandId, item.tyrebrandid),
  pattern: await nameOf(GetTyrePatternName_ForPatternId, item.tyrepatternid),
  serialNumber: item.serialnumber ?? '',
  dotCode: item.dotCode ?? '',
})

type Tyre = Awaited<ReturnType<typeof tyreOf>>

/** The work at a wheel, or the tyre that was taken off there. */
export interface WheelWork extends Tyre {
  wheelPosition: string
  type: string
  isRemoval: boolean
  /** A line each. */
  services: string
  goods: string
}

export interface SuppliedTyre extends Tyre {
  quantity: string
}

/** By wheel: what was done there first, then the tyre that was taken off. */
async function PopulateDetails_WorkItemTable(jobId: string): Promise<WheelWork[]> {
  const items = await itemsOf(jobId)
  const isRemoval = (item: Item) => item.workitemtypeid === WorkItemType.TyreRemoval
  const below = (parent: Item, kind: number) =>
    items.filter(item => item.parentworkitemid === parent.id && item.classificationid === kind).map(({ description }) => description).join('\n')
  const wheels = [...new Set(items.map(({ wheelposition }) => wheelposition))].filter(position => position !== null).sort()
  const shown = wheels.flatMap(wheel => {
    const here = items.filter(({ wheelposition }) => wheelposition === wheel)
    return [here.find(item => item.classificationid === classification.work && !isRemoval(item)), here.find(isRemoval)]
  }).filter(item => item !== undefined)
  return Promise.all(shown.map(async item => ({
    ...(await tyreOf(item)),
    wheelPosition: item.wheelposition!,
    isRemoval: isRemoval(item),
    type: isRemoval(item) ? 'Remove' : (item.description ?? ''),
    services: isRemoval(item) ? '' : below(item, classification.services),
    goods: isRemoval(item) ? '' : below(item, classification.goods),
  })))
}

const PopulateSupplyOnlyDetails_WorkItemsTable = async (jobId: string): Promise<SuppliedTyre[]> =>
  Promise.all((await itemsOf(jobId)).map(async item => ({ ...(await tyreOf(item)), quantity: String(wholeNumber(item.quantity) ?? '') })))

/** All that the dialog of a job shows: it opens filled. */
export async function readDetails(jobId: string) {
  const job = await GetTabletJobById(jobId)
  if (!job) throw new Error(`Job ${jobId} is no longer on the device`)
  const isSupplyOnly = job.jobtypeid === JobType.SupplyOnly
  return {
    job,
    isSupplyOnly,
    rows: isSupplyOnly ? await PopulateSupplyOnlyDetails_WorkItemsTable(jobId) : await PopulateDetails_WorkItemTable(jobId),
  }
}

export type JobDetails = Awaited<ReturnType<typeof readDetails>>
