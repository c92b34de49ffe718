/*
 * Checks how audits are listed, accepted, rejected, resumed, deleted and brought in line with the
 * server, with answers set for each server path and rows put straight into the database. Before
 * each test one fleet, one location and one vehicle are stored, and the server records that a test
 * makes refer to them unless it overrides that. A test then calls the list functions and steps,
 * and compares their results with the stored jobs and the queued status updates. Expectations
 * within a test build on each other, since answers, queued updates and hidden audits carry over,
 * so their order matters. Jobs of type 4 are audits, those of type 5 inspections, and status 9 is
 * paused.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, hold, useBackOffice } from '~test/backOffice'
import { breakAfter, mend, rows } from '~test/database'
import { ResumeInspection } from '@/audits/start'
import { currentJob, openAudit, openJob } from '@/jobs/currentJob'
import { silence } from '@/server/transport'
import { ProcessUploadQueue } from '@/upload/pass'
import { CheckForJobStatusDiscrepancy, PopulateAuditsOnHold, PopulateAuditsToDo } from './list'
import { AcceptAudit, deleteAudit, RejectAudit, ResumeFleetAudit } from './steps'

const audits = '/TabletAPI/GetAllFleetAuditJobs_ForFitter'
const heartbeat = '/TabletAPI/SignalHeartbeat'
const allocation = '/KorvelAPI/JobAllocationCheck'
const details = '/TabletAPI/GetJobDetails_ForJobId'
const vehicle = '/KorvelAPI/GetVehicleDetails'

/**
 * An inspection gets audit 1 as its parent, so a test that lists it under another audit has to
 * override referralParentJobId. Fleet 100, location 12 and vehicle 7 match the rows stored before
 * each test.
 */
const record = (jobId: number, jobTypeId: number, jobStatusId: number, over: object = {}) => ({
  jobId,
  jobTypeId,
  jobStatusId,
  jobStatus_Display: 'Allocated',
  fleetId: 100,
  vehicleId: 7,
  InspectionLocationId: 12,
  scheduledDate: '2026-12-28T08:00:00',
  lastModifiedDate: null,
  startedDate: null,
  TabletInitiatedJob: false,
  referralParentJobId: jobTypeId === 5 ? 1 : 0,
  ...over,
})

beforeEach(async () => {
  useBackOffice()
  // Names are stored with their quotes encoded, as %27 here. The lists have to give them decoded,
  // so tests expect O'Dell and Bob's yard.
  await rows(`insert into cache_fleetdata (id, fullname, isOnStop) values (100, 'O%27Dell [OD]', 'false')`)
  await rows(`insert into cache_locations (id, locationname) values (12, 'Bob%27s yard')`)
  await rows(`insert into cache_vehicledata (id, fleetid) values ('7', 100)`)
})

/**
 * Null is kept apart from an empty list: it means that there was no connection, not that there is
 * nothing to do.
 */
const toDo = async () => (await PopulateAuditsToDo())?.map(({ jobId }) => jobId) ?? null
const onHold = async () => (await PopulateAuditsOnHold('Paused')).map(({ jobId }) => jobId)
/**
 * Sorted by id, so that expectations also check the order in which the updates were queued.
 */
const updates = () => rows('select jobid, statusid, comments from queue_statusupdates order by id')
/**
 * Only the heartbeat fails. Answers set for other paths stay as they are, so a test sees whether
 * the code checks the connection before it calls them.
 */
const offline = () => control('answers', { path: heartbeat, status: 0 })

// Audits 1 and 6 remain. Inspection 2 appears only as planned under audit 1, audit 3 is already in
// jobs, the fleet of audit 4 is not stored, and audit 5 is paused.
test('audits to do are those of the server that are neither held, rejected nor deleted here', async () => {
  await answers(audits, [
    record(1, 4, 1),
    record(2, 5, 1),
    record(3, 4, 1),
    record(4, 4, 1, { fleetId: 99 }),
    record(5, 4, 9),
    record(6, 4, 1, { scheduledDate: null }),
  ])
  await rows(`insert into jobs (id, status, jobtypeid) values ('3', 1, 4)`)
  const [first, last] = (await PopulateAuditsToDo())!
  expect(first).toMatchObject({
    jobId: '1',
    fleetName: "O'Dell [OD]",
    location: "Bob's yard",
    status: 'Allocated',
    scheduled: new Date('2026-12-28T08:00:00Z').toString(),
  })
  expect([first!.planned.map(({ jobId }) => jobId), last]).toMatchObject([
    [2],
    { jobId: '6', scheduled: '', planned: [] },
  ])
  // The inspections are queued before their audit, hence 2 before 1. The server's list does not
  // change, so audit 1 disappears from the next list only because of what is recorded here.
  await RejectAudit(first!, ' "No" ')
  expect(await updates()).toEqual([
    ['2', 6, ' %22No%22 '],
    ['1', 6, ' %22No%22 '],
  ])
  expect(await toDo()).toEqual(['6'])
  // A failing list is passed on as an error, while a missing connection gives null. The heartbeat
  // is asked first, so once that fails the 500 of the list no longer matters.
  await control('answers', { path: audits, status: 500 })
  await expect(PopulateAuditsToDo()).rejects.toMatchObject({ status: 500 })
  await offline()
  expect(await toDo()).toBeNull()
})

// Rows of the device come first, then those of the server. Audit 7_a is listed with an empty name
// although fleet 99 is unknown, whereas audit 5, which only the server has, is dropped for the
// same reason. Audit 3 is paused on the server but has ended here with status 11, and inspections
// 4 and 9 are no audits. Audit 2 takes its location from its own row, which has none, and not from
// the server's record.
test('on hold is what was begun here and has not ended, and then what only the server has paused', async () => {
  await answers(audits, [
    record(1, 4, 9),
    record(2, 4, 9),
    record(3, 4, 9),
    record(4, 5, 9),
    record(5, 4, 9, { fleetId: 99 }),
    record(6, 4, 9, { TabletInitiatedJob: 'true' }),
  ])
  await rows(`insert into jobs (id, status, jobtypeid, fleetid, tabletinitiated) values
    ('2', 1, 4, 100, 'false'), ('7_a', null, 4, 99, 'true'), ('3', 11, 4, 100, 'false'), ('8', 15, 4, 100, 'false'), ('9', 9, 5, 100, 'false')`)
  expect(
    (await PopulateAuditsOnHold('Paused')).map(({ jobId, fleetName, location, status, isMadeHere }) => [
      jobId,
      fleetName,
      location,
      status,
      isMadeHere,
    ]),
  ).toEqual([
    ['2', "O'Dell [OD]", 'Location Not Found', 'Paused', false],
    ['7_a', '', 'Location Not Found', 'Paused', true],
    ['1', "O'Dell [OD]", "Bob's yard", 'Paused', false],
    ['6', "O'Dell [OD]", "Bob's yard", 'Paused', true],
  ])
  // Whether the list fails or the connection is missing, the audits of the device are still given,
  // without an error.
  await control('answers', { path: audits, status: 500, times: 1 })
  expect(await onHold()).toEqual(['2', '7_a'])
  await offline()
  expect(await onHold()).toEqual(['2', '7_a'])
})

// Only audit 1 is missing from the server's list, so only for it does the allocation answer count.
// Audit 2 is listed and stays his even where that answer is false.
test.each([
  ['can be deleted if it was given to somebody else', false, true],
  ['stays if it is still his', true, false],
])('an audit of the office that the server no longer lists %s', async (_, isAllocated, isGivenAway) => {
  await rows(`insert into jobs (id, status, jobtypeid, fleetid) values ('1', 9, 4, 100), ('2', 9, 4, 100)`)
  await answers(audits, [record(2, 4, 9)])
  await answers(allocation, isAllocated)
  expect(await PopulateAuditsOnHold('Paused')).toMatchObject([
    { jobId: '1', isGivenAway },
    { jobId: '2', isGivenAway: false },
  ])
})

test('nobody waits again for a server that is silent', async () => {
  await rows(`insert into jobs (id, status, jobtypeid, fleetid) values ('2', 9, 4, 100)`)
  await control('answers', { path: heartbeat, delay: 60_000 })
  // The faked timers stand still, so a call that waited on a timeout would never end and the test
  // would fail by its own time limit.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  silence.lasts = true
  expect([await toDo(), await CheckForJobStatusDiscrepancy(), await onHold()]).toEqual([null, undefined, ['2']])
  vi.useRealTimers()
})

// Only 1 and 3 match in both id and type and have not ended here. Ids are compared as whole texts,
// so 7120ab is not taken for 7120. Job 5 is an audit on the server but an inspection here, and 2,
// 4 and 6 have ended.
test('what the server has paused is paused here too, but for what has ended here since', async () => {
  await rows(`insert into jobs (id, status, jobtypeid) values
    ('1', 4, 4), ('7120ab', null, 4), ('2', 11, 4), ('3', null, 5), ('4', 15, 5), ('5', 4, 5), ('6', 12, 4)`)
  await answers(audits, [1, 7120, 2, 5].map(id => record(id, 4, 9)).concat([3, 4, 6].map(id => record(id, 5, 9))))
  await CheckForJobStatusDiscrepancy()
  expect(await rows(`select id from jobs where status = 9 and paused = 'true' order by id`)).toEqual([['1'], ['3']])
})

test.each([
  ['completed', 11],
  ['deleted', 15],
])('an audit that is %s while the server is asked stays so', async (_, status) => {
  await rows(`insert into jobs (id, status, jobtypeid) values ('1', null, 4)`)
  await answers(audits, [record(1, 4, 9)])
  // The jobs are read before the server is asked, so the copy in memory still has a null status
  // and passes the filter. The job ends while the answer is held back, and therefore the write
  // itself must spare a job that has ended.
  const server = await hold(audits)
  const reconciled = CheckForJobStatusDiscrepancy()
  await server.isAsked()
  await rows(`update jobs set status = ?`, status)
  await server.answer()
  await reconciled
  expect(await rows('select status from jobs')).toEqual([[status]])
})

// beginAudit looks at the status before it marks, claims or queues anything, so an ended audit
// leaves no status update behind.
test('an audit of which an upload hears on the way that it has ended is not opened again', async () => {
  await rows(`insert into jobs (id, status, jobtypeid, fleetid) values ('1', 12, 4, 100)`)
  expect([await ResumeFleetAudit('1'), await updates()]).toEqual(['notAllocated', []])
})

test('an audit is accepted as the server lists it, with its vehicles', async () => {
  await answers(audits, [record(1, 4, 1), record(2, 5, 1), record(3, 5, 1, { vehicleId: 8 })])
  const [audit] = (await PopulateAuditsToDo())!
  const accept = (isWanted = true) => AcceptAudit(audit!, async () => isWanted)
  // Another job is open beforehand, so that each attempt that fails or is declined can be shown to
  // leave the current job alone.
  openJob('50', 1)
  await answers(allocation, false)
  expect(await accept()).toBe('notAllocated')
  await control('answers', { path: allocation, status: 500 })
  expect(await accept()).toBe('notDownloaded')
  await answers(allocation, true)
  await rows(`update cache_fleetdata set isOnStop = 'true'`)
  expect(await accept(false)).toBe('declined')
  expect([await rows('select id from jobs'), await updates(), currentJob().id]).toEqual([[], [], '50'])
  // Vehicle 7 is answered and vehicle 8 comes back empty, so inspection 3 is reported. Vehicle 7
  // was stored without a location and has location 12 afterwards, which shows that it was fetched
  // anew despite the older copy.
  await answers(vehicle, { vehicleId: 7, fleetId: 100, locationId: 12 }, {})
  expect(await accept()).toMatchObject({ withoutVehicle: ['3'] })
  expect(await rows('select id, locationid from cache_vehicledata')).toEqual([['7', 12]])
  // Only the audit is stored, not its planned inspections. It keeps the server's status 1, while
  // status 10 goes into the queue.
  expect(await rows('select id, status, isFleetAuditParent, starteddate > 0 from jobs')).toEqual([['1', 1, 'true', 1]])
  expect([await updates(), currentJob()]).toMatchObject([[['1', 10, '']], { id: '1', audit: '1', type: 4 }])
  expect([await toDo(), await onHold()]).toEqual([[], ['1']])
})

test('an audit is accepted with the vehicles that the device has where the server goes meanwhile', async () => {
  await answers(audits, [record(1, 4, 1), ...[2, 3, 4].map(id => record(id, 5, 1))])
  const [audit] = (await PopulateAuditsToDo())!
  await answers(allocation, true)
  await control('answers', { path: vehicle, status: 0 })
  await offline()
  // The heartbeat works twice and then fails. After the failed vehicle call the connection is
  // checked again and the first round stops, so three inspections lead to one vehicle request. The
  // second round accepts the stored vehicle 7, and nothing is reported as missing.
  await control('answers', { path: heartbeat, times: 2 })
  await asked()
  expect(await AcceptAudit(audit!, async () => true)).toEqual({ opens: 'fleetauditmain', withoutVehicle: [] })
  expect((await asked()).filter(({ path }) => path === vehicle)).toHaveLength(1)
})

test('an audit that only the server has is resumed whole, or not at all; one of the device needs no connection', async () => {
  await rows(`insert into jobs (id, status, jobtypeid, fleetid, batchnumber) values ('T_1', null, 4, 100, 'T_1')`)
  await rows(
    `insert into jobs (id, status, jobtypeid, fleetid, vehicleid, parentjobid) values ('T_2', null, 5, 100, 'T4', 'T_1')`,
  )
  await rows(`insert into cache_vehicledata (id, fleetid) values ('T4', 100)`)
  await answers(audits, [record(1, 4, 9), record(2, 5, 9), record(3, 5, 9, { referralParentJobId: 9 })])
  const held = () => rows(`select id from jobs where id not like 'T%' order by id`)
  // A refusal counts only for the audit itself, because downloadAudit leaves out inspections that
  // are refused. Any other failed download, as in the next step, stops the whole audit before
  // something is stored.
  await control('answers', { path: details, status: 403, times: 1 })
  expect(await ResumeFleetAudit('1')).toBe('notAllocated')
  await control('answers', { path: details, status: 500 })
  await answers(details, record(1, 4, 9))
  await control('answers', { path: details, status: 500 })
  expect([await ResumeFleetAudit('1'), await held(), await updates()]).toEqual(['notDownloaded', [], []])
  await answers(details, record(1, 4, 9), record(2, 5, 9, { workItemList: [] }))
  // Lets a statement fail at a later point in each round, after 4, 9, 14 and so on, until the
  // resume gets through before the break is reached. Every failed round must leave no job and no
  // status update, which holds only while all of beginAudit's writes share one transaction.
  for (let statements = 4; ; statements += 5) {
    await answers(details, record(1, 4, 9), record(2, 5, 9))
    breakAfter(statements, 'a statement fails')
    const outcome = await ResumeFleetAudit('1').catch(() => 'failed')
    if (!mend()) break
    expect([outcome, await held(), await updates()]).toEqual(['failed', [], []])
  }
  expect([await held(), currentJob().id]).toEqual([[['1'], ['2']], '1'])
  await offline()
  await ResumeFleetAudit('T_1')
  expect([currentJob().id, (await updates()).map(([id]) => id)]).toEqual(['T_1', ['1', 'T_1']])
  // Audit 77 is not on the device, so without a connection there is nothing to resume.
  expect(await ResumeFleetAudit('77')).toBe('notDownloaded')
})

test('what was inspected on a second device is there when the audit is resumed on the first, beside the work done here', async () => {
  const work = (WorkItemId: number, JobId: number, WheelPosition: string, TreadDepth_Outer: number) => ({
    WorkItemId,
    JobId,
    WheelPosition,
    TreadDepth_Outer,
    WorkItemTypeId: 27,
    IsParent: true,
    CompletedDate: 1,
  })
  const inspection = (id: number, ...workItemList: object[]) => record(id, 5, 9, { vehicleId: id, workItemList })
  await answers(audits, [record(1, 4, 9), record(2, 5, 9), record(3, 5, 9)])
  await rows(`insert into cache_vehicledata (id, fleetid) values ('2', 100), ('3', 100)`)
  // The answers are in the order in which downloadAudit asks: the audit, then its inspections as
  // listed.
  const onServer = (second: object, third = inspection(3)) => answers(details, record(1, 4, 9), second, third)
  const held = async () =>
    (await rows('select jobid, wheelposition, treaddepthouter from workitems order by 1, 2')).map(row => row.join(' '))

  await onServer(inspection(2, work(21, 2, 'A1', 8)))
  await ResumeFleetAudit('1')
  // Nothing was changed here since the first resume, so the server's newer depth 5 replaces 8, and
  // the work of inspection 3 is added.
  await onServer(inspection(2, work(21, 2, 'A1', 5)), inspection(3, work(31, 3, 'A1', 6)))
  await ResumeFleetAudit('1')
  expect(await held()).toEqual(['2 A1 5', '3 A1 6'])

  expect(await ResumeInspection('2')).not.toBeNull()
  await rows(`update workitems set treaddepthouter = 11 where jobid = '2'`)
  openAudit('1')
  // Depth 11 was entered here and stays, although the server says 4, while the new position B1 is
  // added. The server now sends no work for inspection 3, and that does not remove its stored A1.
  await onServer(inspection(2, work(21, 2, 'A1', 4), work(22, 2, 'B1', 7)))
  await ResumeFleetAudit('1')
  expect(await held()).toEqual(['2 A1 11', '2 B1 7', '3 A1 6'])
})

test('an audit that has ended on the server has ended here', async () => {
  await rows(
    `insert into jobs (id, status, jobtypeid, fleetid, synced, resting, begun) values ('1', 9, 4, 100, 'true', 'true', 'true')`,
  )
  await answers(audits, [])
  // The paused list is empty, but the audit is still asked for by its id, and that is how its
  // closed status arrives. Resuming only puts it in the upload queue; status 12 is expected after
  // the upload pass.
  await answers(details, record(1, 4, 13))
  expect(await ResumeFleetAudit('1')).toBe('notAllocated')
  await ProcessUploadQueue(async () => true)
  expect([await rows('select id, status from jobs'), await updates()]).toEqual([[['1', 12]], []])
})

test('an audit is deleted through the queue; one that only the server has, by the server or not at all', async () => {
  await answers(audits, [record(1, 4, 9), record(2, 4, 9)])
  await rows(`insert into jobs (id, status, jobtypeid, fleetid) values ('2', 9, 4, 100)`)
  await control('answers', { path: '/KorvelAPI/CancelJob', status: 409, times: 1 })
  expect([await deleteAudit('1'), await onHold()]).toEqual([false, ['2', '1']])
  await answers('/KorvelAPI/CancelJob', true)
  // The server's list still has audit 1, so it is missing here only because deleteAudit has hidden
  // it.
  expect([await deleteAudit('1'), await onHold()]).toEqual([true, ['2']])
  await offline()
  // Audit 2 is on the device and can be deleted without a connection. Audit 3 is not, so the
  // server would have to cancel it, and nothing changes.
  expect([await deleteAudit('2'), await deleteAudit('3'), await onHold()]).toEqual([true, false, []])
  // The server has refused it.
  await rows(`update jobs set status = 9 where id = '2'`)
  // Hiding an id affects only audits that come from the server's list. A row that is on hold on
  // the device is shown again, even if it was deleted in this session.
  expect(await onHold()).toEqual(['2'])
})
