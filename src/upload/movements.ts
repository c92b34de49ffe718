import { alert } from '@/device/prompts'
import { device } from '@/device/stores'
import { whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import { isServerId, wholeNumber } from '@/database/text'
import { isToDo } from '@/jobs/lists'
import { CheckIfJobExists } from '@/jobs/lookups'
import { UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { CallFailed } from '@/server/failures'
import { stockFailureText } from '@/server/stock'
import { sendAgainOnConflict, WriteFailed } from '@/server/stockWrites'
import { movementFacts } from '@/stock/movementFacts'
import { CancelLiveStock } from '@/stock/returns'
import {
  GetUnsentLiveStockTransaction,
  GetUnsentLiveStockTransactions,
  isBehindAnother,
  storedTransactionCount,
  UpdateStockTransactionSentStatus,
  type StockTransaction,
} from '@/stock/transactions'
import { ensureAcceptance } from './acceptance'
import { isOutdated, movementTypes, type Heard } from './movementTypes'
import { isUnheard, keep, keepWithItsKind, remove, tryAgain, type Outcome, type QueuedItem } from './outcome'
import { forgetSignOfLife } from './reach'
import { NotAccepted, NothingToSend } from './unsent'

const file = 'backgroundupload'

/** It leaves the queue, with all that it changes here. */
const close = (movement: StockTransaction, heard: Heard | null, also?: (tx: Queries) => unknown) =>
  remove(async tx => {
    await UpdateStockTransactionSentStatus(movement, tx)
    await movementTypes[movement.transactionType].follows?.(movement, tx, heard)
    await also?.(tx)
  })

/** The warehouse will never have it. What it has instead comes with the next refresh of the van's stock. */
const closeRefused = (movement: StockTransaction, error: CallFailed) =>
  close(movement, null, () => whenCommitted(() => void alert(stockFailureText(error))))

/** What was sent was refused, and by the warehouse itself. */
const isFinal = (error: CallFailed) =>
  [400, 404, 410].includes(error.status) && !error.unanswered && !(error instanceof WriteFailed && error.count === null)

/** Once nothing waits, the device's count is the warehouse's again. */
function catchUp(count: number, location: string) {
  const stored = storedTransactionCount()
  if (stored === null || count <= stored) return
  void logInfo({
    file,
    location,
    description: 'Transaction Count increment',
    details: `Before (src=Tablet): ${stored} After (src=Ostiv): ${count} |`,
  })
  device.set('wmsCurrentTransactionCount', String(count))
}

/** The warehouse had heard of it before: the answer was lost. */
const closePlayed = (movement: StockTransaction, count: number, location: string, countLocation: string) =>
  close(movement, {}, async tx => {
    const isLast = await GetUnsentLiveStockTransactions(tx).then(
      waiting => !waiting.length,
      () => false,
    )
    whenCommitted(() => {
      void logInfo({
        file,
        location,
        description: 'Transaction Count Mismatch Handled',
        isApiCall: true,
        details:
          `Transaction count mismatch has been handled. Ostiv count = ${count} current transactions transaction count = ` +
          `${String(movement.transactionCount)}. Transaction already played and removed from queue. | ${JSON.stringify(movement)}`,
      })
      if (isLast) catchUp(count, countLocation)
    })
  })

/** A job that the fitter has begun stays his until he ends it. */
const closeLostJob = (movement: StockTransaction) =>
  close(movement, null, async tx => {
    const jobId = movement.jobId!
    const job = await one(
      tx.selectFrom('jobs').select('id').where('id', '=', jobId).where(isToDo),
      failure('PushLiveStockTransaction - AcceptInvoice', `Failed to find job ${jobId}`, 203, file),
    )
    if (job) await UpdateJobStatus_ForJobId(jobId, JobStatus.Rejected, tx)
  })

/** What the warehouse's answer means, by the count that it was sent with: a higher one than the movement's own says that it was played. */
async function judge(movement: StockTransaction, error: WriteFailed, name?: string): Promise<Outcome> {
  const { status, count, request } = error
  // Nothing was sent.
  if (count === null) throw error
  const { blamesCount, hasLostJob, wantsGone, ...own } = movementTypes[movement.transactionType]
  const location = name ?? own.location ?? `PushLiveStockTransaction - ${movement.transactionType}`
  if (await hasLostJob?.(movement.jobId!, status)) return closeLostJob(movement)
  if (wantsGone && isFinal(error) && status !== 400) return close(movement, null)

  const stamped = wholeNumber(movement.transactionCount)
  if (status === 409 && stamped !== null && count > stamped) {
    return closePlayed(movement, count, location, name ?? own.location ?? 'PushLiveStockTransaction')
  }
  const isOfCount = status === 409 || blamesCount
  const counts = isOfCount
    ? `Transaction Count Mismatch: Ostiv = ${count} Tablet = ${stamped} Transaction = ${JSON.stringify(movement)}`
    : `Ostiv Transaction Count = ${count} Tablet Transaction Count = ${stamped}`
  void CreateLogEntry({
    file,
    location: isOfCount ? location : (name ?? own.errorLocation ?? location),
    description: isOfCount ? 'Transaction Count Mismatch' : 'Error',
    details: `${counts} | ${JSON.stringify(request)}`,
    code: 0,
    isApiCall: true,
  })
  if (isFinal(error)) return closeRefused(movement, error)
  throw error
}

/** `name` is what the log calls it after a failed read of the count. */
async function PushLiveStockTransaction(movement: StockTransaction, name?: string): Promise<Outcome> {
  const { transactionType, jobId } = movement
  const { send, needsAcceptance, afterFailedCount } = movementTypes[transactionType]
  try {
    if (needsAcceptance || name) await ensureAcceptance(jobId!, file, `PushLiveStockTransaction - ${transactionType}`)
    return close(movement, { answer: await sendAgainOnConflict(() => send(movement)) })
  } catch (error) {
    if (error instanceof NothingToSend) {
      tellGone(error.message)
      return close(movement, null)
    }
    // A conflict on the way says nothing of the movement itself.
    if (error instanceof NotAccepted && isFinal(error.failed)) return closeRefused(movement, error.failed)
    if (error instanceof NotAccepted) throw error.failed
    if (!(error instanceof WriteFailed)) throw error
    if (error.count === null && afterFailedCount && !name) return PushLiveStockTransaction(movement, afterFailedCount)
    return judge(movement, error, name)
  }
}

const tellGone = (description: string) =>
  void CreateLogEntry({
    file,
    location: 'ProcessLiveStockTransaction',
    description,
    details: 'Transaction not found. Removing item from queue',
    code: 0,
  })

/**
 * Tells the warehouse of a movement. One that it does not take stays, and behind it those of its job and its item; the others have
 * their turn, unless the warehouse can't be heard.
 */
export async function ProcessLiveStockTransaction({ itemid }: QueuedItem): Promise<Outcome> {
  const movement = await GetUnsentLiveStockTransaction(itemid!)
  if (!movement) {
    tellGone(`Transaction ID ${itemid} was not found`)
    return remove()
  }
  const { transactionType, jobId } = movement
  if (
    !(transactionType in movementTypes) ||
    (jobId !== null && !isServerId(jobId)) ||
    (await isBehindAnother(movement))
  )
    return keep
  // The office has cancelled the job while it was open here: what was put on it since goes back too.
  if (movementFacts[transactionType].needsJob && !(await CheckIfJobExists(jobId!)))
    return remove(tx => CancelLiveStock(jobId!, tx))
  try {
    return (await isOutdated(movement)) ? close(movement, null) : await PushLiveStockTransaction(movement)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    if (!isUnheard(error)) return tryAgain
    forgetSignOfLife()
    return keepWithItsKind
  }
}

/** For a day the warehouse had no use for it, or its job is gone: nothing behind it waits for ever. */
export async function refuseLiveStockTransaction({ itemid }: QueuedItem): Promise<Outcome> {
  const movement = await GetUnsentLiveStockTransaction(itemid!)
  return movement ? close(movement, null) : remove()
}
