/*
 * Follows the cancellation of job 50001 from the upload queue to the server, and checks what is
 * left on the device. Before each test, jobs 50001 and 50002 get a row in each of the listed
 * tables and 50001 is queued for cancellation; 50002 must survive. A test sets the server's
 * answers, runs passes of the upload, then reads the tables, prompts and calls.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { AddCancelledJobToUploadQueue } from './cancellations'
import { ProcessUploadQueue } from './pass'
import { AddJobToUploadQueue } from './snapshots'

const path = '/KorvelAPI/CancelJob'

const tables = {
  jobs: 'id',
  workitems: 'jobid',
  photos: 'jobid',
  cache_jobstockdepots: 'jobId',
  cache_requeststock: 'jobId',
}

beforeEach(async () => {
  useBackOffice()
  for (const [table, column] of Object.entries(tables))
    await rows(`insert into ${table} (${column}) values ('50001'), ('50002')`)
  await rows('update jobs set status = 15')
  await AddCancelledJobToUploadQueue('50001')
})

const pass = () => ProcessUploadQueue(async () => true)
/**
 * Gives the table name for each row that job 50001 still has, the type of each queue item and
 * 'row' for each cancellation. The last two are not filtered by job, so [] means that both queues
 * are empty too.
 */
const held = async () => {
  const left = []
  for (const [table, column] of Object.entries(tables))
    left.push(...(await rows(`select '${table}' from ${table} where ${column} = '50001'`)).flat())
  return [
    ...left,
    ...(await rows('select type from uploadqueue')).flat(),
    ...(await rows(`select 'row' from queue_cancellations`)).flat(),
  ]
}

test('a job that the server has cancelled leaves the device with all that belongs to it', async () => {
  await pass()
  expect((await asked()).find(asked => asked.path === path)!.query).toEqual({ jobId: '50001' })
  expect(await held()).toEqual([])
  // Union all keeps duplicates, so 50002 must come once from each table.
  expect(await rows(`select id from jobs union all select jobId from cache_requeststock`)).toEqual([
    ['50002'],
    ['50002'],
  ])
  expect(prompts).toEqual([])
})

test("stock records that can't be deleted hold nothing else up", async () => {
  await rows(`create trigger refuse before delete on cache_jobstockdepots begin select raise(abort, 'no'); end`)
  await pass()
  expect(await held()).toEqual(['cache_jobstockdepots'])
  expect(await rows(`select description from log where iserror = 'true'`)).toEqual([
    ['Failed to delete stock locations for job ID 50001'],
  ])
})

test('a job can be cancelled again where the server refused', async () => {
  await control('answers', { path, status: 400, times: 1 })
  await pass()
  expect(prompts).toMatchObject([{ text: 'Failed to cancel job (VantroID: 50001). Please try again later.' }])
  expect(await rows('select id, status from jobs')).toEqual([
    ['50001', 9],
    ['50002', 15],
  ])
  // The refusal removed the queue item with its cancellation, so another pass alone would send
  // nothing.
  await AddCancelledJobToUploadQueue('50001')
  await pass()
  expect(await held()).toEqual([])
})

test('a refusal is none where the job is cancelled already: the answer before was lost', async () => {
  await control('answers', { path, status: 409 })
  await answers('/TabletAPI/GetJobDetails_ForJobId', { jobId: 50_001, jobStatusId: 15 })
  await pass()
  expect([await held(), prompts]).toEqual([[], []])
})

test.each([403, 404])(
  'a job that the server no longer has for this fitter (%i) leaves the device with its cancellation',
  async status => {
    for (const asked of [path, '/TabletAPI/GetJobDetails_ForJobId']) await control('answers', { path: asked, status })
    await pass()
    expect([await held(), prompts]).toEqual([[], []])
  },
)

test('the work that was recorded on a job reaches the server before the job goes, however long it gets no answer', async () => {
  // hasUnsentWork counts only items queued before the cancellation. The one from beforeEach would
  // precede the pause, so it goes, and both are queued anew in the order that matters.
  await rows('delete from uploadqueue')
  await AddJobToUploadQueue('50001', false)
  await AddCancelledJobToUploadQueue('50001')
  const push = '/TabletAPI/CompleteOrPauseJob'
  await control('answers', { path: push, body: '{}' })
  await control('answers', { path: push, status: 503, times: 9 })
  const sent = async () => (await asked()).map(({ path }) => path).filter(sent => [push, path].includes(sent))
  for (let passes = 0; passes < 9; passes++) await pass()
  // Reading the calls also clears them: nine passes give nine pushes here, and the next read has
  // only the two calls of the tenth pass.
  expect(await sent()).toEqual(Array<string>(9).fill(push))
  await pass()
  expect(await sent()).toEqual([push, path])
})
