import type { Insertable } from 'kysely'
import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { RemovalReason, WorkItemType } from '@/database/kinds'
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
import { readMovableStock } from './stock'
import { findMissingStock, recordStock, type StockRefusal } from './stockSave'

/** The work that was stored at the wheel when the form was read or last saved. */
export interface StoredWork {
  /** The item that the next save writes over. Null means that there is none yet. */
  id: number | null
  previousType: number | null
  goods: readonly number[]
  services: readonly number[]
}

type Item = Partial<Insertable<Schema['workitems']>>

const file = 'wheelposition'
const completed = 1

function indexText(chosen: TyreIdentity['loadindex']) {
  if (chosen === null) return null
  return chosen.value === NONE.value ? '' : chosen.text
}
const idOf = (chosen: TyreIdentity['brand']) => (chosen === null ? null : Number(chosen.value))

const identityColumns = ({ brand, size, pattern, loadindex, speedrating, neworremould }: TyreIdentity): Item => ({
  tyrebrandid: idOf(brand),
  tyresizeid: idOf(size),
  tyrepatternid: idOf(pattern),
  isnew: flagOf(neworremould === 1),
  isremould: flagOf(neworremould === 2),
  LoadSpeedIndex: indexText(loadindex),
  SpeedRating: indexText(speedrating),
})

/** Gives the columns of all fields, hidden ones included. */
function fieldColumns(form: WheelForm, part: Part): Item {
  const values = partOf(form, part).values as unknown as Record<string, never>
  const columns = entriesOf(part).flatMap(([key, { cell }]) => (cell ? [[cell.column, cell.stored(values[key]!)]] : []))
  const item: Item = { ...(Object.fromEntries(columns) as Item), ...identityColumns(form[part].values) }
  // The forms for agricultural vehicles and plant don't have this field.
  return form.visit.family === 'default' ? item : { ...item, ThirdPartyCasingBarcode: null }
}

/**
 * Keeps the stored brand, size and pattern, up to the first one that the fitter has changed. The device's catalogue can
 * lack them. The form can't show them then, and its empty fields must not wipe them.
 */
async function keepUnchangedTyre(item: Item, stored: WorkItem, tx: Queries): Promise<Item> {
  const shown = identityColumns(await identityOfRow(stored, tx))
  const kept = { ...item }
  for (const column of ['tyrebrandid', 'tyresizeid', 'tyrepatternid'] as const) {
    if (item[column] !== shown[column]) break
    kept[column] = stored[column]
  }
  return kept
}

/**
 * Several reasons stand in a column of their own, and the column for a single one then has "other". A stored reason
 * that the device does not know stays until the fitter chooses one.
 */
function reasonColumns(reasons: readonly number[]): Item {
  if (!reasons.length) return { tyreremovalreason: null, additionaltyreremovalreasons: '' }
  if (reasons.length === 1) {
    return { tyreremovalreason: reasons[0]!, additionaltyreremovalreasons: '', unknownremovalreason: null }
  }
  return {
    tyreremovalreason: RemovalReason.Other,
    additionaltyreremovalreasons: reasons.join('^'),
    unknownremovalreason: null,
  }
}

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
    ...fieldColumns(form, 'work'),
    completeddate: completed,
    otc_ref: String(otcRef),
    isObsolete: String(isObsolete),
    ReTorqueTime_Original: form.retorque.original,
    ReTorqueTime: form.retorque.current,
    InitialTorqueTime_Original: null,
    InitialTorqueTime: null,
    stockcode: null,
    strecord: null,
    ...(values.worktype === WorkItemType.TyreRemoval ? reasonColumns(values.tyreremovalreason) : {}),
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
      .set(await keepUnchangedTyre(item, existing, tx))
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
    ...fieldColumns(form, 'removed'),
    ...reasonColumns(form.removed.values.tyreremovalreason),
    completeddate: completed,
    isObsolete: flagOf(form.removed.isObsolete),
    otc_ref: otcRef === null ? null : String(otcRef),
  }
  if (stored) {
    await run(
      tx
        .updateTable('workitems')
        .set(await keepUnchangedTyre(item, stored, tx))
        .where('id', '=', stored.id),
      failure('UpdateExistingRemovedTyreDetails', 'Failed to update existing removed tyre details', 202, file),
    )
  } else {
    await insert(
      {
        ...item,
        ...childColumns(wheel, parentId),
        workitemtypeid: WorkItemType.TyreRemoval,
        apiparentworkitemid: await GetWorkItemAPIId_ForId(parentId, tx),
      },
      'CreateNewRemovedTyreDetails',
      'Failed to save new, removed tyre details',
      tx,
    )
  }
}

const childColumns = ({ jobId, position }: Wheel, parentId: number): Item => ({
  jobid: jobId,
  wheelposition: position,
  parentworkitemid: parentId,
  tabletinitiated: 'true',
})

const suppliedLocations = {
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

/** Adds and deletes the goods or services below the work, so that they are those that are ticked. */
async function updateSupplied(
  side: 'goods' | 'services',
  ticked: readonly number[],
  before: readonly number[],
  wheel: Wheel,
  parentId: number,
  tx: Queries,
) {
  const failed = (step: 'add' | 'remove' | 'keep', attempt: string, code: number) =>
    failure(suppliedLocations[side][step], `Failed to ${attempt} ${side}`, code, file)
  const added = ticked.filter(type => !before.includes(type))
  const removed = before.filter(type => !ticked.includes(type))
  const kept = ticked.filter(type => before.includes(type))
  if (added.length) {
    await run(
      tx
        .insertInto('workitems')
        .values(
          added.map(workitemtypeid => ({ ...childColumns(wheel, parentId), workitemtypeid, completeddate: completed })),
        ),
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
        .set({ completeddate: completed })
        .where('parentworkitemid', '=', parentId)
        .where('workitemtypeid', 'in', kept),
      failed('keep', 'update completed date for existing', 202),
    )
  }
}

/** Moves all work of the wheel, with its stock and photos, if the fitter has chosen another wheel for it. */
async function UpdateWheelPositionForAllWorkItems({ work, visit }: WheelForm, { jobId, position }: Wheel, tx: Queries) {
  const { changewheelposition, wheelpositionoverride: to } = work.values
  if (!changewheelposition || !to) return
  await UpdateWorkItemWheelPosition_ForWheelPosition(jobId, position, to, tx)
  await UpdateWMSWheelPositions(jobId, [{ from: position, to }], visit.settings, tx)
  await UpdateWorkItemPhotoPositions(position, to, jobId, visit.settings.AdditionalPhotosEnabled === true, tx)
}

/** Finds the stored work, which can have been deleted since the form was read. */
async function findExistingWork(jobId: string, { id }: StoredWork, tx: Queries) {
  if (id === null) return null
  return one(
    tx.selectFrom('workitems').selectAll().where('id', '=', id).where('jobid', '=', jobId),
    failure('UpdateExistingDetails', 'Failed to look for the existing work item', 203, file),
  )
}

/** Why the work can't be saved. */
export type Refusal = 'mandatory' | 'tread' | 'repairphotos' | StockRefusal

/** Stores the stock at the wheel, and gives what the form has to take over once the transaction is stored. */
async function saveStock(form: WheelForm, wheel: Wheel, otcRefs: Record<Part, number | null>, tx: Queries) {
  if (!form.stock) return {}
  await recordStock(form, wheel, tx)
  await ProcessCasing(form, wheel, otcRefs, tx)
  return {
    stock: { ...form.stock, ...(await readMovableStock(wheel, tx)) },
    chosenStock: [],
    ancillaryStockToRemove: [],
  }
}

/**
 * Stores the work at the wheel, all of it or nothing. Anything but null as the answer is the reason why it can't be
 * stored. `runTransaction` can add more to the transaction.
 */
export async function SaveWheelPositionDetails(
  form: WheelForm,
  openedWheel: Wheel,
  stored: StoredWork,
  runTransaction: (write: (tx: Queries) => Promise<void>) => Promise<void> = transaction,
): Promise<Refusal | null> {
  const refusal = findMissingStock(form)
  form.lacksStock = refusal !== null
  if (refusal) return refusal
  if (!WheelPositionMandatoryFieldsEntered(form)) return lacksTread(form) ? 'tread' : 'mandatory'
  await savePlainPhotos(openedWheel, form.plainPhotos)
  if (form.missingPhotos.length) return 'repairphotos'

  const otcRef = await productOf(form.work.values, form.work.isObsolete)
  const removedOtcRef = await productOf(form.removed.values, form.removed.isObsolete)
  await runTransaction(async tx => {
    // The job can have got the server's id since the save began.
    const wheel = { ...openedWheel, jobId: currentJob().id }
    const existing = await findExistingWork(wheel.jobId, stored, tx)
    const id = await savePrimary(form, wheel, existing, otcRef, tx)
    await UpdateRemovedTyreDetails(form, wheel, id, removedOtcRef, tx)
    await updateSupplied('goods', form.goods, existing ? stored.goods : [], wheel, id, tx)
    const services = form.work.values['30MinRetorque'] ? [...form.services, service.retorque] : form.services
    await updateSupplied('services', services, existing ? stored.services : [], wheel, id, tx)
    if (existing) await ClearTyreRemovalReasons(id, stored.previousType, form.work.values.worktype!, tx)
    const stockAfterSave = await saveStock(form, wheel, { work: otcRef, removed: removedOtcRef }, tx)
    SetCasingBarcodeSequence(form)
    await UpdateWheelPositionForAllWorkItems(form, wheel, tx)
    // If the fitter stays on the screen after all, the next save must write over this one.
    whenCommitted(() => {
      Object.assign(stored, { id, goods: form.goods, services, previousType: form.work.values.worktype })
      Object.assign(form, stockAfterSave)
    })
  })
  return null
}

/** Deletes the work with all that stands below it. If the wheel has no other work, its photos and stock go too. */
export const DeleteExistingDetails = (id: number, { position }: Wheel, settings: CompanySettings) =>
  transaction(async tx => {
    const jobId = currentJob().id
    const remove = (key: 'id' | 'parentworkitemid', location: string, subject: string) =>
      run(tx.deleteFrom('workitems').where(key, '=', id), failure(location, `Failed to delete ${subject}`, 204, file))
    await remove('id', 'DeleteExistingDetails', 'the work item')
    await remove('parentworkitemid', 'DeleteAllChildWorkItems', 'child work items')
    if (await hasWork(jobId, position, tx)) return
    await DeletePhotosByPositionAndJobId(jobId, position, tx)
    await UpdateWMSWheelPositions(jobId, [{ from: position, to: null }], settings, tx)
  })
