/*
 * Puts the work of a job into words, with at most one entry for the work at a wheel and one for
 * the tyre removed there. A single query reads all items of the job with the names of their size,
 * brand and pattern; the rest is sorted out in memory. `summarizeWork` picks the main items of
 * each wheel and then gathers the goods and services whose parent they are.
 */
import { database } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import type { Failure } from '@/database/log'
import { allDecoded } from '@/database/query'

/**
 * The left joins keep an item whose type, size, brand or pattern is not in the cache; its names
 * are then null. The order by id makes "the first" item of a wheel the one with the lowest id.
 */
const itemsOf = (jobId: string, failure: Failure) =>
  allDecoded(
    database
      .selectFrom('workitems')
      .leftJoin('cache_workitemtypes as type', 'type.id', 'workitemtypeid')
      .leftJoin('cache_tyresizedata as size', 'size.id', 'tyresizeid')
      .leftJoin('cache_tyrebranddata as brand', 'brand.id', 'tyrebrandid')
      .leftJoin('cache_tyrepatterndata as pattern', 'pattern.id', 'tyrepatternid')
      .select([
        'workitems.id',
        'workitemtypeid',
        'parentworkitemid',
        'wheelposition',
        'serialnumber',
        'dotCode',
        'description',
        'classificationid',
        'size.size',
        'brand.name',
        'pattern.pattern_combined',
      ])
      .where('jobid', '=', jobId)
      .orderBy('workitems.id'),
    failure,
  )

/**
 * Follows from the columns selected above, so a change to the query changes this type too.
 */
type Item = Awaited<ReturnType<typeof itemsOf>>[number]

/**
 * The work at a wheel, or the tyre that was removed there, in words. Ids that the device does not know give an empty
 * text.
 */
export interface WheelSummary {
  id: number
  wheelPosition: string
  type: string
  isRemoval: boolean
  size: string
  brand: string
  pattern: string
  serialNumber: string
  dotCode: string
  /** One to a line. */
  services: string
  goods: string
}

/** Sorted by wheel. For each wheel the work comes first, and then the removed tyre. */
export async function summarizeWork(jobId: string, failure: Failure): Promise<WheelSummary[]> {
  const items = await itemsOf(jobId, failure)
  const isRemoval = (item: Item) => item.workitemtypeid === WorkItemType.TyreRemoval
  // Finds the children by the id of their parent, not by wheel. A child without a description
  // still takes up an empty line.
  const listBelow = (parent: Item, workClass: number) =>
    items
      .filter(item => item.parentworkitemid === parent.id && item.classificationid === workClass)
      .map(({ description }) => description)
      .join('\n')
  /** Where there are several, the one without a parent counts. */
  const mainOf = (found: Item[]) => found.find(({ parentworkitemid }) => parentworkitemid === null) ?? found[0]
  // The positions are sorted as text, so 'A10' would come before 'A2'. Items with null as their
  // position are left out of the summary.
  const wheels = [...new Set(items.map(({ wheelposition }) => wheelposition))]
    .filter(position => position !== null)
    .sort()
  const mainItems = wheels
    .flatMap(wheel => {
      const atWheel = items.filter(({ wheelposition }) => wheelposition === wheel)
      // Goods and services drop out by their class, a removed tyre by its type.
      const work = atWheel.filter(item => item.classificationid === WorkClass.Work && !isRemoval(item))
      // `mainOf` gives undefined for an empty list, as for a wheel with a removal but no new work;
      // the filter below takes that out.
      return [mainOf(work), mainOf(atWheel.filter(isRemoval))]
    })
    .filter(item => item !== undefined)
  return mainItems.map(item => ({
    id: item.id,
    wheelPosition: item.wheelposition!,
    isRemoval: isRemoval(item),
    type: isRemoval(item) ? 'Remove' : (item.description ?? ''),
    size: item.size ?? '',
    brand: item.name ?? '',
    pattern: item.pattern_combined ?? '',
    serialNumber: item.serialnumber ?? '',
    dotCode: item.dotCode ?? '',
    services: isRemoval(item) ? '' : listBelow(item, WorkClass.Services),
    goods: isRemoval(item) ? '' : listBelow(item, WorkClass.Goods),
  }))
}
