import { alert } from '@/device/prompts'
import { device } from '@/device/stores'
import { whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { one } from '@/database/query'
import { isServerId, wholeNumber } from '@/database/text'
import { isToDo } from '@/jobs/lists'
import { UpdateJobStatus_ForJobId } from '@/jobs/updates'
import { CallFailed } from '@/server/failures'
import { stockFailureText } from '@/server/stock'
import { sendAgainOnConflict, WriteFailed } from '@/server/stockWrites'
import { movementFacts } from '@/stock/movementFacts'
import { CancelLiveStock } from '@/stock/returns'
import {
  GetUnsentLiveStockTransaction,
  GetUnsentLiveStockTransactions,
  hasLostItsJob,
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

/** The movement leaves the queue, and the device's rows follow. */
const close = (movement: StockTransaction, heard: Heard | null, also?: (tx: Queries) => unknown) =>
  remove(async tx => {
    await UpdateStockTransactionSentStatus(movement, tx)
    await movementTypes[movement.transactionType].follows?.(movement, tx, heard)
    await also?.(tx)
  })

/**
 * The warehouse refuses the movement for good, and the fitter reads why. The next refresh of the van's stock shows what
 * the warehouse has instead. Of a job that the office has ended it has heard from there.
 */
const closeRefused = (movement: StockTransaction, error: CallFailed) =>
  movement.isForOffice === 'true'
    ? close(movement, {})
    : close(movement, null, () => whenCommitted(() => void alert(stockFailureText(error))))

/** The warehouse itself has refused the movement, and would do so again. */
const isFinal = (error: CallFailed) =>
  [400, 404, 410].includes(error.status) &&
  !error.isUnanswered &&
  !(error instanceof WriteFailed && error.count === null)

/** Takes over the warehouse's count once no movement waits any more. */
function takeOverCount(count: number, location: string) {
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

/** The warehouse had the movement already: the answer to an earlier attempt was lost. */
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
      if (isLast) takeOverCount(count, countLocation)
    })
  })

/**
 * The job is no longer the fitter's, so it is marked as rejected. If he has begun it, it stays his until he ends it.
 */
const closeLostJob = (movement: StockTransaction) =>
  close(movement, null, async tx => {
    const jobId = movement.jobId!
    const job = await one(
      tx.selectFrom('jobs').select('id').where('id', '=', jobId).where(isToDo),
      failure('PushLiveStockTransaction - AcceptInvoice', `Failed to find job ${jobId}`, 203, file),
    )
    if (job) await UpdateJobStatus_ForJobId(jobId, JobStatus.Rejected, tx)
  })

/**
 * Finds out what a failure means. If the warehouse's count is higher than the one that was noted with the movement, the
 * warehouse has it already. What it has made shows on the van instead, and is looked for before it is made again.
 */
async function judgeFailure(movement: StockTransaction, error: WriteFailed, nameInLog?: string): Promise<Outcome> {
  const { status, count, request } = error
  // The count could not be read, so nothing was sent.
  if (count === null) throw error
  const { blamesCount, hasLostJob, wantsGone, makesItem, ...locations } = movementTypes[movement.transactionType]
  const location = nameInLog ?? locations.location ?? `PushLiveStockTransaction - ${movement.transactionType}`
  if (await hasLostJob?.(movement.jobId!, status)) return closeLostJob(movement)
  if (wantsGone && isFinal(error) && status !== 400) return close(movement, null)

  const notedCount = wholeNumber(movement.transactionCount)
  if (status === 409 && !makesItem && notedCount !== null && count > notedCount) {
    return closePlayed(movement, count, location, nameInLog ?? locations.location ?? 'PushLiveStockTransaction')
  }
  const isAboutCount = status === 409 || blamesCount
  const countsText = isAboutCount
    ? `Transaction Count Mismatch: Ostiv = ${count} Tablet = ${notedCount} Transaction = ${JSON.stringify(movement)}`
    : `Ostiv Transaction Count = ${count} Tablet Transaction Count = ${notedCount}`
  void CreateLogEntry({
    file,
    location: isAboutCount ? location : (nameInLog ?? locations.errorLocation ?? location),
    description: isAboutCount ? 'Transaction Count Mismatch' : 'Error',
    details: `${countsText} | ${JSON.stringify(request)}`,
    code: 0,
    isApiCall: true,
  })
  if (isFinal(error)) return closeRefused(movement, error)
  throw error
}

/**
 * `nameInLog` is given for the second attempt, which follows when the count could not be read. The log has the movement
 * under that name then.
 */
async function PushLiveStockTransaction(movement: StockTransaction, nameInLog?: string): Promise<Outcome> {
  const { transactionType, jobId } = movement
  const { send, needsAcceptance, afterFailedCount } = movementTypes[transactionType]
  try {
    if (needsAcceptance || nameInLog)
      await ensureAcceptance(jobId!, file, `PushLiveStockTransaction - ${transactionType}`)
    return close(movement, { answer: await sendAgainOnConflict(() => send(movement)) })
  } catch (error) {
    if (error instanceof NothingToSend) {
      logGone(error.message)
      return close(movement, null)
    }
    // A 409 here says nothing about the movement itself.
    if (error instanceof NotAccepted && isFinal(error.failed)) return closeRefused(movement, error.failed)
    if (error instanceof NotAccepted) throw error.failed
    if (!(error instanceof WriteFailed)) throw error
    if (error.count === null && afterFailedCount && !nameInLog)
      return PushLiveStockTransaction(movement, afterFailedCount)
    return judgeFailure(movement, error, nameInLog)
  }
}

const logGone = (description: string) =>
  void CreateLogEntry({
    file,
    location: 'ProcessLiveStockTransaction',
    description,
    details: 'Transaction not found. Removing item from queue',
    code: 0,
  })

/**
 * Tells the warehouse of a movement. If it has to wait, so do later movements of the same job or item. The others go
 * on, unless the warehouse does not answer at all.
 */
export async function ProcessLiveStockTransaction({ itemid }: QueuedItem): Promise<Outcome> {
  const movement = await GetUnsentLiveStockTransaction(itemid!)
  if (!movement) {
    logGone(`Transaction ID ${itemid} was not found`)
    return remove()
  }
  const { transactionType, jobId, sentDate } = movement
  const canBeSent = transactionType in movementTypes && (jobId === null || isServerId(jobId))
  if (!canBeSent || (await isBehindAnother(movement))) return keep
  // The office has cancelled the job while it was open here. What the fitter has put on it since then goes back to the
  // van. What the warehouse may have made for the job is looked for, so that it can be undone.
  if (movementFacts[transactionType].needsJob && sentDate === null && (await hasLostItsJob(movement)))
    return close(movement, null, tx => CancelLiveStock(jobId!, tx))
  try {
    return (await isOutdated(movement)) ? close(movement, null) : await PushLiveStockTransaction(movement)
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    if (!isUnheard(error)) return tryAgain
    forgetSignOfLife()
    return keepWithItsKind
  }
}

/** After many attempts the movement is dropped, so that those behind it can go on. */
export async function refuseLiveStockTransaction({ itemid }: QueuedItem): Promise<Outcome> {
  const movement = await GetUnsentLiveStockTransaction(itemid!)
  return movement ? close(movement, null) : remove()
}
