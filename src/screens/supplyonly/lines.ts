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

/** What is handed over, one product a line. */
export interface SuppliedTyre extends StoredTyre {
  /** Its place on the screen, which no other gets. */
  row: number
  /** Its work item; null until it is saved. */
  id: number | null
  brand: string
  size: string
  pattern: string
  quantity: string
  serialNumber: string
  dotCode: string
  isObsolete: boolean | null
  /** The product of the catalogue. */
  otcRef: number | null
  /** The van's, which this line takes. */
  tyres: readonly VanStockItem[]
}

export interface Lines {
  lines: SuppliedTyre[]
  nextRow: number
}

/** The warehouse knows that the job has it. */
export const isBooked = ({ wheelPosition }: VanStockItem) => wheelPosition === WHOLE_JOB

const numberOfTyres = (quantity: Id) => Math.max(wholeNumber(quantity) ?? 1, 1)
export const lacksTyres = ({ tyres, quantity }: SuppliedTyre) => tyres.length < numberOfTyres(quantity)

/** As a line shows it, whichever way it is stored. */
function indexText(stored: string | null) {
  const text = stored?.trim() ?? null
  return text === String(UNKNOWN.value)
    ? UNKNOWN.text
    : text === String(NONE.value)
      ? NONE.text
      : (indexChoice(text)?.text ?? null)
}

/** Whether the tyre is obsolete, and its product; neither is known of one that the fitter could not tell in full. */
export async function GetObsoleteAndOtcRefDetail(
  tyre: StoredTyre,
): Promise<Pick<SuppliedTyre, 'isObsolete' | 'otcRef'>> {
  const { loadIndex, speedRating, patternId, isRemould } = tyre
  if (loadIndex === UNKNOWN.text || speedRating === UNKNOWN.text || [0, -1].includes(wholeNumber(patternId) ?? 0))
    return { isObsolete: null, otcRef: null }
  const asSold = (text: string | null) => (text === NONE.text ? '' : text)
  const isObsolete = await IsProductObsolete(
    { ...tyre, loadIndex: asSold(loadIndex), speedRating: asSold(speedRating) },
    isRemould,
  )
  return { isObsolete, otcRef: (await GetOtcProductByFields(tyre, isRemould, isObsolete))?.id ?? null }
}

const unread = failure('LoadJobDetails_SupplyOnly', 'Failed to load work item details', 203, 'supplyonly')

interface AskedTyre extends StoredTyre {
  strecord: Id
  otcRef: number | null
}

/** A line names its stock once it has been saved here; one of the server's only says which tyre it is. */
function isMeant(item: VanStockItem, { strecord, otcRef, ...tyre }: AskedTyre): boolean {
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
 * What the catalogue says of a line's product holds over what the line says. Each takes tyres of its own of those that
 * the job has.
 */
export async function readLines(jobId: string, ofJob: readonly VanStockItem[], on: Queries): Promise<Lines> {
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
    unread,
  )
  let left = ofJob
  const lines: SuppliedTyre[] = []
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
    const asked = { ...tyre, strecord: item.strecord, otcRef: wholeNumber(item.otc_ref) }
    const tyres = left.filter(held => isMeant(held, asked)).slice(0, numberOfTyres(item.quantity))
    left = left.filter(held => !tyres.includes(held))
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
      otcRef: asked.otcRef,
      tyres,
    })
  }
  return { lines, nextRow: lines.length }
}

export function addLine(form: Lines, line: Omit<SuppliedTyre, 'row' | 'id'>) {
  form.lines = [...form.lines, { ...line, id: null, row: form.nextRow++ }]
}

/** All but its serial number, which no other tyre has. */
export async function duplicateLine(form: Lines, line: SuppliedTyre) {
  addLine(form, {
    ...line,
    ...(await GetObsoleteAndOtcRefDetail(line)),
    quantity: line.quantity || '1',
    serialNumber: '',
    tyres: [],
  })
}

/** At once, with the tyres that go back to the van. */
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

/** A new line has its id when all is committed. */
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
