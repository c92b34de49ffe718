import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure, alertFailure } from '@/database/log'
import { allDecoded, one, run } from '@/database/query'
import { encodeText, flagOf, flagOrNull, isSet, orEmpty, wholeNumber, yesOrNo, type Id } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { GetOtcProductByFields, GetOtcProductByOtcRef, IsProductObsolete } from '@/reference/products'
import { identityOf, indexChoice, NONE, UNKNOWN, type StoredTyre } from '@/reference/tyreIdentity'
import { WHOLE_JOB } from '@/stock/jobStock'
import { returnToVan } from '@/stock/returns'
import type { VanStockItem } from '@/stock/vanStockReads'

/** A line of the form: one product that is handed over. A draft stores it, so its names stay. */
export interface SuppliedTyre extends StoredTyre {
  /** Identifies the line on the screen, also before it has a work item. No other line gets the same number. */
  row: number
  /** The id of its work item, or null until it is saved. */
  id: number | null
  brand: string
  size: string
  pattern: string
  quantity: string
  serialNumber: string
  dotCode: string
  isObsolete: boolean | null
  /** The id of the product in the catalogue. */
  otcRef: number | null
  /** The tyres of the van that this line takes. */
  tyres: readonly VanStockItem[]
}

export interface Lines {
  lines: SuppliedTyre[]
  nextRow: number
}

/** Tells whether the warehouse knows already that the job has the tyre. */
export const isBooked = ({ wheelPosition }: VanStockItem) => wheelPosition === WHOLE_JOB

const numberOfTyres = (quantity: Id) => Math.max(wholeNumber(quantity) ?? 1, 1)
export const lacksTyres = ({ tyres, quantity }: SuppliedTyre) => tyres.length < numberOfTyres(quantity)

/** Gives a load index or speed rating as a line shows it. "Unknown" and "none" can be stored as their numbers. */
function indexText(stored: string | null) {
  const text = stored?.trim() ?? null
  const numbered = [UNKNOWN, NONE].find(({ value }) => String(value) === text)
  return (numbered ?? indexChoice(text))?.text ?? null
}

/**
 * Tells whether the tyre is obsolete, and which product of the catalogue it is. Both are null if the fitter could not
 * tell its pattern, load index or speed rating.
 */
export async function GetObsoleteAndOtcRefDetail(
  tyre: StoredTyre,
): Promise<Pick<SuppliedTyre, 'isObsolete' | 'otcRef'>> {
  const { loadIndex, speedRating, patternId, isRemould } = tyre
  const hasPattern = ![0, -1].includes(wholeNumber(patternId) ?? 0)
  if (!hasPattern || loadIndex === UNKNOWN.text || speedRating === UNKNOWN.text)
    return { isObsolete: null, otcRef: null }
  const asInCatalogue = (text: string | null) => (text === NONE.text ? '' : text)
  const isObsolete = await IsProductObsolete(
    { ...tyre, loadIndex: asInCatalogue(loadIndex), speedRating: asInCatalogue(speedRating) },
    isRemould,
  )
  return { isObsolete, otcRef: (await GetOtcProductByFields(tyre, isRemould, isObsolete))?.id ?? null }
}

const notRead = failure('LoadJobDetails_SupplyOnly', 'Failed to load work item details', 203, 'supplyonly')

interface LineTyre extends StoredTyre {
  strecord: Id
  otcRef: number | null
}

/**
 * Tells whether a tyre that the job has belongs to the line. A line that was saved on the device names its stock. One
 * that came from the server does not, so its product or its description decides.
 */
function isTyreOfLine(item: VanStockItem, { strecord, otcRef, ...tyre }: LineTyre): boolean {
  if (isSet(strecord)) return String(item.stockId) === String(strecord)
  if (otcRef !== null && Number(item.otcRef) === otcRef) return true
  const ids = [
    [item.brandid, tyre.brandId],
    [item.sizeid, tyre.sizeId],
    [item.patternid, tyre.patternId],
  ] as const
  return (
    ids.every(([one, other]) => one !== null && one === wholeNumber(other)) &&
    indexText(item.loadIndex) === tyre.loadIndex &&
    indexText(item.speedRating) === tyre.speedRating
  )
}

/**
 * Reads the lines of a job. If the catalogue has the product of a line, its description holds. Each tyre that the job
 * has goes to the first line that it belongs to and that still needs one. Lines that name their stock come first.
 */
export async function readLines(jobId: string, jobStock: readonly VanStockItem[], on: Queries): Promise<Lines> {
  const items = await allDecoded(
    on
      .selectFrom('workitems')
      .select([
        'id',
        'tyrebrandid',
        'tyrepatternid',
        'tyresizeid',
        'serialnumber',
        'quantity',
        'LoadSpeedIndex',
        'SpeedRating',
        'isremould',
        'isObsolete',
        'otc_ref',
        'dotCode',
        'strecord',
      ])
      .where('jobid', '=', jobId)
      .orderBy('id'),
    notRead,
  )
  const lines: SuppliedTyre[] = []
  const wanted: LineTyre[] = []
  for (const [row, item] of items.entries()) {
    const product = await GetOtcProductByOtcRef(item.otc_ref, on)
    const tyre: StoredTyre = product
      ? {
          brandId: product.brandid,
          sizeId: product.sizeid,
          patternId: product.patternid,
          loadIndex: indexText(product.loadIndex),
          speedRating: indexText(product.speedRating),
          isRemould: yesOrNo(product.isRemould),
        }
      : {
          brandId: item.tyrebrandid,
          sizeId: item.tyresizeid,
          patternId: item.tyrepatternid,
          loadIndex: indexText(item.LoadSpeedIndex),
          speedRating: indexText(item.SpeedRating),
          isRemould: yesOrNo(item.isremould),
        }
    const { brand, size, pattern } = await identityOf(tyre, on)
    const otcRef = wholeNumber(item.otc_ref)
    wanted.push({ ...tyre, strecord: item.strecord, otcRef })
    lines.push({
      ...tyre,
      row,
      id: item.id,
      brand: brand?.text ?? '',
      size: size?.text ?? '',
      pattern: pattern?.text ?? '',
      quantity: String(item.quantity ?? ''),
      serialNumber: orEmpty(item.serialnumber),
      dotCode: orEmpty(item.dotCode),
      isObsolete: yesOrNo(item.isObsolete),
      otcRef,
      tyres: [],
    })
  }
  let remaining = jobStock
  const namesStock = ({ row }: SuppliedTyre) => isSet(wanted[row]!.strecord)
  for (const line of [...lines.filter(namesStock), ...lines.filter(line => !namesStock(line))]) {
    const own = remaining.filter(tyre => isTyreOfLine(tyre, wanted[line.row]!))
    line.tyres = own.slice(0, numberOfTyres(line.quantity))
    remaining = remaining.filter(tyre => !line.tyres.includes(tyre))
  }
  return { lines, nextRow: lines.length }
}

export function addLine(form: Lines, line: Omit<SuppliedTyre, 'row' | 'id'>) {
  form.lines = [...form.lines, { ...line, id: null, row: form.nextRow++ }]
}

/** Adds a copy of the line, but without the serial number, as no two tyres have the same. */
export async function duplicateLine(form: Lines, line: SuppliedTyre) {
  addLine(form, {
    ...line,
    ...(await GetObsoleteAndOtcRefDetail(line)),
    quantity: line.quantity || '1',
    serialNumber: '',
    tyres: [],
  })
}

/** Deletes a line at once, stored work item included. The tyres that the warehouse has booked go back to the van. */
export async function deleteLine(form: Lines, { row, id, tyres }: SuppliedTyre) {
  const booked = tyres.filter(isBooked)
  try {
    await transaction(async tx => {
      if (id !== null)
        await run(
          tx.deleteFrom('workitems').where('id', '=', id),
          failure('DeleteWorkItem', `Failed to delete work item ${id}`, 204, 'supplyonly'),
        )
      await returnToVan(currentJob().id, booked, tx)
    })
    for (const tyre of booked) Object.assign(tyre, { jobId: null, wheelPosition: null })
  } catch (error) {
    throw alertFailure('Failed to delete work item', error)
  }
  form.lines = form.lines.filter(line => line.row !== row)
}

/** Stores the lines. A new line gets the id of its work item when the transaction is committed. */
export async function SaveWorkItems(lines: readonly SuppliedTyre[], tx: Queries) {
  const failed = {
    ...failure('SaveWorkItems', 'Failed to save the supplied tyres', 201, 'supplyonly'),
    alert: 'Failed to save work items to database',
  }
  const jobid = currentJob().id
  for (const line of lines) {
    const columns = {
      jobid,
      workitemtypeid: WorkItemType.SuppliedTyre,
      tyrebrandid: wholeNumber(line.brandId),
      tyrepatternid: wholeNumber(line.patternId),
      tyresizeid: wholeNumber(line.sizeId),
      quantity: String(wholeNumber(line.quantity) ?? 0),
      serialnumber: encodeText(line.serialNumber),
      LoadSpeedIndex: line.loadIndex,
      SpeedRating: line.speedRating,
      isObsolete: flagOrNull(line.isObsolete),
      otc_ref: line.otcRef === null ? null : String(line.otcRef),
      isnew: line.isRemould === null ? null : flagOf(!line.isRemould),
      isremould: flagOrNull(line.isRemould),
      dotCode: line.dotCode ? encodeText(line.dotCode) : null,
      strecord: line.tyres[0]?.stockId ?? null,
    }
    if (line.id !== null) {
      await run(tx.updateTable('workitems').set(columns).where('id', '=', line.id), failed)
      continue
    }
    const stored = await one(
      tx
        .insertInto('workitems')
        .values({ ...columns, apiid: -1 })
        .returning('id'),
      failed,
    )
    whenCommitted(() => void (line.id = stored!.id))
  }
}
