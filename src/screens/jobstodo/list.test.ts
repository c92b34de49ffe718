/*
 * Checks how the server's list of jobs and the device's own rows are merged into the to-do list,
 * and which rows are deleted, reopened or kept on the way. The helpers build a job as the server
 * lists it, store one on the device, and shorten the result to two strings. Some tests hold back
 * the server's answer to change the database in between, since the outcome depends on what was
 * read before the request. The rest cover the offline list, phone numbers and the confirmation of
 * received jobs.
 */
import { afterAll, beforeEach, expect, test } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { canStart, PopulateToDoList, PreparePhoneNumber } from './list'
import { ConfirmRecievedJobs } from './received'

const zone = process.env.TZ
// A zone away from UTC makes a missing or doubled conversion visible: 08:30 from the server has to
// be shown as 03:30 in December.
process.env.TZ = 'America/New_York'
afterAll(() => void (process.env.TZ = zone))

const list = '/TabletAPI/GetAvailableJobs_ForFitterId'
const heartbeat = '/TabletAPI/SignalHeartbeat'
const allocation = '/KorvelAPI/JobAllocationCheck'
const received = '/TabletAPI/UpdateStatus_ReceivedByDevice_ForListOfJobs'

beforeEach(async () => {
  useBackOffice()
  await rows(`insert into cache_jobtypes (id, description) values (1, 'Breakdown'), (4, 'Fleet Audit')`)
})

const job = (jobId: number, jobStatusId = 1, over: object = {}) => ({
  jobId,
  jobStatusId,
  jobTypeId: 1,
  companyJobId: null,
  vehicleId: 1,
  location: null,
  driverName: null,
  driverTelephone: null,
  additionalDetails: null,
  scheduledDate: null,
  vehicleAvailableStart: null,
  vehicleAvailableEnd: null,
  ...over,
})
const held = (id: string, status: number | null, jobtypeid: number | null, begun: string | null = null) =>
  rows('insert into jobs (id, status, jobtypeid, begun) values (?, ?, ?, ?)', id, status, jobtypeid, begun)

/**
 * Gives the listed ids, with "+" on accepted ones, and then all accepted ids. The second text can
 * name jobs that the first does not, such as 20 in the next test.
 */
const marks = async () => {
  const { jobs, acceptedJobs } = await PopulateToDoList()
  return [jobs.map(({ jobId, isAccepted }) => (isAccepted ? `${jobId}+` : jobId)).join(' '), acceptedJobs.join(' ')]
}

test("the server's list shows what is accepted, and not what has gone on here", async () => {
  // Job 20 is not in the server's list. This answer says that it is still the fitter's, so it is
  // kept.
  await answers(allocation, true)
  await answers(list, [
    job(1),
    job(2),
    job(3, 4),
    job(4, 26),
    job(5, 4),
    job(6),
    job(7),
    job(8),
    job(9, 4),
    job(10, 4),
    job(11, 4),
  ])
  await held('2', 4, 1)
  await held('20', 24, 1)
  // Status 9 hides job 5, which is of type 1, but not job 7, which is of type 6: a paused or sent
  // job counts as begun only for the ordinary types.
  await held('5', 9, 1)
  await held('6', 11, 3)
  await held('7', 9, 6)
  // Jobs 9 to 11 are hidden because they are begun, whatever their type.
  await held('9', 4, 6, 'true')
  await held('10', 11, 6, 'true')
  await held('11', 15, 1, 'true')
  // The waiting rejection hides job 8. The waiting acceptance of job 1 does not mark it, because
  // the device has no row for that job.
  await rows(`insert into queue_statusupdates (jobid, statusid) values ('8', 6), ('1', 4)`)
  // The ids accepted on the device come first, then those that only the server adds.
  expect(await marks()).toEqual(['1 2+ 3+ 4+ 7', '2 20 3 4 5 9 10 11'])
})

test('a completed job that the server still lists was opened again, unless it was sent while the server made its list', async () => {
  await answers(list, [job(1, 4), job(2), job(3)])
  for (const id of ['1', '2']) await held(id, 12, 1, 'true')
  await held('3', 11, 1, 'true')
  // The answer is held back so that job 3 can become completed after the request has gone out. It
  // was not yet completed when the sent jobs were read, so it is not reopened.
  const server = await hold(list)
  const marked = marks()
  await server.isAsked()
  await rows(`update jobs set status = 12 where id = '3'`)
  await server.answer()
  expect(await marked).toEqual(['1+ 2', '1'])
  // Reopened jobs take the server's status and lose their begun mark, while job 3 keeps both.
  expect(await rows('select status, begun from jobs')).toEqual([
    [4, null],
    [1, null],
    [12, 'true'],
  ])
})

test('what the warehouse has refused the fitter is not accepted, and can be where the server gives it to him', async () => {
  // Job 1 counts as accepted on the server, yet the refusal on the device outweighs that. Job 3 is
  // not listed and does not appear at all.
  await answers(list, [job(1, 4), job(2, 1)])
  for (const id of ['1', '2', '3']) await held(id, 6, 1)
  expect(await marks()).toEqual(['1 2', ''])
})

test('an accepted audit of which the server has yet to hear stays accepted', async () => {
  await answers(list, [job(1, 1, { jobTypeId: 4 })])
  await held('1', 4, 4)
  // Without this waiting acceptance the audit would count as recalled and be deleted, since the
  // server still gives it status 1.
  await rows(`insert into queue_statusupdates (jobid, statusid) values ('1', 4)`)
  expect(await marks()).toEqual(['1+', '1'])
  expect(await rows('select id from jobs')).toEqual([['1']])
})

test("accepted audits that are no longer the fitter's go, with their work; all else stays", async () => {
  await answers(allocation, true)
  await answers(list, [job(1, 4, { jobTypeId: 4 }), job(2, 1, { jobTypeId: 5 })])
  // Job 2 goes because the server lists it as not accepted, and job 3 because a missing type is
  // treated like an audit. Jobs 4 and 5 are of other types and stay accepted by their own status.
  for (const [id, type] of [
    ['1', 4],
    ['2', 5],
    ['3', null],
    ['4', 1],
    ['5', 6],
  ] as const)
    await held(id, 4, type)
  // Job 6 is begun and job 7 no longer has the accepted status, so neither can be recalled.
  await held('6', 4, 4, 'true')
  await held('7', 9, 4)
  await rows(`insert into workitems (jobid) values ('2'), ('4')`)
  await PopulateToDoList()
  expect((await rows('select id from jobs order by id')).flat()).toEqual(['1', '4', '5', '6', '7'])
  expect(await rows('select jobid from workitems')).toEqual([['4']])
})

// The columns are the case, the answer to the allocation check, a statement that changes the
// database first, and the ids that are left.
test.each([
  ['the server says so', { body: false }, '', []],
  ['it is still his', { body: true }, '', ['50']],
  ['the server fails', { status: 500 }, '', ['50']],
  ['something of it waits', { body: false }, `insert into uploadqueue (jobid, type) values ('50', 'status')`, ['50']],
  ['he has begun it', { body: false }, `update jobs set begun = 'true'`, ['50']],
])(
  'an accepted job that the office has taken back is gone, with its stock, only where %s',
  async (_, answer, state, left) => {
    await control('answers', { path: allocation, ...answer })
    await answers(list, [])
    await held('50', 4, 1)
    await rows(`insert into cache_vehiclestock (itemId, jobId) values (1, '50')`)
    if (state) await rows(state)
    await PopulateToDoList()
    // The stock row itself remains in every case. Where the job is deleted, its jobId becomes
    // null.
    expect([(await rows('select id from jobs')).flat(), await rows('select jobId from cache_vehiclestock')]).toEqual([
      left,
      [[left[0] ?? null]],
    ])
  },
)

test('an audit that is accepted while the server makes its list stays', async () => {
  const server = await hold(list)
  const filled = PopulateToDoList()
  await server.isAsked()
  // The acceptance comes after the fitter's answers were read, so the job is missing from the
  // earlier acceptances, and only jobs among those can be recalled.
  await held('1', 4, 4)
  await server.answer({ body: [job(1, 1, { jobTypeId: 4 })] })
  await filled
  expect(await rows('select id from jobs')).toEqual([['1']])
})

// A failed heartbeat ends before the list is requested, and a failed list afterwards. Both lead to
// the offline list, which leaves out the begun job 3 and job 4 with status 9.
test.each([
  [heartbeat, 0],
  [list, 500],
  [list, 0],
])("where %s answers %i the device's own jobs are shown, and none is deleted", async (path, status) => {
  await control('answers', { path, status })
  await held('1', 4, 4)
  await held('2', 23, 1)
  await held('3', 4, 1, 'true')
  await held('4', 9, 1)
  expect(await marks()).toEqual(['1+ 2+', '1 2'])
  expect(await rows('select id from jobs')).toHaveLength(4)
})

test('a row is ready to be shown, online and offline with the same time', async () => {
  await answers(list, [
    job(1, 4, {
      companyJobId: 77,
      location: "Dock 4\r\nO'Hara's",
      driverName: 'Lee',
      driverTelephone: '01632 960777',
      additionalDetails: 'Call',
      scheduledDate: '2026-12-23T08:30:00',
      vehicleAvailableStart: '2026-12-23T07:00:00',
      vehicleAvailableEnd: '2026-12-23T18:30:00',
    }),
    job(2, 1, {
      jobTypeId: 44,
      scheduledDate: '0001-01-01T00:00:00',
      vehicleAvailableStart: '2026-12-23T07:00:00',
      vehicleAvailableEnd: '2026-12-23T07:00:00',
    }),
  ])
  // Only status 25 is an estimate of completion, so job 2 with status 24 has none.
  await rows(`insert into cache_statusupdates (jobId, statusId) values ('1', 25), ('2', 24)`)
  const [first, second] = (await PopulateToDoList()).jobs
  // The scheduled time is converted to the local zone, but the hours of availability are shown as
  // the server wrote them.
  const shown = {
    jobId: '1',
    companyJobId: '77',
    jobTypeId: 1,
    type: 'Breakdown',
    location: "Dock 4\r\nO'Hara's",
    contact: 'Lee',
    phone: '01632 960777',
    dials: '+441632960777',
    scheduled: '2026/12/23 03:30',
    available: '(07:00 - 18:30)',
    details: 'Call',
    isAccepted: true,
    hasEstimate: true,
  }
  expect(first).toEqual(shown)
  // Job 2 shows the fallbacks: its own id for a missing company number, no name for the unknown
  // type 44, no date for the year 1, and no availability where start and end are equal.
  expect(second).toMatchObject({
    companyJobId: '2',
    type: '',
    scheduled: 'Not Specified',
    available: '',
    dials: '',
    hasEstimate: false,
  })
  // Without the setting the acceptance decides, so a missing estimate does not matter. With it the
  // estimate decides.
  expect(
    [{}, { AdditionalStatusUpdates: true }].map(settings => [
      canStart(first!, settings),
      canStart({ ...first!, hasEstimate: false }, settings),
    ]),
  ).toEqual([
    [true, true],
    [true, false],
  ])

  // The device stores the same job with its apostrophe encoded and its date in milliseconds, and
  // the offline row has to come out alike. Only the availability is missing, because the offline
  // list has no such times.
  await rows(
    `insert into jobs (id, companyjobid, status, jobtypeid, location, drivername, drivertelephone, additionaldetails, scheduleddate) values
    ('1', 77, 4, 1, 'Dock 4\r\nO%27Hara%27s', 'Lee', '01632 960777', 'Call', ?)`,
    Date.UTC(2026, 11, 23, 8, 30),
  )
  await control('answers', { path: heartbeat, status: 0 })
  expect((await PopulateToDoList()).jobs).toEqual([{ ...shown, available: '' }])
})

test('accepted jobs that can not be read are told', async () => {
  await control('answers', { path: heartbeat, status: 0 })
  await rows('drop table jobs')
  await expect(PopulateToDoList()).rejects.toMatchObject({ shown: true })
  expect(prompts).toMatchObject([{ text: 'Failed to read accepted job details from database' }])
})

// A leading "00" becomes "+", and otherwise one leading zero gives way to "+44". Text without
// digits dials nothing.
test.each([
  ['+49 30 1234', '+49301234'],
  ['0049 30 1234', '+49301234'],
  ['(01632) 960-777', '+441632960777'],
  ['7123 456', '+447123456'],
  ['', ''],
  ['none', ''],
])('the number %j dials %j', (phone, dials) => expect(PreparePhoneNumber(phone)).toBe(dials))

// An error answer leaves nothing waiting, just like success. Only an unreachable server keeps both
// jobs for later.
test.each([
  [received, 200, []],
  [received, 500, []],
  [
    heartbeat,
    0,
    [
      [1, 5],
      [2, null],
    ],
  ],
])('where %s answers %i, what waits of the jobs received is %j', async (path, status, waiting) => {
  if (path === heartbeat) await rows('insert into pending_recievedbytablet values (1, 5)')
  await control('answers', { path, status })
  await ConfirmRecievedJobs(['1', '2'])
  const told = (await asked()).filter(request => request.path === received)
  expect(told.map(({ body }) => body)).toEqual(path === heartbeat ? [] : [{ 'jobIdList[]': ['1', '2'] }])
  // Job 1 was already waiting and keeps its date of 5. The date of job 2 depends on the clock, so
  // the query turns it into null.
  expect(await rows('select jobid, iif(recieveddate = 5, 5, null) from pending_recievedbytablet')).toEqual(waiting)
})
