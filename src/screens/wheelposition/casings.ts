import { whenCommitted, type Queries } from '@/database/connection'
import { RemovalReason } from '@/database/kinds'
import { wholeNumber } from '@/database/text'
import { device } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import { GetCompanyByFleetId } from '@/reference/fleets'
import { GetCasingStockIdsBySize } from '@/stock/casings'
import {
  changeQueuedCasing,
  DeleteQueuedCasingById,
  GetQueuedCasingByJobId,
  GetQueuedCasingByJobIdAndWheelPosition,
  InsertQueuedCasing,
  isSameTyre,
  type RemovedCasing,
} from '@/stock/queuedCasings'
import type { Part } from './fields'
import { becomesCasing, hasRemovedTyre, isShown, partOfRemovedTyre, type WheelForm } from './form'
import type { Wheel } from './photos'
import { fittedStock } from './stock'

/** Reads the stock lines that the warehouse has for casings of the tyre's size, if the fitter has to choose one. */
export async function PopulateCasingStockIdDropdown(form: WheelForm, part: Part) {
  const { values } = form[part]
  const size = values.size?.value ?? null
  if (!isShown(form, part, 'casingstockid') || size === form.casingStockIds[part].size) return
  const lines = values.size ? await GetCasingStockIdsBySize(values.size.text) : []
  form.casingStockIds[part] = {
    size,
    lines: lines.map(({ stockId, size, description }) => ({
      value: Number(stockId),
      text: `${size} (${description})`,
    })),
  }
  const isStillOffered = lines.some(({ stockId }) => Number(stockId) === values.casingstockid)
  if (!isStillOffered) values.casingstockid = null
  if (values.size && !lines.length) form.visit.tellFitter('warning_nocasingstockids')
}

const sequence = () => wholeNumber(device.get('casingBarcodeSequence')) ?? 1

/**
 * Gives a barcode for a casing that has none: the fitter's id, and a number that changes once it is saved. Two fitters
 * can still get the same one: "571" is the 71st of fitter 5 and the first of fitter 57.
 */
export const nextCasingBarcode = () => `${device.get('userid') ?? ''}${sequence()}`

/** Counts the suggested barcode as used if the form has it. Call it in the transaction that saves the form. */
export function SetCasingBarcodeSequence(form: WheelForm) {
  const savedParts = hasRemovedTyre(form) ? [form.work, form.removed] : [form.work]
  const isUsed = savedParts.some(({ values }) => values.casingbarcode === nextCasingBarcode())
  if (isUsed) whenCommitted(() => device.set('casingBarcodeSequence', String(sequence() + 1)))
}

const numberOrNull = (typed: string) => (typed === '' ? null : Number(typed))

async function describeCasing(
  form: WheelForm,
  part: Part,
  jobId: string,
  otcRef: number | null,
  tx: Queries,
): Promise<RemovedCasing> {
  const { values } = form[part]
  const { tyreremovalreason: reasons } = values
  return {
    casingStockId: values.casingstockid!,
    casingBarcode: values.casingbarcode,
    casingSerialNumber: values.serialnumber || jobId,
    brandid: Number(values.brand?.value),
    patternid: wholeNumber(values.pattern?.value),
    itemId: Number(fittedStock(form)?.item.itemId ?? 0),
    companyId: (await GetCompanyByFleetId(currentJob().vehicle?.fleetId, tx))?.id ?? null,
    casingDestinationId: values.casingdestination!,
    removalReasonId: reasons.length === 1 ? reasons[0]! : RemovalReason.Other,
    otcRef,
    treadDepthInner: numberOrNull(values.treaddepthinner),
    treadDepthMiddle: numberOrNull(values.treaddepthmiddle),
    treadDepthOuter: numberOrNull(values.treaddepthouter),
  }
}

export async function DeleteQueuedCasings({ jobId, position }: Pick<Wheel, 'jobId' | 'position'>, tx: Queries) {
  const queued = await GetQueuedCasingByJobIdAndWheelPosition(jobId, position, tx)
  if (queued) await DeleteQueuedCasingById(queued.id, tx)
}

/**
 * Queues the removed tyre as a casing for the warehouse, which gets it when the job is completed. If the tyre does not
 * become a casing, what was queued for this wheel is deleted. One that the warehouse has is not made again.
 */
export async function ProcessCasing(form: WheelForm, wheel: Wheel, otcRefs: Record<Part, number | null>, tx: Queries) {
  const part = partOfRemovedTyre(form)
  const isWithoutTyre = part === 'removed' && !hasRemovedTyre(form)
  if (!part || isWithoutTyre || !becomesCasing(form, part)) return DeleteQueuedCasings(wheel, tx)

  const { jobId, position } = wheel
  const casing = await describeCasing(form, part, jobId, otcRefs[part], tx)
  const queued = (await GetQueuedCasingByJobId(jobId, tx)).filter(({ wheelPosition }) => wheelPosition === position)
  // Without a serial number the casing has the job's id in its place.
  const tyre = { ...casing, casingSerialNumber: form[part].values.serialnumber }
  const made = queued.find(other => other.sent === 'true' && isSameTyre(other, tyre))
  if (made) await DeleteQueuedCasings(wheel, tx)
  const known = made ?? queued.find(({ sent }) => sent === 'false')
  if (known) await changeQueuedCasing(known.id, casing, tx)
  else await InsertQueuedCasing(jobId, position, casing, tx)
}
