import { database, type Queries } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { allDecoded, oneDecoded } from '@/database/query'
import { isSet, wholeNumber, yesOrNo } from '@/database/text'
import type { WorkItem } from '@/jobs/workItems'
import { GetOtcProductByOtcRef } from '@/reference/products'
import { identityOf, isRemouldOf } from '@/reference/tyreIdentity'
import { entriesOf, type Part, type Values } from './fields'

/** Several are a list; the column for one then says that there are others. */
const reasonsOf = ({ tyreremovalreason, additionaltyreremovalreasons: all }: WorkItem) =>
  tyreremovalreason === null
    ? []
    : isSet(all)
      ? all!
          .split('^')
          .map(wholeNumber)
          .filter(id => id !== null)
      : [tyreremovalreason]

/** A product that still exists decides, on whether it is obsolete too. */
async function identityOfFitted(item: WorkItem, on: Queries) {
  const product = await GetOtcProductByOtcRef(item.otc_ref, on)
  if (!product) return { identity: await identityOfRow(item, on), isObsolete: yesOrNo(item.isObsolete) }
  const { brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete } = product
  const identity = await identityOf(
    { brandId: brandid, sizeId: sizeid, patternId: patternid, loadIndex, speedRating, isRemould: yesOrNo(isRemould) },
    on,
  )
  return { identity, isObsolete: isObsolete === 'true' }
}

export const identityOfRow = (item: WorkItem, on: Queries) =>
  identityOf(
    {
      brandId: item.tyrebrandid,
      sizeId: item.tyresizeid,
      patternId: item.tyrepatternid,
      loadIndex: item.LoadSpeedIndex,
      speedRating: item.SpeedRating,
      isRemould: isRemouldOf(item.isnew, item.isremould),
    },
    on,
  )

/** What stands in the item, as the form shows it. */
function readFields<Of extends Part>(part: Of, item: WorkItem): Partial<Values<Of>> {
  const values = entriesOf(part).flatMap(([key, { cell }]) =>
    cell ? [[key, cell.shown(item[cell.column] ?? null)]] : [],
  )
  return Object.fromEntries(values) as Partial<Values<Of>>
}

/** The casing is of a tyre that came off, and only a fit can be of a casing of the warehouse. */
function workFieldsOf(item: WorkItem): Partial<Values<'work'>> {
  const { casingbarcode, casingdestination, thirdpartycasingbarcode, wmsfitcop, ...fields } = readFields('work', item)
  if (item.workitemtypeid === WorkItemType.WarehouseFit) return { ...fields, wmsfitcop }
  if (item.workitemtypeid !== WorkItemType.TyreRemoval) return fields
  return { ...fields, casingbarcode, casingdestination, thirdpartycasingbarcode, tyreremovalreason: reasonsOf(item) }
}

const retorqueTimes = ({ isparent, ReTorqueTime_Original, ReTorqueTime }: WorkItem) =>
  isparent === 'false' ? { original: null, current: null } : { original: ReTorqueTime_Original, current: ReTorqueTime }

async function removedTyre(item: WorkItem, on: Queries) {
  return {
    otcRef: wholeNumber(item.otc_ref),
    isObsolete: item.isObsolete === 'true',
    fields: { ...(await identityOfRow(item, on)), ...readFields('removed', item), tyreremovalreason: reasonsOf(item) },
  }
}

/**
 * Reads all of a wheel's work before the form takes any of it; null where there is none. A read that fails rejects:
 * from a form that lacks something the next save would wipe it.
 */
export async function CheckForExistingDetails(jobId: string, position: string, on: Queries = database) {
  const file = 'wheelposition'
  const item = await oneDecoded(
    on
      .selectFrom('workitems')
      .selectAll()
      .where('jobid', '=', jobId)
      .where('wheelposition', '=', position)
      .where(row => row.or([row('parentworkitemid', 'is', null), row('workitemtypeid', '=', WorkItemType.TyreRemoval)]))
      .orderBy(row => row('parentworkitemid', 'is not', null))
      .orderBy('id')
      .limit(1),
    failure('CheckForExistingDetails', 'Failed to check for existing wheel position work item', 203, file),
  )
  if (!item) return null
  const isPrimary = item.parentworkitemid === null
  await logInfo(
    {
      file,
      location: 'CheckForExistingDetails',
      details: `Job Id: ${jobId}; Work item Id: ${item.id};`,
      description: `Existing details ${isPrimary ? '' : 'removed tyre details '}found for wheel position ${position}`,
    },
    on,
  )

  const children = await allDecoded(
    on
      .selectFrom('workitems')
      .leftJoin('cache_workitemtypes as types', 'types.id', 'workitemtypeid')
      .selectAll('workitems')
      .select('classificationid')
      .where('parentworkitemid', '=', item.id)
      .orderBy('workitems.id'),
    failure('LoadWheelPositionDetails', `Failed to read work item ${item.id}`, 203, file),
  )
  const typesOf = (classification: number) =>
    children
      .filter(({ classificationid }) => classificationid === classification)
      .map(({ workitemtypeid }) => workitemtypeid!)
  const removed = children.find(({ workitemtypeid }) => workitemtypeid === WorkItemType.TyreRemoval)

  const { identity, isObsolete } = await identityOfFitted(item, on)
  return {
    /** What the next save writes over. */
    id: item.id,
    /** Null where only a removed tyre was found. */
    previousType: isPrimary ? item.workitemtypeid : null,
    otcRef: wholeNumber(item.otc_ref),
    /** Null where nothing says so. */
    isObsolete,
    fields: { ...identity, ...workFieldsOf(item) },
    /** It has a tyre that the device's catalogue lacks. */
    isUnlisted: (Number(item.tyrebrandid) > 0 && !identity.brand) || (Number(item.tyresizeid) > 0 && !identity.size),
    retorqueTimes: retorqueTimes(item),
    removed: removed ? await removedTyre(removed, on) : null,
    goods: typesOf(WorkClass.Goods),
    /** With the retorque, which has a switch of its own. */
    services: typesOf(WorkClass.Services),
  }
}
