import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { UploadCachedData } from './run'
import { AddJobToUploadQueue } from './snapshots'

interface Kind {
  /** Whose answer decides. */
  path: string
  queue: () => Promise<unknown>
  /** What has become of it. */
  look: () => Promise<unknown>
  /** By the status of the answer; 0 is none. */
  outcomes: readonly (readonly [statuses: readonly number[], outcome: unknown])[]
}

/** On hold on the server. */
const jobId = '50015'

const jobPush = (isComplete: boolean): Pick<Kind, 'path' | 'queue' | 'look'> => ({
  path: '/TabletAPI/CompleteOrPauseJob',
  async queue() {
    await rows(`insert into jobs (id, companyjobid, jobtypeid, status, synced, vehicleid) values (?, 1003, 3, ?, 'false', 'NULL')`, jobId, isComplete ? 11 : 9)
    await rows(`insert into workitems (id, jobid) values (5, ?)`, jobId)
    await AddJobToUploadQueue(jobId, isComplete)
  },
  look: async () => ({
    items: (await rows('select type from uploadqueue')).flat(),
    snapshots: (await rows('select id from queue_jobs union all select id from queue_workitems')).length,
    job: (await rows('select status, synced from jobs'))[0],
    sends: (await asked()).filter(({ path }) => path.endsWith('CompleteOrPauseJob')).length,
    told: prompts.length,
  }),
})
const waits = (type: string, status: number) => ({ items: [type], snapshots: 2, job: [status, 'false'], sends: 1, told: 0 })
const givenUp = (sends: number) => ({ items: ['status'], snapshots: 0, job: [9, 'false'], sends, told: 1 })
const taken = (status: number) => ({ items: [], snapshots: 0, job: [status, 'true'], sends: 1, told: 0 })

const kinds: Record<string, Kind> = {
  'a paused job': {
    ...jobPush(false),
    outcomes: [
      [[0, 403, 404, 417, 418, 502, 503, 504], waits('pause', 9)],
      [[400, 500], givenUp(1)],
      [[409], taken(12)],
      [[410], taken(9)],
    ],
  },
  'a completed job': {
    ...jobPush(true),
    outcomes: [
      [[0, 403, 404, 417, 418, 502, 503, 504], waits('complete', 11)],
      [[400, 500], givenUp(4)],
      [[409, 410], taken(12)],
    ],
  },
}

beforeEach(() => useBackOffice())

const run = () => UploadCachedData(async () => true)

const cases = Object.entries(kinds).flatMap(([name, kind]) =>
  kind.outcomes.flatMap(([statuses, outcome]) => statuses.map(status => [name, status, outcome, kind] as const)))

test.each(cases)('%s is answered by %i', async (_, status, outcome, { path, queue, look }) => {
  await queue()
  await control('answers', { path, status })
  await run()
  expect(await look()).toEqual(outcome)
})

test.each(Object.entries(kinds))('%s stays where the session has ended, and the sign-in screen opens', async (_, { path, queue }) => {
  await queue()
  const before = await rows('select * from uploadqueue')
  await control('answers', { path, status: 401 })
  const ended = run()
  await vi.waitFor(() => expect(prompts).toMatchObject([{ text: 'Invalid Session Token - logging out...' }]))
  const { visit } = page.value
  if (prompts[0]!.kind === 'alert') prompts[0]!.answer()
  expect(await ended).toBe(false)
  await vi.waitFor(() => expect(page.value).toEqual({ screen: 'index', visit: visit + 1 }))
  expect(await rows('select * from uploadqueue')).toEqual(before)
})
