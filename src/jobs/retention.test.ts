/*
 * Checks which jobs the two clean-ups delete and that their records go or stay with them. `jobs`
 * gives every job one row in each of six tables, `ago` sets its age, and `ids` reads what is left.
 * Job ids are telling words, so a failed comparison names the case.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { DeleteCompletedJobs_ByDateCompleted, DeleteRejectedJobs_ByDate } from './retention'

/**
 * In milliseconds, as the expiry limit is. 49 and 47 hours lie on either side of the default of
 * two days.
 */
const ago = (hours: number) => Date.now() - hours * 3_600_000
const ids = async (table: string, column = 'id') => (await rows(`select ${column} from ${table} order by 1`)).flat()

/**
 * `sent` is unknown because a sent date can also be an empty text.
 */
async function jobs(list: [id: string, status: number, sent: unknown, modified?: number][]) {
  for (const [id, status, sent, modified = null] of list) {
    await rows(
      `insert into jobs (id, status, sentdate, lastmodifieddate) values (?, ?, ?, ?)`,
      id,
      status,
      sent as number,
      modified,
    )
    await rows(`insert into photos (jobid) values (?)`, id)
    await rows(`insert into workitems (jobid) values (?)`, id)
    // `?1` stands twice, so one value fills both columns.
    await rows(`insert into drafts (id, jobid) values (?1, ?1)`, id)
    await rows(`insert into cache_vehiclestock (jobId) values (?)`, id)
    await rows(`insert into cache_casings (itemId, jobId) values (?1, ?1)`, id)
    await rows(`insert into livestock_transactions (jobId) values (?)`, id)
  }
}

// Without a setting, or with one that is no number, two days apply. With '1' the limit is 24
// hours, so the job sent 47 hours ago goes as well.
test.each([
  [null, ['fresh', 'older']],
  ['soon', ['fresh', 'older']],
  ['1', ['fresh']],
])('sent jobs go after %s days, with all that belongs to them', async (days, kept) => {
  if (days) device.set('DaysUntilCompletedJobDeletion', days)
  await jobs([
    ['sent', 12, ago(49)],
    ['older', 12, ago(47)],
    ['fresh', 12, ago(1)],
    ['waiting', 11, ago(900)],
    ['paused', 9, ago(900)],
    ['undated', 12, null],
    ['empty', 12, ''],
    ['untold', 12, ago(900)],
  ])
  // The row without a job matters: a null inside `not in` would keep every job from being deleted.
  await rows(`insert into uploadqueue (jobid) values ('untold'), (null)`)
  await DeleteCompletedJobs_ByDateCompleted()
  const left = [...kept, 'waiting', 'paused', 'undated', 'empty', 'untold'].sort()
  expect(await ids('jobs')).toEqual(left)
  for (const table of [
    'photos',
    'workitems',
    'drafts',
    'cache_vehiclestock',
    'cache_casings',
    'livestock_transactions',
  ]) {
    expect(await ids(table, 'jobid')).toEqual(left)
  }
  // The single entry also shows that no failure was logged.
  expect(await rows(`select iserror, description from log`)).toEqual([['false', 'Delete Completed Job Vehicle Stock']])
})

test('rejected jobs go by their last change and leave the stock alone', async () => {
  // 'new' was sent long ago, but its last change is 47 hours old, and only that counts.
  await jobs([
    ['old', 6, null, ago(49)],
    ['new', 6, ago(900), ago(47)],
    ['other', 9, null, ago(900)],
  ])
  await DeleteRejectedJobs_ByDate()
  expect(await ids('jobs')).toEqual(['new', 'other'])
  expect(await ids('workitems', 'jobid')).toEqual(['new', 'other'])
  // The stock row of 'old' outlives its job.
  expect(await ids('cache_vehiclestock', 'jobid')).toEqual(['new', 'old', 'other'])
})

test.each([
  [
    'sent',
    DeleteCompletedJobs_ByDateCompleted,
    'cache_vehiclestock',
    'Failed to delete vehicle stock for job IDs ["sent"]',
  ],
  ['rejected', DeleteRejectedJobs_ByDate, 'jobs', 'Failed to delete cached, rejected jobs'],
])('a %s job stays whole where a part of it can not be deleted', async (id, cleanUp, table, told) => {
  // Both jobs are there in each case, but a clean-up only touches its own status.
  await jobs([
    ['sent', 12, ago(49)],
    ['rejected', 6, null, ago(49)],
  ])
  await rows(`create trigger refuse before delete on ${table} begin select raise(abort, 'no'); end`)
  await expect(cleanUp()).rejects.toThrow(told)
  // For the sent job, photos and work items were already deleted when the stock was refused, so
  // finding them proves the rollback.
  for (const left of ['jobs', 'photos', 'workitems', 'livestock_transactions', 'cache_vehiclestock']) {
    expect(await ids(left, left === 'jobs' ? 'id' : 'jobid')).toContain(id)
  }
  // The failure must be logged once, not again by each caller it passes through.
  expect(await rows(`select description from log where iserror = 'true'`)).toHaveLength(1)
})
