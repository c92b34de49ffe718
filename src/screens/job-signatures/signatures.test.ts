/*
 * Checks the sign-off of a job from loading the form to storing it, and the summary of work shown
 * with it. Each test starts from the job that workedJob sets up and changes the form or the rows
 * from there. Saving is judged by the rows in the database, since texts are encoded there and the
 * photos must follow the job or be undone with it. The check of the form is judged by its answer
 * together with the marks and lacks it leaves on the form.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { setVehicle } from '~test/fitter'
import { workedJob } from '~test/workedJob'
import { session } from '@/device/stores'
import { FieldsEntered, LoadSignatureData, readSummary, SaveSignatureData, type JobSignOff } from './signatures'

const jobId = '845001'
const withPhotos = {
  AdditionalPhotosEnabled: true,
  AdditionalPhotosMandatory: true,
  EnableAdditionalEmailDestinations: true,
}

beforeEach(workedJob)

/**
 * Gives the chosen columns of the job as a plain list of values, in the order in which they are
 * named.
 */
const job = async (columns: string) => (await rows(`select ${columns} from jobs where id = ?`, jobId))[0]
const photos = () =>
  rows(
    `select id, type, image, comment, synced, imageSource from photos where jobid = ? and type in ('VehicleAfter', 'DriverId', 'SignOut') order by id`,
    jobId,
  )

test('what was signed comes back with its quotes, and is stored without them', async () => {
  const form = await LoadSignatureData(jobId, {})
  expect(form).toMatchObject({
    fittersname: "Una O'Dell",
    driversname: `Bo'sun`,
    driversnumber: '',
    fitterssig: 'data:fitter',
    isAccepted: true,
    hasPhotos: false,
  })
  // The quotes are what matters here: they must be stored as %22 and %27, while the form holds
  // them as typed.
  Object.assign(form, {
    driversname: `"D"`,
    location: `Pat's`,
    isDriverUnavailable: true,
    authrole: 'Boss',
    isAccepted: false,
    additional_email: 'a@b',
  })
  // Fixes the date alone, so that the stored signature time can be compared exactly.
  vi.useFakeTimers({ now: 1_790_000_700_000, toFake: ['Date'] })
  await SaveSignatureData(jobId, form)
  vi.useRealTimers()
  expect(
    await job(
      'drivername, location, drivernotavailable, authbyrole, drivertelephone, goodscertified, additionalEmailDestination, signaturestimestamp, totalminutesworked',
    ),
  ).toEqual(['%22D%22', 'Pat%27s', 'true', 'Boss', '', 'false', 'a@b', 1_790_000_700_000, 42])
})

test('a new job has the name of who is signed in; one that can not be read does not open', async () => {
  session.set('username', 'Sam Hartley')
  // With no fitter's name in the row, the name in the session is used. An empty signature image
  // must come back as null, since only null counts as a missing signature.
  await rows(`update jobs set fittername = null, fittersignatureimage = '', drivername = null`)
  expect(await LoadSignatureData(jobId, {})).toMatchObject({
    fittersname: 'Sam Hartley',
    fitterssig: null,
    driversname: '',
  })
  // A job that is not there and a table that can't be read both reject, but only the latter gives
  // the text of the failed query.
  await expect(LoadSignatureData('1', {})).rejects.toThrow()
  await rows('drop table jobs')
  await expect(LoadSignatureData(jobId, {})).rejects.toThrow('Failed to read signature data')
})

test('only the photos of this visit are written; a retaken one keeps its row', async () => {
  await rows(
    `insert into photos (id, jobid, type, position, image, synced, imageSource) values
    (41, ?1, 'VehicleAfter', '', 'data:after', 'true', 'Camera'), (42, ?1, 'DriverId', '', 'data:id', 'true', 'Camera')`,
    jobId,
  )
  // Photos loaded here carry no source, which is how saving later tells them from the three added
  // below.
  const form = await LoadSignatureData(jobId, withPhotos)
  form.vehicleAfter.push({ image: 'data:new', source: 'Gallery' })
  form.driverId = { image: 'data:again', source: 'Camera' }
  form.signOut = { image: 'data:out', source: 'Camera' }

  // Refuses the photo that is written last. By then the location and the other photos have been
  // changed, so the old location and two rows prove that all of it was undone.
  await rows(
    `create trigger refuse before insert on photos when new.type = 'SignOut' begin select raise(abort, 'no'); end`,
  )
  await expect(SaveSignatureData(jobId, { ...form, location: 'Elsewhere' })).rejects.toThrow()
  expect([await job('location'), (await photos()).length]).toEqual([['Yard 2'], 2])
  await rows('drop trigger refuse')

  await SaveSignatureData(jobId, form)
  // Photo 41 keeps even its synced flag, as it was not written again. The retaken photo stays in
  // row 42 but is no longer marked as synced, and the new ones follow as 43 and 44.
  expect(await photos()).toEqual([
    [41, 'VehicleAfter', 'data:after', null, 'true', 'Camera'],
    [42, 'DriverId', 'data:again', 'Driver/Authoriser ID', 'false', 'Camera'],
    [43, 'VehicleAfter', 'data:new', 'Vehicle Image - Post Work', 'false', 'Gallery'],
    [44, 'SignOut', 'data:out', 'Finished at Site', 'false', 'Camera'],
  ])
})

const photo = { image: 'data:' }
// Each case changes a complete form and names what is then missing. A blank driver's name is
// missing, while a blank location passes because it is not trimmed. The absence flags stand in for
// the ID and sign-out photos, and with hasPhotos false no photo is asked for.
test.each<[string, Partial<JobSignOff>, string[]]>([
  ['nothing', {}, []],
  ['names of blanks', { fittersname: ' ', driversname: ' ', location: ' ' }, ['fittersname', 'driversname']],
  ['signatures', { fitterssig: null, driverssig: null }, ['fitterssig', 'driverssig']],
  ['an address', { additional_email: 'a.example' }, ['additional_email']],
  ['photos', { vehicleAfter: [], driverId: null, signOut: null }, ['vehicleafter', 'driverid', 'signout']],
  [
    'a photo of who is not there',
    { driverId: null, signOut: null, isDriverUnavailable: true, isSignOutUnavailable: true },
    [],
  ],
  ['photos of labour', { vehicleAfter: [], driverId: null, signOut: null, hasPhotos: false }, []],
])('asked for: %s', async (_, changes, missing) => {
  // The changes come last, so that they override both the loaded values and the photos filled in
  // here.
  const form = {
    ...(await LoadSignatureData(jobId, withPhotos)),
    vehicleAfter: [photo],
    driverId: photo,
    signOut: photo,
    ...changes,
  }
  // Missing texts stand in marks and missing signatures or photos in lacks, so both are joined to
  // compare with one list.
  expect([FieldsEntered(form, withPhotos), [...form.marks, ...form.lacks]]).toEqual([!missing.length, missing])
})

test('labour alone has no closing photos', async () => {
  await rows(`update jobs set rates_LabourCharge = 'true'`)
  expect((await LoadSignatureData(jobId, withPhotos)).hasPhotos).toBe(false)
})

test('the summary: by wheel of the vehicle, the work that belongs to no other, then the removed tyre', async () => {
  // The vehicle names B1 first, yet the rows for A1 are expected before it.
  setVehicle({ wheelPositions: ['B1', 'A1'] })
  await rows(`delete from workitems`)
  await rows(
    `insert into cache_workitemtypes values (1, 'Tyre Fit', 1), (2, 'Tyre Removal', 1), (9, 'Driver%27s check', 3), (10, 'Valve', 2), (26, 'Repair', 1)`,
  )
  await rows(`insert into cache_tyresizedata (id, size) values (7, '295/80R22.5')`)
  // Item 3 is the tyre fit at A1, and items 2, 4, 5 and 6 hang under it. The check and the valve
  // become its service and goods, the removal gets a row of its own, and the repair appears in
  // neither column. Item 7 is at no wheel and drops out. Brand 99 is not in the cache, so its text
  // is empty.
  await rows(
    `insert into workitems (id, jobid, wheelposition, workitemtypeid, parentworkitemid, tyresizeid, tyrebrandid) values
    (1, ?1, 'B1', 2, null, 7, 99), (2, ?1, 'A1', 26, 3, null, null), (3, ?1, 'A1', 1, null, 7, null), (4, ?1, 'A1', 9, 3, null, null),
    (5, ?1, 'A1', 10, 3, null, null), (6, ?1, 'A1', 2, 3, null, null), (7, ?1, 'UNASSIGNED', 1, null, null, null)`,
    jobId,
  )
  expect(
    (await readSummary(jobId)).map(({ wheelPosition, type, size, brand, services, goods }) => [
      wheelPosition,
      type,
      size,
      brand,
      services,
      goods,
    ]),
  ).toEqual([
    ['A1', 'Tyre Fit', '295/80R22.5', '', `Driver's check`, 'Valve'],
    ['A1', 'Remove', '', '', '', ''],
    ['B1', 'Remove', '295/80R22.5', '', '', ''],
  ])
})
