import { database, transaction } from '@/database/connection'
import { failure } from '@/database/log'
import { all } from '@/database/query'
import { DeletePhotoById, GetPhotoDetailsByJobId } from '@/jobs/photos'

type Source = 'Camera' | 'Gallery'

export interface JobPhoto {
  /** Tells the photos on the screen apart, whether or not they are stored. */
  row: number
  /** Null while the photo is not stored. */
  id: number | null
  time: string | number | null
  image: string | null
  /** Only photos that were taken on this visit have one. */
  source?: Source
}

let lastRow = 0

/** Gives all photos of the job, also those of its wheels, checks and signatures. */
export const LoadPhotosLocal = async (jobId: string): Promise<JobPhoto[]> =>
  (await GetPhotoDetailsByJobId(jobId)).map(({ id, time, image }) => ({ row: ++lastRow, id, time, image }))

export const newPhoto = (image: string, source: Source): JobPhoto => ({
  row: ++lastRow,
  id: null,
  time: Date.now(),
  image,
  source,
})

/** Stores the photos that are not stored yet, as photos of the job as a whole. */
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
  // The answer can come in any order, but the ids rise in the order in which the photos were inserted.
  const ids = stored.map(({ id }) => id).sort((one, other) => one - other)
  unsaved.forEach((photo, place) => (photo.id = ids[place]!))
}

/** Deletes the photos that were taken on this visit. If the screen stays open after all, they can be stored again. */
export async function dropNewPhotos(photos: readonly JobPhoto[]) {
  const stored = photos.filter(({ id, source }) => source && id !== null)
  await transaction(async tx => {
    for (const { id } of stored) await DeletePhotoById(id!, tx)
  })
  for (const photo of stored) photo.id = null
}
