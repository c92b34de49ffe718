import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { CreateLogEntry, failure, logFailure, timedFault } from '@/database/log'
import { isStorageFull } from '@/database/open'
import { all, one, raw, run } from '@/database/query'
import { isServerId } from '@/database/text'
import { UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { CheckIfJobExists, GetPendingJob, GetServerJobId } from '@/jobs/lookups'
import { CallFailed, nullIfFailed, SignedOut } from '@/server/failures'
import { duringDatabaseUpdate } from './databaseUpdate'
import { itemTypes } from './itemTypes'
import {
  isRefusal,
  isTrouble,
  isUnheard,
  keep,
  remove,
  tryAgain,
  underWay,
  type Outcome,
  type QueuedItem,
} from './outcome'
import { uploadProgress } from './progress'
import { hasQueueItem, RemoveQueueItem, type QueueItemType } from './queue'
import { forgetSignOfLife, isServerReached } from './reach'
import { giveWorkBack } from './refusedJobs'
import { DeleteJobDetailsFromUploadQueue } from './snapshots'
import { DropStatusUpdates } from './statusUpdates'

const file = 'backgroundupload'

type Item = QueuedItem & { type: QueueItemType; createddate: number }

/**
 * Reads the items that are not held, in the order in which they were queued, and after them those of `heldToo`. `ids`
 * limits both to what the running upload has yet to handle.
 */
function readItems(ids: readonly number[] | null, heldToo: readonly number[] = []) {
  const isIn = (list: readonly number[] | null) => sql`id in (select value from json_each(${JSON.stringify(list)}))`
  const items = sql<Item>`select id, createddate, jobid, vehicleid, itemid, type, waited from uploadqueue
    where (holdinqueue = 'false' or ${isIn(heldToo)})
      and (${ids === null} or ${isIn(ids)})
    order by ${isIn(heldToo)}, createddate, id`
  return all(raw(items, database), failure('ProcessUploadQueue', 'Failed to read the upload queue', 203, file))
}

/** Tells whether the server knows the item's job. If it does, whatever still has the temporary id gets the server's. */
async function isJobKnown(item: Item): Promise<boolean> {
  if (isServerId(item.jobid)) return true
  const jobId = await GetServerJobId(item.jobid)
  if (!jobId) return false
  await duringDatabaseUpdate(() => UpdateJobWithNewJobId_All(jobId, item.jobid!))
  item.jobid = jobId
  return true
}

/**
 * Finds out whether the item has nothing to send: its details are missing or belong to another job, or its job is no
 * longer on the device.
 */
async function CheckUploadQueueForDiscrepancy({ type, jobid, itemid }: Item): Promise<'noDetails' | 'noJob' | null> {
  const { details, namesJob } = itemTypes[type]
  if (!details) return null
  const hasOwner = namesJob && details !== 'queue_cancellations'
  const owner = hasOwner ? sql.ref('jobid') : sql`null`
  const row = await one(
    raw<{ jobid: string | null }>(
      sql`select ${owner} as jobid from ${sql.table(details)} where id = ${itemid}`,
      database,
    ),
    failure('CheckUploadQueueForDiscrepancy', `Failed to find ${details} record`, 203, file),
  )
  if (!row || (hasOwner && String(row.jobid) !== String(jobid))) return 'noDetails'
  return details === 'queue_jobs' && !(await CheckIfJobExists(jobid!)) ? 'noJob' : null
}

/** An upload that sends a completed job also tries those that are held. */
async function GetHeldCompleteJobs() {
  const items = await all(
    database
      .selectFrom('uploadqueue')
      .select('id')
      .where('type', '=', 'complete')
      .where('holdinqueue', '=', 'true')
      .orderBy('id'),
    failure('GetHeldCompleteJobs', 'Failed to get completed jobs on hold from uploadqueue', 203, file),
  )
  return items.map(({ id }) => id)
}

/** How many uploads an item waits for earlier items of its job, and for a server that answers with errors. */
const mostRuns = { behindOthers: 3, inTrouble: 100 }

const statusTypes = (Object.keys(itemTypes) as QueueItemType[]).filter(type => itemTypes[type].setsStatus)

async function mustWaitItsTurn({ id, jobid, type, waited }: Item) {
  if (!statusTypes.includes(type) || waited >= mostRuns.behindOthers) return false
  return hasQueueItem(
    { jobId: jobid, types: statusTypes, before: id },
    failure('ProcessQueueItem', `Failed to find earlier items of job ${jobid}`, 203, file),
  )
}

async function sendItem(item: Item): Promise<Outcome> {
  const { namesJob, mayLackJob, handle } = itemTypes[item.type]
  const hasJob = namesJob && !(mayLackJob && item.jobid === null)
  // The server can't be told anything about a job that it does not know yet.
  if (hasJob && !(await isJobKnown(item))) return (await GetPendingJob(item.jobid!)) ? keep : tryAgain
  const discrepancy = await CheckUploadQueueForDiscrepancy(item)
  if (discrepancy) {
    return remove(async tx => {
      if (discrepancy === 'noDetails' && item.type === 'complete') await giveWorkBack(item.jobid!, tx)
      if (discrepancy === 'noJob') await DeleteJobDetailsFromUploadQueue(item.itemid!, item.jobid!, tx)
    })
  }
  return (await mustWaitItsTurn(item)) ? tryAgain : handle(item)
}

const countAttempt = ({ id, waited }: Item, tx: Queries) =>
  run(
    tx
      .updateTable('uploadqueue')
      .set({ waited: waited + 1 })
      .where('id', '=', id),
    failure('ProcessQueueItem', 'Failed to count a run of a queue item', 202, file),
  )

/** Changes the queue, and with it what else the outcome changes on the device. */
async function applyOutcome(outcome: Outcome, item: Item): Promise<Outcome> {
  const { removed, taken, counted, follows } = outcome
  if (!removed && !counted && !follows) return outcome
  const update = async (tx: Queries) => {
    await follows?.(tx)
    if (taken && itemTypes[item.type].setsStatus) await DropStatusUpdates(item.jobid, tx, item.id)
    if (removed) await RemoveQueueItem(item.id, tx)
    if (counted) await countAttempt(item, tx)
  }
  await duringDatabaseUpdate(() => transaction(update))
  return outcome
}

function logFault(error: unknown, item: Item) {
  const { failed } = itemTypes[item.type]
  const description = typeof failed === 'string' ? failed : failed(item)
  logFailure(error, { file, location: 'ProcessQueueItem', description, code: 100, details: timedFault })
}

async function giveUp(item: Item, status = 0): Promise<Outcome> {
  const { type, jobid, vehicleid } = item
  void CreateLogEntry({
    file,
    location: 'ProcessQueueItem',
    description: `The server will not have an item of the queue: ${type}`,
    code: status,
    details: `Job ID: ${jobid}, vehicle ID: ${vehicleid}`,
  })
  return itemTypes[type].refused(item, status)
}

const endOrTryAgain = async (item: Item) =>
  item.waited < (itemTypes[item.type].patience ?? mostRuns.inTrouble) ? tryAgain : giveUp(item)

/** While no answer comes, an item stays in the queue for ever. After any other failure its attempts are counted. */
async function judgeFailure(error: unknown, item: Item): Promise<Outcome> {
  if (error instanceof SignedOut) throw error
  if (!(error instanceof CallFailed)) {
    logFault(error, item)
    return endOrTryAgain(item)
  }
  if (isUnheard(error)) {
    forgetSignOfLife()
    return keep
  }
  const isRefused = isRefusal(error) && !(itemTypes[item.type].outlastsTrouble && isTrouble(error))
  return isRefused ? giveUp(item, error.status) : endOrTryAgain(item)
}

async function findOutcome(item: Item): Promise<Outcome> {
  try {
    const outcome = await sendItem(item)
    return outcome === tryAgain ? await endOrTryAgain(item) : outcome
  } catch (error) {
    return judgeFailure(error, item)
  }
}

/** What could not be stored after an answer is stored by the next uploads, and the item is not sent again. */
async function ProcessQueueItem(item: Item): Promise<Outcome> {
  const unstored = underWay.get(item.id) ?? null
  underWay.set(item.id, unstored)
  try {
    const outcome = unstored ?? (await findOutcome(item))
    if (!outcome.counted) underWay.set(item.id, outcome)
    await applyOutcome(outcome, item)
    underWay.delete(item.id)
    if (outcome.afterwards) await nullIfFailed(outcome.afterwards())
    return outcome
  } catch (error) {
    if (!underWay.get(item.id)) {
      underWay.delete(item.id)
      throw error
    }
    // This can last for hours, and the item must not be given up by then: the server has it.
    if (isStorageFull.value) return keep
    logFault(error, item)
    return applyOutcome(await endOrTryAgain(item), item)
  }
}

/**
 * Sends everything in the queue that is not held, one by one, the oldest first. `mayGoOn` is asked before each item; an
 * item that was begun is always finished.
 */
export async function ProcessUploadQueue(mayGoOn: () => Promise<boolean>) {
  const queued = await readItems(null)
  let waitingIds = queued.map(({ id }) => id)
  let heldIds: number[] | null = null
  const endedTypes = new Set<QueueItemType>()
  for (let handled = 0; waitingIds.length && (await mayGoOn()); handled++) {
    if (!(await isServerReached())) return
    // The items before can have changed ids, holds and whole items, so the list is read anew each time.
    const items = await readItems(waitingIds, heldIds ?? [])
    // Types that only another version of the app knows are left alone.
    const [item, ...laterItems] = items.filter(({ type }) => type in itemTypes && !endedTypes.has(type))
    if (!item) return
    Object.assign(uploadProgress, { item: handled + 1, items: handled + 1 + laterItems.length })
    waitingIds = laterItems.map(({ id }) => id)
    if (item.type === 'complete' && !heldIds) {
      heldIds = await GetHeldCompleteJobs()
      waitingIds.push(...heldIds)
    }
    try {
      const { endsType } = await ProcessQueueItem(item)
      if (endsType) endedTypes.add(item.type)
    } catch (error) {
      if (error instanceof SignedOut) throw error
      // The item stays in the queue, and the others go on.
      logFault(error, item)
    } finally {
      uploadProgress.done++
    }
  }
}
