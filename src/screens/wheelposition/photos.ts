import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { timedFailure } from '@/database/log'
import { one } from '@/database/query'
import {
  AddOrUpdateJobPhoto,
  DeleteCameraPhotosByPositionAndJobId,
  DeleteGalleryPhotosByPositionAndJobId,
  DeleteJobPhotosByTypeAndPosition,
  DeletePhotos_ByPhotoId,
  DeletePhotosByPositionAndJobId,
  GetCameraPhotoDetailsByJobAndWheelPosition,
  GetGalleryPhotoDetailsByJobAndPosition,
  GetPhotoDetailsByJobAndWheelPosition,
} from '@/jobs/photos'
import { nullIfFailed } from '@/server/failures'
import { isAmount, isWorkedOn, kinds, photoKinds, type PhotoForm, type PhotoKind, type TypedPhotos } from './photoKinds'

type Source = 'Camera' | 'Gallery'

export interface Wheel {
  jobId: string
  position: string
  /** "Wheel Position" in the language of the screen. */
  label: string
}

const commentOf = ({ label, position }: Wheel) => `${label}: ${position}`

/** A photo of the whole wheel. */
interface PlainPhoto {
  /** The id of its row. A new photo has that of the photo that it replaces. */
  id: number | null
  image: string
  isStored: boolean
}

/** A wheel has at most one from each source. */
export type PlainPhotos = Record<Source, PlainPhoto | null>

const toPlainPhoto = (row: { id: number | null; image: string | null } | null): PlainPhoto | null =>
  row?.image ? { id: row.id, image: row.image, isStored: true } : null

const readPlain = {
  Camera: GetCameraPhotoDetailsByJobAndWheelPosition,
  Gallery: GetGalleryPhotoDetailsByJobAndPosition,
}

/** If they can't be read, the screen opens without them. */
export const loadPlainPhotos = async ({ jobId, position }: Wheel): Promise<PlainPhotos> => ({
  Camera: toPlainPhoto(await nullIfFailed(readPlain.Camera(jobId, position))),
  Gallery: toPlainPhoto(await nullIfFailed(readPlain.Gallery(jobId, position))),
})

/**
 * Stores the photos that are not stored yet. The others are left alone, since a photo that is written again is uploaded
 * again. The id of the photo to replace is read again, because a draft can be older than the wheel's photos.
 */
export const savePlainPhotos = (wheel: Wheel, photos: PlainPhotos, on: Queries = database) =>
  transaction(async tx => {
    for (const imageSource of ['Gallery', 'Camera'] as const) {
      const photo = photos[imageSource]
      if (!photo || photo.isStored) continue
      const { image } = photo
      const photoId = (await readPlain[imageSource](wheel.jobId, wheel.position, tx))?.id
      const id = await AddOrUpdateJobPhoto(
        wheel.jobId,
        { photoId, image, imageSource, comment: commentOf(wheel), wheelPos: wheel.position },
        tx,
      )
      whenCommitted(() => Object.assign(photo, { id, isStored: true }))
    }
  }, on)

/** Replaces a stored photo at once. If there is none, the new one is stored by the save. */
export async function takePlainPhoto(wheel: Wheel, photos: PlainPhotos, image: string, source: Source) {
  const id = photos[source]?.id ?? null
  photos[source] = { id, image, isStored: false }
  if (id !== null) await savePlainPhotos(wheel, { Camera: null, Gallery: null, [source]: photos[source] })
}

export async function deletePlainPhoto({ jobId, position }: Wheel, photos: PlainPhotos, source: Source) {
  if (source === 'Camera') await DeleteCameraPhotosByPositionAndJobId(jobId, position)
  else await DeleteGalleryPhotosByPositionAndJobId(jobId, position)
  photos[source] = null
}

const hasSeveral = (kind: PhotoKind) => 'several' in photoKinds[kind]

function addPhoto({ byKind }: TypedPhotos, kind: PhotoKind, id: number, image: string) {
  const earlier = hasSeveral(kind) ? byKind[kind] : []
  byKind[kind] = [...earlier, { id, image }]
}

/** If they can't be read, the screen opens without them. */
export async function PopulateAdditionalPhotos(
  { jobId, position }: Wheel,
  form: Pick<PhotoForm, 'settings' | 'inspection'>,
): Promise<TypedPhotos> {
  const none = Object.fromEntries(kinds.map(([kind]) => [kind, []])) as unknown as TypedPhotos['byKind']
  const photos = { byKind: none, forceTorquePhoto: false }
  const stored = isWorkedOn(form) ? await nullIfFailed(GetPhotoDetailsByJobAndWheelPosition(jobId, position)) : null
  for (const { id, type, image } of stored?.photos ?? []) {
    if (type !== null && Object.hasOwn(photoKinds, type)) addPhoto(photos, type as PhotoKind, id, image ?? '')
  }
  return photos
}

/** Stores the photo at once. The screen shows it only if that succeeds. */
export async function takeTypedPhoto(
  wheel: Wheel,
  photos: TypedPhotos,
  kind: PhotoKind,
  image: string,
  source: Source,
  torque: string,
) {
  const measured = kind === 'Torque' && torque ? ` ${torque} Nm` : ''
  const id = await AddOrUpdateJobPhoto(wheel.jobId, {
    image,
    comment: `${commentOf(wheel)} - ${photoKinds[kind].comment}${measured}`,
    type: kind,
    wheelPos: wheel.position,
    imageSource: source,
  })
  addPhoto(photos, kind, id, image)
  if (kind === 'Torque') photos.forceTorquePhoto = false
}

/**
 * Deletes the photos of this kind that the screen has. Of a kind with a single photo, earlier ones stay stored, and the
 * latest of them shows when the wheel opens again.
 */
export async function deleteTypedPhotos(
  { jobId, position }: Wheel,
  photos: TypedPhotos,
  kind: PhotoKind,
  torque: string,
) {
  if (hasSeveral(kind)) await DeleteJobPhotosByTypeAndPosition(kind, position, jobId)
  else for (const { id } of photos.byKind[kind]) await DeletePhotos_ByPhotoId(id, jobId)
  photos.byKind[kind] = []
  if (kind === 'Torque' && !isAmount(torque)) photos.forceTorquePhoto = false
}

/** Demands a photo of the torque wrench when the fitter enters a torque. A torque that was loaded demands none. */
export function updateForcedTorquePhoto(
  photos: TypedPhotos,
  torque: string,
  { AdditionalPhotosEnabled }: PhotoForm['settings'],
) {
  if (!isAmount(torque)) photos.forceTorquePhoto = false
  else if (AdditionalPhotosEnabled && !photos.byKind.Torque.length) photos.forceTorquePhoto = true
}

/**
 * Tells whether the job has any work at the wheel. Several works can share a wheel, with its photos and stock. Work
 * that lost this wheel when the axles changed counts too, since its photos and stock are still here.
 */
export const hasWork = async (jobId: string, position: string, on: Queries) =>
  (await one(
    on
      .selectFrom('workitems')
      .select('id')
      .where('jobid', '=', jobId)
      .where(item => item.or([item('wheelposition', '=', position), item('lostposition', '=', position)]))
      .limit(1),
    timedFailure(
      'GetJobWorkitemsByWheelPosition',
      `Failed to get workitems for job ${jobId} against position ${position}`,
    ),
  )) !== null

/**
 * Deletes the photos of a wheel that has no work when the fitter leaves it. If that fails they stay, and the fitter can
 * leave the screen all the same.
 */
export const CancelAdditionalPhotos = ({ jobId, position }: Wheel) =>
  nullIfFailed(
    transaction(async tx => {
      if (!(await hasWork(jobId, position, tx))) await DeletePhotosByPositionAndJobId(jobId, position, tx)
    }),
  )
