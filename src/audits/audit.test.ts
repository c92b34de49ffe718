/*
 * Tests fleet audits against a real database: starting one, inspecting vehicles under it, listing
 * them, and pausing, cancelling or completing the whole. An audit is a job of type 4 and each
 * inspection a job of type 5 that points to it as its parent, so much of what is checked is that
 * the two stay in step. The helpers start jobs through the app's own functions and then set their
 * columns directly, which brings about any state without going through a screen. What would be
 * sent to the server is read from the upload queue.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { breakAfter, mend, rows } from '~test/database'
import { device } from '@/device/stores'
import { currentJob, returnToAudit } from '@/jobs/currentJob'
import { UpdateJobWithNewJobId_All, UpdateVehicleId_All } from '@/jobs/ids'
import { ProcessUploadQueue } from '@/upload/pass'
import { addedVehicles, addVehicleToAudit } from './addedVehicles'
import { cancelAudit, completeAudit, pauseAudit } from './closing'
import { CheckForChildJobs } from './inspections'
import { NewParentJobCall, ResumeInspection, startInspection } from './start'
import { GetVehiclesByLocation, inspectionDetails } from './vehicles'

beforeEach(async () => {
  device.set('deviceidentifier', 'D1')
  device.set('userid', '77')
  await rows(`insert into cache_fleetdata (id, fullname) values (100, 'O%27Dell [OD]'), (200, 'Marlow')`)
  // Each vehicle is a case of its own: 1 and 2 stand at the audit's location 12, the others at 13.
  // 2 belongs to another fleet and has the text NULL for its axles, T4 has an id that is later
  // replaced, and 5 has no fleet.
  await rows(`insert into cache_vehicledata (id, vrm, fleetid, locationid, osvaxleconfig) values
    ('1', 'A%271', 100, 12, '2S;2D;'), ('2', 'B', 200, 12, 'NULL'), ('3', 'C', 100, 13, null), ('T4', 'D', 100, 13, null), ('5', 'E', null, 13, null)`)
})

const start = () => NewParentJobCall({ fleetId: 100, locationId: 12, location: "Bob's yard" }, [])
/**
 * Gives the queue in order of id as texts such as `complete 901`. The entries for new jobs are
 * left out, since the tests make jobs only as a means.
 */
const queue = async () =>
  (await rows(`select type, jobid from uploadqueue where type != 'PendingNewJob' order by id`)).map(
    ([type, id]) => `${type} ${id}`,
  )
const auditId = () => currentJob().audit!

/**
 * Leaves the audit as the current job again, so that inspections can be made one after another.
 * `fields` goes into the statement as it stands and must be valid SQL.
 */
async function inspect(vehicleId: string, fields: string) {
  await startInspection(vehicleId, 'quickinspect')
  const { id } = currentJob()
  await rows(`update jobs set ${fields} where id = ?`, id)
  returnToAudit()
  return id
}
const done = `status = 9, quickinspectcomplete = 'true'`
/**
 * Signs by job type, so it reaches the audit and not its inspections.
 */
const sign = () => rows(`update jobs set signaturestimestamp = 1, fittersignatureimage = 'data:' where jobtypeid = 4`)

test('an audit is its own parent, and its inspections are handed their vehicle', async () => {
  await start()
  const audit = auditId()
  expect(currentJob()).toMatchObject({ id: audit, type: 4 })
  expect(await startInspection('1', 'job-main')).toBe('job-main')
  const { id, vehicle, ...job } = currentJob()
  // The id and the vehicle are taken out first, and the rest is compared exactly: an inspection
  // must carry nothing beyond these three.
  expect(job).toEqual({ type: 5, inspection: 'audit', audit })
  expect(vehicle).toMatchObject({
    vehicleId: '1',
    vrm: "A'1",
    locationid: '12',
    osvAxleConfig: '2S;2D;',
    wheelPositions: ['A1', 'B1', 'B2', 'A2'],
  })
  // Sorted by type, the audit comes first. It names itself as parent and has -1 for a vehicle,
  // while the inspection takes fleet and location from the audit and its axles from the vehicle.
  expect(
    await rows(`select id, jobtypeid, fleetid, vehicleid, vehiclevrm, location, locationid, parentjobid, batchnumber, isFleetAuditParent, isFullInspect,
    isQuickInspect, fullinspectcomplete, osvaxleconfig, status from jobs order by jobtypeid`),
  ).toEqual([
    [audit, 4, 100, '-1', 'null', 'Bob%27s yard', '12', audit, audit, 'true', 'false', 'false', 'false', null, null],
    [id, 5, 100, '1', 'A%271', 'Bob%27s yard', '12', audit, id, 'false', 'true', 'false', 'false', '2S;2D;', null],
  ])
  expect(await rows('select id, parentjobid, locationid from pending_newjobs')).toEqual([
    [audit, audit, 12],
    [id, audit, 12],
  ])
  returnToAudit()
  // It was never paused, and is gone on with all the same.
  expect(await ResumeInspection('1')).toBe('job-main')
  expect(currentJob()).toMatchObject({ id, vehicle: { osvAxleConfig: '2S;2D;' } })
  returnToAudit()
  // Neither an unknown vehicle nor one without an inspection can be opened, and both attempts must
  // leave the audit as the current job.
  expect([await startInspection('99', 'job-main'), await ResumeInspection('2'), currentJob().id]).toEqual([
    null,
    null,
    audit,
  ])
})

test('the vehicles added, the last one first, those of the location, and those inspected that the server has moved since', async () => {
  await start()
  // This vehicle must not show up in the list below, as it was added to a different audit.
  addVehicleToAudit('another audit', '5')
  addVehicleToAudit(auditId(), '2')
  addVehicleToAudit(auditId(), 'T4')
  // Vehicle 1 gets a finished and an open inspection, which are reported apart. Vehicle 3 has
  // status 12 and counts as inspected without the mark of completion. Vehicle 2 has one with
  // status 15, which is passed over, and a paused one that is finished in content and so counts as
  // both.
  const first = await inspect('1', done)
  const second = await inspect('1', 'status = 9')
  const sent = await inspect('3', 'status = 12, vehicleid = 3')
  await inspect('2', 'status = 15')
  const given = await inspect('2', `${done}, paused = 'true'`)
  const list = async () =>
    (await GetVehiclesByLocation(auditId()))!.map(vehicle => [
      vehicle.id,
      vehicle.fullfleetname,
      vehicle.isOtherFleet,
      vehicle.inspected,
      vehicle.unfinished,
    ])
  // T4 was added last and so leads, then 2, which is not repeated among those of its location. 1
  // stands at location 12, and 3 is listed only because it was inspected. Fleet 200 is not the
  // audit's 100, so 2 is marked as of another fleet.
  expect(await list()).toEqual([
    ['T4', "O'Dell [OD]", false, null, null],
    ['2', 'Marlow', true, given, given],
    ['1', "O'Dell [OD]", false, first, second],
    ['3', "O'Dell [OD]", false, sent, null],
  ])
  // The server has given both its own ids.
  await UpdateVehicleId_All('T4', '4')
  await UpdateJobWithNewJobId_All('900', auditId())
  expect((await list()).map(([id]) => id)).toEqual(['4', '2', '1', '3'])
  // With no location left to match, vehicle 1 must still be listed through its inspections, and
  // the order must stay the same.
  await rows(`update jobs set locationid = 'NULL' where id = '900'`)
  await rows('update cache_vehicledata set locationid = null')
  expect((await list()).map(([id]) => id)).toEqual(['4', '2', '1', '3'])
  expect(await GetVehiclesByLocation('gone')).toBeNull()
})

test('an inspection whose vehicle the device does not hold is listed by its registration, and gone on with', async () => {
  await start()
  // The axles are set on the inspection itself, as the vehicle had none. With the vehicle gone
  // they must be read from there, and `2S;` gives the positions A1 and A2.
  const id = await inspect('3', `status = 9, osvaxleconfig = '2S;'`)
  await rows(`delete from cache_vehicledata where id = '3'`)
  expect((await GetVehiclesByLocation(auditId()))!.at(-1)).toMatchObject({
    id: '3',
    vrm: 'C',
    fullfleetname: "O'Dell [OD]",
    inspected: null,
    unfinished: id,
  })
  expect(await ResumeInspection('3')).toBe('quickinspect')
  expect(currentJob()).toMatchObject({
    id,
    vehicle: { vehicleId: '3', vrm: 'C', fleetId: 100, locationid: '12', wheelPositions: ['A1', 'A2'] },
  })
})

test('the inspections follow their audit to its own id, and the server is told once of each', async () => {
  await start()
  const temporary = auditId()
  const ids = [await inspect('1', done), await inspect('2', 'status = 15')]
  // Reading the inspections also queues their link to the audit, and reading again must not queue
  // it twice.
  for (let read = 0; read < 3; read++) await CheckForChildJobs(auditId())
  const links = ids.map(id => `SetInspectionAuditId ${id}`)
  expect(await queue()).toEqual(links)
  await UpdateJobWithNewJobId_All('900', temporary)
  // The links queued so far are cleared. After the audit has got its own id, each inspection must
  // be linked once more, and again only once.
  await rows(`delete from uploadqueue`)
  for (let read = 0; read < 2; read++)
    expect((await CheckForChildJobs('900')).inspections.map(({ id }) => id)).toEqual([ids[0]])
  expect(await queue()).toEqual(links)
  expect(await rows('select distinct parentjobid from jobs')).toEqual([[temporary], ['900']])
})

test('an audit is completed when it is signed and all its vehicles are inspected', async () => {
  await start()
  // The refusals come in a fixed order: first the signature, then whether anything is inspected,
  // then whether all of it is.
  expect(await completeAudit(auditId())).toBe('notSigned')
  await sign()
  expect(await completeAudit(auditId())).toBe('noneInspected')
  const first = await inspect('1', done)
  const open = await inspect('2', 'status = null')
  expect(await completeAudit(auditId())).toBe('notAllInspected')
  // A refused attempt must queue nothing but the links.
  expect((await queue()).filter(item => !item.startsWith('SetInspection'))).toEqual([])
  // Status 12 ends the open inspection. It is enough for the audit, but it is not completed again:
  // only `first` is queued, ahead of the audit, and the 12 stays as it is.
  await rows(`update jobs set status = 12 where id = ?`, open)
  addVehicleToAudit(auditId(), '3')
  addVehicleToAudit('another', '3')
  expect(await completeAudit(auditId())).toBeNull()
  expect((await queue()).filter(item => !item.startsWith('SetInspection'))).toEqual([
    `complete ${first}`,
    `complete ${auditId()}`,
  ])
  expect(await rows('select status from jobs order by rowid')).toEqual([[11], [11], [12]])
  // The audit's own added vehicles are forgotten when it is completed. The same vehicle added to
  // another audit must remain there.
  expect([addedVehicles(auditId()), addedVehicles('another')]).toEqual([[], ['3']])
  expect(await completeAudit('gone')).toBe('gone')
})

// Each row holds the word for the title, the function, the entries it queues for each job, and the
// statuses afterwards in the order audit, two finished inspections, and one with status 15, which
// must not change.
test.each([
  ['paused', pauseAudit, ['pause'], [9, 9, 9, 15]],
  ['cancelled', cancelAudit, ['pause', 'cancel'], [15, 15, 15, 15]],
  ['completed', completeAudit, ['complete'], [11, 11, 11, 15]],
])('an audit is %s with its inspections, or nothing changes', async (_, close, types, statuses) => {
  await start()
  await sign()
  const ids = [await inspect('1', done), await inspect('2', done)]
  await inspect('3', 'status = 15')
  // Queues the links beforehand, so that they are part of the state before and can be cut off by
  // their number afterwards.
  await CheckForChildJobs(auditId())
  const state = async () => [
    await rows('select id, status, synced from jobs order by rowid'),
    await queue(),
    await rows('select id from queue_jobs'),
  ]
  const before = await state()
  // Each round lets the database fail four statements later than the last, until the closing gets
  // through. After each failure jobs and queues must be just as before, so a closing that writes
  // outside one transaction is caught here.
  for (let statements = 3; ; statements += 4) {
    breakAfter(statements, 'a statement fails')
    const outcome = await close(auditId()).catch(() => 'failed')
    mend()
    if (outcome !== 'failed') break
    expect(await state()).toEqual(before)
  }
  // The inspections go first and the audit last, with the entries of one job together: cancelling
  // queues `pause` and `cancel` for the first inspection before it turns to the second.
  expect((await queue()).slice(before[1]!.length)).toEqual(
    [...ids, auditId()].flatMap(id => types.map(type => `${type} ${id}`)),
  )
  expect((await rows('select status from jobs order by rowid')).flat()).toEqual(statuses)
})

test('an inspection that the server refuses takes its audit back, and both are sent again', async () => {
  useBackOffice()
  await start()
  await sign()
  const id = await inspect('1', done)
  // Both jobs get ids as from the server and the queues are emptied, so that completing them is
  // all that is left to send.
  await UpdateJobWithNewJobId_All('900', auditId())
  await UpdateJobWithNewJobId_All('901', id)
  await rows('delete from pending_newjobs')
  await rows('delete from uploadqueue')
  await completeAudit('900')
  await rows(`delete from uploadqueue where type = 'SetInspectionAuditId'`)
  await control('answers', { path: '/TabletAPI/CompleteOrPauseJob', status: 400 })
  await ProcessUploadQueue(async () => true)
  // The refusal of one must bring both back as paused, with no `complete` left waiting. Otherwise
  // the audit could be completed without its inspection.
  expect(await rows('select id, status, paused from jobs order by id')).toEqual([
    ['900', 9, 'true'],
    ['901', 9, 'true'],
  ])
  expect((await rows('select type from uploadqueue')).flat()).not.toContain('complete')
  expect(await rows('select id from queue_jobs')).toEqual([])
  expect((await asked()).filter(({ path }) => path === '/TabletAPI/CompleteOrPauseJob').length).toBeGreaterThan(0)
  // Being back at status 9 must not stand in the way of a second try, which queues the inspection
  // before its audit once more.
  expect(await completeAudit('900')).toBeNull()
  expect((await queue()).slice(-2)).toEqual(['complete 901', 'complete 900'])
})

test('the details of an inspection: the first work at each wheel', async () => {
  await rows(`insert into cache_workitemtypes (id, classificationid) values (1, 1), (2, 1), (3, 1), (16, 2)`)
  await rows(`insert into jobs (id, location) values ('7', 'Bob%27s yard'), ('8', '')`)
  // At A1 the row of type 3 is the one reported, with 7, 8 and 9, and A2, which has only types 16
  // and 2, is left out. B1 was written first but is listed after A1. A depth of 0 reads N/A just
  // as a missing one does, while a pressure of 0 is shown as 0.
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid, treaddepthouter, treaddepthmiddle, treaddepthinner, pressure) values
    ('7', 'B1', 3, 5.5, 0, null, 0), ('7', 'A1', 2, 1, 1, 1, 1), ('7', 'A1', 3, 7, 8, 9, null), ('7', 'A1', 1, 1, 1, 1, 1), ('7', 'A2', 16, 1, 1, 1, 1), ('7', 'A2', 2, 1, 1, 1, 1)`)
  expect(await inspectionDetails('7')).toEqual({
    location: "Bob's yard",
    wheels: [
      { position: 'A1', outer: '7', middle: '8', inner: '9', pressure: 'N/A' },
      { position: 'B1', outer: '5.5', middle: 'N/A', inner: 'N/A', pressure: '0' },
    ],
  })
  expect(await inspectionDetails('8')).toEqual({ location: 'Not available', wheels: [] })
})
