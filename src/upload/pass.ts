import { sql } from 'kysely'
import { database, transaction } from '@/database/connection'
import { failure, reported, timedFault } from '@/database/log'
import { all, one, raw } from '@/database/query'
import { isServerId } from '@/database/text'
import { UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { CheckIfJobExists, GetJobByBatchNumber } from '@/jobs/lookups'
import { SetJobStatusToPaused_ForJobId } from '@/jobs/updates'
import { CheckConnectionToServer } from '@/server/connection'
import { CallFailed, SignedOut } from '@/server/failures'
import { duringDatabaseUpdate } from './databaseUpdate'
import { itemTypes } from './itemTypes'
import { isUnheard, keep, remove, type Outcome, type QueuedItem } from './outcome'
import { uploading } from './progress'
import { RemoveQueueItem, type QueueItemType } from './queue'

const file = 'backgroundupload'

type Item = QueuedItem & { type: QueueItemType }

/** In the order in which the fitter made them; `ids` are those that a pass has left. */
const readItems = (ids: readonly number[] | null, heldToo: readonly number[] = []) =>
  all(raw<Item>(sql`select id, jobid, vehicleid, itemid, type from uploadqueue
    where (holdinqueue = 'false' or id in (select value from json_each(${JSON.stringify(heldToo)})))
      and (${ids === null} or id in (select value from json_each(${JSON.stringify(ids)})))
    order by id in (select value from json_each(${JSON.stringify(heldToo)})), createddate, id`, database),
  failure('ProcessUploadQueue', 'Failed to read the upload queue', 203, file))

/** Whether the item's details are gone, or belong to another job. */
async function CheckUploadQueueForDiscrepancy(item: Item): Promise<boolean> {
  const { details, namesJob } = itemTypes[item.type]
  if (!details) return false
  const hasOwner = namesJob && details !== 'queue_cancellations'
  const owner = hasOwner ? sql.ref('jobid') : sql`null`
  const row = await one(raw<{ jobid: string | null }>(sql`select ${owner} as jobid from ${sql.table(details)} where id = ${item.itemid}`, database),
    failure('CheckUploadQueueForDiscrepancy', `Failed to find ${details} record`, 203, file))
  if (!row) return true
  if (!hasOwner) return false
  if (String(row.jobid) !== String(item.jobid)) return true
  if (details !== 'queue_jobs' || (await CheckIfJobExists(item.jobid!))) return false
  // The job can have had its server id since: what still has the temporary one follows.
  const renamed = (await GetJobByBatchNumber(item.jobid!)).find(({ id }) => isServerId(id))
  if (!renamed) return true
  await duringDatabaseUpdate(() => UpdateJobWithNewJobId_All(renamed.id!, item.jobid!))
  item.jobid = renamed.id
  return false
}

/** Completed jobs that are held get another attempt with each pass that sends a completed job. */
const GetHeldCompleteJobs = async () =>
  (await all(database.selectFrom('uploadqueue').select('id').where('type', '=', 'complete').where('holdinqueue', '=', 'true').orderBy('id'),
    failure('GetHeldCompleteJobs', 'Failed to get completed jobs on hold from uploadqueue', 203, file))).map(({ id }) => id!)

async function offer(item: Item): Promise<Outcome> {
  if (await CheckUploadQueueForDiscrepancy(item)) {
    return remove(async tx => {
      if (item.type === 'complete') await SetJobStatusToPaused_ForJobId(item.jobid!, tx)
    })
  }
  // A job that the server does not know can't be named to it.
  if (itemTypes[item.type].namesJob && !isServerId(item.jobid)) return keep
  return itemTypes[item.type].handle(item)
}

async function settle({ removed, follows }: Outcome, item: Item) {
  if (!removed && !follows) return
  await duringDatabaseUpdate(() => transaction(async tx => {
    await follows?.(tx)
    if (removed) await RemoveQueueItem(item.id, tx)
  }))
}

/** Items that found no answer from a server that was there. The next time they hold nothing back: they may never find one. */
const unheardBefore = new Set<number>()

/**
 * Offers what is not held to the server, the oldest first and one at a time. `goesOn` is asked before each: the item in hand
 * is always finished.
 */
export async function ProcessUploadQueue(goesOn: () => Promise<boolean>) {
  let waiting = (await readItems(null)).map(({ id }) => id)
  let held: number[] | null = null
  /** Their items wait for the next run: a status that came after the completed job would open it again. */
  const waitingJobs = new Set<string | null>()
  for (let handled = 0; waiting.length && (await goesOn()); handled++) {
    if ((await CheckConnectionToServer()).quality !== 'ok') return
    // Ids, holds and the items themselves may have changed with those before. What only another version of the app can send stays.
    const [item, ...rest] = (await readItems(waiting, held ?? [])).filter(item => item.type in itemTypes && !waitingJobs.has(item.jobid))
    if (!item) return
    Object.assign(uploading, { item: handled + 1, items: handled + 1 + rest.length })
    waiting = rest.map(({ id }) => id)
    if (item.type === 'complete' && !held) {
      held = await GetHeldCompleteJobs()
      waiting.push(...held)
    }
    try {
      const outcome = await offer(item)
      await settle(outcome, item)
      if (outcome.endsPass) return
    } catch (error) {
      if (error instanceof SignedOut) throw error
      if (error instanceof CallFailed && isUnheard(error) && !unheardBefore.has(item.id)) {
        unheardBefore.add(item.id)
        waitingJobs.add(item.jobid)
      }
      // It stays, and the others have their turn.
      const { failed } = itemTypes[item.type]
      const description = typeof failed === 'string' ? failed : failed(item)
      reported(error, { file, location: 'ProcessQueueItem', description, code: 100, details: timedFault })
    } finally {
      uploading.done++
    }
  }
}
