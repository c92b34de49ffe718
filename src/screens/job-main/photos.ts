import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { storeOnlyPhoto, type PhotoDetails } from '@/jobs/photos'

interface Taken {
  image: string
  source: 'Camera' | 'Gallery'
  isStored?: true
}

/**
 * The photos that were taken on this visit. One that could not be stored at once is stored when the fitter leaves the
 * screen or ends the job.
 */
export interface NewPhotos {
  mileage: Taken | null
  registration: Taken | null
}

/** Stores a photo only once, since it is uploaded each time that it is written. */
async function storePhoto(
  jobId: string,
  taken: Taken | null,
  photo: Omit<PhotoDetails, 'image'> & { type: string },
  on: Queries,
) {
  if (!taken || taken.isStored) return
  await transaction(async tx => {
    await storeOnlyPhoto(jobId, { ...photo, image: taken.image }, tx)
    whenCommitted(() => (taken.isStored = true))
  }, on)
}

export const AddMileagePhotoToJob = (jobId: string, { mileage }: NewPhotos, comment: string, on: Queries = database) =>
  storePhoto(jobId, mileage, { type: 'Mileage', comment, imageSource: mileage?.source }, on)

export const SaveAdditionalPhotos_JobMain = (jobId: string, { registration }: NewPhotos, on: Queries = database) =>
  storePhoto(jobId, registration, { type: 'VehicleReg', comment: 'Vehicle Image - Reg/Fleet Num' }, on)

export const saveNewPhotos = (jobId: string, photos: NewPhotos, mileageComment: string) =>
  transaction(async tx => {
    await AddMileagePhotoToJob(jobId, photos, mileageComment, tx)
    await SaveAdditionalPhotos_JobMain(jobId, photos, tx)
  })
