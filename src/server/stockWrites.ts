import { device } from '@/device/stores'
import { JobType } from '@/database/kinds'
import { isServerId, type Id } from '@/database/text'
import { companySettings, usesLiveStock } from './companySettings'
import { CallFailed } from './failures'
import { readJson } from './reading'
import { GetVehicleTransactionCount, type WarehouseItem } from './stock'
import { callServer, type Call, type Fields } from './transport'

/**
 * The warehouse counts the movements of each van, and each write must name that count: the warehouse refuses any other
 * with a 409.
 */
export class WriteFailed extends CallFailed {
  /** `count` is the one that was sent. It is null where the warehouse gave none, and then nothing was sent. */
  constructor(
    failed: CallFailed,
    readonly count: number | null,
  ) {
    super(failed.request, failed)
  }
}

const failedWith =
  (count: number | null) =>
  (error: unknown): never => {
    throw error instanceof CallFailed ? new WriteFailed(error, count) : error
  }

let lastWrite: Promise<unknown> = Promise.resolve()

/**
 * Asks for the count and sends with it. All writes of the app take turns here, so that no two are sent with the same
 * count.
 *
 * `findEarlier` gives the answer that an earlier call has lost. It looks after the count was read: if that call is
 * carried out only then, the warehouse refuses this one.
 */
export function withTransactionCount<Answer>(
  send: (count: number) => Promise<Answer>,
  findEarlier = async (): Promise<Answer | undefined> => undefined,
): Promise<Answer> {
  const turn = lastWrite.then(async () => {
    const count = await GetVehicleTransactionCount().catch(failedWith(null))
    return (await findEarlier().catch(failedWith(null))) ?? send(count).catch(failedWith(count))
  })
  lastWrite = turn.catch(() => {})
  return turn
}

/** Tries again after a 409: another device of the same van can have changed the count in between. */
export async function sendAgainOnConflict<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  try {
    return await send()
  } catch (error) {
    if (!(error instanceof WriteFailed) || error.count === null || error.status !== 409) throw error
    return send()
  }
}

let acceptedWrites = 0
/**
 * How many writes the warehouse has accepted. A list of the van's stock that was asked for before the last of them is
 * out of date.
 */
export const writesTaken = () => acceptedWrites

interface Write<Answer> extends Pick<Call, 'tokenIn' | 'answer'> {
  /** Where the log files its failures, if not under the endpoint's name. */
  location?: string
  take?: (answer: never) => Answer
}

const writeEndpoint =
  <Answer = unknown>(path: string, { location = path, take, ...options }: Write<Answer> = {}) =>
  (fields: Fields, findEarlier?: () => Promise<Answer | undefined>) =>
    withTransactionCount(async TransactionCount => {
      const call: Call = {
        path: `/LiveStockAPI/${path}`,
        form: 'form',
        tokenIn: 'address',
        ...options,
        take,
        fields: { ...fields, TransactionCount },
      }
      const answer = await callServer<Answer>(call, 'apicommon', location)
      acceptedWrites++
      device.set('wmsCurrentTransactionCount', String(TransactionCount + 1))
      return answer
    }, findEarlier)

/** Undefined where the answer names none: the warehouse has the item all the same, and must not get it again. */
const newItemId = (answer: Id) => (isServerId(answer) ? Number(answer) : undefined)
/** Where the warehouse makes no casing, its answer is empty. */
const casingOrNone = (answer: string) => (answer.trim() ? (readJson(answer) as WarehouseItem | null) : null)

export const MoveItem = writeEndpoint('MoveItem')
export const LoadItem = writeEndpoint('LoadItem', { take: newItemId })
export const UnloadItem = writeEndpoint('UnloadItem')
export const MoveItemByRequestIdDirect = writeEndpoint('MoveItemByRequest', { location: 'MoveItemByRequestIdDirect' })
export const UpdateLiveStockWheelPosition = writeEndpoint('UpdateWheelPosition', {
  location: 'UpdateLiveStockWheelPosition',
  answer: 'marked',
})
export const MoveAncillaryItem = writeEndpoint('MoveAddOnItem', {
  location: 'MoveAncillaryItem',
  answer: 'marked',
  take: newItemId,
})
export const DeleteAncillaryItem = writeEndpoint('DeleteAddOnItem', {
  location: 'DeleteAncillaryItem',
  answer: 'marked',
})
export const CreateCasing = writeEndpoint('CreateCasingItem', {
  location: 'CreateCasing',
  answer: 'text',
  take: casingOrNone,
})
const sendCompletion = writeEndpoint('CompleteInvoice', { answer: 'marked' })
const sendAcceptance = writeEndpoint('AcceptInvoice', { answer: 'marked', tokenIn: 'Token' })
const sendRejection = writeEndpoint('RejectLiveStockInvoice', {
  location: 'RejectInvoice',
  answer: 'marked',
  tokenIn: 'Token',
})

/** Audits and their inspections have no invoice, so for them there is nothing to tell the warehouse. */
const hasInvoice = (jobType: string | number | null) =>
  usesLiveStock(companySettings()) &&
  Number(jobType) !== JobType.FleetAudit &&
  Number(jobType) !== JobType.FleetInspection

export async function CompleteInvoice(jobId: string, jobType: string | number | null) {
  if (hasInvoice(jobType)) await sendCompletion({ VantroID: jobId })
}

export async function AcceptInvoice(jobId: string, jobType: string | number | null) {
  if (hasInvoice(jobType)) await sendAcceptance({ JobId: jobId })
}

export async function RejectInvoice(jobId: string, jobType: string | number | null) {
  if (hasInvoice(jobType)) await sendRejection({ JobId: jobId, VehicleId: device.get('currentWmsVehicleId') })
}
