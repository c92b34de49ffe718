/*
 * Runs the queueing and deleting of job snapshots against a test database and compares what the
 * queue's tables hold afterwards. `workedJob` seeds a job with work and photos, the function under
 * test copies or deletes, and `copies` reads the result back. Triggers that refuse a row show that
 * a snapshot is written or removed as a whole. The expected ids start at 1, so the tests need
 * empty queue tables to begin with.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { workedJob } from '~test/workedJob'
import { database } from '@/database/connection'
import { Reported } from '@/database/log'
import { prompts } from '@/device/prompts'
import { AddJobToUploadQueue, DeleteJobDetailsFromUploadQueue, sendPhotosOnPause } from './snapshots'

/**
 * Reads whole rows of the three snapshot tables, so a column added to one of them fails the first
 * test until its expected value is written there. The queue's items come as plain arrays, in the
 * order of the columns selected.
 */
const copies = async () => ({
  jobs: await database.selectFrom('queue_jobs').selectAll().execute(),
  work: await database.selectFrom('queue_workitems').selectAll().execute(),
  photos: await database.selectFrom('queue_photos').selectAll().execute(),
  items: await rows('select type, jobid, vehicleid, itemid, holdinqueue from uploadqueue'),
})
/**
 * What `copies` gives when no table holds a row, which is the state that a refused or failed
 * queueing must leave.
 */
const nothing = { jobs: [], work: [], photos: [], items: [] }

/** What the copy of a work item holds that says nothing of itself. */
const blank = {
  addedtoqueuedate: 5000,
  jobid: '845001',
  jobqueueid: 1,
  apiid: -1,
  apiparentworkitemid: -1,
  workitemtypeid: -1,
  isparent: 'false',
  parentworkitemid: -1,
  swapfromposition: '',
  tyreremovalreason: 0,
  additionaltyreremovalreasons: '',
  othertyreremovalreason: '',
  unknownremovalreason: null,
  tyrebrandid: -1,
  tyresizeid: -1,
  tyrepatternid: -1,
  treaddepthouter: null,
  treaddepthmiddle: null,
  treaddepthinner: null,
  pressure: -1,
  barcode: '',
  casingbarcode: '',
  casingdestinationid: -1,
  isnew: 'false',
  isremould: 'false',
  hasbeenregrooved: 'false',
  hasrfid: 'false',
  quantity: -1,
  torque: -1,
  torquetag: '',
  torquewrenchnumber: '',
  wheelremoved: '-1',
  wheelremovedreason: null,
  comments: '',
  cost: -1,
  serialnumber: '',
  tabletinitiated: '',
  completeddate: '-1',
  notyreremoved: 'false',
  followupworkrequired: 'false',
  TreadDepth_RegroovedTo: null,
  ReTorqueTime_Original: null,
  ReTorqueTime: null,
  InitialTorqueTime_Original: null,
  InitialTorqueTime: null,
  plyrating: null,
  stockcode: 'null',
  strecord: null,
  otc_ref: 'null',
  CreateFollowupWork: 'null',
  LoadSpeedIndex: null,
  SpeedRating: null,
  isObsolete: 'null',
  ExtensionTypeId: null,
  WmsFitCop: null,
  dotCode: null,
  DamageSize: null,
  DamageReason: null,
  TyreCondition: null,
  TyreServiceable: null,
  OriginalWheelPosition: null,
  PressureAfter: null,
  workPriority: null,
  RepairTypeId: null,
  followUpWorkOption: null,
  ThirdPartyCasingBarcode: null,
}

// The work is expected by wheel position and then by id: items 6 and 7 at A1 come before item 5 at
// B1, and the copies are numbered 1 to 3 in that order. Item 7 still names its parent as 6, the
// local id, and not as 1, the id of the parent's copy.
test('a completed job is copied with its work and what photos the server lacks, each value of the kind that the upload reads', async () => {
  await workedJob()
  // Fixes the time that goes into `addedtoqueuedate` at 5000. Only `Date` is faked, so timers that
  // the database or its promises may wait for go on running.
  vi.useFakeTimers({ now: 5000, toFake: ['Date'] })
  await AddJobToUploadQueue('845001', true)
  vi.useRealTimers()
  // `toEqual` tells 42 from '42', so the kinds count as much as the values: `starteddate` must be
  // a number, `signaturestimestamp` a text. Missing values show their marks, such as 'NULL' for
  // `parentjobid` and '-1' for `locationid`. Columns that are not copied, such as `longitude`,
  // stay null, and `VersionNumOnPause` is null because the job is complete.
  expect(await copies()).toEqual({
    items: [['complete', '845001', '', 1, 'false']],
    jobs: [
      {
        id: 1,
        addedtoqueuedate: 5000,
        userid: null,
        jobid: '845001',
        companyjobid: 7001,
        status: 11,
        starteddate: 1_790_000_000_000,
        axleconfigchanged: 'false',
        fittername: 'Una O%27Dell',
        fittersignatureimage: 'data:fitter',
        drivername: 'Bo%27sun',
        drivertelephone: null,
        driversignatureimage: 'data:driver',
        drivernotavailable: 'false',
        authbyrole: null,
        goodscertified: 'true',
        signaturestimestamp: '1790000500000',
        mileage: 120450,
        mileagenotavailable: 'false',
        torquetarget: 600,
        torquetagnumber: '',
        torquewrenchnumber: '',
        wheelremoved: 'true',
        dayrate: 'true',
        nightrate: 'false',
        sitecharge: 'false',
        adminfee: 'false',
        fitternotes: 'gate %22B%22',
        ordernumber: '',
        thirdpartyref: '',
        device_platform: null,
        device_model: null,
        device_UUID: null,
        probeid: null,
        osvaxleconfig: '2S;2D;',
        location: 'Yard 2',
        longitude: null,
        latitude: null,
        lastmodifieddate: 1_790_000_600_000,
        completeddate: 1_790_000_400_000,
        totalminutesworked: 42,
        parentjobid: 'NULL',
        locationid: '-1',
        quickinspectcomplete: 'false',
        fullinspectcomplete: 'false',
        isFleetAuditParent: 'false',
        vehicleid: '3001',
        hasVehicleChanged: 'false',
        rates_LabourCharge: 'false',
        vehicleTypeId: null,
        additionalEmailDestination: null,
        transactionCount: null,
        jobType: 2,
        sitecondition: null,
        VersionNumOnPause: null,
      },
    ],
    work: [
      {
        id: 1,
        addedtoqueuedate: 5000,
        workitemid: 6,
        jobid: '845001',
        jobqueueid: 1,
        apiid: 9001,
        apiparentworkitemid: 0,
        workitemtypeid: 1,
        isparent: 'true',
        parentworkitemid: -1,
        wheelposition: 'A1',
        swapfromposition: 'B2',
        tyreremovalreason: 14,
        additionaltyreremovalreasons: '3^14',
        othertyreremovalreason: 'kerb',
        unknownremovalreason: null,
        tyrebrandid: 21,
        tyresizeid: 22,
        tyrepatternid: 23,
        treaddepthouter: 14.5,
        treaddepthmiddle: 14,
        treaddepthinner: 13.5,
        pressure: 120,
        barcode: '000123',
        casingbarcode: '77',
        casingdestinationid: 2,
        isnew: 'true',
        isremould: 'false',
        hasbeenregrooved: 'true',
        hasrfid: 'true',
        quantity: 2,
        torque: 600,
        torquetag: 'T1',
        torquewrenchnumber: '0042',
        wheelremoved: 'true',
        wheelremovedreason: null,
        comments: 'it%27s new',
        cost: -1,
        serialnumber: 'S1',
        tabletinitiated: 'false',
        completeddate: '1790000300000',
        notyreremoved: 'true',
        followupworkrequired: 'true',
        TreadDepth_RegroovedTo: 3.5,
        ReTorqueTime_Original: '2026-09-21T10:00:00Z',
        ReTorqueTime: '2026-09-21T10:30:00Z',
        InitialTorqueTime_Original: 'i1',
        InitialTorqueTime: 'i2',
        plyrating: 16,
        stockcode: 'SC',
        strecord: 31,
        otc_ref: '55',
        CreateFollowupWork: 'true',
        LoadSpeedIndex: '152',
        SpeedRating: 'M',
        isObsolete: 'false',
        ExtensionTypeId: null,
        WmsFitCop: null,
        dotCode: '2319',
        DamageSize: 12,
        DamageReason: 1,
        TyreCondition: 2,
        TyreServiceable: 'true',
        OriginalWheelPosition: 'A1',
        PressureAfter: 125,
        workPriority: 3,
        RepairTypeId: 4,
        followUpWorkOption: 5,
        ThirdPartyCasingBarcode: '0099',
      },
      { ...blank, id: 2, workitemid: 7, wheelposition: 'A1', workitemtypeid: 2, parentworkitemid: 6 },
      { ...blank, id: 3, workitemid: 5, wheelposition: 'B1' },
    ],
    photos: [
      {
        id: 1,
        addedtoqueuedate: 5000,
        jobqueueid: 1,
        jobid: '845001',
        localid: 31,
        apiid: null,
        type: 'Mileage',
        position: '',
        time: '1790000200000',
        image: 'data:mileage',
        comment: 'Mileage',
      },
      {
        id: 2,
        addedtoqueuedate: 5000,
        jobqueueid: 1,
        jobid: '845001',
        localid: 32,
        apiid: null,
        type: '',
        position: 'A1',
        time: 'null',
        image: 'null',
        comment: null,
      },
    ],
  })
})

test('a pause carries the version that it was made with, and photos where they are wanted', async () => {
  await workedJob()
  // A job with almost nothing in it, to show what the copy makes of an empty mileage and a missing
  // vehicle.
  await rows(`insert into jobs (id, mileage, vehicleid, locationid) values ('845002', '', null, '12')`)
  await AddJobToUploadQueue('845001', false)
  sendPhotosOnPause(false)
  await AddJobToUploadQueue('845002', false)
  // The setting outlasts the call, so photos are turned on again for whatever pauses a job next.
  sendPhotosOnPause(true)
  // `itemid` is the id of the job's copy, which ties the waiting item to its snapshot.
  expect(await rows('select type, itemid from uploadqueue')).toEqual([
    ['pause', 1],
    ['pause', 2],
  ])
  // The empty mileage becomes 0 and the missing vehicle 'NULL', while location '12' is kept. The
  // second job has no version, so it gets the text 'null', unlike a completed job, which has a
  // real null.
  expect(await rows('select VersionNumOnPause, mileage, vehicleid, locationid from queue_jobs')).toEqual([
    ['3.1', 120450, '3001', '-1'],
    ['null', 0, 'NULL', '12'],
  ])
  // Both photos belong to the first pause, which was made before the setting was touched. The
  // second copy has none and so forms no group.
  expect(await rows('select jobqueueid, count(*) from queue_photos group by 1')).toEqual([[1, 2]])
})

// Each case lets a different insert fail. The code and the description in the log tell which step
// it was.
test.each([
  ['queue_jobs', 202, 'Failed to create job snapshot'],
  ['queue_workitems', 201, 'Failed to create work items snapshot'],
  ['queue_photos', 201, 'Failed to create a snapshot of job photos'],
  ['uploadqueue', 201, 'Failed to create a new upload queue item'],
])('where %s takes no row, nothing is queued and the caller knows', async (table, code, description) => {
  await workedJob()
  // The trigger fires after the row is in. In SQLite, `abort` undoes just the statement that it
  // stops, so rows that earlier statements put into other tables vanish only if one transaction
  // spans them all.
  await rows(`create trigger refuse after insert on ${table} begin select raise(abort, 'no'); end`)
  await expect(AddJobToUploadQueue('845001', true)).rejects.toThrow(Reported)
  expect(await copies()).toEqual(nothing)
  // Exactly one error is expected, so a failure must not be logged again on its way up to the
  // caller.
  expect(
    await rows(`select errorcode, description from log where iserror = 'true' and file = 'backgroundupload'`),
  ).toEqual([[code, description]])
  // Only the failure of the photos is shown to the user. A prompt without a text would appear as
  // false in this list and fail the comparison.
  expect(prompts.map(prompt => 'text' in prompt && prompt.text)).toEqual(
    table === 'queue_photos' ? ['Failed to load photos'] : [],
  )
})

// A select that finds no job is no error in SQL: the insert would just add nothing. The missing
// row therefore has to be noticed and turned into a failure, or work could be queued without its
// job.
test('a job that the device does not hold is not queued', async () => {
  await expect(AddJobToUploadQueue('9', true)).rejects.toThrow('Failed to generate SQL query')
  expect(await copies()).toEqual(nothing)
})

test('a snapshot is deleted whole or not at all, and no other with it', async () => {
  await workedJob()
  // Queues the same job twice, as copy 1 for the pause and copy 2 for the completion. Both carry
  // the same job id, so a deletion that went by that id alone would take the second copy too.
  await AddJobToUploadQueue('845001', false)
  await AddJobToUploadQueue('845001', true)
  const before = await copies()
  // Refuses only the deletion of the job's own row. Work and photos could be deleted without
  // trouble, so finding them unchanged shows that they share the fate of the job.
  await rows(`create trigger refuse before delete on queue_jobs begin select raise(abort, 'no'); end`)
  await expect(DeleteJobDetailsFromUploadQueue(1, '845001')).rejects.toThrow(
    'Failed to delete job snapshot from upload queue',
  )
  expect(await copies()).toEqual(before)
  await rows('drop trigger refuse')
  await DeleteJobDetailsFromUploadQueue(1, '845001')
  const { jobs, work, photos } = await copies()
  // Copy 2 keeps its job, its three work items and its two photos, and nothing of copy 1 is left.
  expect([
    jobs.map(({ id }) => id),
    work.map(({ jobqueueid }) => jobqueueid),
    photos.map(({ jobqueueid }) => jobqueueid),
  ]).toEqual([[2], [2, 2, 2], [2, 2]])
})
