/*
 * Runs the photo functions against a real database and reads the table back to see what they
 * stored, found, deleted or moved. The tests seed rows by plain SQL or through the functions
 * themselves, and `stored` then gives the whole table in order of id. Since whole tables and fixed
 * ids are compared, each test needs to begin with an empty photos table. Triggers that abort a
 * statement stand in for database failures and show that nothing half-done is left behind.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import * as photos from './photos'
import { GetVehicleBeforePhotoDetailsByJob } from './uncalled'

/**
 * The order by id makes the expected rows follow the order of insertion. `columns` goes into the
 * SQL as it is.
 */
const stored = (columns: string) => rows(`select ${columns} from photos order by id`)
const idOf = (photo: { id: number | null } | null) => photo?.id ?? null
const idsOf = (list: { id: number | null }[]) => list.map(({ id }) => id)

test('a photo written again replaces itself and is uploaded again', async () => {
  // Only `Date` is faked, so real timers still run while the database is awaited. `Date.now()`
  // gives 5000 for the `time` column.
  vi.useFakeTimers({ now: 5000, toFake: ['Date'] })
  const id = await photos.AddOrUpdateJobPhoto('7', { image: 'one', comment: `It's A1`, type: '' })
  // An id of 0 counts as no id: `0 || null` inserts null, and SQLite gives the row a new id.
  expect(await photos.AddOrUpdateJobPhoto('7', { photoId: 0, image: 'other', comment: '' })).not.toBe(id)
  // Makes the photo look uploaded, with an old time, so that the second write must visibly reset
  // all three columns.
  await rows(`update photos set synced = 'true', apiid = 90, time = 1 where id = ?`, id)
  const again = { photoId: id, image: 'two', comment: 'new', type: 'Mileage', wheelPos: 'A1', imageSource: 'Gallery' }
  expect(await photos.AddOrUpdateJobPhoto('7', again)).toBe(id)
  vi.useRealTimers()
  // The replacement is a whole new row under the old id, so `apiid`, which the insert doesn't
  // name, falls back to null. The empty type of the other photo is stored as null, its missing
  // position as an empty text.
  expect(await stored('jobid, image, comment, type, position, imageSource, synced, apiid, time')).toEqual([
    ['7', 'two', 'new', 'Mileage', 'A1', 'Gallery', 'false', null, 5000],
    ['7', 'other', '', null, '', null, 'false', null, 5000],
  ])
})

test("a comment has none of the soft hyphens of the screens' texts", async () => {
  await photos.AddOrUpdateJobPhoto('7', { image: 'one', comment: 'Rad\u00adposition: A1' })
  expect(await stored('comment')).toEqual([['Radposition: A1']])
})

test('several photos are written together, or none', async () => {
  // An empty list must return before any insert is built, as there would be no values for it.
  await photos.AddOrUpdateJobPhoto_MultipleDetails('7', [])
  const id = await photos.AddOrUpdateJobPhoto('7', { image: 'one', comment: 'old' })
  const several = [
    { photoId: id, image: 'two', comment: 'new' },
    { image: 'three', comment: 'last' },
  ]
  // Refuses only the second photo, when the first has already replaced its row. Both are in one
  // insert statement, so the abort takes the replacement back too and 'one' is still there.
  await rows(
    `create trigger refuse before insert on photos when new.comment = 'last' begin select raise(abort, 'no'); end`,
  )
  await expect(photos.AddOrUpdateJobPhoto_MultipleDetails('7', several)).rejects.toThrow(
    'Failed to add photo to database for jobid 7',
  )
  expect(await stored('image')).toEqual([['one']])
  await rows('drop trigger refuse')
  await photos.AddOrUpdateJobPhoto_MultipleDetails('7', several)
  expect(await stored('image')).toEqual([['two'], ['three']])
})

/**
 * Photos 1 and 2 share a type, so that the lower id has to win. 5 to 9 are all at A1 and differ in
 * type and source, with 7 lacking both and 8 having an empty type. 10 belongs to another job and
 * 11 to another wheel, to catch a condition that is left out.
 */
const kinds = () =>
  rows(`insert into photos (id, jobid, type, position, imageSource) values
  (1, '7', 'Mileage', '', 'Camera'), (2, '7', 'Mileage', '', 'Camera'), (3, '7', 'VehicleReg', '', null),
  (4, '7', 'VehicleBefore', '', null),
  (5, '7', 'QuickInspectImage', 'A1', 'Camera'), (6, '7', 'TreadBefore', 'A1', 'Gallery'), (7, '7', null, 'A1', null),
  (8, '7', '', 'A1', 'Camera'), (9, '7', null, 'A1', 'Gallery'), (10, '8', null, 'A1', 'Camera'), (11, '7', null, 'B1', 'Camera')`)

test('photos are found by what they show, where and from which source', async () => {
  await kinds()
  expect(idOf(await photos.GetMileagePhotoDetailsByJob('7'))).toBe(1)
  expect(idOf(await photos.GetRegPhotoDetailsByJob('7'))).toBe(3)
  expect(idOf(await GetVehicleBeforePhotoDetailsByJob('7'))).toBe(4)
  expect(await photos.GetVehicleAfterPhotoDetailsByJob('7')).toBeNull()
  expect(idsOf(await photos.GetQuickInspectPhotos_ByJobId('7'))).toEqual([5])
  // Photo 7 has neither type nor source and so counts as a plain camera photo. 8 matches as well
  // but has the higher id.
  expect(idOf(await photos.GetCameraPhotoDetailsByJobAndWheelPosition('7', 'A1'))).toBe(7)
  // 6 is from the gallery too, but its type rules it out.
  expect(idOf(await photos.GetGalleryPhotoDetailsByJobAndPosition('7', 'A1'))).toBe(9)
  expect(idsOf(await photos.GetPhotoDetailsByJobId('8'))).toEqual([10])
  const atWheel = await photos.GetPhotoDetailsByJobAndWheelPosition('7', 'A1')
  // Only an empty text counts as untyped here. 7 and 9 have null as their type and stay among the
  // others.
  expect([idsOf(atWheel.photos), idOf(atWheel.untyped)]).toEqual([[5, 6, 7, 9], 8])
})

// Each row gives a title, the call and the ids that must be gone. An empty position deletes
// nothing, because `movePhotos` drops moves without a start, so photos 1 to 4 survive. Photo 10
// belongs to job 8, so asking for it with job 7 deletes nothing either.
test.each([
  ['the camera', () => photos.DeleteCameraPhotosByPositionAndJobId('7', 'A1'), [7, 8]],
  ['the gallery', () => photos.DeleteGalleryPhotosByPositionAndJobId('7', 'A1'), [9]],
  ['an inspection', () => photos.DeleteQuickInspectPhoto_ByWheelPositionAndJobId('7', 'A1'), [5]],
  ['one type', () => photos.DeleteJobPhotosByTypeAndPosition('TreadBefore', 'A1', '7'), [6]],
  ['a wheel', () => photos.DeletePhotosByPositionAndJobId('7', 'A1'), [5, 6, 7, 8, 9]],
  ["the job as a whole, which are no wheel's", () => photos.DeletePhotosByPositionAndJobId('7', ''), []],
  ['the job by id', () => photos.DeletePhotos_ByPhotoId(11, '7'), [11]],
  ['another job', () => photos.DeletePhotos_ByPhotoId(10, '7'), []],
  ['an id', () => photos.DeletePhotoById(10), [10]],
])('photos of %s are deleted, and no others', async (_, remove, gone) => {
  await kinds()
  await remove()
  expect((await stored('id')).flat()).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11].filter(id => !gone.includes(id)))
})

/**
 * The first comment names A1 twice, to show that only the first mention is replaced. 'Beside A1'
 * stands at B1 but names the other wheel. The last two rows, one without a position and one of job
 * 8, must never change.
 */
const wheels = async () => {
  await rows(`insert into photos (jobid, position, comment) values
    ('7', 'A1', 'Wheel A1, was A1'), ('7', 'B1', 'Wheel B1'), ('7', 'B1', 'Beside A1'),
    ('7', 'C1', null), ('7', '', 'A1'), ('8', 'A1', 'Wheel A1')`)
  return stored('position, comment')
}

// Each case has the moves as pairs of from and to, whether comments follow, and the rows expected
// for the first four photos. In the first case photo 1 goes to B1, and 'Beside A1', which stays at
// B1, becomes 'Beside B1' because A1's work has arrived there. When wheels change places, 'Beside
// A1' moves to A1 unchanged, as it doesn't name B1. A null comment becomes an empty text only when
// its photo moves with comments. With two moves from B1 the first wins, so its photos go to D1 and
// aren't deleted.
test.each([
  [
    'to a wheel that has photos',
    [['A1', 'B1']],
    true,
    [
      ['B1', 'Wheel B1, was A1'],
      ['B1', 'Wheel B1'],
      ['B1', 'Beside B1'],
      ['C1', null],
    ],
  ],
  [
    'without their comments',
    [['A1', 'B1']],
    false,
    [
      ['B1', 'Wheel A1, was A1'],
      ['B1', 'Wheel B1'],
      ['B1', 'Beside A1'],
      ['C1', null],
    ],
  ],
  [
    'between two wheels that change places',
    [
      ['A1', 'B1'],
      ['B1', 'A1'],
      ['C1', 'C1'],
      ['', 'D1'],
    ],
    true,
    [
      ['B1', 'Wheel B1, was A1'],
      ['A1', 'Wheel A1'],
      ['A1', 'Beside A1'],
      ['C1', null],
    ],
  ],
  [
    'to a wheel whose own are deleted',
    [
      ['A1', 'B1'],
      ['B1', null],
      ['C1', 'UNASSIGNED'],
    ],
    true,
    [
      ['B1', 'Wheel B1, was A1'],
      ['UNASSIGNED', ''],
    ],
  ],
  [
    'with the first work of several at a wheel',
    [
      ['B1', 'D1'],
      ['B1', null],
    ],
    true,
    [
      ['A1', 'Wheel A1, was A1'],
      ['D1', 'Wheel D1'],
      ['D1', 'Beside A1'],
      ['C1', null],
    ],
  ],
] as const)('photos move %s', async (_, moves, inComments, moved) => {
  await wheels()
  await photos.movePhotos(
    '7',
    moves.map(([from, to]) => ({ from, to })),
    inComments,
  )
  expect(await stored('position, comment')).toEqual([...moved, ['', 'A1'], ['A1', 'Wheel A1']])
})

test('the photos of work that has lost its wheel go with the last such work', async () => {
  await rows(`insert into photos (jobid, position) values ('7', 'UNASSIGNED')`)
  // While this work item exists, a photo without a `workitemid` could be its own, so the delete
  // matches no row.
  await rows(`insert into workitems (jobid, wheelposition) values ('7', 'UNASSIGNED')`)
  await photos.DeletePhotosByPositionAndJobId('7', 'UNASSIGNED')
  expect(await stored('position')).toEqual([['UNASSIGNED']])
  await rows('delete from workitems')
  await photos.DeletePhotosByPositionAndJobId('7', 'UNASSIGNED')
  expect(await stored('position')).toEqual([])
})

test('the photos of works that have lost their wheel go each with its own', async () => {
  await rows(`insert into photos (jobid, position) values ('7', 'A1'), ('7', 'B1'), ('7', 'C1')`)
  // All three photos end at the same position, so each takes its work item's id along as the only
  // thing that tells them apart.
  await photos.movePhotos(
    '7',
    [
      { from: 'A1', to: 'UNASSIGNED', workItemId: 1 },
      { from: 'B1', to: 'UNASSIGNED', workItemId: 2 },
      { from: 'C1', to: 'UNASSIGNED', workItemId: 3 },
    ],
    false,
  )
  expect(await stored('position, workitemid')).toEqual([
    ['UNASSIGNED', 1],
    ['UNASSIGNED', 2],
    ['UNASSIGNED', 3],
  ])
  // The moves come in reverse order, which shows that photos are matched by work item and not by
  // sequence. Photo 3 is deleted, 2 stays since its position doesn't change, and 1 gets a wheel
  // again and loses its `workitemid`.
  await photos.movePhotos(
    '7',
    [
      { from: 'UNASSIGNED', to: null, workItemId: 3 },
      { from: 'UNASSIGNED', to: 'UNASSIGNED', workItemId: 2 },
      { from: 'UNASSIGNED', to: 'D1', workItemId: 1 },
    ],
    false,
  )
  expect(await stored('position, workitemid')).toEqual([
    ['D1', null],
    ['UNASSIGNED', 2],
  ])
})

test('photos that can not all be moved stay where they are', async () => {
  const before = await wheels()
  // Refuses the third photo, after earlier ones have been changed in the same transaction.
  await rows(
    `create trigger refuse before update on photos when old.comment = 'Beside A1' begin select raise(abort, 'no'); end`,
  )
  // Photo 1 has already moved to B1 when the comment of 'Beside A1' is refused.
  await expect(photos.UpdateWorkItemPhotoPositions('A1', 'B1', '7', true)).rejects.toThrow('comment for B1 of Job 7')
  // Here the photo at A1 is already deleted when the move from B1 fails, so the rollback must
  // bring it back.
  await expect(
    photos.movePhotos(
      '7',
      [
        { from: 'A1', to: null },
        { from: 'B1', to: 'A1' },
      ],
      true,
    ),
  ).rejects.toThrow('Unable to update workitem photos for B1 of Job 7 to wheelposition A1')
  expect(await stored('position, comment')).toEqual(before)
})

test('a job has one photo of a kind, and another job keeps its own', async () => {
  // Job 8's photo gets id 1 and job 7's gets id 2.
  await rows(`insert into photos (jobid, type, apiid, image) values ('8', 'ppe', 5, 'old'), ('7', 'ppe', 6, 'old')`)
  // Both writes find id 2 and replace it, so no third row appears and the old `apiid` is gone.
  for (const image of ['a', 'b']) await photos.storeOnlyPhoto('7', { type: 'ppe', image, comment: 'PPE' })
  expect(await rows('select id, jobid, apiid, image, synced from photos')).toEqual([
    [1, '8', 5, 'old', null],
    [2, '7', null, 'b', 'false'],
  ])
})
