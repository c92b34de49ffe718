import { database, transaction, type Queries } from '@/database/connection'
import { storeOnlyPhoto } from '@/jobs/photos'

interface Taken {
  image: string
  source: 'Camera' | 'Gallery'
}

/** What was taken on this visit. It is stored when the screen is left for another of the job, and when the job is paused or completed. */
export interface HeldPhotos {
  mileage: Taken | null
  registration: Taken | null
}

/** Again in place of the same photo, where an exit has failed in between. */
export async function AddMileagePhotoToJob(jobId: string, { mileage }: HeldPhotos, comment: string, on: Queries = database) {
  if (mileage) await storeOnlyPhoto(jobId, { type: 'Mileage', image: mileage.image, comment, imageSource: mileage.source }, on)
}

export async function SaveAdditionalPhotos_JobMain(jobId: string, { registration }: HeldPhotos, on: Queries = database) {
  if (registration) await storeOnlyPhoto(jobId, { type: 'VehicleReg', image: registration.image, comment: 'Vehicle Image - Reg/Fleet Num' }, on)
}

export const saveHeldPhotos = (jobId: string, held: HeldPhotos, mileageComment: string) =>
  transaction(async tx => {
    await AddMileagePhotoToJob(jobId, held, mileageComment, tx)
    await SaveAdditionalPhotos_JobMain(jobId, held, tx)
  })
