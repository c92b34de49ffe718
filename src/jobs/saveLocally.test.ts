/*
 * Drives the storing of server jobs and photos against a simulated back office and a real
 * database. Records are mostly built from a bare job with a few fields laid over it, stored, and
 * then read back by plain SQL. The tests cover the value each column gets, the order of work
 * items, rollback when a write fails, two stores of one job at once, and the fetching of the
 * vehicle and the photos.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import { LoadJobDetails, type ServerJobRecord, type ServerWorkItemRecord } from '@/server/jobs'
import { SaveJobDetailsLocally, SaveJobPhotosLocally } from './saveLocally'

beforeEach(() => useBackOffice())

const noDate = '0001-01-01T00:00:00'
const vehiclePath = '/KorvelAPI/GetVehicleDetails'
const bare = { jobId: 7, jobTypeId: 3, jobStatusId: 1, fleetId: 100, vehicleId: 0 }
const record = (over: object = {}) => ({ ...bare, ...over }) as ServerJobRecord
const item = (WorkItemId: number, ParentWorkItemId?: number, over: object = {}) =>
  ({ WorkItemId, ParentWorkItemId, WorkItemTypeId: 1, JobId: 7, ...over }) as ServerWorkItemRecord
/**
 * Joins each row into one text, in which a null column shows as nothing between the bars.
 */
const columns = async (sql: string) => (await rows(sql)).map(row => row.join('|'))
const texts = () => prompts.map(prompt => 'text' in prompt && prompt.text)

test('what the server leaves out has its own value in each column', async () => {
  session.set('username', "Pat O'Hara")
  await SaveJobDetailsLocally(record({ workItemList: [item(71)] }))
  // The kind of emptiness differs by column: a real null, an empty text, 0, or the words 'NULL'
  // and 'null' as text. Code that reads these columns has to tell them apart.
  expect(
    await rows(`select id, companyjobid, vehiclevrm, mileage, location, drivername, starteddate, dayrate, fittername,
    driversignatureimage, signaturestimestamp, locationid, parentjobid, externaljobid, TyreReportMandatory,
    batchnumber, synced from jobs`),
  ).toEqual([
    ['7', null, '', null, '', '', 0, 'false', 'Pat O%27Hara', '', null, 'NULL', 'NULL', null, 'false', 'null', null],
  ])
  expect(
    await rows(`select apiid, apiparentworkitemid, parentworkitemid, jobid, wheelposition, swapfromposition, tyreremovalreason,
    tyrebrandid, barcode, pressure, torquetag, serialnumber, casingbarcode, casingdestinationid, comments, completeddate,
    dotCode, SpeedRating from workitems`),
  ).toEqual([[71, null, null, '7', '', 'null', null, -1, null, null, '', '', 'null', null, '', null, '', null]])
})

test('what the server sends keeps its kind', async () => {
  // The date has no time zone and is expected back as UTC, whatever the zone of the device.
  const scheduledDate = '2026-12-20T08:15:00'
  await SaveJobDetailsLocally(
    record({
      companyJobId: 12,
      vehicleVRM: "O'N 1",
      signature_DriverName: 'Lee "Marsh"',
      startedDate: new Date(5000),
      scheduledDate,
      lastModifiedDate: noDate,
      signature_Timestamp: noDate,
      signature_FitterName: '',
      InspectionLocationId: -1,
      referralParentJobId: 50_004,
      rates_AdminFree: true,
      TyreReport: true,
      torqueTagNumber: 'TT-7',
      workItemList: [
        item(72, 71, { CompletedDate: Date.parse(`${noDate}Z`) }),
        item(71, 0, {
          WheelPosition: 'delete',
          Pressure: -1,
          TorquedTo: 0,
          Quantity: 2,
          TreadDepth_Inner: 0,
          CasingDestinationId: 0,
          CompletedDate: 1_766_000_000_000,
          CasingBarcode: "C'1",
          Barcode: "B'1",
          IsParent: true,
          OtcReference: 31,
        }),
      ],
    }),
  )
  // The same missing date becomes 0 in lastmodifieddate but null in signaturestimestamp. An empty
  // fitter's name falls back to the user of the session, and here there is none.
  expect(
    await rows(`select companyjobid, vehiclevrm, drivername, starteddate, scheduleddate, lastmodifieddate, signaturestimestamp,
    fittername, locationid, parentjobid, adminfee, TyreReportMandatory from jobs`),
  ).toEqual([
    [
      12,
      'O%27N 1',
      'Lee %22Marsh%22',
      5000,
      Date.UTC(2026, 11, 20, 8, 15),
      0,
      null,
      '',
      'NULL',
      '50004',
      'true',
      'true',
    ],
  ])
  // A reading of -1 or 0 means not taken and becomes null, while a tread depth of 0 is a real
  // value and stays. The barcode is encoded but the casing's is not. The position "delete" in
  // small letters does not leave the item out: only the exact "DELETE" does. The torque tag comes
  // from the job.
  expect(
    await rows(`select wheelposition, pressure, torque, quantity, treaddepthinner, casingdestinationid, completeddate, casingbarcode,
    barcode, isparent, otc_ref, torquetag, apiparentworkitemid from workitems where apiid = 71`),
  ).toEqual([['DELETE', null, null, 2, 0, null, 1_766_000_000_000, "C'1", 'B%271', 'true', 31, 'TT-7', 0]])
  // A completion date before 1970 is negative in milliseconds and is raised to 0.
  expect(await rows('select completeddate from workitems where apiid = 72')).toEqual([[0]])
})

test('whatever the order, work comes after what it belongs to; placeholders stay out, a reason is found by its text, or keeps it', async () => {
  await rows(`insert into cache_tyreremovalreasons (id, description) values (4, 'Puncture')`)
  // Each pass takes the items whose parent is not among those left: first 74, 73 and 75, then 72,
  // then 71. Items 76 and 77 name each other, so they keep their order at the end. Item 76 finds
  // no parent row because 77 is not stored yet, but 77 finds 76.
  await SaveJobDetailsLocally(
    record({
      workItemList: [
        item(71, 72, { TyreRemovalReason: 'Puncture' }),
        item(72, 73),
        item(74, 999, { TyreRemovalReason: 'puncture' }),
        item(73, 0),
        item(75, 0, { WheelPosition: 'DELETE' }),
        item(76, 77),
        item(77, 76),
      ],
    }),
  )
  // Sorting by the device's own id shows the order of insertion. The lower-case reason matches no
  // description exactly, so its text is kept instead of an id.
  expect(
    await columns(`select w.apiid, p.apiid as parent, coalesce(w.tyreremovalreason, w.unknownremovalreason) from workitems w
    left join workitems p on p.id = w.parentworkitemid order by w.id`),
  ).toEqual(['74||puncture', '73||', '72|73|', '71|72|4', '76||', '77|76|'])
})

test.each(['jobs', 'workitems'])('a job is stored whole or not at all: %s', async table => {
  const job = record({ workItemList: [item(71, 0), item(72, 71)] })
  // For work items the trigger lets 71 in and refuses its child 72, so the job and one item are
  // already written when the store fails.
  const many = table === 'jobs' ? '' : 'when new.apiid = 72'
  await rows(`create trigger refuse before insert on ${table} ${many} begin select raise(abort, 'no'); end`)
  await expect(SaveJobDetailsLocally(job)).rejects.toThrow(/^Failed to save/)
  expect(await columns('select id from jobs union all select id from workitems')).toEqual([])
  await rows('drop trigger refuse')
  await SaveJobDetailsLocally(job)
  expect(await columns('select id from workitems')).toEqual(['1', '2'])
})

test('a date that is none is told, and nothing is stored', async () => {
  // The unreadable date stops the row from being built. The log entry must outlast the rollback of
  // the job.
  await expect(SaveJobDetailsLocally(record({ scheduledDate: 'soon' }))).rejects.toThrow()
  expect(await columns('select description, errorcode, (select count(*) from jobs) as jobs from log')).toEqual([
    'Failed to generate SQL query|100|0',
  ])
})

test("a job that is held stays the fitter's own, and a second store waits for the first", async () => {
  const job = await LoadJobDetails(50_001)
  await asked()
  // Only the first request for the vehicle fails, and slowly, so the second store would overtake
  // the first if it did not wait.
  await control('answers', { path: vehiclePath, status: 500, delay: 30, times: 1 })
  let first = false
  await Promise.all([
    SaveJobDetailsLocally(job).then(() => (first = true)),
    SaveJobDetailsLocally({ ...job, location: 'Elsewhere' }).then(() => expect(first).toBe(true)),
  ])
  // The second gets the vehicle that the first could not have.
  expect((await asked()).filter(({ path }) => path.endsWith(vehiclePath))).toHaveLength(2)
  // The second record differs only in its location. Finding another one here proves that the
  // stored job was not overwritten.
  expect(await rows('select location <> ? from jobs', 'Elsewhere')).toEqual([[1]])
  expect(await rows('select count(*) from workitems')).toEqual([[job.workItemList!.length]])
})

// The columns after the title are the job type, SQL that runs beforehand, the status of the
// vehicle request, the expected number of requests and the expected number of alerts.
test.each([
  ['is fetched', 1, '', 200, 1, 0],
  ["that can't be had is told", 1, '', 500, 1, 1],
  ['that the device has will do', 1, `insert into cache_vehicledata (id) values ('10001')`, 500, 1, 0],
  ['is none for supplies', 3, '', 200, 0, 0],
  ['is none for an audit', 4, '', 200, 0, 0],
])('the vehicle %s', async (_, jobTypeId, held, status, calls, told) => {
  if (held) await rows(held)
  if (status !== 200) await control('answers', { path: vehiclePath, status })
  await SaveJobDetailsLocally(record({ jobTypeId, vehicleId: 10_001 }))
  // A new job asks for its vehicle even when the device holds a copy. The copy matters only once
  // the request has failed, and then it prevents the alert.
  expect((await asked()).filter(({ path }) => path.endsWith(vehiclePath))).toHaveLength(calls)
  expect(texts()).toEqual(
    Array(told).fill('The vehicle associated with this job does not exist, please contact the issuer of the job.'),
  )
  // The job is stored before its vehicle is fetched, so a failed fetch does not cost the fitter
  // the job.
  expect(await columns('select id from jobs')).toEqual(['7'])
})

test('photos come all or none, and a failed pull is no empty one', async () => {
  const path = '/KorvelAPI/GetAllPhotos_ForJobId'
  const photo = (PhotoId: number, Timestamp: string | null) => ({ PhotoId, Timestamp, ImageContent: 'data:x' })
  await control('answers', { path, status: 500, times: 1 })
  await expect(SaveJobPhotosLocally('7')).rejects.toMatchObject({ status: 500 })
  // Each pull takes the next of these answers. In the first, photo 1 is readable but photo 2 has
  // no real date; all rows are built before any is written, so neither is stored.
  await answers(
    path,
    { Data: [photo(1, null), photo(2, 'soon')] },
    { Data: [] },
    { Data: [photo(1, noDate), photo(2, '1970-01-01T00:00:05Z')] },
  )
  await expect(SaveJobPhotosLocally('7')).rejects.toThrow()
  await SaveJobPhotosLocally('7')
  expect(await rows('select * from photos')).toEqual([])
  // The placeholder date becomes null rather than 0, and five seconds past 1970 become 5000.
  await SaveJobPhotosLocally('7')
  expect(await rows('select id, jobid, apiid, type, position, time, image, synced from photos')).toEqual([
    [1, '7', 1, null, '', null, 'data:x', 'true'],
    [2, '7', 2, null, '', 5000, 'data:x', 'true'],
  ])
})
