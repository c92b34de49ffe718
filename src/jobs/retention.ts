import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { device } from '@/device/stores'
import { database, type Queries } from '@/database/connection'
import { CreateLogEntry, timedStatement } from '@/database/log'
import { all, run } from '@/database/query'
import { wholeNumber } from '@/database/text'

const day = 24 * 60 * 60 * 1000

function expiry() {
  const days = wholeNumber(device.get('DaysUntilCompletedJobDeletion'))
  return Date.now() - (days ?? 2) * day
}

type JobRecords = 'photos' | 'workitems' | 'livestock_transactions' | 'cache_vehiclestock' | 'cache_requeststock' | 'cache_jobstockdepots'

interface Step {
  table: JobRecords
  location: string
  told: string
}

const work: Step[] = [
  { table: 'photos', location: 'ClearJobPhotos', told: 'photos' },
  { table: 'workitems', location: 'ClearJobWorkItems', told: 'workitems' },
]
const stock: Step[] = [
  { table: 'livestock_transactions', location: 'ClearCompletedLiveStockTransactions', told: 'livestock transactions' },
  { table: 'cache_vehiclestock', location: 'ClearCompletedStock', told: 'vehicle stock' },
  { table: 'cache_requeststock', location: 'ClearCompletedRequests', told: 'requests' },
  { table: 'cache_jobstockdepots', location: 'ClearCompletedJobStockDepots', told: 'stock locations' },
]

async function clear({ table, location, told }: Step, ids: readonly string[], on: Queries) {
  if (table === 'cache_vehiclestock') {
    await CreateLogEntry({
      file: 'datacommon',
      location,
      description: 'Delete Completed Job Vehicle Stock',
      details: `Time Stamp = ${localDateTimeText()} `,
      code: 0,
      isError: false,
    }, on)
  }
  if (!ids.length) return
  const list = JSON.stringify(ids)
  await run(on.deleteFrom(table).where(sql`jobid`, 'in', sql`(select value from json_each(${list}))`), {
    location,
    description: `Failed to delete ${told} for job IDs ${list}`,
    code: 205,
    details: timedStatement,
  })
}

interface Expired {
  status: number
  date: 'sentdate' | 'lastmodifieddate'
  steps: readonly Step[]
  /** The operation that reads the ids, and what the log calls the jobs. */
  reader: string
  told: string
  location: string
  failed: string
}

/** Each step is one of its own: what fails is logged, and the next goes on. */
async function deleteExpired({ status, date, steps, reader, told, location, failed }: Expired, on: Queries) {
  const before = expiry()
  const expired = sql<boolean>`status = ${status} and ${sql.ref(date)} is not null and ${sql.ref(date)} <> '' and ${sql.ref(date)} < ${before}`
  const jobs = await all(on.selectFrom('jobs').select('id').where(expired), {
    location: reader,
    description: `Failed to get ${told} job IDs exceeding expiry date ${localDateTimeText(new Date(before))}`,
    code: 205,
    details: timedStatement,
  }).catch(() => [])
  const ids = jobs.map(({ id }) => String(id))
  for (const step of steps) await clear(step, ids, on).catch(() => {})
  await run(on.deleteFrom('jobs').where(expired), { location, description: failed, code: 204 })
}

export const DeleteCompletedJobs_ByDateCompleted = (on: Queries = database) =>
  deleteExpired({
    status: 12,
    date: 'sentdate',
    steps: [...work, ...stock],
    reader: 'GetCompletedJobIdsExceedingExpiration',
    told: 'completed',
    location: 'DeleteCompletedJobs_ByDateCompleted',
    failed: 'Failed to delete cached, completed jobs',
  }, on)

export const DeleteRejectedJobs_ByDate = (on: Queries = database) =>
  deleteExpired({
    status: 6,
    date: 'lastmodifieddate',
    steps: work,
    reader: 'GetRejectedJobIdsExceedingExpiration',
    told: 'rejected',
    location: 'DeleteRejectedJobs_ByDate',
    failed: 'Failed to delete cached, rejected jobs',
  }, on)

const newestKept = 5000

export const DeleteLogEntries_LimitToThousand = (on: Queries = database) =>
  run(on.deleteFrom('log').where('id', 'not in', on.selectFrom('log').select('id').orderBy('datetime', 'desc').limit(newestKept)), {
    location: 'DeleteLogEntries_LimitToThousand',
    description: 'Failed to clear down log files',
    code: 204,
  })
