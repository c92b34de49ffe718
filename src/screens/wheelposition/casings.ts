import { whenCommitted, type Queries } from '@/database/connection'
import { wholeNumber } from '@/database/text'
import { device } from '@/device/stores'
import { currentJob } from '@/jobs/currentJob'
import { GetCompanyByFleetId } from '@/reference/fleets'
import { GetCasingStockIdsBySize } from '@/stock/casings'
import {
  DeleteQueuedCasingById,
  GetQueuedCasingByJobIdAndWheelPosition,
  InsertQueuedCasing,
  UpdateQueuedCasingByWheelPositionAndJob,
  type RemovedCasing,
} from '@/stock/queuedCasings'
import type { Part } from './fields'
import { becomesCasing, hasRemovedTyre, isShown, OTHER_REASON, removedPart, type WheelForm } from './form'
import type { Wheel } from './photos'
import { fittedStock } from './stock'

/** The lines that the warehouse has for a casing of the tyre's size, where the fitter is to choose one. */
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
  if (!lines.some(({ stockId }) => Number(stockId) === values.casingstockid)) values.casingstockid = null
  if (values.size && !lines.length) form.visit.notice('warning_nocasingstockids')
}

const sequence = () => wholeNumber(device.get('casingBarcodeSequence')) ?? 1

/** For a casing that has none. Not given out again once it is saved, and not to two fitters. */
export const suggestedBarcode = () => `${device.get('userid') ?? ''}${sequence()}`

/** To be called in the transaction that saves the barcodes. */
export function SetCasingBarcodeSequence(form: WheelForm) {
  const saved = [form.work, ...(hasRemovedTyre(form) ? [form.removed] : [])].map(({ values }) => values.casingbarcode)
  if (saved.includes(suggestedBarcode()))
    whenCommitted(() => device.set('casingBarcodeSequence', String(sequence() + 1)))
}

const numberOf = (typed: string) => (typed === '' ? null : Number(typed))

async function casingOf(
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
    removalReasonId: reasons.length === 1 ? reasons[0]! : OTHER_REASON,
    otcRef,
    treadDepthInner: numberOf(values.treaddepthinner),
    treadDepthMiddle: numberOf(values.treaddepthmiddle),
    treadDepthOuter: numberOf(values.treaddepthouter),
  }
}

export async function DeleteQueuedCasings({ jobId, position }: Pick<Wheel, 'jobId' | 'position'>, tx: Queries) {
  const queued = await GetQueuedCasingByJobIdAndWheelPosition(jobId, position, tx)
  if (queued) await DeleteQueuedCasingById(queued.id, tx)
}

/** Of the tyre that came off the warehouse makes a casing, once the job is completed; or none. */
export async function ProcessCasing(form: WheelForm, wheel: Wheel, otcRefs: Record<Part, number | null>, tx: Queries) {
  const part = removedPart(form)
  if (!part || !becomesCasing(form, part) || (part === 'removed' && !hasRemovedTyre(form)))
    return DeleteQueuedCasings(wheel, tx)
  const { jobId, position } = wheel
  const casing = await casingOf(form, part, jobId, otcRefs[part], tx)
  if (await GetQueuedCasingByJobIdAndWheelPosition(jobId, position, tx))
    await UpdateQueuedCasingByWheelPositionAndJob(casing, position, jobId, tx)
  else await InsertQueuedCasing(jobId, position, casing, tx)
}
