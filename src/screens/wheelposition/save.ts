import type { Insertable } from 'kysely'
import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { one, run } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { flagOf } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { DeletePhotosByPositionAndJobId, UpdateWorkItemPhotoPositions } from '@/jobs/photos'
import { GetWorkItemAPIId_ForId, UpdateWorkItemWheelPosition_ForWheelPosition, type WorkItem } from '@/jobs/workItems'
import { NONE, type TyreIdentity } from '@/reference/tyreIdentity'
import type { CompanySettings } from '@/server/companySettings'
import { UpdateWMSWheelPositions } from '@/stock/positions'
import { ProcessCasing, SetCasingBarcodeSequence } from './casings'
import { entriesOf, type Part } from './fields'
import { hasRemovedTyre, partOf, service, type WheelForm } from './form'
import { lacksTread, WheelPositionMandatoryFieldsEntered } from './missing'
import { hasWork, savePlainPhotos, type Wheel } from './photos'
import { ClearTyreRemovalReasons, DeleteRemovedTyreDetails, productOf } from './products'
import { identityOfRow } from './recordedWork'
import { readMovable } from './stock'
import { missingStock, recordStock, type StockRefusal } from './stockSave'

/** What stood at the wheel when it was opened. The id is that of the work that the next save writes over. */
export interface StoredWork {
  id: number | null
  previousType: number | null
  goods: readonly number[]
  services: readonly number[]
}

type Item = Partial<Insertable<Schema['workitems']>>

const file = 'wheelposition'
const done = 1

const indexText = (chosen: TyreIdentity['loadindex']) =>
  chosen === null ? null : chosen.value === NONE.value ? '' : chosen.text
const idOf = (chosen: TyreIdentity['brand']) => (chosen === null ? null : Number(chosen.value))

const identityOfItem = ({ brand, size, pattern, loadindex, speedrating, neworremould }: TyreIdentity): Item => ({
  tyrebrandid: idOf(brand),
  tyresizeid: idOf(size),
  tyrepatternid: idOf(pattern),
  isnew: flagOf(neworremould === 1),
  isremould: flagOf(neworremould === 2),
  LoadSpeedIndex: indexText(loadindex),
  SpeedRating: indexText(speedrating),
})

/** All that the form holds, hidden or not. */
function itemOf(form: WheelForm, part: Part): Item {
  const values = partOf(form, part).values as unknown as Record<string, never>
  const cells = entriesOf(part).flatMap(([key, { cell }]) => (cell ? [[cell.column, cell.stored(values[key]!)]] : []))
  const item: Item = { ...(Object.fromEntries(cells) as Item), ...identityOfItem(form[part].values) }
  // The forms of agriculture and plant do without it.
  return form.visit.family === 'default' ? item : { ...item, ThirdPartyCasingBarcode: null }
}

/**
 * Up to the first other choice the tyre stays as it is stored, with what the device's catalogue lacks and the form
 * can't show.
 */
async function keepTyre(item: Item, stored: WorkItem, tx: Queries): Promise<Item> {
  const shown = identityOfItem(await identityOfRow(stored, tx))
  const kept = { ...item }
  for (const column of ['tyrebrandid', 'tyresizeid', 'tyrepatternid'] as const) {
    if (item[column] !== shown[column]) break
    kept[column] = stored[column]
  }
  return kept
}

/**
 * Of several, the column for one says that there are others. One that the device does not know stays until another is
 * chosen.
 */
const reasonsOf = (reasons: readonly number[]): Item => ({
  ...(reasons.length > 1
    ? { tyreremovalreason: 14, additionaltyreremovalreasons: reasons.join('^') }
    : { tyreremovalreason: reasons[0] ?? null, additionaltyreremovalreasons: '' }),
  ...(reasons.length ? { unknownremovalreason: null } : {}),
})

async function insert(item: Item, location: string, description: string, tx: Queries): Promise<number> {
  return (await one(
    tx.insertInto('workitems').values(item).returning('id'),
    failure(location, description, 201, file),
  ))!.id
}

async function savePrimary(
  form: WheelForm,
  wheel: Wheel,
  existing: WorkItem | null,
  otcRef: number | null,
  tx: Queries,
): Promise<number> {
  const { values, isObsolete } = form.work
  const item: Item = {
    ...itemOf(form, 'work'),
    completeddate: done,
    otc_ref: String(otcRef),
    isObsolete: String(isObsolete),
    ReTorqueTime_Original: form.retorque.original,
    ReTorqueTime: form.retorque.current,
    InitialTorqueTime_Original: null,
    InitialTorqueTime: null,
    stockcode: null,
    strecord: null,
    ...(values.worktype === WorkItemType.TyreRemoval ? reasonsOf(values.tyreremovalreason) : {}),
    ...(values.followupworkrequired ? {} : { followUpWorkOption: null }),
  }
  if (!existing) {
    const { jobId: jobid, position } = wheel
    const id = await insert(
      {
        ...item,
        jobid,
        wheelposition: position,
        OriginalWheelPosition: position,
        isparent: 'true',
        tabletinitiated: 'true',
      },
      'CreateNewDetails',
      'Failed to save new work item',
      tx,
    )
    await logInfo({ file, location: 'CreateNewDetails', description: `Creating new work item with ID ${id}` }, tx)
    return id
  }
  if (!form.work.states.swapfromposition.isShown) delete item.swapfromposition
  await run(
    tx
      .updateTable('workitems')
      .set(await keepTyre(item, existing, tx))
      .where('id', '=', existing.id),
    failure('UpdateExistingDetails', 'Failed to update existing work item details', 202, file),
  )
  await logInfo(
    { file, location: 'UpdateExistingDetails', description: `Updated details for work item ${existing.id}` },
    tx,
  )
  return existing.id
}

async function UpdateRemovedTyreDetails(
  form: WheelForm,
  wheel: Wheel,
  parentId: number,
  otcRef: number | null,
  tx: Queries,
) {
  if (form.work.values.worktype === WorkItemType.TyreRemoval) return
  const stored = await one(
    tx
      .selectFrom('workitems')
      .selectAll()
      .where('parentworkitemid', '=', parentId)
      .where('workitemtypeid', '=', WorkItemType.TyreRemoval)
      .orderBy('id')
      .limit(1),
    failure('UpdateRemovedTyreDetails', 'Failed to check for existing removed tyre details', 203, file),
  )
  if (!hasRemovedTyre(form)) {
    if (stored) await DeleteRemovedTyreDetails(parentId, tx)
    return
  }
  const item: Item = {
    ...itemOf(form, 'removed'),
    ...reasonsOf(form.removed.values.tyreremovalreason),
    completeddate: done,
    isObsolete: flagOf(form.removed.isObsolete),
    otc_ref: otcRef === null ? null : String(otcRef),
  }
  if (stored) {
    await run(
      tx
        .updateTable('workitems')
        .set(await keepTyre(item, stored, tx))
        .where('id', '=', stored.id),
      failure('UpdateExistingRemovedTyreDetails', 'Failed to update existing removed tyre details', 202, file),
    )
  } else {
    await insert(
      {
        ...item,
        ...below(wheel, parentId),
        workitemtypeid: WorkItemType.TyreRemoval,
        apiparentworkitemid: await GetWorkItemAPIId_ForId(parentId, tx),
      },
      'CreateNewRemovedTyreDetails',
      'Failed to save new, removed tyre details',
      tx,
    )
  }
}

const below = ({ jobId, position }: Wheel, parentId: number): Item => ({
  jobid: jobId,
  wheelposition: position,
  parentworkitemid: parentId,
  tabletinitiated: 'true',
})

const suppliedSteps = {
  goods: {
    add: 'AddNewGoodsSuppliedItems',
    remove: 'DeleteRemovedGoodsSupplied',
    keep: 'UpdatedExistingGoodsCompletedDate',
  },
  services: {
    add: 'AddNewServiceItems',
    remove: 'DeleteRemovedServiceItems',
    keep: 'UpdatedExistingServicesCompletedDate',
  },
}

/** Brings the goods or services below the work into line with what is ticked. */
async function updateSupplied(
  side: 'goods' | 'services',
  ticked: readonly number[],
  before: readonly number[],
  wheel: Wheel,
  parentId: number,
  tx: Queries,
) {
  const failed = (step: 'add' | 'remove' | 'keep', told: string, code: number) =>
    failure(suppliedSteps[side][step], `Failed to ${told} ${side}`, code, file)
  const added = ticked.filter(type => !before.includes(type))
  const removed = before.filter(type => !ticked.includes(type))
  const kept = ticked.filter(type => before.includes(type))
  if (added.length) {
    await run(
      tx
        .insertInto('workitems')
        .values(added.map(workitemtypeid => ({ ...below(wheel, parentId), workitemtypeid, completeddate: done }))),
      failed('add', 'save new', 201),
    )
  }
  if (removed.length) {
    await run(
      tx.deleteFrom('workitems').where('parentworkitemid', '=', parentId).where('workitemtypeid', 'in', removed),
      failed('remove', 'remove', 204),
    )
  }
  if (kept.length) {
    await run(
      tx
        .updateTable('workitems')
        .set({ completeddate: done })
        .where('parentworkitemid', '=', parentId)
        .where('workitemtypeid', 'in', kept),
      failed('keep', 'update completed date for existing', 202),
    )
  }
}

/** The whole of the wheel's work goes to the one that the fitter has chosen. */
async function UpdateWheelPositionForAllWorkItems({ work, visit }: WheelForm, { jobId, position }: Wheel, tx: Queries) {
  const { changewheelposition, wheelpositionoverride: to } = work.values
  if (!changewheelposition || !to) return
  await UpdateWorkItemWheelPosition_ForWheelPosition(jobId, position, to, tx)
  await UpdateWMSWheelPositions(jobId, [{ from: position, to }], visit.settings, tx)
  await UpdateWorkItemPhotoPositions(position, to, jobId, visit.settings.AdditionalPhotosEnabled === true, tx)
}

/** The job can have got the server's id meanwhile, and work can have gone. */
async function present(wheel: Wheel, { id }: StoredWork, tx: Queries) {
  const jobId = currentJob().id
  const row =
    id === null
      ? null
      : await one(
          tx.selectFrom('workitems').selectAll().where('id', '=', id).where('jobid', '=', jobId),
          failure('UpdateExistingDetails', 'Failed to look for the existing work item', 203, file),
        )
  return { now: { ...wheel, jobId }, existing: row }
}

export type Refusal = 'mandatory' | 'tread' | 'repairphotos' | StockRefusal

/** The stock at the wheel, for the warehouse too. Gives what the form knows of it from then on. */
async function saveStock(form: WheelForm, wheel: Wheel, otcRefs: Record<Part, number | null>, tx: Queries) {
  if (!form.stock) return {}
  await recordStock(form, wheel, tx)
  await ProcessCasing(form, wheel, otcRefs, tx)
  return { stock: { ...form.stock, ...(await readMovable(wheel, tx)) }, chosenStock: [], ancillaryStockToRemove: [] }
}

/**
 * Stores the work at the wheel, all of it or nothing; or says what keeps it from being stored. `atOnce` runs the
 * writing as one transaction.
 */
export async function SaveWheelPositionDetails(
  form: WheelForm,
  wheel: Wheel,
  stored: StoredWork,
  atOnce: (write: (tx: Queries) => Promise<void>) => Promise<void> = transaction,
): Promise<Refusal | null> {
  const refusal = missingStock(form)
  form.lacksStock = refusal !== null
  if (refusal) return refusal
  if (!WheelPositionMandatoryFieldsEntered(form)) return lacksTread(form) ? 'tread' : 'mandatory'
  await savePlainPhotos(wheel, form.plainPhotos)
  if (form.missingPhotos.length) return 'repairphotos'

  const otcRef = await productOf(form.work.values, form.work.isObsolete)
  const removedOtcRef = await productOf(form.removed.values, form.removed.isObsolete)
  await atOnce(async tx => {
    const { now, existing } = await present(wheel, stored, tx)
    const id = await savePrimary(form, now, existing, otcRef, tx)
    await UpdateRemovedTyreDetails(form, now, id, removedOtcRef, tx)
    await updateSupplied('goods', form.goods, existing ? stored.goods : [], now, id, tx)
    const services = form.work.values['30MinRetorque'] ? [...form.services, service.retorque] : form.services
    await updateSupplied('services', services, existing ? stored.services : [], now, id, tx)
    if (existing) await ClearTyreRemovalReasons(id, stored.previousType, form.work.values.worktype!, tx)
    const held = await saveStock(form, now, { work: otcRef, removed: removedOtcRef }, tx)
    SetCasingBarcodeSequence(form)
    await UpdateWheelPositionForAllWorkItems(form, now, tx)
    // Should the screen not be left after all, the next save writes over this one.
    whenCommitted(() => {
      Object.assign(stored, { id, goods: form.goods, services, previousType: form.work.values.worktype })
      Object.assign(form, held)
    })
  })
  return null
}

/** The work with what belongs to it; with the last of the wheel its photos and stock too. */
export const DeleteExistingDetails = (id: number, { position }: Wheel, settings: CompanySettings) =>
  transaction(async tx => {
    const jobId = currentJob().id
    const remove = (key: 'id' | 'parentworkitemid', location: string, told: string) =>
      run(tx.deleteFrom('workitems').where(key, '=', id), failure(location, `Failed to delete ${told}`, 204, file))
    await remove('id', 'DeleteExistingDetails', 'the work item')
    await remove('parentworkitemid', 'DeleteAllChildWorkItems', 'child work items')
    if (await hasWork(jobId, position, tx)) return
    await DeletePhotosByPositionAndJobId(jobId, position, tx)
    await UpdateWMSWheelPositions(jobId, [{ from: position, to: null }], settings, tx)
  })
