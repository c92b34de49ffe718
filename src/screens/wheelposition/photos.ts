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

interface PlainPhoto {
  /** Of the row that it has, or takes over. */
  id: number | null
  image: string
  isStored: boolean
}

/** One from each source. */
export type PlainPhotos = Record<Source, PlainPhoto | null>

const held = (photo: { id: number | null; image: string | null } | null): PlainPhoto | null =>
  photo?.image ? { id: photo.id, image: photo.image, isStored: true } : null

const readPlain = {
  Camera: GetCameraPhotoDetailsByJobAndWheelPosition,
  Gallery: GetGalleryPhotoDetailsByJobAndPosition,
}

/** Where they can't be read, the screen opens without them. */
export const loadPlainPhotos = async ({ jobId, position }: Wheel): Promise<PlainPhotos> => ({
  Camera: held(await nullIfFailed(readPlain.Camera(jobId, position))),
  Gallery: held(await nullIfFailed(readPlain.Gallery(jobId, position))),
})

/**
 * Once: a photo that is written again is uploaded again. It takes the place of what the wheel has now: the id that it
 * was held with can have gone to another photo while the page was closed.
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

/** It takes the place of a stored one at once. Where there is none, it waits for the save. */
export async function takePlainPhoto(wheel: Wheel, photos: PlainPhotos, image: string, source: Source) {
  const id = photos[source]?.id ?? null
  photos[source] = { id, image, isStored: false }
  if (id !== null) await savePlainPhotos(wheel, { Camera: null, Gallery: null, [source]: photos[source] })
}

export async function deletePlainPhoto({ jobId, position }: Wheel, photos: PlainPhotos, source: Source) {
  await (source === 'Camera' ? DeleteCameraPhotosByPositionAndJobId : DeleteGalleryPhotosByPositionAndJobId)(
    jobId,
    position,
  )
  photos[source] = null
}

const hasSeveral = (kind: PhotoKind) => 'several' in photoKinds[kind]

function hold({ held }: TypedPhotos, kind: PhotoKind, id: number, image: string) {
  held[kind] = [...(hasSeveral(kind) ? held[kind] : []), { id, image }]
}

/** Where they can't be read, the screen opens without them. */
export async function PopulateAdditionalPhotos(
  { jobId, position }: Wheel,
  form: Pick<PhotoForm, 'settings' | 'inspection'>,
): Promise<TypedPhotos> {
  const none = Object.fromEntries(kinds.map(([kind]) => [kind, []])) as unknown as TypedPhotos['held']
  const photos = { held: none, forceTorquePhoto: false }
  const stored = isWorkedOn(form) ? await nullIfFailed(GetPhotoDetailsByJobAndWheelPosition(jobId, position)) : null
  for (const { id, type, image } of stored?.photos ?? []) {
    if (type !== null && Object.hasOwn(photoKinds, type)) hold(photos, type as PhotoKind, id, image ?? '')
  }
  return photos
}

/** Stored at once. One that could not be is not held either. */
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
  hold(photos, kind, id, image)
  if (kind === 'Torque') photos.forceTorquePhoto = false
}

/** Earlier photos of a kind that has one stay stored: the next visit shows the latest of them. */
export async function deleteTypedPhotos(
  { jobId, position }: Wheel,
  photos: TypedPhotos,
  kind: PhotoKind,
  torque: string,
) {
  if (hasSeveral(kind)) await DeleteJobPhotosByTypeAndPosition(kind, position, jobId)
  else for (const { id } of photos.held[kind]) await DeletePhotos_ByPhotoId(id, jobId)
  photos.held[kind] = []
  if (kind === 'Torque' && !isAmount(torque)) photos.forceTorquePhoto = false
}

/** For the fitter's entry, not for a loaded one. */
export function torqueEntered(photos: TypedPhotos, torque: string, { AdditionalPhotosEnabled }: PhotoForm['settings']) {
  if (!isAmount(torque)) photos.forceTorquePhoto = false
  else if (AdditionalPhotosEnabled && !photos.held.Torque.length) photos.forceTorquePhoto = true
}

/** Several works can share a wheel, with its photos and stock. Work that has lost it counts too. */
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
 * A wheel that is left without work keeps no photos. Where that can't be told they stay, and nobody is kept on the
 * screen.
 */
export const CancelAdditionalPhotos = ({ jobId, position }: Wheel) =>
  nullIfFailed(
    transaction(async tx => {
      if (!(await hasWork(jobId, position, tx))) await DeletePhotosByPositionAndJobId(jobId, position, tx)
    }),
  )
