/*
 * Checks how a job on the device takes in what the server has of it, by changing both sides and
 * then reading the tables with plain SQL. Some tests go the whole way of a fitter, with `resume`,
 * `close` and `upload`, and let `elsewhere` play the other device. Others hand a record straight
 * to `takeServersCopy` or `bringJobToDevice`. Where a test gives records in turn, the first sets
 * what device and server have in common, and a later one is judged by its difference from that, so
 * the order of the steps is part of the case.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { answers, control, useBackOffice } from '~test/backOffice'
import { rows, useCreated } from '~test/database'
import { add, close, elsewhere, fit, jobId, resume } from '~test/sharedJob'
import { upload } from '~test/upload'
import { jobId as vanJob, useVan } from '~test/van'
import { database } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { LoadJobDetails, type ServerWorkItemRecord } from '@/server/jobs'
import { ValidateFittedStock } from '@/screens/job-main/checks'
import { readWorkToSend } from '@/upload/payloadReading'
import { bringJobToDevice, isHindrance } from './download'
import { hasServerAll } from './news'
import { takeServersCopy } from './serversCopy'
import { reopenJobs } from './serversLists'
import { markAccepted, markStarted } from './steps'

const details = '/TabletAPI/GetJobDetails_ForJobId'
const push = '/TabletAPI/CompleteOrPauseJob'
const toDo = '50002'

beforeEach(() => useBackOffice())

/**
 * Gives one string for each parent item, ordered by wheel: position, outer tread depth, and 1 if
 * it is completed. A null becomes empty text in `join`, so finished work without a depth at A2
 * reads `A2,,1`.
 */
const work = async () =>
  (
    await rows(
      `select wheelposition, treaddepthouter, completeddate > 0 from workitems where isparent = 'true' order by 1`,
    )
  ).map(row => row.join())

test('work that went on elsewhere is here when the job is resumed, beside what only this device knows, and the next push leaves it on the server', async () => {
  await resume()
  await fit('B1', 11)
  await add('D1', 7)
  // Neither of these columns is among the fields that `describeRecord` compares. They show that a
  // row which is taken over from the server is updated in place and keeps what the record says
  // nothing of.
  await rows(
    `update workitems set ReTorqueTime = '2026-12-20T10:00:00Z', othertyreremovalreason = 'kerb' where wheelposition = 'B1' and isparent = 'true'`,
  )
  await rows(`update jobs set fitternotes = 'Gate B'`)
  await close()
  await upload()
  await elsewhere(async () => {
    await fit('A1', 5)
    // As it was ordered.
    await rows(`update workitems set completeddate = 1 where wheelposition = 'A2'`)
    await add('C1', 6)
    // D1 was uploaded from here, so the device still holds it when the other one deletes it. Its
    // absence from the list below shows that a deletion arrives too, and that the old row is not
    // sent back.
    await rows(`delete from workitems where wheelposition = 'D1'`)
    await rows(`update jobs set mileage = 4711`)
    await rows(`insert into photos (jobid, type, synced) values (?, 'Mileage', 'false')`, jobId)
  })

  await resume()
  const all = ['A1,5,1', 'A2,,1', 'B1,11,1', 'C1,6,1']
  expect(await work()).toEqual(all)
  expect(
    await rows(
      `select ReTorqueTime, othertyreremovalreason, fitternotes, mileage from workitems join jobs where wheelposition = 'B1' and isparent = 'true'`,
    ),
  ).toEqual([['2026-12-20T10:00:00Z', 'kerb', 'Gate B', 4711]])
  // Work is stored as parent and child rows. This counts children whose parent is gone, which
  // would be left behind if the removal of D1 took the parent row alone.
  expect(
    await rows(`select count(*) from workitems as child left join workitems as parent on parent.id = child.parentworkitemid
    where child.isparent = 'false' and parent.id is null`),
  ).toEqual([[0]])
  expect(await rows('select type from photos')).toEqual([['Mileage']])
  // The way back: had the resume left out something of the merged job, this push would overwrite
  // the server with less, and the list after the next resume would differ.
  await close()
  await upload()
  useCreated()
  await resume()
  expect(await work()).toEqual(all)
})

// Each `leave` brings the job into a state in which the device holds something of its own. The
// test then fits B1 with 11 here and with 5 elsewhere, and 11 has to win in each state.
test.each<[string, () => Promise<unknown>]>([
  ['waits for upload', close],
  [
    'was entered in a page that ended',
    async () => {
      await close()
      await upload()
      await resume()
    },
  ],
  [
    'was refused',
    async () => {
      await control('answers', { path: push, status: 400, times: 4 })
      await close()
      await upload()
      await upload()
    },
  ],
])('what the fitter has done stays where it %s, whatever was done elsewhere', async (_, leave) => {
  await resume()
  await leave()
  await fit('B1', 11)
  await elsewhere(() => fit('B1', 5))
  await resume()
  expect(await work()).toContain('B1,11,1')
})

test('where nobody else was at the job, not a row changes', async () => {
  await rows(`insert into cache_tyreremovalreasons (id, description) values (4, 'Side wall damage'), (14, 'Other')`)
  await resume()
  const { location } = await LoadJobDetails(jobId)
  // The order number is stored with encoded quotes and a space at its end. The record further down
  // has it as `GATE "B"`. Both compare as `gate "b"`, since comparable text is decoded, trimmed
  // and put in lower case, so this is no change.
  await rows(`update jobs set location = 'Bay 4', ordernumber = 'Gate %22b%22 '`)
  await fit('B1', 11)
  // Values whose form could differ after a trip to the server and back: encoded quotes, a
  // fraction, leading zeros, several removal reasons in one column, and a depth of 0, which counts
  // as entered although 0 means empty for other numbers.
  await rows(`update workitems set comments = 'Driver%27s side', serialnumber = 'S %221%22', pressure = 120.5, torque = 600, casingbarcode = '0077',
    tyreremovalreason = 14, additionaltyreremovalreasons = '4^14', othertyreremovalreason = 'kerb', treaddepthinner = 0 where wheelposition = 'B1'`)
  await close()
  // The server does not take the location.
  await answers(details, await LoadJobDetails(jobId))
  await upload()
  await control('answers', { path: details })
  // Reads whole rows of the work, with their ids, so that a write shows even in a column that the
  // comparison of contents leaves out.
  const held = async () => [
    await rows('select * from workitems'),
    await rows('select location, mileage, ordernumber from jobs'),
  ]
  const before = await held()
  const job = await LoadJobDetails(jobId)
  // `listedWork` drops items at this position. If it did not, the copy would come in as a new item
  // and the rows would differ.
  const placeholder = { ...job.workItemList![0]!, WorkItemId: 999, WheelPosition: 'DELETE' }
  // The location is the one that the server had from the start, not `Bay 4`. As it equals what the
  // server last showed, it counts as no news, and the fitter's entry stays.
  await answers(details, {
    ...job,
    location,
    orderNumber: 'GATE "B"',
    workItemList: [...job.workItemList!, placeholder],
  })
  await resume()
  expect(await held()).toEqual(before)
})

test('what the fitter has entered gives way to another value, not to none', async () => {
  await resume()
  await rows(`update jobs set location = 'Bay 4', ordernumber = 'PO-1', mileage = 77`)
  await close()
  await upload()
  const job = await LoadJobDetails(jobId)
  const added = { ...job.workItemList![0]!, WorkItemId: 999, WheelPosition: 'D1' }
  // An empty location and a distance of 0 both compare as empty text, so `Bay 4` and 77 stay.
  // `PO-2` is a real value that differs from what was sent, so it replaces `PO-1`.
  await answers(details, {
    ...job,
    location: '',
    recordedDistanceCovered: 0,
    orderNumber: 'PO-2',
    workItemList: [...job.workItemList!, added],
  })
  await resume()
  expect(await rows('select location, ordernumber, mileage from jobs')).toEqual([['Bay 4', 'PO-2', 77]])
})

// The expected answer comes first, then the one change that is made to a fresh job with status 4.
// The pairs of `resting` and `synced` show that both have to be true: either one alone leaves
// something that the server may lack.
test.each([
  [true, `update jobs set begun = null`],
  // In hand, refused, and opened again after it was sent.
  [false, `update jobs set begun = 'true'`],
  [true, `update jobs set resting = 'true', synced = 'true'`],
  [false, `update jobs set resting = 'true', synced = 'false'`],
  [false, `update jobs set resting = 'false', synced = 'true'`],
  [false, `insert into uploadqueue (jobid, type) values ('7', 'LiveStockTransaction')`],
  [false, `update jobs set id = 'D_1_x_2'`],
])('the server has all of a job: %s after %s', async (hasAll, change) => {
  await rows(`insert into jobs (id, status) values ('7', 4)`)
  await rows(change)
  // The id is read back since the last case changes it.
  const [[id]] = (await rows('select id from jobs')) as [[string]]
  expect(await hasServerAll(id, database)).toBe(hasAll)
})

/**
 * Accepts the job and adds a report and a photo that is not uploaded yet. Neither is part of the
 * order, so an update of the order must leave them alone.
 */
async function accept() {
  await markAccepted(await LoadJobDetails(toDo), {})
  await rows(`update jobs set sitecondition = 'Wet. '`)
  await rows(`insert into photos (jobid, type, synced) values (?, 'ppe', 'false')`, toDo)
}

/**
 * Work leaves the order in two ways here: the first item is missing from the list, and the one at
 * A2 is still listed but marked `DELETE`. A copy of the first comes in at D1 under a new id.
 */
const changedOrder = async () => {
  const job = await LoadJobDetails(toDo)
  const [first, ...others] = job.workItemList!
  const added = { ...first!, WorkItemId: 999, WheelPosition: 'D1' }
  return {
    ...job,
    orderNumber: 'PO "9"',
    location: 'Yard 9',
    workItemList: [
      added,
      ...others.map(item => (item.WheelPosition === 'A2' ? { ...item, WheelPosition: 'DELETE' } : item)),
    ],
  }
}

test('an order that the office has changed since it was accepted is up to date at the start; reports, photos and a chosen vehicle stay', async () => {
  await accept()
  await rows(`update jobs set vehicleid = '10007', vehiclevrm = 'OWN 1', hasVehicleChanged = 'true'`)
  await answers(details, await changedOrder())
  await bringJobToDevice(toDo, 2)
  await markStarted(toDo, [])
  // The order number arrives with plain quotes and is stored encoded, so `PO "9"` is read as `PO
  // %229%22`.
  expect(
    await rows('select ordernumber, location, sitecondition, vehicleid, vehiclevrm, status, begun from jobs'),
  ).toEqual([['PO %229%22', 'Yard 9', 'Wet. ', '10007', 'OWN 1', 4, 'true']])
  expect((await rows(`select distinct wheelposition from workitems order by 1`)).flat()).toEqual(['A1', 'B1', 'D1'])
  expect(await rows('select type from photos')).toEqual([['ppe']])
})

test.each([
  ['the office has given the job another vehicle', { vehicleId: 10_009, vehicleVRM: 'NEW 1' }, [10_009, 'NEW 1', null]],
  ['the device can not fetch the new one', { vehicleId: 99_999, vehicleVRM: 'NEW 2' }, ['T1', 'OWN 1', '2S;2D;']],
  ['the server has none for it', { vehicleId: 0, vehicleVRM: '' }, ['T1', 'OWN 1', '2S;2D;']],
])('axles go with their vehicle: %s', async (_, vehicle, outcome) => {
  await accept()
  await rows(`update jobs set vehicleid = 'T1', vehiclevrm = 'OWN 1', osvaxleconfig = '2S;2D;'`)
  // There is a row for 10009 but none for 99999, which makes the second case fail to find its
  // vehicle. The row for 0 is there on purpose: even with a match in the table, an id of 0 has to
  // count as no vehicle.
  await rows(`insert into cache_vehicledata (id) values ('10009'), ('0')`)
  await answers(details, { ...(await changedOrder()), ...vehicle })
  await bringJobToDevice(toDo, 2)
  expect(await rows('select vehicleid, vehiclevrm, osvaxleconfig from jobs')).toEqual([outcome])
})

test.each([
  ['no signal', { path: '/TabletAPI/SignalHeartbeat', status: 0 }],
  ['a server that fails', { path: details, status: 500 }],
  ['a record that can not be read', { path: details, body: { jobId: 50_002, scheduledDate: 'soon' } }],
])('a held job goes on as it is with %s', async (_, answer) => {
  await accept()
  const before = await rows('select * from jobs')
  await control('answers', answer)
  // Null or a failure that is no hindrance would both do here. What counts is that the fitter can
  // go on and that the row of the job is the same in all columns.
  expect(isHindrance(await bringJobToDevice(toDo, 2))).toBe(false)
  expect(await rows('select * from jobs')).toEqual(before)
})

test('a slow server holds up nobody, and what it says too late changes no work', async () => {
  await accept()
  let answer = () => {}
  const late = new Promise<void>(done => (answer = done))
  // Keeps the real `fetch` before the stub takes its place, as the stub passes requests on to it.
  // Requests for the details wait for `late`, the others go through at once.
  const { fetch } = globalThis
  await answers(details, await changedOrder())
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    if (address.includes(details)) await late
    return fetch(address, init)
  })
  // Replaces `setTimeout` alone, so that ten seconds pass at once while promises and the database
  // go on as usual. The real timers have to be back before the wait of 50 ms below, which would
  // otherwise not end.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const held = bringJobToDevice(toDo, 2)
  await vi.advanceTimersByTimeAsync(10_000)
  vi.useRealTimers()
  expect(await held).toBeNull()
  await markStarted(toDo, [])
  // The answer is let go after the job has been started. The short wait gives it time to do harm:
  // if it were still taken, the location would become `Yard 9`.
  answer()
  await new Promise(passed => setTimeout(passed, 50))
  expect(await rows(`select id from jobs where location = 'Yard 9'`)).toEqual([])
})

test('a colleague moves work to another wheel: its photos and the tyre of the van go with it, and back to the van once the work is deleted', async () => {
  await useVan()
  const job = await LoadJobDetails(vanJob)
  const wheel = job.workItemList!.find(({ WorkItemTypeId }) => WorkItemTypeId === 1)!.WheelPosition!
  await rows(`update cache_vehiclestock set jobId = ?, wheelPosition = ? where itemId = 10002`, vanJob, wheel)
  await rows(`insert into photos (jobid, type, position, synced) values (?, 'Tyre', ?, 'true')`, vanJob, wheel)
  const tyre = () => rows('select jobId, wheelPosition from cache_vehiclestock where itemId = 10002')
  const atD1 = job.workItemList!.map(item => (item.WheelPosition === wheel ? { ...item, WheelPosition: 'D1' } : item))
  await takeServersCopy({ ...job, workItemList: atD1 })
  expect([await tyre(), await rows('select position from photos')]).toEqual([[[vanJob, 'D1']], [['D1']]])
  // The work still exists but has no known wheel. The tyre keeps D1, and the list of transactions
  // at the end has no entry for this step: one for the move, one for the return to the van.
  const withoutWheel = atD1.map(item => (item.WheelPosition === 'D1' ? { ...item, WheelPosition: 'UNKNOWN' } : item))
  await takeServersCopy({ ...job, workItemList: withoutWheel })
  expect(await tyre()).toEqual([[vanJob, 'D1']])
  await takeServersCopy({ ...job, workItemList: atD1.filter(({ WheelPosition }) => WheelPosition !== 'D1') })
  expect(await tyre()).toEqual([[null, null]])
  expect((await rows('select transactionType from livestock_transactions')).flat()).toEqual([
    'MoveItem_WheelPosition',
    'MoveItem_Job_Cancel',
  ])
})

test.each([
  ['corrects a comment', { Comments: 'Nearside' }, true],
  ['has fitted another tyre', { SerialNumber: 'S 2' }, false],
])(
  'a colleague %s where the fitter had fitted a tyre of his van: it is needed only for his own',
  async (_, change, isNeeded) => {
    await useVan()
    const job = await LoadJobDetails(vanJob)
    const [first, ...others] = job.workItemList!
    const fitted = { ...first!, WorkItemTypeId: 1, WheelPosition: 'A1', CompletedDate: 1000, SerialNumber: 'S 1' }
    await takeServersCopy({ ...job, workItemList: [fitted, ...others] })
    // Marks the fitted tyre as one that has to come from the van's stock. `ValidateFittedStock`
    // then objects while the mark is there; another serial number from the server has to take it
    // away, a new comment must not.
    await rows(`update workitems set needsStock = 'true' where wheelposition = 'A1'`)
    await takeServersCopy({ ...job, workItemList: [{ ...fitted, ...change }, ...others] })
    expect((await ValidateFittedStock(vanJob)) !== null).toBe(isNeeded)
  },
)

test('a casing that the warehouse has by others is noted once, and none of a tyre that goes elsewhere', async () => {
  await useVan()
  await rows('insert into cache_wmscasingdestinations values (2)')
  const job = await LoadJobDetails(vanJob)
  const [first] = job.workItemList!
  const removed = { ...first!, WorkItemTypeId: 2, SerialNumber: '', CasingBarcode: '71', CompletedDate: 1000 }
  // Reads `removed` at each call, so the changes made to it below count from the next call on. A
  // new comment or barcode makes the record differ from the one before.
  const takeWith = async (CasingDestinationId: number, Comments: string) => {
    await takeServersCopy({ ...job, workItemList: [{ ...removed, CasingDestinationId, Comments }] })
    return rows('select casingBarcode, sent from queue_casings')
  }
  const made = [['71', 'true']]
  // Destination 1 is not in the table of the warehouse's destinations, so nothing is noted.
  // Destination 2 gives a row that is already marked as sent, since another device had the casing
  // made. The third call changes just the comment and must not add a second row.
  expect([await takeWith(1, ''), await takeWith(2, ''), await takeWith(2, 'Kerb')]).toEqual([[], made, made])
  for (const table of ['jobs', 'workitems', 'queue_casings']) await rows(`delete from ${table}`)
  expect(await takeWith(2, '')).toEqual(made)

  // One that waits here is still to be made, also where the office has corrected its barcode.
  await rows(`update queue_casings set casingBarcode = '70', sent = 'false'`)
  expect(await takeWith(2, 'Kerb')).toEqual([['70', 'false']])

  // The fitter has called off the casing of this tyre, and queues it again with the next one that he fits.
  await rows('delete from queue_casings')
  expect(await takeWith(2, 'Wall')).toEqual([])
  removed.CasingBarcode = '72'
  expect(await takeWith(2, 'Wall')).toEqual([['72', 'true']])

  // A colleague deletes the work and enters it anew at the right wheel, and his device has the casing made.
  await rows('delete from queue_casings')
  // With another id and wheel this is new work to the device, so the casing is noted again
  // although the barcode is still 72. In the step with 71 above, the work was known and its
  // barcode unchanged, so nothing was added.
  Object.assign(removed, { WorkItemId: 9001, WheelPosition: 'D1' })
  expect(await takeWith(2, 'Wall')).toEqual([['72', 'true']])
})

test('a barcode was corrected before the casing was made: when the job is opened again, the tyre has its casing', async () => {
  await useVan()
  await rows('insert into cache_wmscasingdestinations values (2)')
  const job = await LoadJobDetails(vanJob)
  const [first] = job.workItemList!
  const removed = { ...first!, WorkItemTypeId: 2, SerialNumber: '', CompletedDate: 1000, CasingDestinationId: 2 }
  await takeServersCopy({ ...job, workItemList: [{ ...removed, CasingBarcode: '71' }] })
  await rows(`update queue_casings set sent = 'false'`)
  // While the casing with 71 still waits, the corrected barcode adds no row of its own. Once 71 is
  // marked as sent, the reopening has to find that the tyre now has 72 and note that as well.
  await takeServersCopy({ ...job, workItemList: [{ ...removed, CasingBarcode: '72' }] })
  await rows(`update queue_casings set sent = 'true'`)
  await rows('update jobs set status = ? where id = ?', JobStatus.Sent, vanJob)
  await reopenJobs([{ jobId: Number(vanJob), jobStatusId: JobStatus.Started }], [vanJob])
  expect(await rows('select casingBarcode, sent from queue_casings')).toEqual([
    ['71', 'true'],
    ['72', 'true'],
  ])
})

test('a colleague moves work to a wheel that had the same before: it is the moved work that is there', async () => {
  await resume()
  await add('C1', 4)
  await add('C2', 4)
  await close()
  await upload()
  const job = await LoadJobDetails(jobId)
  const moved = job.workItemList!.find(({ WheelPosition }) => WheelPosition === 'C1')!
  const others = job.workItemList!.filter(({ WheelPosition }) => !/^C/.test(WheelPosition!))
  // C1 and C2 have the same work, so the content of C2 is equal before and after the move. The id
  // is what tells them apart: the row at C2 must end up with that of the moved item.
  await takeServersCopy({ ...job, workItemList: [...others, { ...moved, WheelPosition: 'C2' }] })
  expect(await rows(`select wheelposition, apiid from workitems where wheelposition like 'C%'`)).toEqual([
    ['C2', moved.WorkItemId],
  ])
})

test('lines without a wheel: one whose answer was lost is there once, and a changed quantity stays beside the news of another', async () => {
  const supplyOnly = '50003'
  const job = await LoadJobDetails(supplyOnly)
  const [first, second] = job.workItemList!
  await takeServersCopy(job)
  // Changed here and not on the server, so the 5 stays. The second line is the reverse: the
  // server's 4 arrives.
  await rows('update workitems set quantity = 5 where apiid = ?', first!.WorkItemId)
  // A row without an `apiid`, as it is left when the server has made the line but its answer did
  // not arrive. The record with id 999 matches it, as `s 1 ` and `S 1` compare as equal, and so
  // the row gets that id and keeps its own spelling.
  await rows(
    `insert into workitems (jobid, workitemtypeid, isparent, wheelposition, quantity, serialnumber) values (?, 24, 'true', '', 3, 'S 1')`,
    supplyOnly,
  )
  const line = { WorkItemId: 999, WorkItemTypeId: 24, IsParent: true, WheelPosition: '', Quantity: 3 }
  const lost = { ...line, SerialNumber: 's 1 ' } as ServerWorkItemRecord
  await takeServersCopy({ ...job, workItemList: [first!, { ...second!, Quantity: 4 }, lost] })
  expect(await rows('select apiid, quantity, serialnumber from workitems order by id')).toEqual([
    [first!.WorkItemId, 5, first!.SerialNumber],
    [second!.WorkItemId, 4, ''],
    [999, 3, 'S 1'],
  ])
})

test('a colleague measures 0 mm, and gives a reason that this device does not know: both arrive here, and what the server leaves empty stays', async () => {
  await rows(`insert into cache_tyreremovalreasons (id, description) values (4, 'Side wall damage')`)
  const { workItemList, ...job } = await LoadJobDetails(jobId)
  const take = (values: Partial<ServerWorkItemRecord>) =>
    takeServersCopy({ ...job, workItemList: workItemList!.map(item => ({ ...item, ...values })) })
  await take({ TyreRemovalReason: 'Side wall damage', TreadDepth_Outer: 5, SerialNumber: 'S 1' })
  // Three kinds of change at once: a reason that is missing from the table above, a 0 that
  // `isGiven` accepts because the field is a tread depth, and a null that counts as no value and
  // leaves `S 1` in place.
  await take({ TyreRemovalReason: 'Kerb', TreadDepth_Outer: 0, SerialNumber: null })
  // Looks at what would be sent and not at the rows, so the unknown reason has to survive the way
  // back to the server as text too.
  const [sent] = await readWorkToSend(jobId, null)
  expect(sent).toMatchObject({ TyreRemovalReason: 'Kerb', TreadDepth_Outer: 0, SerialNumber: 'S 1' })
})
