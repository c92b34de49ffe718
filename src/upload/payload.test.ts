/*
 * Checks the form in which a completed or paused job is sent, down to the order of its fields and
 * the spelling of missing values. `workedJob` supplies the job, `AddJobToUploadQueue` copies it
 * into the queue tables, and `UploadQueuedJob` builds the form from that copy and posts it. Most
 * tests look at the request that the test server received; those about comments and photos call
 * `ReadJobDetailsFromQueue` directly. Changes to the job itself therefore belong before queuing,
 * and changes to the copy after it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { workedJob } from '~test/workedJob'
import { transaction } from '@/database/connection'
import { device, session } from '@/device/stores'
import { ReadJobDetailsFromQueue } from './payloadReading'
import { UploadQueuedJob } from './push'
import { AddJobToUploadQueue } from './snapshots'

const path = '/TabletAPI/CompleteOrPauseJob'

beforeEach(async () => {
  useBackOffice()
  await control('answers', { path, body: '{}' })
  await workedJob()
  // Stored texts can be percent-encoded: reason 5 has to come out as D'usure. Reason 14 is the one
  // whose meaning is given by a free text.
  await rows(
    `insert into cache_tyreremovalreasons (id, description) values (3, 'Worn'), (5, 'D%27usure'), (14, 'Other')`,
  )
  await rows(`insert into cache_repairtypes values (4, 'Vulcanised')`)
  await rows(`insert into cache_damagereasons values (1, 'Kerb')`)
  await rows(`insert into cache_workpriority values (3, 'High')`)
  await rows(`insert into cache_followupworkoptions values (5, 'Refit')`)
})

const queue = (isComplete: boolean) => transaction(tx => AddJobToUploadQueue('845001', isComplete, tx))

async function pushed(isComplete: boolean) {
  await queue(isComplete)
  // The item is written by hand instead of being read from the queue. Its `itemid` 1 relies on the
  // copy made just before being the first one in the database.
  await UploadQueuedJob({ id: 1, jobid: '845001', vehicleid: '', itemid: 1, waited: 0 }, isComplete)
  const call = (await asked()).find(call => call.path === path)
  return call!.body as Record<string, string | string[]>
}

test('a completed job goes as one form, in the order and the words of the server', async () => {
  // These two come back in the form as `fitterId` and `tabletVersionNumberAtCompletion`.
  device.set('userid', '12')
  device.set('app_version', '3.5')
  const { 'workItemList[]': work, 'photos[]': photos, ...form } = await pushed(true)
  // Entries are compared as lists because comparing the objects would ignore the order of the
  // fields. Values are text, so a missing one is the word `null`.
  expect(Object.entries(form)).toEqual(
    Object.entries({
      jobId: '845001',
      distanceCovered: '120450',
      mileageNotAvailable: 'false',
      torqueTarget: '600',
      torqueTagNumber: '',
      torqueWrenchNumber: '',
      wheelRemoved: 'true',
      completed: 'true',
      fitterId: '12',
      lastModifiedDate: '2026-09-21T14:23:20.000Z',
      startedDate: '2026-09-21T14:13:20.000Z',
      driverName: `Bo'sun`,
      driverTelephone: '',
      sigDriver_Name: `Bo'sun`,
      sigFitter_Name: `Una O'Dell`,
      sigImage_Driver: 'data:driver',
      sigImage_Fitter: 'data:fitter',
      signature_DriverNotAvailable: 'false',
      signature_CustomerRole: '',
      goodsCertified: 'true',
      signature_Timestamp: '2026-09-21T14:21:40.000Z',
      completedDate: '2026-09-21T14:20:00.000Z',
      totalMinutesWorked: '42',
      rates_AdminFee: 'false',
      rates_SiteCharge: 'false',
      rates_DayRate: 'true',
      rates_NightRate: 'false',
      fittersNotes: 'gate "B"',
      thirdPartyReference: '',
      orderNumber: '',
      location: 'Yard 2',
      FullInspectionCompleted: 'false',
      QuickInspectionCompleted: 'false',
      InspectionLocationId: '-1',
      isFleetAuditParent: 'false',
      vehicleId: '3001',
      rates_LabourCharge: 'false',
      additionalEmailDestination: 'null',
      osvaxleconfig: '2S;2D;',
      tabletVersionNumberWhenPaused: 'null',
      tabletVersionNumberAtCompletion: '3.5',
    }),
  )
  // Photos are numbered from 1 in the form, while `tabletPhotoId` keeps the id of the row on the
  // device. A missing image is the text "null", but a missing comment is a real null.
  expect(photos).toEqual([
    '{"id":1,"image":"data:mileage","type":"Mileage","wheelPosition":"","comments":"Mileage","tabletPhotoId":31}',
    '{"id":2,"image":"null","type":"","wheelPosition":"A1","comments":null,"tabletPhotoId":32}',
  ])
  expect(work).toHaveLength(3)
  // Comparing the text also fixes the order of the keys and the difference between numbers and
  // strings, such as JobId 845001 against Barcode '000123', whose zeros must survive. Times have
  // two shapes here: CompletedDate is a plain number of milliseconds, the torque times are wrapped
  // in `/Date(…)/`. The two retorque times differ by 1,800,000 ms, which is 30 minutes, so mixing
  // them up would show.
  expect(work![0]).toBe(
    JSON.stringify({
      WorkItemId: 9001,
      ParentWorkItemId: 0,
      Tablet_WorkItemId: 6,
      Tablet_ParentWorkItemId: -1,
      Tablet_CreatedOnTablet: false,
      Barcode: '000123',
      CasingBarcode: '77',
      CasingDestinationId: 2,
      Comments: `Vulcanised. Reason: Kerb. Damage Size: 12mm| it's new\nTyre removal reasons: Worn, kerb |Follow Up Work Priority: High |Follow Up Work: Refit`,
      EANNumber: '',
      HasBeenRegrooved: true,
      HasRfid: true,
      IsNew: true,
      IsRemould: false,
      JobId: 845001,
      IsParent: true,
      Pressure: 120,
      Quantity: 2,
      SerialNumber: 'S1',
      SwapFromPosition: 'B2',
      TorquedTo: 600,
      TorqueTags: 'T1',
      TorqueWrenchNumber: '0042',
      TreadDepth_Inner: 13.5,
      TreadDepth_Middle: 14,
      TreadDepth_Outer: 14.5,
      TyreBrandId: 21,
      TyrePatternId: 23,
      TyreSizeId: 22,
      TyreRemovalReason: 'Other',
      WheelPosition: 'A1',
      WorkItemTypeId: 1,
      WheelRemoved: true,
      FollowUpWorkRequired: true,
      NoTyreRemoved: true,
      CompletedDate: 1_790_000_300_000,
      TreadDepth_RegroovedTo: 3.5,
      ReTorqueTime_Original: '/Date(1789984800000)/',
      InitialTorqueTime_Original: '/Date(0)/',
      ReTorqueTime: '/Date(1789986600000)/',
      InitialTorqueTime: '/Date(0)/',
      PlyRating: 16,
      StockCode: 'SC',
      StRecord: 31,
      OtcReference: '55',
      LoadSpeedIndex: '152',
      CreateFollowUpWork: true,
      SpeedRating: 'M',
      IsObsolete: false,
      DotCode: '2319',
      DamageSize: 12,
      DamageReasonId: 1,
      IsServiceable: true,
      WorkPriorityId: 3,
      PressureAfter: 125,
      OriginalWheelPosition: 'A1',
      TyreConditionId: 2,
      ThirdPartyCasingBarcode: '0099',
    }),
  )
  // Missing values have no common form: ids, torque and quantity become -1, pressure 0, texts an
  // empty string and others null.
  expect(JSON.parse(work![2]!)).toMatchObject({
    WorkItemId: -1,
    ParentWorkItemId: -1,
    Pressure: 0,
    TorquedTo: -1,
    Quantity: -1,
    TreadDepth_RegroovedTo: null,
    TyreRemovalReason: '',
    Comments: '',
    StockCode: null,
    OtcReference: null,
    IsObsolete: null,
    IsServiceable: null,
    DotCode: null,
    ThirdPartyCasingBarcode: null,
    WheelRemoved: false,
  })
})

test('a paused job tells its version, its notes of the site, and signatures only once there are any', async () => {
  // Without a signature time the copy counts as unsigned. The site condition is stored encoded and
  // has to be decoded before it is put in front of the fitter's notes.
  await rows(
    `update jobs set signaturestimestamp = null, sitecondition = 'Wet %22floor%22', companyjobid = null, starteddate = null`,
  )
  const form = await pushed(false)
  expect(form).toMatchObject({
    completed: 'false',
    startedDate: 'null',
    fittersNotes: 'Site Condition: Wet "floor"| gate "B"',
    tabletVersionNumberWhenPaused: '3.1',
    tabletVersionNumberAtCompletion: 'null',
  })
  // No field of the signature block may be there at all, not even with the value `null`.
  expect(Object.keys(form).filter(name => /^(sig|driver|goods|completedDate|total)/.test(name))).toEqual([])
  // The removal reason is 14 here too, but only a completed job gets the reasons, repair and
  // follow-up work written into its comments.
  expect(JSON.parse(form['workItemList[]']![0]!)).toMatchObject({ Comments: "it's new", TyreRemovalReason: 'Other' })

  // A completed full inspection brings the signature block back although no signature time is
  // known. Missing times inside the block become the start of 1970, unlike `startedDate`, which is
  // sent as `null`.
  await rows(`update queue_jobs set fullinspectcomplete = 'true', completeddate = null`)
  await UploadQueuedJob({ id: 1, jobid: '845001', vehicleid: '', itemid: 1, waited: 0 }, false)
  expect((await asked()).find(call => call.path === path)!.body).toMatchObject({
    sigFitter_Name: `Una O'Dell`,
    signature_Timestamp: '1970-01-01T00:00:00.000Z',
    completedDate: '1970-01-01T00:00:00.000Z',
  })
})

// The words appear only if the main reason is 14; with 3 the comment stays as it was. The list is
// separated by `^`, and 14 in it stands for the free text: `3^5^14` gives "Worn, D'usure, kerb",
// whereas `14^3` gives "Worn kerb" without a comma. An empty list changes "reasons" to "reason",
// and the text `null` counts as empty.
test.each([
  [14, '3^5^14', 'kerb', "\nTyre removal reasons: Worn, D'usure, kerb"],
  [14, '14^3', 'kerb', '\nTyre removal reasons: Worn kerb'],
  [14, '3^5', '', "\nTyre removal reasons: Worn, D'usure"],
  [14, '', 'kerb', '\nTyre removal reason: kerb'],
  [14, 'null', 'null', '\nTyre removal reason: '],
  [3, '3^5', 'kerb', ''],
])('the reasons %i, "%s" and "%s" in words', async (reason, several, other, words) => {
  await queue(true)
  // The copy is changed, not the job, as it is already queued. Repair, damage, priority and
  // follow-up are cleared so that nothing but the removal reasons can follow "Ok".
  await rows(
    `update queue_workitems set tyreremovalreason = ?, additionaltyreremovalreasons = ?, othertyreremovalreason = ?, comments = 'Ok',
    DamageSize = null, DamageReason = null, RepairTypeId = null, workPriority = null, followUpWorkOption = null where workitemid = 6`,
    reason,
    several,
    other,
  )
  expect((await ReadJobDetailsFromQueue(1, true))!.workItems[0]!.Comments).toBe(`Ok${words}`)
})

test('the log knows what was sent, without secrets and pictures', async () => {
  await pushed(true)
  // Until the entry is written, taking apart the empty result throws, and `waitFor` tries again.
  await vi.waitFor(async () => {
    const [[told]] = (await rows(
      `select details from log where description = 'Pushing job 845001 to Korvel (Complete)'`,
    )) as [[string]]
    expect(told).toContain('fittersNotes')
    // `data:` begins the pictures and signatures of the test job, and `tabletVersion` covers both
    // version fields. The axle configuration and the versions are part of the form but are left
    // out of the log.
    for (const secret of [session.get('sessiontoken')!, 'data:', 'osvaxleconfig', 'tabletVersion'])
      expect(told).not.toContain(secret)
  })
})

test('photos that an earlier snapshot has brought to the server are left out, unless they were taken again', async () => {
  await queue(true)
  // Marked after queuing, so the photos are still in the copy and are left out when it is read.
  await rows(`update photos set synced = 'true'`)
  expect((await ReadJobDetailsFromQueue(1, true))!.photos).toEqual([])
  // The photo is still marked as synced, but its time no longer matches the copy, which makes it a
  // new picture under the old id. Photo 32 stays out.
  await rows(`update photos set time = 5 where id = 31`)
  expect((await ReadJobDetailsFromQueue(1, true))!.photos).toMatchObject([{ tabletPhotoId: 31 }])
})

test('a form that can not be made is not sent', async () => {
  await queue(true)
  // Fails for the user id alone, as a browser does when it denies access to storage. Other keys
  // are still read, so the error arises while the form is being made.
  const read = vi.spyOn(device, 'get').mockImplementation(key => {
    if (key === 'userid') throw new DOMException('No access', 'SecurityError')
    return localStorage.getItem(key)
  })
  // The caller gets the message about the form, not the "No access" of the storage.
  await expect(UploadQueuedJob({ id: 1, jobid: '845001', vehicleid: '', itemid: 1, waited: 0 }, true)).rejects.toThrow(
    'Failed to prepare form data object',
  )
  read.mockRestore()
  expect((await asked()).some(call => call.path === path)).toBe(false)
})
