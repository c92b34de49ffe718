import { whenCommitted, type Queries } from '@/database/connection'
import { nullIfFailed } from '@/server/failures'
import { AddOrUpdateJobPhoto_MultipleDetails, GetQuickInspectPhotos_ByJobId } from './photos'

export interface InspectionPhoto {
  /** Null until the photo is stored. */
  id: number | null
  position: string
  image: string
  imageSource: string | null
}

/** If the photos can't be read, the inspection goes on without them. */
export const loadInspectionPhotos = async (jobId: string): Promise<InspectionPhoto[]> =>
  ((await nullIfFailed(GetQuickInspectPhotos_ByJobId(jobId))) ?? []).map(({ id, position, image, imageSource }) => ({
    id,
    position: position ?? '',
    image: image ?? '',
    imageSource,
  }))

/** Stores only photos that are new since the last save. Call it in the transaction of the save. */
export async function saveInspectionPhotos(
  jobId: string,
  photos: readonly InspectionPhoto[],
  inspection: 'Quick Inspect' | 'Tyre Report',
  tx: Queries,
) {
  const taken = photos.filter(({ id }) => id === null)
  const ids = await AddOrUpdateJobPhoto_MultipleDetails(
    jobId,
    taken.map(({ position, image, imageSource }) => ({
      image,
      imageSource,
      wheelPos: position,
      type: 'QuickInspectImage',
      comment: `Image - ${inspection} ${position}`,
    })),
    tx,
  )
  whenCommitted(() => taken.forEach((photo, place) => (photo.id = ids[place]!)))
}
