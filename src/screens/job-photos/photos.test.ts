/*
 * Checks that photos of a job are stored once, can be stored again after a failure, and are
 * dropped together. Triggers in the database make single inserts or deletes fail, and the rows
 * left afterwards show whether anything was half done.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { dropNewPhotos, LoadPhotosLocal, newPhoto, SavePhotosLocal } from './photos'

const stored = () =>
  rows('select jobid, image, type, position, synced, imageSource, apiid, comment from photos order by id')
const images = async () => (await rows('select image from photos order by id')).flat()

/** A job with photos of several kinds. */
async function opened() {
  // Photo 4 belongs to job 8 and must be neither listed nor touched. The highest id is 5, so new
  // photos get 6 and 7.
  await rows(`insert into photos (id, jobid, type, position, time, image) values
    (3, '7', 'Mileage', '', 1790000000000, 'mileage'), (4, '8', '', '', 5, 'of another job'), (5, '7', null, 'A1', null, 'wheel')`)
  return LoadPhotosLocal('7')
}

test('all photos of the job are listed; new ones are stored once, as photos of the job as a whole', async () => {
  const photos = await opened()
  expect(photos.map(({ id, time, image }) => [id, time, image])).toEqual([
    [3, 1790000000000, 'mileage'],
    [5, null, 'wheel'],
  ])
  // Only the date is faked, since newPhoto takes its time from it; real time is back before the
  // database is used.
  vi.useFakeTimers({ now: 1_790_000_100_000, toFake: ['Date'] })
  photos.push(newPhoto('one', 'Camera'), newPhoto('two', 'Gallery'))
  vi.useRealTimers()
  await SavePhotosLocal('7', photos)
  // The first call has filled in the ids of the same objects, so this one finds nothing to store.
  await SavePhotosLocal('7', photos)
  expect((await stored()).slice(3)).toEqual([
    ['7', 'one', '', '', 'false', 'Camera', null, null],
    ['7', 'two', '', '', 'false', 'Gallery', null, null],
  ])
  const again = await LoadPhotosLocal('7')
  expect(again.slice(2).map(({ id, time, image }) => [id, time, image])).toEqual([
    [6, 1_790_000_100_000, 'one'],
    [7, 1_790_000_100_000, 'two'],
  ])
  // The ids must land on the right photos: 'one' has 6 and 'two' has 7, as in the database.
  expect(photos.map(({ id }) => id)).toEqual(again.map(({ id }) => id))
  await SavePhotosLocal('7', again)
  expect(await images()).toHaveLength(5)
})

test('what could not be stored is stored by the next attempt', async () => {
  const photos = [...(await opened()), newPhoto('one', 'Camera')]
  await rows(`create trigger refuse before insert on photos begin select raise(abort, 'no'); end`)
  await expect(SavePhotosLocal('7', photos)).rejects.toThrow('Unable to save new photos details')
  expect(await rows('select file, location, errorcode from log')).toEqual([
    ['job-photos', 'SavePhotosLocal/SaveNewPhotos', 201],
  ])
  await rows('drop trigger refuse')
  // The id of 'one' stayed null when the insert failed, so it is stored now together with 'two'.
  await SavePhotosLocal('7', [...photos, newPhoto('two', 'Camera')])
  expect(await images()).toEqual(['mileage', 'of another job', 'wheel', 'one', 'two'])
})

test('only the photos of this visit are dropped, all or none', async () => {
  const photos = [...(await opened()), newPhoto('one', 'Camera'), newPhoto('two', 'Camera')]
  await SavePhotosLocal('7', photos)
  // Photo 'one' is deleted before this refuses 'two', so five remaining rows prove that the first
  // delete was undone.
  await rows(
    `create trigger refuse before delete on photos when old.image = 'two' begin select raise(abort, 'no'); end`,
  )
  await expect(dropNewPhotos(photos)).rejects.toThrow()
  expect(await images()).toHaveLength(5)
  await rows('drop trigger refuse')
  // Works because the failed attempt left the ids in place; photos without an id would be passed
  // over.
  await dropNewPhotos(photos)
  expect(await images()).toEqual(['mileage', 'of another job', 'wheel'])
})

// The photo is saved under the temporary id after the job was renamed, yet has to be found under
// 845001.
test('a photo finds the job that got its server id while the camera was open', async () => {
  await rows(`insert into jobs (id) values ('D1_1_2026_3')`)
  await UpdateJobWithNewJobId_All('845001', 'D1_1_2026_3')
  await SavePhotosLocal('D1_1_2026_3', [newPhoto('one', 'Camera')])
  expect(await LoadPhotosLocal('845001')).toHaveLength(1)
})
