/*
 * Runs the photos of a wheel against a database and checks the rules that demand them. Plain
 * photos are held in an object until a save, whereas typed photos are stored as soon as they are
 * taken; the tests compare that object with the rows after each step. Failures are provoked by a
 * trigger that rejects inserts or deletions. The expected ids start at 1 and whole tables are
 * compared, so each test relies on beginning with empty tables.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { findMissingPhotos, findMissingRepairPhotos, photoKinds, type PhotoForm, type PhotoKind } from './photoKinds'
import {
  CancelAdditionalPhotos,
  deletePlainPhoto,
  deleteTypedPhotos,
  loadPlainPhotos,
  PopulateAdditionalPhotos,
  savePlainPhotos,
  takePlainPhoto,
  takeTypedPhoto,
  updateForcedTorquePhoto,
} from './photos'

/**
 * The label goes into the stored comment, so its apostrophe would break a statement that pasted
 * the text in unescaped.
 */
const wheel = { jobId: '7', position: 'A1', label: `Position d'une roue` }
const settings = { AdditionalPhotosEnabled: true, AdditionalPhotosMandatory: true }
/**
 * A fit with rules in force but no field hidden, and with no tyre removed. The cases below spread
 * their differences over it, so a change here shifts all their expectations.
 */
const fit: PhotoForm = {
  settings,
  inspection: null,
  vehicleType: {},
  workType: 1,
  services: [],
  wheelRemoved: null,
  noTyreRemoved: true,
  torque: '',
  torqueTag: '',
}

/**
 * Rows come back as arrays in the order of the selected columns, and synced is text, not a
 * boolean.
 */
const stored = () => rows('select id, image, synced from photos order by id')
/**
 * The abort undoes the statement and makes its promise reject. The trigger has a fixed name, so
 * accept has to run before another event can be refused.
 */
const refuse = (event: string) =>
  rows(`create trigger refuse before ${event} on photos begin select raise(abort, 'no'); end`)
const accept = () => rows('drop trigger refuse')

test('a photo waits for the save; one that is there is replaced at once, and nothing is uploaded twice', async () => {
  const photos = await loadPlainPhotos(wheel)
  await takePlainPhoto(wheel, photos, 'one', 'Camera')
  await takePlainPhoto(wheel, photos, 'two', 'Camera')
  // Both photos exist only in the object so far. The second has taken the camera's place, so the
  // save writes a single row.
  expect(await stored()).toEqual([])
  await savePlainPhotos(wheel, photos)
  expect(await rows('select jobid, type, position, comment, imageSource from photos')).toEqual([
    ['7', null, 'A1', `${wheel.label}: A1`, 'Camera'],
  ])

  // Plays the part of a finished upload. If the next save wrote the untouched camera photo again,
  // its row would fall back to 'false'.
  await rows(`update photos set synced = 'true'`)
  const again = await loadPlainPhotos(wheel)
  await takePlainPhoto(wheel, again, 'from the gallery', 'Gallery')
  await savePlainPhotos(wheel, again)
  expect(await stored()).toEqual([
    [1, 'two', 'true'],
    [2, 'from the gallery', 'false'],
  ])
  // The camera's photo already has a row, so no save is needed: row 1 gets the new image, and
  // synced returns to 'false' so that it is uploaded again.
  await takePlainPhoto(wheel, again, 'three', 'Camera')
  expect(await stored()).toEqual([
    [1, 'three', 'false'],
    [2, 'from the gallery', 'false'],
  ])
})

test('a photo that could not be stored stays for the next save, and one that could not be deleted stays on the screen', async () => {
  const photos = await loadPlainPhotos(wheel)
  await takePlainPhoto(wheel, photos, 'one', 'Camera')
  await savePlainPhotos(wheel, photos)
  await refuse('insert')
  // The first photo is stored, so this replacement is written at once and meets the trigger. The
  // object keeps 'two' as unsaved, which is why the next save fails as well and the one after
  // accept succeeds.
  await expect(takePlainPhoto(wheel, photos, 'two', 'Camera')).rejects.toThrow()
  await expect(savePlainPhotos(wheel, photos)).rejects.toThrow()
  await accept()
  await savePlainPhotos(wheel, photos)
  expect(await stored()).toEqual([[1, 'two', 'false']])

  await refuse('delete')
  await expect(deletePlainPhoto(wheel, photos, 'Camera')).rejects.toThrow()
  // The object gives up its photo only after the row is gone, so a failed deletion leaves both in
  // place.
  expect(photos.Camera?.image).toBe('two')
  await accept()
  await deletePlainPhoto(wheel, photos, 'Camera')
  expect([photos.Camera, await stored()]).toEqual([null, []])
})

test('a photo that outlived the page neither doubles the one that was stored meanwhile nor replaces another', async () => {
  // Builds a new object for each call, because a save marks the photos in it as stored.
  const left = () => ({ Camera: { id: 1, image: 'one', isStored: false }, Gallery: null })
  // Occupies id 1, the id that the leftover photo also claims. Saving must give that photo a new
  // row instead of overwriting the mileage.
  await rows(
    `insert into photos (id, jobid, position, type, image, synced) values (1, '7', '', 'Mileage', 'mileage', 'true')`,
  )
  await savePlainPhotos(wheel, left())
  // The same image without an id: the save has to recognise the row it already has, so row 2 stays
  // the only copy.
  await savePlainPhotos(wheel, { ...left(), Camera: { id: null, image: 'one', isStored: false } })
  expect(await stored()).toEqual([
    [1, 'mileage', 'true'],
    [2, 'one', 'false'],
  ])
})

const images = (photos: Awaited<ReturnType<typeof PopulateAdditionalPhotos>>, kind: PhotoKind) =>
  photos.byKind[kind].map(({ image }) => image)

test('of some kinds all photos are shown and go together, of others the latest', async () => {
  const photos = await PopulateAdditionalPhotos(wheel, fit)
  // One kind that keeps several photos and one that shows only the latest.
  for (const kind of ['TreadBefore', 'Torque'] as const) {
    for (const image of ['one', 'two']) await takeTypedPhoto(wheel, photos, kind, image, 'Gallery', '450.0')
  }
  // Rows of the same wheel that belong to no kind in the table. They must neither show up among
  // the typed photos nor vanish with them.
  await rows(
    `insert into photos (jobid, position, type, image) values ('7', 'A1', 'QuickInspectImage', 'inspection'), ('7', 'A1', null, 'plain')`,
  )
  expect(await rows(`select comment, imageSource from photos where image = 'two'`)).toEqual([
    [`${wheel.label}: A1 - Tread Before`, 'Gallery'],
    [`${wheel.label}: A1 - Torque 450.0 Nm`, 'Gallery'],
  ])
  const again = await PopulateAdditionalPhotos(wheel, fit)
  // What taking the photos left in memory must equal what a reload reads, ids included.
  expect(again).toEqual(photos)
  expect([images(again, 'TreadBefore'), images(again, 'Torque')]).toEqual([['one', 'two'], ['two']])

  await deleteTypedPhotos(wheel, again, 'TreadBefore', '')
  await deleteTypedPhotos(wheel, again, 'Torque', '')
  expect(images(again, 'Torque')).toEqual([])
  // Both tread photos are gone, but of Torque only the latest. The remaining 'one' is the older
  // torque photo, which a reload brings back.
  expect((await stored()).map(([, image]) => image)).toEqual(['one', 'inspection', 'plain'])
  expect(images(await PopulateAdditionalPhotos(wheel, fit), 'Torque')).toEqual(['one'])
  expect(images(await PopulateAdditionalPhotos(wheel, { ...fit, inspection: 'audit' }), 'Torque')).toEqual([])
})

test('a typed photo that could not be stored does not count as taken, and one that could not be deleted still does', async () => {
  const photos = await PopulateAdditionalPhotos(wheel, fit)
  // A torque without a photo of the wrench sets the flag, which the failed insert below must not
  // clear.
  updateForcedTorquePhoto(photos, '450.0', settings)
  await refuse('insert')
  await expect(takeTypedPhoto(wheel, photos, 'Torque', 'one', 'Camera', '450.0')).rejects.toThrow()
  expect([images(photos, 'Torque'), photos.forceTorquePhoto]).toEqual([[], true])
  await accept()
  await takeTypedPhoto(wheel, photos, 'Torque', 'one', 'Camera', '450.0')
  expect(photos.forceTorquePhoto).toBe(false)
  await refuse('delete')
  await expect(deleteTypedPhotos(wheel, photos, 'Torque', '450.0')).rejects.toThrow()
  expect(images(photos, 'Torque')).toEqual(['one'])
})

/**
 * The kinds demanded of every form in the cases below, in the order of the table, since
 * findMissing keeps that order.
 */
const usual: PhotoKind[] = [
  'TreadBefore',
  'SidewallBefore',
  'WheelnutBefore',
  'TreadDepth',
  'TreadAfter',
  'SidewallAfter',
  'WheelnutAfter',
]
const refitted = { wheelRemoved: true, torque: '450.0', torqueTag: '12A' }

// Each case gives its changes to the fit and the kinds demanded beyond the usual ones. Without
// vehicle types isTorqueChecked fails, which leaves just the wrench photo, demanded by the flag. A
// removal shows the damage size but demands neither that nor a torque photo.
test.each<[string, Partial<PhotoForm>, PhotoKind[]]>([
  ['a fit', {}, []],
  ['a fit that removed a tyre', { noTyreRemoved: false }, ['TreadDepthRem']],
  ['a wheel that was off', refitted, ['TorqueWheelBefore', 'Torque', 'TorqueTag', 'TorqueWheelAfter']],
  ['a torque below 1 and a tag of letters', { wheelRemoved: true, torque: '0.5', torqueTag: 'AB' }, []],
  [
    'hidden torque fields',
    { ...refitted, vehicleType: { TorquedTo: 2, TorqueTagNumber: 2, TorqueWrenchNumber: 2 } },
    [],
  ],
  ['a removal', { ...refitted, workType: 2, vehicleType: { DamageSize: 0 } }, []],
  ['a company without vehicle types', { ...refitted, vehicleType: null }, ['Torque']],
  ['a repair', { workType: 26, vehicleType: { DamageSize: 0 } }, ['DamageSize']],
  ['a repair whose damage size may be left out', { workType: 26, vehicleType: { DamageSize: 1 } }, []],
])('photos are demanded for %s, as far as the form shows them', async (_, form, expected) => {
  const photos = await PopulateAdditionalPhotos(wheel, fit)
  // Has to come before the search, which reads the flag to decide about the wrench photo.
  updateForcedTorquePhoto(photos, form.torque ?? '', settings)
  const missing = findMissingPhotos({ ...fit, ...form }, photos)
  expect(missing.filter(kind => !usual.includes(kind))).toEqual(expected)
  expect(missing.filter(kind => usual.includes(kind))).toEqual(usual)
})

test('no photo is demanded of an inspection, or where the company leaves it to the fitter', async () => {
  const photos = await PopulateAdditionalPhotos(wheel, fit)
  // The last form lacks AdditionalPhotosMandatory, and undefined must count as not mandatory.
  const forms: Partial<PhotoForm>[] = [
    { inspection: 'audit' },
    { inspection: 'individual' },
    { settings: { AdditionalPhotosEnabled: true } },
  ]
  for (const form of forms) expect(findMissingPhotos({ ...fit, ...form }, photos)).toEqual([])
})

test('a repair is shown in three photos', async () => {
  const photos = await PopulateAdditionalPhotos(wheel, fit)
  const repair = { ...fit, services: [12, 7] }
  expect(photoKinds.RepMaterial.isShown(fit)).toBe(false)
  expect(findMissingRepairPhotos(fit, photos)).toEqual([])
  // Takes one of the three repair photos, so the other two remain, in the order of the form.
  await takeTypedPhoto(wheel, photos, 'RepMaterial', 'one', 'Camera', '')
  expect(findMissingRepairPhotos(repair, photos)).toEqual(['RepairPhoto', 'CompleteRep'])
  expect(findMissingRepairPhotos({ ...repair, settings: { AdditionalPhotosEnabled: true } }, photos)).toEqual([])
})

// The item holds the job, the position and the lost position of the only work item. Work moved to
// UNASSIGNED still counts for A1 through its lost position, so both photos stay.
test.each([
  ['left without work loses its photos', `'7', 'B1', null`, 0],
  ['with work keeps them', `'7', 'A1', null`, 2],
  ['whose work has lost it keeps them for that work', `'7', 'UNASSIGNED', 'A1'`, 2],
])('a wheel %s', async (_, item, left) => {
  // One plain and one typed photo, as cancelling has to treat both alike.
  await rows(`insert into photos (jobid, position, type) values ('7', 'A1', null), ('7', 'A1', 'Torque')`)
  await rows(`insert into workitems (jobid, wheelposition, lostposition) values (${item})`)
  await CancelAdditionalPhotos(wheel)
  expect(await stored()).toHaveLength(left)
})

test('nobody is kept at a wheel whose work cannot be read', async () => {
  await rows(`insert into photos (jobid, position) values ('7', 'A1')`)
  // Makes the query for the work fail. Cancelling must still resolve, and it must keep the photo,
  // since it can't tell whether work remains.
  await rows('alter table workitems rename to elsewhere')
  await CancelAdditionalPhotos(wheel)
  expect(await stored()).toHaveLength(1)
})
