/*
 * Checks what becomes of jobs and audits when they pass from one fitter to another, or when the
 * office changes them while the device still holds a copy. The tests call the app's own functions
 * against a simulated back office and then compare the device's tables, the server's status and
 * the prompts. Who is signed in depends on the stored user id, so a test changes fitters by
 * setting it. What the office does is played by sending a status straight to the server, which the
 * device learns of only with a later request.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { add, close, fit, jobId, resume } from '~test/sharedJob'
import { upload, uploadWithoutAnswer } from '~test/upload'
import { pauseAudit } from '@/audits/closing'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { CacheFleetAuditsOnHold } from '@/audits/onHold'
import { PopulateAuditsOnHold, PopulateAuditsToDo } from '@/screens/fleetaudithome/list'
import { AcceptAudit, ResumeFleetAudit } from '@/screens/fleetaudithome/steps'
import { newCounters, UpdateJobsOnHoldCounter } from '@/screens/home/counters'
import { PopulateJobsTable } from '@/screens/jobsonhold/list'
import { resumeJob } from '@/screens/jobsonhold/resume'
import { AcceptJob } from '@/screens/jobstodo/accept'
import { PopulateToDoList } from '@/screens/jobstodo/list'
import { startJob } from '@/screens/jobstodo/start'
import { LoadJobDetails } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { closeJob } from './currentJob'
import { CacheNewStatusUpdate } from './fitterStatus'
import { CreateNewJob } from './newJob'
import { rejectOpenJob } from './rejection'
import { markResumed } from './steps'
import { UpdateJobLocalCopy } from './updates'

/**
 * The requests whose answers the tests replace or count.
 */
const path = {
  toDo: '/TabletAPI/GetAvailableJobs_ForFitterId',
  onHold: '/TabletAPI/GetAllJobsOnHold_NoTyres_ForFitterId',
  idsOnHold: '/TabletAPI/GetAllJobIDsOfPausedJobs',
  audits: '/TabletAPI/GetAllFleetAuditJobs_ForFitter',
  allocation: '/KorvelAPI/JobAllocationCheck',
  details: '/TabletAPI/GetJobDetails_ForJobId',
  heartbeat: '/TabletAPI/SignalHeartbeat',
}

beforeEach(() => {
  useBackOffice()
  device.set('userid', '1')
})

/**
 * Changes the job on the server only. The device's own row keeps its status until the app asks.
 */
const setOnServer = (id: string, statusId: number) =>
  PushStatusUpdate({ jobId: id, statusId, comments: '', depotId: 0, createdDate: Date.now() })
const statuses = async () => (await rows('select status from jobs')).flat()
/**
 * Takes the prompts off the list as it reads them, so a second call gives only newer ones. Nobody
 * answers them here.
 */
const told = () => prompts.splice(0).map(prompt => 'text' in prompt && prompt.text)

/** The jobs that the fitter who is signed in finds as accepted or on hold, and his audits. */
const listed = async () => [
  (await PopulateToDoList()).jobs.filter(({ isAccepted }) => isAccepted).map(job => job.jobId),
  (await PopulateJobsTable()).map(job => job.jobId),
  (await PopulateAuditsOnHold('')).map(job => job.jobId),
]
/**
 * With status 0 for the heartbeat the app takes itself to be offline, so the lists come from what
 * the device has stored. The second call, which names only the path, brings back the usual answer.
 */
async function listedOffline() {
  await control('answers', { path: path.heartbeat, status: 0 })
  const lists = await listed()
  await control('answers', { path: path.heartbeat })
  return lists
}

const accept = (id: string) => AcceptJob(id, {}, async () => true)

test('two fitters take turns on one device: each finds his own jobs, and the first loses none', async () => {
  await accept('50001')
  await resume()
  await close()
  await ResumeFleetAudit('50016')
  await CreateNewJob({ jobTypeId: 1, location: 'Yard 2', fleetId: 1, vehicleId: '10009', vrm: '', startedDate: 1 }, [])
  closeJob()
  await upload()
  // Kept for the comparison at the end: the same lists must come back when the first fitter signs
  // in again, with a signal and without.
  const own = [await listed(), await listedOffline()]

  device.set('userid', '2')
  const lists = [path.toDo, path.onHold, path.idsOnHold, path.audits]
  // For the second fitter the server has no jobs, and it denies him those of the first. Whatever
  // he still found would come from the device.
  for (const list of lists) await answers(list, [])
  await answers(path.allocation, false)
  await control('answers', { path: path.details, status: 403 })
  const counters = newCounters()
  await UpdateJobsOnHoldCounter(counters)
  expect([await listed(), await listedOffline(), counters.onHold]).toEqual([[[], [], []], [[], [], []], 0])

  device.set('userid', '1')
  // Naming only the path ends each replaced answer, so the server knows the first fitter's jobs
  // again.
  for (const list of [...lists, path.allocation, path.details]) await control('answers', { path: list })
  expect([await listed(), await listedOffline()]).toEqual(own)
})

// Each row has a way to take a job, which both fitters use in turn. After each change of hands
// only the one who took it last may find it.
test.each<[string, string, (id: string) => Promise<unknown>]>([
  ['accepts', '50001', accept],
  ['starts', '50002', id => startJob(id, 2, async () => [])],
  ['resumes', '50014', id => resumeJob(id, 2)],
  ['resumes', '50016', ResumeFleetAudit],
  ['downloads', '50016', CacheFleetAuditsOnHold],
])('a job is of the fitter who last %s it on this device (%s)', async (_, id, take) => {
  // Asked offline, so that the device's own record of the owner decides and not the server.
  const isListed = async () => (await listedOffline()).flat().includes(id)
  await take(id)
  closeJob()
  device.set('userid', '2')
  expect(await isListed()).toBe(false)
  await take(id)
  closeJob()
  expect(await isListed()).toBe(true)
  device.set('userid', '1')
  expect(await isListed()).toBe(false)
})

test('a job that one fitter has paused here is given to the other: he finds it to do, accepts it, and the server hears of that', async () => {
  await resume()
  await close()
  await upload()
  // The pause has reached the server before this. The job is now to do there, while the device
  // still has it as paused.
  await setOnServer(jobId, 1)
  device.set('userid', '2')
  const found = async () => (await PopulateToDoList()).jobs.find(job => job.jobId === jobId)?.isAccepted
  // The entries are evaluated in order: the job is found as not accepted, then accepted, then
  // found as accepted.
  expect([await found(), await accept(jobId), await found()]).toEqual([false, 'accepted', true])
  await upload()
  expect((await LoadJobDetails(jobId)).jobStatusId).toBe(4)
})

test('an audit that one fitter has here is given to the other: he finds it to do', async () => {
  await rows(`insert into cache_fleetdata (id, fullname) values (?, 'Fleet')`, (await LoadJobDetails('50004')).fleetId)
  const [audit] = (await PopulateAuditsToDo())!
  await AcceptAudit(audit!, async () => true)
  closeJob()
  const isToDo = async () => (await PopulateAuditsToDo())!.some(job => job.jobId === audit!.jobId)
  // For the fitter who accepted it, the audit has left the list of those to do. For the other it
  // must still be there, although the device has a row for it.
  expect(await isToDo()).toBe(false)
  device.set('userid', '2')
  expect(await isToDo()).toBe(true)
})

/**
 * Leaves a job on hold whose work has all been sent, so that nothing on the device speaks against
 * giving it up.
 */
async function pauseAndSend() {
  await resume()
  await fit('B1', 11)
  await close()
  await upload()
}
/**
 * The count itself is not used. What matters is that the refresh of the home screen also checks
 * the jobs on hold.
 */
const countOnHold = () => UpdateJobsOnHoldCounter(newCounters())

test('a job on hold is given to a colleague: the home screen finds that out, and the job leaves the device', async () => {
  await pauseAndSend()
  // The job is missing among those on hold, is not allocated to him, and its details are refused.
  // Together these make the device drop its row.
  await answers(path.idsOnHold, [])
  await answers(path.allocation, false)
  await control('answers', { path: path.details, status: 403 })
  await countOnHold()
  expect(await statuses()).toEqual([])
})

test('a job on hold that the office has set back to "to do" is asked for once in five minutes', async () => {
  await pauseAndSend()
  await setOnServer(jobId, 1)
  const questions = async () => {
    // Clears the calls recorded so far, so that only those of the three refreshes are counted.
    await asked()
    for (let refresh = 0; refresh < 3; refresh++) await countOnHold()
    return (await asked()).filter(call => call.path === path.details).length
  }
  // Six refreshes in a row cause one request: the first three share it, and the next three need
  // none.
  expect([await questions(), await questions()]).toEqual([1, 0])
  // Moves the clock on by 300,000 milliseconds, which is five minutes, so the job may be asked for
  // again. The argument still reads the real clock, as a new spy calls the original until it has a
  // value.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 300_000)
  expect(await questions()).toBe(1)
  vi.restoreAllMocks()
})

test('the answer to his own completion is lost, and he had signed before an earlier pause: nothing is lost', async () => {
  await resume()
  await rows('update jobs set signaturestimestamp = 1797757200000')
  await close()
  await upload()
  await resume()
  // A photo that was not sent yet, which would be lost if the device took the completion for the
  // office's.
  await rows(`insert into photos (jobid, type, synced) values (?, 'SignOut', 'false')`, jobId)
  await UpdateJobLocalCopy(jobId, true, {})
  await AddJobToUploadQueue(jobId, true)
  closeJob()
  // The server gets the completion, but the device does not learn of it. The next upload therefore
  // meets a job that is already completed and must see that this was his own doing.
  await uploadWithoutAnswer()
  await upload()
  expect([await statuses(), told()]).toEqual([[12], []])
})

test('the office completes a job on hold and opens it again: the warehouse does not hear that it is completed', async () => {
  setCompany(liveStock)
  await pauseAndSend()
  await setOnServer(jobId, 13)
  await PopulateJobsTable()
  const waiting = () => rows(`select transactionType from livestock_transactions`)
  // The job that has status 13 on the server has 12 on the device. The message to the warehouse is
  // waiting but was not sent.
  expect([await statuses(), await waiting()]).toEqual([[12], [['CompleteInvoice']]])
  await setOnServer(jobId, 9)
  // Now it is for the other fitter.
  device.set('userid', '2')
  await PopulateJobsTable()
  // Opening the job again takes back the waiting message and leaves nothing to upload, so neither
  // the warehouse nor the server gets an outdated completion.
  expect([await statuses(), await waiting(), await rows('select id from uploadqueue')]).toEqual([[9], [], []])
  expect((await listedOffline()).flat()).toEqual([jobId])
})

test('the office cancels a job whose pause waits: nothing of it is sent any more, even if no question is answered', async () => {
  await resume()
  await fit('B1', 11)
  await close()
  await setOnServer(jobId, 15)
  expect(await resume()).toBe('Cancellation')
  // From here the server fails when asked about the job, so the upload has to rely on what the
  // device learned when resuming was refused.
  await control('answers', { path: path.details, status: 500 })
  await upload()
  await control('answers', { path: path.details })
  // Status 15 stays, so the pause did not overwrite it, and the fitter was told once.
  expect([(await LoadJobDetails(jobId)).jobStatusId, told().length]).toEqual([15, 1])
})

// Each row has the status that the device is left with, and the step that puts a status in the
// queue before the office ends the job.
test.each<[string, number, () => Promise<unknown>]>([
  ['ends here too', 12, () => markResumed(jobId)],
  ['ends here too, with a report on the way', 12, () => CacheNewStatusUpdate(jobId, 24, {})],
  ['stays while it is open on the screen', 9, resume],
  [
    'stays while its audit does',
    9,
    async () => {
      // Makes the job a part of audit 7, which is on hold itself. The job's row then stays at 9,
      // although the job has ended on the server.
      await rows(`update jobs set jobtypeid = 5, parentjobid = '7'`)
      await rows(`insert into jobs (id, jobtypeid, status) values ('7', 4, 9)`)
      await markResumed(jobId)
    },
  ],
])('a status learns that the job has ended on the server: it %s', async (_, left, report) => {
  await pauseAndSend()
  await report()
  await setOnServer(jobId, 13)
  await upload()
  // Both queues must be empty in every case, also where the row keeps its status: a report for an
  // ended job is not tried again.
  expect([
    (await LoadJobDetails(jobId)).jobStatusId,
    await rows('select status from jobs where id = ?', jobId),
    await rows('select id from uploadqueue union all select id from queue_statusupdates'),
  ]).toEqual([13, [[left]], []])
})

test('a job that was given to a colleague stays as long as a photo of it was not sent', async () => {
  await pauseAndSend()
  await rows(`insert into photos (jobid, type, synced) values (?, 'SignOut', 'false')`, jobId)
  // The same refusals as for a job that leaves the device, but the unsent photo keeps it here, and
  // it can even be opened.
  await answers(path.allocation, false)
  await control('answers', { path: path.details, status: 403 })
  expect([await resume(), await statuses()]).toEqual([{ opens: 'job-main' }, [9]])
})

// A failed request does not show that the job is somebody else's, so the warehouse is told. Only
// the clear answer false keeps the message back.
test.each([
  ['is his as far as he knows', { status: 500 }, ['RejectInvoice']],
  ['was given to somebody else', { body: false }, []],
])('he rejects a job that %s: the warehouse hears of that only if it is his', async (_, answer, heard) => {
  setCompany(liveStock)
  await resume()
  await control('answers', { path: path.allocation, ...answer })
  await rejectOpenJob(jobId, { reasonId: 1, comments: '' }, liveStock)
  expect((await rows('select transactionType from livestock_transactions')).flat()).toEqual(heard)
})

// Each row has work that the server lacks, and the step by which the device then finds out that
// the office has completed the job.
test.each<[string, () => Promise<unknown>, () => Promise<unknown>]>([
  [
    'a photo that was not sent yet',
    () => rows(`insert into photos (jobid, type, synced) values (?, 'SignOut', 'false')`, jobId),
    PopulateJobsTable,
  ],
  [
    'work from before the page ended',
    async () => {
      // The job is closed without a pause, so the added work is on the device only and nothing has
      // queued it.
      await resume()
      await add('C1', 12)
      closeJob()
    },
    resume,
  ],
  [
    'his own completion, which came later',
    async () => {
      await resume()
      // Sets the date a minute ahead for his completion. The office's status is sent after the
      // real time is back, so it bears the earlier date although it reaches the server first.
      vi.setSystemTime(Date.now() + 60_000)
      await close(true)
      vi.useRealTimers()
    },
    upload,
  ],
])(
  'the office completes a job that the server had: the fitter is told of what is lost: %s',
  async (_, work, follow) => {
    await pauseAndSend()
    await work()
    await setOnServer(jobId, 13)
    await follow()
    // Exactly one prompt may appear: the loss is neither kept quiet nor told twice.
    expect([await statuses(), told()]).toEqual([[12], [expect.stringMatching(/was completed by the office/)]])
  },
)

test('an audit that has ended on the server takes its unfinished inspections along', async () => {
  await ResumeFleetAudit('50016')
  await pauseAudit('50016')
  closeJob()
  await upload()
  // The two rows are the audit and its inspection, both on hold.
  expect(await statuses()).toEqual([9, 9])
  for (const id of ['50016', '50017']) await setOnServer(id, 13)
  expect(await ResumeFleetAudit('50016')).toBe('notAllocated')
  await upload()
  // The audit could not be resumed, and yet both rows have ended, so no inspection is left on hold
  // without its audit.
  expect(await statuses()).toEqual([12, 12])
})
