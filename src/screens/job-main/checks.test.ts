/*
 * Runs the completion checks against a real test database, starting from a job that passes them
 * all. Before each test the fixture stores a vehicle with the wheels A1 and A2, a fitted tyre at
 * A1 and a full inspection at A2. A test then damages one thing with a short SQL statement and
 * looks at the refusal, or at null where the job may still be completed. The stock check is called
 * by itself, since firstRefusal does not include it.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { setVehicle } from '~test/fitter'
import { session } from '@/device/stores'
import {
  AllRequiredDataEntered,
  firstRefusal,
  ValidateFittedStock,
  ValidateRetorqueTimestamps,
  ValidateTyreReport,
} from './checks'

/**
 * Everything is switched on, so that no check passes merely because its setting is off.
 */
const settings = {
  AdditionalPhotosEnabled: true,
  AdditionalPhotosMandatory: true,
  EnableVehicleTypes: true,
  RetorqueValidation: true,
  TyreReportEnabled: true,
}
/**
 * The photo counts as taken on this visit, so the fixture needs no row in photos.
 */
const checked = { jobId: '7', settings, hasRegistrationPhoto: true }

/** Complete: a fitted tyre at one wheel, an inspection at the other. */
beforeEach(async () => {
  // The work items below have to cover exactly these wheels, or the complete job would already be
  // refused.
  setVehicle({ vehicleId: '900', fleetId: 1, wheelPositions: ['A1', 'A2'] })
  session.set('currentVehicleType', JSON.stringify({ vehicleTypeId: 3, vehicleTypeName: 'Truck' }))
  await rows(`insert into jobs (id, jobtypeid, mileage, signaturestimestamp, fittersignatureimage, TyreReportMandatory)
    values ('7', 2, '45000', 1000, 'data:', 'true')`)
  await rows(`insert into cache_workitemtypes (id, classificationid) values (1, 1), (2, 1), (3, 1), (27, 1)`)
  // In this table 0 makes a field mandatory and 1 leaves it optional, so Barcode is the one named
  // here that may be missing.
  await rows(`insert into cache_vehicletypes (vehicleTypeId, Size, Brand, NewOrRemould, SerialNumber, TreadDepthOuter, Pressure, Barcode)
    values (3, 0, 0, 0, 0, 0, 0, 1)`)
  // The brand -1 counts as given, since just null is missing there. The inspection at A2 has no
  // tyre data, and the field check has to skip it.
  await rows(`insert into workitems (id, jobid, isparent, workitemtypeid, wheelposition, completeddate, tyresizeid, tyrebrandid, isnew, isremould,
      serialnumber, treaddepthouter, treaddepthmiddle, treaddepthinner, pressure)
    values (1, '7', 'true', 1, 'A1', 1000, 5, -1, 'true', 'false', 'S1', 14, 14, 13, 120), (2, '7', 'true', 3, 'A2', 1000, null, null, null, null, null, null, null, null, null)`)
})

const unsigned = 'update jobs set signaturestimestamp = null'
const noImage = `update jobs set fittersignatureimage = ''`
const noMileage = 'update jobs set mileage = 0'
const unfinished = 'update workitems set completeddate = 0 where id = 2'
const noWork = 'delete from workitems'
/**
 * This is no wheel of the vehicle, so the item counts as unassigned.
 */
const lost = `update workitems set wheelposition = 'UNASSIGNED' where id = 2`

// Which tests apply, by what is missing.
test.each([
  ['all work at a wheel', lost, { text: 'warning_oncomplete_notallassigned' }, [1, 1, 1, 1]],
  ['the registration photo', 'select 1', { missing: 'registration' }, [1, 0, 0, 0]],
  ['some work', noWork, { text: 'warning_oncomplete_noworkitems' }, [1, 0, 1, 0]],
  ['the end of all work', unfinished, { text: 'warning_oncomplete_notallcomplete' }, [1, 0, 1, 0]],
  ['the mileage', noMileage, { missing: 'mileage' }, [1, 1, 0, 0]],
  ['the time of the signatures', unsigned, { text: 'warning_oncomplete_nosignatures' }, [1, 1, 0, 0]],
  ['the signature', noImage, { text: 'warning_oncomplete_nosignatures' }, [1, 0, 0, 0]],
])('without %s', async (told, fault, refusal, asked) => {
  // The fault stays in place for all four kinds of job below. Their order is that of the last
  // column: type 2, type 2 with labour, type 5, type 5 with labour. For the mileage, 1, 1, 0, 0
  // means that both jobs of type 2 are refused and both inspections pass.
  await rows(fault)
  // The row for the photo changes nothing in the database; its fault is this flag.
  const hasRegistrationPhoto = told !== 'the registration photo'
  const found = []
  for (const [type, labour] of [
    [2, 'false'],
    [2, 'true'],
    [5, 'false'],
    [5, 'true'],
  ] as const) {
    await rows('update jobs set jobtypeid = ?, rates_LabourCharge = ?', type, labour)
    found.push(await AllRequiredDataEntered({ ...checked, hasRegistrationPhoto }))
  }
  expect(found).toEqual(asked.map(applies => (applies ? refusal : null)))
})

test('a mileage that could not be read, and one that came as -1, are enough; so is a stored photo', async () => {
  // The mark that the mileage is not available makes up for the missing number.
  await rows(`update jobs set mileage = '', mileagenotavailable = 'true'`)
  // With the flag false in the next call, this stored image is what satisfies the photo check.
  await rows(`insert into photos (jobid, type, image) values ('7', 'VehicleReg', 'data:')`)
  expect(await AllRequiredDataEntered({ ...checked, hasRegistrationPhoto: false })).toBeNull()
  // The mark is gone again, so -1 has to pass as a number of its own: it is neither empty nor 0.
  await rows(`update jobs set mileage = -1, mileagenotavailable = 'false'`)
  expect(await AllRequiredDataEntered(checked)).toBeNull()
})

test('30 minutes have to pass since the last wheel was torqued again', async () => {
  const now = Date.parse('2026-12-20T12:00:00Z')
  // Faking the date alone leaves real timers running for the awaited database calls.
  vi.useFakeTimers({ now, toFake: ['Date'] })
  const at = (secondsAgo: number) => new Date(now - secondsAgo * 1000).toISOString()
  // A1 was torqued 40 minutes ago and A2 29 minutes and 59 seconds ago, so A2 is the wheel that is
  // refused.
  await rows('update workitems set ReTorqueTime = iif(id = 1, ?, ?)', at(2400), at(1799))
  expect(await ValidateRetorqueTimestamps(checked)).toEqual({
    alert: 'Unable to complete job. 30 Minutes must pass due to the 30 Min Re-torque set against position A2',
  })
  // One second later A2 stands at 1800 seconds, and exactly 30 minutes are enough.
  vi.setSystemTime(now + 1000)
  expect(await ValidateRetorqueTimestamps(checked)).toBeNull()
  vi.useRealTimers()
})

test.each([
  ['Size', 'tyresizeid = 0', ['Size Missing']],
  ['Brand, not given at all', 'tyrebrandid = null', ['Brand Missing']],
  ['New or remould', `isnew = 'false'`, ['New or Remould Not Selected']],
  [
    'Serial number and depth',
    `serialnumber = 'NULL', treaddepthouter = null`,
    ['Serial Number Missing', 'Tread Depth Outer Missing'],
  ],
  ['Pressure', 'pressure = 0', ['Pressure Missing']],
  ['Pressure of a tyre that was removed', 'pressure = 0, workitemtypeid = 2', null],
  ['Barcode, which may be left out', 'barcode = null', null],
])('the vehicle type asks for: %s', async (_, change, fields) => {
  await rows(`update workitems set ${change} where id = 1`)
  // The tyre report is switched off, so that a null tells about the vehicle type's fields and not
  // about the check after them.
  const refusal = await firstRefusal({ ...checked, settings: { ...settings, TyreReportEnabled: false } })
  // Where the row expects null, fields is null and so is the whole expectation. A2 is not listed
  // although its tyre data is null, because inspections are skipped.
  expect(refusal).toEqual(fields && { missingFields: [{ wheelPosition: 'A1', fields }] })
})

test('a tyre report is asked for at each wheel; one with all depths will do', async () => {
  expect(await ValidateTyreReport(checked)).toBeNull()
  // Now no item has all three depths, and work at both wheels is not enough.
  await rows('update workitems set treaddepthinner = null')
  expect(await ValidateTyreReport(checked)).toHaveProperty('alert')
  // Type 27 is the quick inspection, which counts as a report without any depths.
  await rows('update workitems set workitemtypeid = 27 where id = 2')
  expect(await ValidateTyreReport(checked)).toBeNull()
  // The quick inspection at A2 is still there, but A1 has no work left: one row for two wheels.
  await rows('delete from workitems where id = 1')
  expect(await ValidateTyreReport(checked)).toHaveProperty('alert')
})

test('each fitted tyre needs its stock or a casing', async () => {
  // Type 4 counts as fitting at A2, where WmsFitCop is 'true', but not at B2, where it is 'false'.
  await rows(
    `insert into workitems (jobid, workitemtypeid, wheelposition, WmsFitCop) values ('7', 4, 'A2', 'true'), ('7', 1, 'B1', null), ('7', 4, 'B2', 'false')`,
  )
  // A1 is matched. The two rows for A2 don't help: one belongs to job 8, the other has the stock
  // type W.
  await rows(
    `insert into cache_vehiclestock (jobId, stockType, wheelPosition) values ('7', 'T', 'A1'), ('8', 'T', 'A2'), ('7', 'W', 'A2')`,
  )
  // The casing covers B1, which leaves A2 as the only wheel in the alert.
  await rows(`insert into cache_casings (itemId, jobId, wheelPosition) values (1, '7', 'B1')`)
  expect(await ValidateFittedStock('7')).toEqual({
    alert: 'A Tyre Stock Item Must be Allocated for wheel position(s) A2.',
  })
})

test.each([
  ['came with the job', `apiid = 5, needsStock = 'false'`, null],
  ['was fitted here, and sent', `apiid = 5, needsStock = 'true'`, 'A1'],
  ['was fitted here', `apiid = -1, needsStock = 'true'`, 'A1'],
])('a tyre that %s', async (_, state, refused) => {
  // No stock is stored, so the tyre at A1 is refused as soon as it is checked at all. An apiid
  // alone does not exempt it: with 5 it passes if needsStock is 'false' and is refused if it is
  // 'true'.
  await rows(`update workitems set ${state} where id = 1`)
  const alert = refused && `A Tyre Stock Item Must be Allocated for wheel position(s) ${refused}.`
  expect(await ValidateFittedStock('7')).toEqual(alert && { alert })
})

test.each(['cache_vehicletypes', 'workitems', 'jobs'])('nothing passes while %s can not be read', async table => {
  // Renaming the table makes its reads fail. The error has to come through, since a null would let
  // the job be completed.
  await rows(`alter table ${table} rename to away`)
  await expect(firstRefusal(checked)).rejects.toThrow()
})
