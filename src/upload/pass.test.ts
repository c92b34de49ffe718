/*
 * Runs whole upload passes over a test database and checks which items reach their handlers, in
 * what order, and what stays in the queue. The handler of each item type is replaced by one that
 * notes the offer and then returns or throws what the test has put in `outcomes`, so the real pass
 * still decides about order, waiting, dropping and storing. A test queues items, sets outcomes,
 * runs a pass and compares the notes with the rows that are left. Notes and outcomes are shared by
 * the tests and emptied before each one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { keep as keptDatabase, rows, useMemory } from '~test/database'
import { isStorageFull } from '@/database/open'
import { CallFailed } from '@/server/failures'
import { itemTypes } from './itemTypes'
import { hold, keep, remove, taken, type Outcome, type QueuedItem } from './outcome'
import { ProcessUploadQueue } from './pass'
import { uploadProgress } from './progress'
import type { QueueItemType } from './queue'
import { forgetSignOfLife } from './reach'

/**
 * An entry such as `status 3 2/3` names type, job and place in the pass. An item that is dropped
 * or has to wait before its handler is called leaves no entry.
 */
const offered: string[] = []

/** What becomes of an item is ordered by its job, or by its type and job. */
const outcomes: Record<string, Outcome | Error> = {}

beforeEach(() => {
  useBackOffice()
  offered.length = 0
  for (const job of Object.keys(outcomes)) delete outcomes[job]
  for (const type of Object.keys(itemTypes) as QueueItemType[]) {
    // Just `handle` is replaced; `refused`, `failed` and `patience` stay as the type defines them.
    vi.spyOn(itemTypes[type], 'handle').mockImplementation(async ({ jobid }: QueuedItem) => {
      offered.push(`${type} ${jobid} ${uploadProgress.item}/${uploadProgress.items}`)
      // The narrower key wins, so `status 1` can fail while `complete 1` falls through to
      // `taken()`.
      const outcome = outcomes[`${type} ${jobid}`] ?? outcomes[jobid!] ?? taken()
      if (outcome instanceof Error) throw outcome
      return outcome
    })
  }
})

/** Details and item, made `time` after the others. */
async function queue(type: QueueItemType, jobid: string, { time = 0, held = false, details = jobid } = {}) {
  const table =
    { status: 'queue_statusupdates', pause: 'queue_jobs', complete: 'queue_jobs' }[type as string] ??
    'queue_statusupdates'
  // If `details` differs from `jobid`, the details row names another job, which the pass takes as
  // a reason to drop the item.
  const [[id]] = (await rows(`insert into ${table} (jobid) values (?) returning id`, details)) as [[number]]
  await rows('insert into jobs (id, status) values (?, 11) on conflict do nothing', jobid)
  await rows(
    'insert into uploadqueue (type, jobid, itemid, createddate, holdinqueue) values (?, ?, ?, ?, ?)',
    type,
    jobid,
    id,
    time,
    String(held),
  )
}

const left = async () => (await rows('select jobid from uploadqueue order by id')).flat()
const pass = () => ProcessUploadQueue(async () => true)
const failed = (status: number) => new CallFailed({ kind: 'error', status, statusText: '', responseText: '' })

test('items go in the order in which they were made; what the server does not take stays', async () => {
  await queue('status', '3', { time: 5 })
  await queue('PendingNewJob', 'made-here', { time: 1 })
  await queue('status', '4', { time: 5 })
  await queue('status', '5', { held: true })
  outcomes['3'] = keep
  await pass()
  // The held item has the earliest time but is neither offered nor counted, hence three items.
  // Jobs 3 and 4 share a time, so their row ids decide.
  expect(offered).toEqual(['PendingNewJob made-here 1/3', 'status 3 2/3', 'status 4 3/3'])
  expect(await left()).toEqual(['3', '5'])
})

test('what follows an answer is written with the item, or neither is', async () => {
  await queue('status', '1')
  await queue('status', '2')
  // The error comes after the job was changed, so the transaction has to take back status 4 as
  // well as keep the item.
  outcomes['1'] = remove(async tx => {
    await tx.updateTable('jobs').set({ status: 4 }).where('id', '=', '1').execute()
    throw new Error('Full')
  })
  outcomes['2'] = remove(tx => tx.updateTable('jobs').set({ status: 4 }).where('id', '=', '2').execute())
  await pass()
  expect(await left()).toEqual(['1'])
  expect(await rows('select id, status from jobs')).toEqual([
    ['1', 11],
    ['2', 4],
  ])
})

test('an item is not sent again because its outcome can not be stored, but the next one with its id is sent', async () => {
  const waited = async () => (await rows('select waited from uploadqueue')).flat()
  // The handler succeeds and storing its outcome fails, so the later passes find the outcome in
  // `underWay` and do not call the handler again.
  outcomes['1'] = taken(async () => {
    throw new Error('No')
  })
  await queue('status', '1')
  await pass()
  await pass()
  expect(await waited()).toEqual([2])
  // With full storage the failure is not counted, so `waited` stays at 2 and a long shortage can't
  // use up the attempts.
  isStorageFull.value = true
  await pass()
  isStorageFull.value = false
  expect(await waited()).toEqual([2])
  await rows('delete from uploadqueue')
  await queue('status', '2', { time: 5 })
  await pass()
  expect([offered, await left()]).toEqual([['status 1 1/1', 'status 2 1/1'], []])
})

test("an item whose details are gone or another job's is dropped; its completed job can be completed again", async () => {
  await queue('complete', '1')
  await queue('status', '2', { details: '3' })
  await rows('delete from queue_jobs')
  await pass()
  expect(offered).toEqual([])
  expect(await left()).toEqual([])
  // Dropping a completed job without details gives the work back: the job is paused again with
  // status 9.
  expect(await rows(`select status, paused from jobs where id = '1'`)).toEqual([[9, 'true']])
})

test('the copy of a job that has left the device goes with its item', async () => {
  await queue('pause', '1')
  // A photo is attached to the copy to show that the rows depending on it are deleted too.
  await rows(`insert into queue_photos (jobqueueid, jobid) select id, jobid from queue_jobs`)
  await rows('delete from jobs')
  await pass()
  expect([
    offered,
    await left(),
    await rows('select jobid from queue_jobs union all select jobid from queue_photos'),
  ]).toEqual([[], [], []])
})

test('an item waits until the server knows its job, and follows it to its id', async () => {
  const temporary = '4fb1-77_2026'
  await queue('status', temporary)
  await pass()
  expect(offered).toEqual([])
  // Queued before the job is renamed, because `queue` would otherwise insert a second job under
  // the temporary id.
  await queue('complete', temporary)
  await rows('update jobs set id = ?, batchnumber = ?', '900', temporary)
  await pass()
  // The first item brings the server's id to the details and to the other item, which is read anew
  // and so passes the check that its details name the same job.
  expect(offered).toEqual(['status 900 1/2', 'complete 900 2/2'])
  expect(await rows('select jobid from queue_jobs union all select jobid from queue_statusupdates')).toEqual([
    ['900'],
    ['900'],
  ])
})

test('held completed jobs have another attempt behind the items of a pass that sends one', async () => {
  await queue('complete', '8', { held: true })
  await queue('complete', '1')
  await queue('status', '2')
  outcomes['8'] = keep
  await pass()
  // The total grows from 2 to 3 once `complete 1` has fetched the held job. The second pass finds
  // no completed job that is not held, so it leaves job 8 alone.
  expect(offered).toEqual(['complete 1 1/2', 'status 2 2/3', 'complete 8 3/3'])
  await pass()
  expect(offered).toHaveLength(3)
  expect(await left()).toEqual(['8'])
})

test('what a handler holds or renames is not offered as it was', async () => {
  await queue('status', '1')
  await queue('status', '2')
  await queue('status', '3')
  outcomes['1'] = hold(async tx => {
    await tx.updateTable('uploadqueue').set({ holdinqueue: 'true' }).where('jobid', 'in', ['1', '2']).execute()
  })
  await pass()
  // Job 2 is held while job 1 is handled. The next read no longer finds it, and the total falls
  // from 3 to 2.
  expect(offered).toEqual(['status 1 1/3', 'status 3 2/2'])
})

test('a fault in one item leaves the others their turn; only the lost connection ends a pass', async () => {
  await queue("another version's" as QueueItemType, '0')
  for (const job of ['1', '2', '3', '4']) await queue('status', job)
  outcomes['1'] = new TypeError('Oh')
  await pass()
  expect(await left()).toEqual(['0', '1'])
  expect(await rows('select description, errorcode from log where iserror = ?', 'true')).toEqual([
    ['Failed to begin processing status update', 100],
  ])
  await queue('status', '5')
  // The sign of life from the first pass still counts, so job 1 is offered. Its unanswered call
  // makes the pass ask for a new one, the 503 ends it, and job 5 is not reached.
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 503 })
  offered.length = 0
  outcomes['1'] = failed(0)
  await pass()
  expect(offered).toEqual(['status 1 1/2'])
})

test.each([0, 500])(
  "a job's copy waits three runs for a status that is answered by %i, over a reload too; then the status is not sent any more",
  async status => {
    await queue('status', '1')
    await queue('complete', '1')
    await queue('status', '2')
    outcomes['status 1'] = failed(status)
    for (let run = 1; run <= 3; run++) {
      await pass()
      // The number of runs is stored in the queue row, so it has to survive reopening the kept
      // database.
      useMemory(keptDatabase())
    }
    // The copy has place 2/3 in the first run but only waits there. Its `waited` goes from 0 to 3
    // in three runs, and in the fourth it no longer waits for the status.
    expect(offered).toEqual(['status 1 1/3', 'status 2 3/3', 'status 1 1/2', 'status 1 1/2'])
    await pass()
    expect([offered.at(-1), await left()]).toEqual(['complete 1 2/2', []])
    expect(await rows('select id from queue_statusupdates where jobid = 1')).toEqual([])
    await vi.waitFor(async () =>
      expect((await rows('select description from log')).flat()).toContain(
        'Job 1 has gone on: an earlier status is not sent any more',
      ),
    )
  },
)

test('a copy that is refused leaves the statuses of its job their turn', async () => {
  await queue('status', '1')
  await queue('pause', '1')
  // With three runs behind it, the copy is sent although the status before it fails.
  await rows('update uploadqueue set waited = 3')
  Object.assign(outcomes, { 'status 1': failed(500), 'pause 1': failed(404) })
  await pass()
  // Only a copy that was taken drops the earlier statuses. Here the old one, without a statusid,
  // stays, and the refusal puts a status 9 in place of the copy.
  expect(
    (
      await rows('select type, statusid from uploadqueue join queue_statusupdates details on itemid = details.id')
    ).flat(),
  ).toEqual(['status', null, 'status', 9])
})

test('one sign of life is enough for a pass in which each call finds an answer', async () => {
  for (const job of ['1', '2', '3', '4']) await queue('LiveStockTransaction', job)
  outcomes['2'] = keep
  outcomes['3'] = failed(500)
  // Forces the pass to ask for a sign of life at the start. The handlers send nothing themselves,
  // so that is the one call counted; neither `keep` nor a 500 makes the pass ask again.
  forgetSignOfLife()
  await pass()
  expect(await asked()).toHaveLength(1)
})
