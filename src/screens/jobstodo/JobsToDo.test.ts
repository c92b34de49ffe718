// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { setCompany } from '~test/fitter'
import { close, found, press, show, soon, type } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { silence } from '@/server/transport'
import JobsToDo from './JobsToDo.vue'

/**
 * Vitest moves vi.mock above the imports, so the object its factory uses has to be created by
 * vi.hoisted. The mock keeps the handler registered last, and device.back() then plays a press of
 * the Back button.
 */
const device = vi.hoisted(() => ({ back: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => void (device.back = pressed) }))

const allocation = '/KorvelAPI/JobAllocationCheck'
const details = '/TabletAPI/GetJobDetails_ForJobId'
const [job, other] = ['50001', '50007']

// The screen is already open when a test begins. A test that needs other settings or rows calls
// close() first and opens it again.
beforeEach(async () => {
  useBackOffice()
  const listed = { jobTypeId: 1, jobStatusId: 1, companyJobId: null, scheduledDate: null }
  await answers('/TabletAPI/GetAvailableJobs_ForFitterId', [
    { ...listed, jobId: Number(job) },
    { ...listed, jobId: Number(other) },
  ])
  await openScreen()
})

async function openScreen() {
  show(JobsToDo)
  await found('#table_jobstodo')
}

const shownJobs = () =>
  [...document.querySelectorAll('.button_start')].map(({ id }) => id.replace('button_startjob_', ''))
/**
 * A row must exist for the job: without its button this throws instead of giving false.
 */
const isReady = (jobId: string) => !document.querySelector(`#button_startjob_${jobId}`)!.hasAttribute('disabled')

async function acceptFirst() {
  await press('.button_details')
  await press('#button_details_acceptjob')
}

/**
 * Waits for exactly one prompt, so a failure that is told twice does not pass.
 */
async function told() {
  const [prompt] = await soon(() => {
    expect(prompts).toHaveLength(1)
    return prompts
  })
  return prompt!
}

// A job that is no longer allocated loses its row. A missing vehicle leaves the job on the list,
// since it is still the fitter's.
test.each([
  [allocation, { body: false }, `This job (VantroID: ${job}) is no longer allocated to you.`, [other]],
  [
    '/KorvelAPI/GetVehicleDetails',
    { body: null },
    'The vehicle associated with this job does not exist.',
    [job, other],
  ],
] as const)(
  'an acceptance that fails at %s is told once, and the list can be used',
  async (path, answer, text, left) => {
    await control('answers', { path, ...answer })
    await acceptFirst()
    expect(await told()).toMatchObject({ kind: 'alert', text })
    prompts[0]!.answer(undefined as never)
    expect(shownJobs()).toEqual(left)
    // AcceptJob calls markAccepted only after all its checks, so a failure leaves no half-accepted
    // job behind.
    expect(await rows('select id from jobs')).toEqual([])
    await press('.button_details')
    await found('#modal_details')
  },
)

// AcceptJob locks by job id, so the held first job does not keep the second from running to its
// end.
test('an accepted job can be started; a second one is accepted while the server is silent on the first', async () => {
  const first = await hold(allocation)
  await acceptFirst()
  // The dialog closes while the server is still silent; only the start button shows that the job
  // is not ready.
  await soon(() => expect(document.querySelector('#modal_details')).toBeNull())
  expect(isReady(job)).toBe(false)
  await press('.button_details')
  await press('#button_details_acceptjob')
  await first.answer()
  await soon(() => expect([isReady(job), isReady(other)]).toEqual([true, true]))
  expect(await rows('select id, status from jobs order by id')).toEqual([
    [job, 4],
    [other, 4],
  ])
})

test('what was typed for a status is there when the page comes back, until the dialog is closed', async () => {
  // The company setting has to be in place before the screen opens. With it, an accepted job leads
  // to the dialog that asks for a time.
  close()
  setCompany({ AdditionalStatusUpdates: true })
  await openScreen()
  await acceptFirst()
  // A function rather than a stored element, because the input is a new one after the page comes
  // back.
  const time = () => found<HTMLInputElement>('#input_eta')
  type(await time(), '14:30')
  // The draft is written with a delay, so the page may close only once the row is there.
  await soon(async () => expect(await rows('select field from drafts')).toEqual([['eta']]))
  close()
  await openScreen()
  await press(`#button_fitter_status_${job}`)
  await soon(async () => expect((await time()).value).toBe('14:30'))
  await press('#button_fitterstatus_close')
  await soon(async () => expect(await rows('select field from drafts')).toEqual([]))
})

test('the screen can be left while a job is accepted; who comes back can not reject it meanwhile', async () => {
  const server = await hold(allocation)
  await acceptFirst()
  await press('#button_back')
  await soon(() => expect(page.value.screen).toBe('home'))
  close()
  await openScreen()
  const canBeOpened = () =>
    [...document.querySelectorAll('.button_details')].map(button => !button.hasAttribute('disabled'))
  // The busyJobs set outlives the screen, so the new one still finds the first job locked,
  // although nothing is stored for it yet.
  expect(canBeOpened()).toEqual([false, true])
  expect(await rows('select id from jobs')).toEqual([])
  await server.answer()
  await soon(async () => expect(await rows('select id, status from jobs')).toEqual([[job, 4]]))
  await soon(() => expect(canBeOpened()).toEqual([true, true]))
})

test('what the server refuses to show is no longer on the list', async () => {
  await control('answers', { path: details, status: 403 })
  // Opening the details is enough to learn of the refusal; the job need not be accepted first.
  await press('.button_details')
  expect(await told()).toMatchObject({ text: `This job (VantroID: ${job}) is no longer allocated to you.` })
  expect(shownJobs()).toEqual([other])
  expect((await asked()).some(({ path }) => path.endsWith('ReceivedByDevice_ForListOfJobs'))).toBe(true)
})

test('Back gives up a start in front of the risk assessment, which keeps its answers', async () => {
  close()
  // The job is stored as accepted before the screen opens, which makes its start button usable.
  await rows(`insert into jobs (id, jobtypeid, status) values (?, 1, 4)`, job)
  await rows(
    `insert into cache_riskassessmentquestions (questionId, questionContent, type) values (1, 'Soft ground?', 1)`,
  )
  // Ties question 1 to job type 1, the type of this job, so that the assessment has something to
  // ask.
  await rows('insert into cache_riskassessmentquestionjobtypes (questionId, jobType) values (1, 1)')
  setCompany({ RiskAssessmentEnabled: true })
  await openScreen()
  await press(`#button_startjob_${job}`)
  expect((await found('#modal_riskassessment .second')).textContent).toBe(`Job Id: ${job}`)
  await press('#btnStart_yes_1')
  device.back()
  await soon(() => expect(document.querySelector('#modal_riskassessment')).toBeNull())
  await soon(() => expect(isReady(job)).toBe(true))
  // Giving up is silent: no prompt appears and no start is queued, while the answer given before
  // Back stays stored.
  expect([prompts, await rows('select type from uploadqueue')]).toEqual([[], []])
  expect(await rows('select isYesSelected from cache_riskassessmentanswers')).toEqual([['true']])
})

test('Refresh asks a server that has been silent, and shows a telephone text that can not be dialled', async () => {
  close()
  await answers('/TabletAPI/GetAvailableJobs_ForFitterId', [
    { jobId: Number(job), jobTypeId: 1, jobStatusId: 1, driverTelephone: 'see gate office' },
  ])
  // This is the last request of the screen that was closed.
  await soon(async () =>
    expect((await asked()).some(({ path }) => path.endsWith('ReceivedByDevice_ForListOfJobs'))).toBe(true),
  )
  await rows(`update settings set value = 'false' where id = 'backgroundupload'`)
  await hold('/TabletAPI/SignalHeartbeat')
  // The server already counts as silent, so the screen comes up with an empty list, and the job
  // appears only after Refresh.
  silence.lasts = true
  // openScreen would not do here, since it waits for a table that is not there before the refresh.
  show(JobsToDo)
  await soon(() => expect(document.body.textContent).toContain('There are no jobs available'))
  await press('#button_refresh')
  expect((await found('#table_jobstodo')).textContent).toContain('see gate office')
  // The text holds no number, so it is shown as plain text and not as a link.
  expect(document.querySelector('#table_jobstodo a')).toBeNull()
})
