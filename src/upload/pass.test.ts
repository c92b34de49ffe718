import { beforeEach, expect, test, vi } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { CallFailed } from '@/server/failures'
import { itemTypes } from './itemTypes'
import { hold, keep, keepAndEndPass, remove, type Outcome, type QueuedItem } from './outcome'
import { ProcessUploadQueue } from './pass'
import { uploading } from './progress'
import type { QueueItemType } from './queue'

const offered: string[] = []

/** What becomes of an item is ordered by its job. */
const outcomes: Record<string, Outcome | Error> = {}

beforeEach(() => {
  useBackOffice()
  offered.length = 0
  for (const job of Object.keys(outcomes)) delete outcomes[job]
  for (const type of Object.keys(itemTypes) as QueueItemType[]) {
    vi.spyOn(itemTypes[type], 'handle').mockImplementation(async ({ jobid }: QueuedItem) => {
      offered.push(`${type} ${jobid} ${uploading.item}/${uploading.items}`)
      const outcome = outcomes[jobid!] ?? remove()
      if (outcome instanceof Error) throw outcome
      return outcome
    })
  }
})

/** Details and item, made `time` after the others. */
async function queue(type: QueueItemType, jobid: string, { time = 0, held = false, details = jobid } = {}) {
  const table = { status: 'queue_statusupdates', pause: 'queue_jobs', complete: 'queue_jobs' }[type as string] ?? 'queue_statusupdates'
  const [[id]] = await rows(`insert into ${table} (jobid) values (?) returning id`, details) as [[number]]
  await rows('insert into jobs (id, status) values (?, 11) on conflict do nothing', jobid)
  await rows('insert into uploadqueue (type, jobid, itemid, createddate, holdinqueue) values (?, ?, ?, ?, ?)', type, jobid, id, time, String(held))
}

const left = async () => (await rows('select jobid from uploadqueue order by id')).flat()
const pass = () => ProcessUploadQueue(async () => true)

test('items go in the order in which they were made; what the server does not take stays', async () => {
  await queue('status', '3', { time: 5 })
  await queue('PendingNewJob', 'made-here', { time: 1 })
  await queue('status', '4', { time: 5 })
  await queue('status', '5', { held: true })
  outcomes['3'] = keep
  await pass()
  expect(offered).toEqual(['PendingNewJob made-here 1/3', 'status 3 2/3', 'status 4 3/3'])
  expect(await left()).toEqual(['3', '5'])
})

test('what follows an answer is written with the item, or neither is', async () => {
  await queue('status', '1')
  await queue('status', '2')
  outcomes['1'] = remove(async tx => {
    await tx.updateTable('jobs').set({ status: 4 }).where('id', '=', '1').execute()
    throw new Error('Full')
  })
  outcomes['2'] = remove(tx => tx.updateTable('jobs').set({ status: 4 }).where('id', '=', '2').execute())
  await pass()
  expect(await left()).toEqual(['1'])
  expect(await rows('select id, status from jobs')).toEqual([['1', 11], ['2', 4]])
})

test('an item whose details are gone or another job\'s is dropped; its completed job can be completed again', async () => {
  await queue('complete', '1')
  await queue('status', '2', { details: '3' })
  await rows('delete from queue_jobs')
  await pass()
  expect(offered).toEqual([])
  expect(await left()).toEqual([])
  expect(await rows(`select status, paused from jobs where id = '1'`)).toEqual([[9, 'true']])
})

test('an item waits until the server knows its job, and follows it to its id', async () => {
  const temporary = '4fb1-77_2026'
  await queue('status', temporary)
  await pass()
  expect(offered).toEqual([])
  await queue('complete', temporary)
  await rows('update jobs set id = ?, batchnumber = ?', '900', temporary)
  await pass()
  expect(offered).toEqual(['complete 900 2/2'])
  expect(await rows('select jobid from queue_jobs union all select jobid from queue_statusupdates')).toEqual([['900'], ['900']])
})

test('held completed jobs have another attempt behind the items of a pass that sends one', async () => {
  await queue('complete', '8', { held: true })
  await queue('complete', '1')
  await queue('status', '2')
  outcomes['8'] = keep
  await pass()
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
  expect(offered).toEqual(['status 1 1/3', 'status 3 2/2'])
})

test('a fault in one item leaves the others their turn; only an outcome or the lost connection ends a pass', async () => {
  await queue('another version\'s' as QueueItemType, '0')
  for (const job of ['1', '2', '3', '4']) await queue('status', job)
  outcomes['1'] = new TypeError('Oh')
  outcomes['3'] = keepAndEndPass
  await pass()
  expect(await left()).toEqual(['0', '1', '3', '4'])
  expect(await rows('select description, errorcode from log where iserror = ?', 'true')).toEqual([['Failed to begin processing status update', 100]])
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', status: 503 })
  offered.length = 0
  await pass()
  expect(offered).toEqual([])
})

test('what a job has behind an item that found no answer waits with it, once; a refusal holds nothing up', async () => {
  for (const job of ['1', '2', '3']) await queue('status', job)
  for (const job of ['1', '2', '3']) await queue('pause', job)
  const unanswered = (status: number) => new CallFailed({ kind: 'error', status, statusText: '', responseText: '' })
  outcomes['1'] = unanswered(503)
  outcomes['2'] = unanswered(400)
  await pass()
  expect(offered.map(offer => offer.slice(0, -4))).toEqual(['status 1', 'status 2', 'status 3', 'pause 2', 'pause 3'])
  offered.length = 0
  await pass()
  expect(offered).toEqual(['status 1 1/4', 'status 2 2/4', 'pause 1 3/4', 'pause 2 4/4'])
})
