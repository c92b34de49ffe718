/*
 * Takes an office job through downloads, pauses and uploads, and checks after the steps whether
 * Send would refuse the lines without tyres or ask about them. The back office keeps its state
 * throughout a test, while the device's database can be exchanged: `keep` and `useMemory` put the
 * fitter's own back after a colleague has worked on another. The tests start with a download,
 * because `lacking` and `pause` work on the local copy.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { keep, useCreated, useMemory } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { upload } from '~test/upload'
import { transaction } from '@/database/connection'
import { closeJob, openJob } from '@/jobs/currentJob'
import { takeServersCopy } from '@/jobs/serversCopy'
import { LoadJobDetails } from '@/server/jobs'
import { pauseJob } from './exits'
import { findWithoutTyres, LoadJobDetails_SupplyOnly } from './job'
import { duplicateLine } from './lines'

/** Ordered by the office, with two lines. */
const jobId = '50003'

// Faking Date alone lets promises and timers run on while `pause` moves the clock. Vitest runs the
// returned function after the test.
beforeEach(() => {
  useBackOffice()
  setCompany(liveStock)
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})

const download = async () => takeServersCopy(await LoadJobDetails(jobId))

/** Says how many lines "Send" refuses, and about how many it asks. */
async function lacking() {
  const { form, ...opened } = await LoadJobDetails_SupplyOnly(jobId, liveStock)
  const { refused, earlier } = findWithoutTyres(form, opened)
  return `${refused.length} refused, ${earlier.length} asked`
}

async function pause(addsLine = false) {
  // Moves the clock by a minute, so that successive pauses do not bear the same time.
  vi.advanceTimersByTime(60_000)
  openJob(jobId, 3)
  const { form } = await LoadJobDetails_SupplyOnly(jobId, liveStock)
  if (addsLine) await duplicateLine(form, form.lines[0]!)
  await pauseJob(form, liveStock, transaction)
  closeJob()
}

test('tyres can have been handed over only if others have signed the job, not if the fitter has paused it himself', async () => {
  await download()
  expect(await lacking()).toBe('2 refused, 0 asked')
  await pause()
  expect(await lacking()).toBe('2 refused, 0 asked')
  await upload()
  await download()
  expect(await lacking()).toBe('2 refused, 0 asked')

  const job = await LoadJobDetails(jobId)
  const [line] = job.workItemList!
  // The added line exists in the local copy alone, so three are refused here, and the colleague's
  // download below has two again.
  await takeServersCopy({ ...job, workItemList: [...job.workItemList!, { ...line!, WorkItemId: 999, Quantity: 7 }] })
  expect(await lacking()).toBe('3 refused, 0 asked')

  // The job goes to a colleague, and comes back.
  const here = keep()
  useCreated()
  await download()
  expect(await lacking()).toBe('0 refused, 2 asked')
  await pause()
  expect(await lacking()).toBe('0 refused, 2 asked')
  await upload()
  useMemory(here)
  await download()
  expect(await lacking()).toBe('0 refused, 2 asked')

  // The line added now is newer than the handover, so it is refused while the two older ones are
  // still asked about. Upload and download must not blur that difference.
  for (const step of [() => pause(true), upload, download]) {
    await step()
    expect(await lacking()).toBe('1 refused, 2 asked')
  }
})

/** A colleague hands over the ordered tyres and one more. */
async function elsewhere() {
  // His own database is put back at the end, so his device learns of the colleague's work at its
  // next download.
  const here = keep()
  useCreated()
  await download()
  await pause(true)
  await upload()
  useMemory(here)
}

// The three cases differ in where his pause is when the colleague's reaches the back office: not
// sent, turned down, or sent afterwards. The result is the same: two ordered lines and the
// colleague's one make three to ask about.
test.each([
  ['waits', async () => {}, false],
  [
    'was refused',
    async () => {
      await control('answers', { path: '/TabletAPI/CompleteOrPauseJob', status: 400, times: 4 })
      await upload()
    },
    false,
  ],
  ['waits, and is sent after that', async () => {}, true],
])('his own pause %s as a colleague hands the tyres over: he is asked, not refused', async (_, meanwhile, isSent) => {
  await download()
  await pause()
  await meanwhile()
  await elsewhere()
  if (isSent) await upload()
  await download()
  expect(await lacking()).toBe('0 refused, 3 asked')
})

test('he resumes without a signal after a colleague has handed the tyres over, and pauses: he is asked, not refused', async () => {
  await download()
  await pause()
  await upload()
  await elsewhere()
  // No download comes before this pause, so it is made from a copy that lacks the colleague's
  // line.
  await pause()
  await upload()
  await download()
  expect(await lacking()).toBe('0 refused, 3 asked')
})
