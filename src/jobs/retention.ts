/*
 * Deletes jobs from the device once they are older than the set number of days, along with the
 * rows of other tables that carry their ids. The two exported functions only describe what to
 * delete: a status, the date column that counts, the tables to clear and the failure texts.
 * `deleteExpired` does the work in one transaction, choosing the jobs first, then clearing the
 * tables one by one and the jobs at the end. If a step fails, everything is kept.
 */
import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { readInspectionIds, reopenAudits, staysForOthers } from '@/audits/together'
import { database, transaction, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { failure, logInfo, timedFailure, type Failure } from '@/database/log'
import { all, run } from '@/database/query'
import { wholeNumber } from '@/database/text'

const day = 24 * 60 * 60 * 1000

/**
 * A job whose date is before this time has expired. Without a usable setting two days apply: a job
 * sent 47 hours ago stays, one sent 49 hours ago goes. `??` lets a zero count as zero days.
 */
function expiryTime() {
  const days = wholeNumber(device.get('DaysUntilCompletedJobDeletion'))
  return Date.now() - (days ?? 2) * day
}

/**
 * Each table listed here must have a column for the job's id. `location` and `subject` only serve
 * the failure message.
 */
interface JobRecords {
  table:
    | 'photos'
    | 'workitems'
    | 'drafts'
    | 'livestock_transactions'
    | 'cache_vehiclestock'
    | 'cache_casings'
    | 'queue_casings'
    | 'cache_requeststock'
    | 'cache_jobstockdepots'
  location: string
  subject: string
}

/**
 * Cleared for sent and rejected jobs alike.
 */
const workRecords: JobRecords[] = [
  { table: 'photos', location: 'ClearJobPhotos', subject: 'photos' },
  { table: 'workitems', location: 'ClearJobWorkItems', subject: 'workitems' },
  { table: 'drafts', location: 'ClearJobDrafts', subject: 'drafts' },
]
/**
 * Cleared for sent jobs only. After a rejected job these rows stay in place.
 */
const stockRecords: JobRecords[] = [
  {
    table: 'livestock_transactions',
    location: 'ClearCompletedLiveStockTransactions',
    subject: 'livestock transactions',
  },
  { table: 'cache_vehiclestock', location: 'ClearCompletedStock', subject: 'vehicle stock' },
  { table: 'cache_casings', location: 'ClearCompletedStock', subject: 'fitted casings' },
  { table: 'queue_casings', location: 'ClearCompletedCasings', subject: 'casings' },
  { table: 'cache_requeststock', location: 'ClearCompletedRequests', subject: 'requests' },
  { table: 'cache_jobstockdepots', location: 'ClearCompletedJobStockDepots', subject: 'stock locations' },
]

interface Expired {
  status: number
  date: 'sentdate' | 'lastmodifieddate'
  records: readonly JobRecords[]
  readFailure: { location: string; subject: string }
  deleteFailure: Failure
}

/**
 * Deletes expired jobs with all that belongs to them, and audits with their inspections. Jobs with something in the
 * upload queue stay.
 */
const deleteExpired = ({ status, date, records, readFailure, deleteFailure }: Expired, on: Queries) =>
  transaction(async tx => {
    // Comes before the jobs are chosen, so that the choice goes by the state it leaves.
    await reopenAudits(tx)
    // Read once, so that the query and its failure text name the same limit.
    const before = expiryTime()
    // Rows without a job must be left out: `id not in (..., null)` is never true in SQL, so one
    // such row would keep every expired job.
    const waiting = tx.selectFrom('uploadqueue').select('jobid').where('jobid', 'is not', null)
    // A job without a date can have an empty text here. SQLite sorts texts after all numbers, so it stays.
    const jobs = await all(
      tx
        .selectFrom('jobs')
        .select('id')
        .where('status', '=', status)
        .where(date, '<', before)
        .where('id', 'not in', waiting)
        .where(job => job.not(staysForOthers)),
      timedFailure(
        readFailure.location,
        `Failed to get ${readFailure.subject} job IDs exceeding expiry date ${localDateTimeText(new Date(before))}`,
      ),
    )
    if (!jobs.length) return
    const ended = jobs.map(({ id }) => id)
    // The inspections join the list here and are then deleted like the jobs themselves. For one
    // job without any, the text is `["sent"]`.
    const ids = JSON.stringify([...ended, ...(await readInspectionIds(ended, tx))])
    // The ids travel as one JSON text, so their number can't exceed SQLite's limit on bound
    // parameters.
    const listed = sql`(select value from json_each(${ids}))`
    for (const { table, location, subject } of records) {
      // The column is raw SQL because `table` varies. Some tables spell it `jobId`, but SQLite
      // ignores case in column names.
      await run(
        tx.deleteFrom(table).where(sql`jobid`, 'in', listed),
        timedFailure(location, `Failed to delete ${subject} for job IDs ${ids}`),
      )
    }
    await run(tx.deleteFrom('jobs').where(sql`id`, 'in', listed), deleteFailure)
  }, on)

/** Deletes jobs that were sent longer ago than the settings say. */
export async function DeleteCompletedJobs_ByDateCompleted(on: Queries = database) {
  // Written on every call, even if no job has expired. It comes before the transaction of
  // `deleteExpired`, so undoing that one doesn't remove it.
  await logInfo(
    {
      file: 'datacommon',
      location: 'ClearCompletedStock',
      description: 'Delete Completed Job Vehicle Stock',
      details: `Time Stamp = ${localDateTimeText()} `,
    },
    on,
  )
  await deleteExpired(
    {
      status: JobStatus.Sent,
      date: 'sentdate',
      records: [...workRecords, ...stockRecords],
      readFailure: { location: 'GetCompletedJobIdsExceedingExpiration', subject: 'completed' },
      deleteFailure: failure('DeleteCompletedJobs_ByDateCompleted', 'Failed to delete cached, completed jobs', 204),
    },
    on,
  )
}

/**
 * Goes by the last change and ignores the sent date: a job changed 47 hours ago stays under the
 * default, however long ago it was sent.
 */
export const DeleteRejectedJobs_ByDate = (on: Queries = database) =>
  deleteExpired(
    {
      status: JobStatus.Rejected,
      date: 'lastmodifieddate',
      records: workRecords,
      readFailure: { location: 'GetRejectedJobIdsExceedingExpiration', subject: 'rejected' },
      deleteFailure: failure('DeleteRejectedJobs_ByDate', 'Failed to delete cached, rejected jobs', 204),
    },
    on,
  )
