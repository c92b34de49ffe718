import { database, transaction } from '@/database/connection'
import { failure } from '@/database/log'
import { all } from '@/database/query'
import { DeletePhotoById, GetPhotoDetailsByJobId } from '@/jobs/photos'

type Source = 'Camera' | 'Gallery'

export interface JobPhoto {
  /** Its place on the screen, which no other gets. */
  row: number
  /** None while it is not stored. */
  id: number | null
  time: string | number | null
  image: string | null
  /** Of a photo that was taken on this visit. */
  source?: Source
}

let rows = 0

/** All that the device holds of the job, whatever they show. */
export const LoadPhotosLocal = async (jobId: string): Promise<JobPhoto[]> =>
  (await GetPhotoDetailsByJobId(jobId)).map(({ id, time, image }) => ({ row: ++rows, id, time, image }))

export const newPhoto = (image: string, source: Source): JobPhoto => ({
  row: ++rows,
  id: null,
  time: Date.now(),
  image,
  source,
})

/** Stores those that are not, as photos of the job as a whole. */
export async function SavePhotosLocal(jobId: string, photos: readonly JobPhoto[]) {
  const unsaved = photos.filter(({ id }) => id === null)
  if (!unsaved.length) return
  const stored = await all(
    database
      .insertInto('photos')
      .values(
        unsaved.map(({ time, image, source }) => ({
          jobid: jobId,
          time,
          image,
          type: '',
          position: '',
          synced: 'false',
          imageSource: source,
        })),
      )
      .returning('id'),
    failure('SavePhotosLocal/SaveNewPhotos', 'Unable to save new photos details', 201, 'job-photos'),
  )
  // They are given in the order of the rows.
  const ids = stored.map(({ id }) => id).sort((one, other) => one - other)
  unsaved.forEach((photo, place) => (photo.id = ids[place]!))
}

/** Those taken on this visit go again; they can still be stored once more. */
export async function dropNewPhotos(photos: readonly JobPhoto[]) {
  const stored = photos.filter(({ id, source }) => source && id !== null)
  await transaction(async tx => {
    for (const { id } of stored) await DeletePhotoById(id!, tx)
  })
  for (const photo of stored) photo.id = null
}
