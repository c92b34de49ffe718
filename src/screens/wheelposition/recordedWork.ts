import { database, type Queries } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { allDecoded, oneDecoded } from '@/database/query'
import { isSet, wholeNumber, yesOrNo } from '@/database/text'
import type { WorkItem } from '@/jobs/workItems'
import { GetOtcProductByOtcRef } from '@/reference/products'
import { identityOf, isRemouldOf } from '@/reference/tyreIdentity'
import { entriesOf, type Part, type Values } from './fields'

/** Several reasons stand in a column of their own, and the column for a single one then has "other". */
function readReasons({ tyreremovalreason, additionaltyreremovalreasons }: WorkItem): number[] {
  if (tyreremovalreason === null) return []
  if (!isSet(additionaltyreremovalreasons)) return [tyreremovalreason]
  return additionaltyreremovalreasons!
    .split('^')
    .map(wholeNumber)
    .filter(id => id !== null)
}

/**
 * Reads the details of the fitted tyre from its product. If the catalogue no longer has the product, they come from the
 * item.
 */
async function readFittedTyre(item: WorkItem, on: Queries) {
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

/** Gives the item's columns as values of the form. */
function readFields<Of extends Part>(part: Of, item: WorkItem): Partial<Values<Of>> {
  const values = entriesOf(part).flatMap(([key, { cell }]) =>
    cell ? [[key, cell.shown(item[cell.column] ?? null)]] : [],
  )
  return Object.fromEntries(values) as Partial<Values<Of>>
}

/** Leaves out fields that the type of the work does not have. The columns can still hold values of an earlier type. */
function readWorkFields(item: WorkItem): Partial<Values<'work'>> {
  const { casingbarcode, casingdestination, thirdpartycasingbarcode, wmsfitcop, ...fields } = readFields('work', item)
  if (item.workitemtypeid === WorkItemType.WarehouseFit) return { ...fields, wmsfitcop }
  if (item.workitemtypeid !== WorkItemType.TyreRemoval) return fields
  return { ...fields, casingbarcode, casingdestination, thirdpartycasingbarcode, tyreremovalreason: readReasons(item) }
}

const readRetorqueTimes = ({ isparent, ReTorqueTime_Original, ReTorqueTime }: WorkItem) =>
  isparent === 'false' ? { original: null, current: null } : { original: ReTorqueTime_Original, current: ReTorqueTime }

async function readRemovedTyre(item: WorkItem, on: Queries) {
  return {
    otcRef: wholeNumber(item.otc_ref),
    isObsolete: item.isObsolete === 'true',
    fields: {
      ...(await identityOfRow(item, on)),
      ...readFields('removed', item),
      tyreremovalreason: readReasons(item),
    },
  }
}

/**
 * Reads all work at a wheel. Null means that there is none. It rejects if anything can't be read, since the next save
 * would wipe what the form lacks.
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

  const { identity, isObsolete } = await readFittedTyre(item, on)
  return {
    /** The item that the next save writes over. */
    id: item.id,
    /** Null means that only a removed tyre was found, whose own work is at another wheel. */
    previousType: isPrimary ? item.workitemtypeid : null,
    otcRef: wholeNumber(item.otc_ref),
    /** Null means that this is not known. */
    isObsolete,
    fields: { ...identity, ...readWorkFields(item) },
    /** The item has a brand or a size that the device's catalogue lacks. */
    isUnlisted: (Number(item.tyrebrandid) > 0 && !identity.brand) || (Number(item.tyresizeid) > 0 && !identity.size),
    /**
     * The work was saved on this form, so its empty fields are meant to be empty. A quick inspection counts as done at
     * every wheel, whether or not somebody has opened it.
     */
    isSaved: Number(item.completeddate) > 0 && item.workitemtypeid !== WorkItemType.QuickInspection,
    retorqueTimes: readRetorqueTimes(item),
    removed: removed ? await readRemovedTyre(removed, on) : null,
    goods: typesOf(WorkClass.Goods),
    /** The retorque is among them, although the form has a field of its own for it. */
    services: typesOf(WorkClass.Services),
  }
}
