import { device } from '@/device/stores'
import { JobType } from '@/database/kinds'
import { companySettings, usesLiveStock } from './companySettings'
import { numberOf, recordOf } from './endpoint'
import { CallFailed } from './failures'
import { GetVehicleTransactionCount, type WarehouseItem } from './stock'
import { callServer, type Call, type Fields } from './transport'

/** What the warehouse is told goes with its own count of what it has heard of the van; it refuses (409) what has another one. */
export class WriteFailed extends CallFailed {
  /** `count` is what the write went out with; null where the warehouse gave none, and nothing was sent. */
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

let last: Promise<unknown> = Promise.resolve()

/** Reads the count and sends with it, one after the other for the whole app: no two writes go out with the same count. */
export function withTransactionCount<Answer>(send: (count: number) => Promise<Answer>): Promise<Answer> {
  const turn = last.then(async () => {
    const count = await GetVehicleTransactionCount().catch(failedWith(null))
    return send(count).catch(failedWith(count))
  })
  last = turn.catch(() => {})
  return turn
}

/** Another device of the van can move the count between its read and the write. */
export async function sendAgainOnConflict<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  try {
    return await send()
  } catch (error) {
    if (!(error instanceof WriteFailed) || error.count === null || error.status !== 409) throw error
    return send()
  }
}

let taken = 0
/** How many writes the warehouse has taken. What it said of the van's stock before the last one is old. */
export const writesTaken = () => taken

interface Write<Answer> extends Pick<Call, 'tokenIn' | 'answer'> {
  /** The name that the log knows it by, where it is not the endpoint's. */
  location?: string
  take?: (answer: never) => Answer
}

const write =
  <Answer = unknown>(path: string, { location = path, take, ...form }: Write<Answer> = {}) =>
  (fields: Fields) =>
    withTransactionCount(async TransactionCount => {
      const call: Call = {
        path: `/LiveStockAPI/${path}`,
        form: 'form',
        tokenIn: 'address',
        ...form,
        take,
        fields: { ...fields, TransactionCount },
      }
      const answer = await callServer<Answer>(call, 'apicommon', location)
      taken++
      device.set('wmsCurrentTransactionCount', String(TransactionCount + 1))
      return answer
    })

const newItemId = (answer: number | string | null): number => recordOf(numberOf(answer))
/** Where the warehouse makes none, it says nothing at all. */
const casingOrNone = (answer: string) => (answer.trim() ? (JSON.parse(answer) as WarehouseItem | null) : null)

export const MoveItem = write('MoveItem')
export const LoadItem = write('LoadItem', { take: newItemId })
export const UnloadItem = write('UnloadItem')
export const MoveItemByRequestIdDirect = write('MoveItemByRequest', { location: 'MoveItemByRequestIdDirect' })
export const UpdateLiveStockWheelPosition = write('UpdateWheelPosition', {
  location: 'UpdateLiveStockWheelPosition',
  answer: 'marked',
})
export const MoveAncillaryItem = write('MoveAddOnItem', {
  location: 'MoveAncillaryItem',
  answer: 'marked',
  take: newItemId,
})
export const DeleteAncillaryItem = write('DeleteAddOnItem', { location: 'DeleteAncillaryItem', answer: 'marked' })
export const CreateCasing = write('CreateCasingItem', { location: 'CreateCasing', answer: 'text', take: casingOrNone })
const complete = write('CompleteInvoice', { answer: 'marked' })
const accept = write('AcceptInvoice', { answer: 'marked', tokenIn: 'Token' })
const reject = write('RejectLiveStockInvoice', { location: 'RejectInvoice', answer: 'marked', tokenIn: 'Token' })

/** Audits and their inspections have no stock. Where none is in use there is nobody to tell, and that is no failure. */
const hasInvoice = (jobType: string | number | null) =>
  usesLiveStock(companySettings()) &&
  Number(jobType) !== JobType.FleetAudit &&
  Number(jobType) !== JobType.FleetInspection

export async function CompleteInvoice(jobId: string, jobType: string | number | null) {
  if (hasInvoice(jobType)) await complete({ VantroID: jobId })
}

export async function AcceptInvoice(jobId: string, jobType: string | number | null) {
  if (hasInvoice(jobType)) await accept({ JobId: jobId })
}

export async function RejectInvoice(jobId: string, jobType: string | number | null) {
  if (hasInvoice(jobType)) await reject({ JobId: jobId, VehicleId: device.get('currentWmsVehicleId') })
}
