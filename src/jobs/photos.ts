import { sql, type Selectable } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, timedFailure, timedStatement, type Failure } from '@/database/log'
import { all, one, orNull, run } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { UNASSIGNED } from './workItems'

type Photo = Selectable<Schema['photos']>

export interface PhotoDetails {
  /** The id of the photo that this one replaces. */
  photoId?: number | null
  image: string
  comment: string | null
  type?: string | null
  /** Photos of the job as a whole have none. */
  wheelPos?: string | null
  imageSource?: string | null
}

/** Texts of the screens can have soft hyphens, which must not get into the data. */
const withoutSoftHyphens = (comment: string | null) => comment?.replaceAll('\u00ad', '') ?? null

const writePhotos = (jobId: string, photos: readonly PhotoDetails[], location: string, on: Queries) =>
  all(
    on
      .insertInto('photos')
      .orReplace()
      .values(
        photos.map(photo => ({
          id: photo.photoId || null,
          jobid: jobId,
          type: photo.type || null,
          position: photo.wheelPos || '',
          time: Date.now(),
          synced: 'false',
          comment: withoutSoftHyphens(photo.comment),
          imageSource: photo.imageSource || null,
          image: photo.image,
        })),
      )
      .returning('id'),
    {
      location,
      description: `Failed to add photo to database for jobid ${jobId}`,
      code: 205,
      details: error =>
        `${timedStatement(error)}| ${JSON.stringify(photos.map(photo => ({ ...photo, image: undefined })))}`,
    },
  )

/** Stores a photo and gives its id. A photo that replaces one is uploaded again. */
export const AddOrUpdateJobPhoto = async (
  jobId: string,
  photo: PhotoDetails,
  on: Queries = database,
): Promise<number> => (await writePhotos(jobId, [photo], 'AddOrUpdateJobPhoto', on))[0]!.id

/** For photos of which a job has only one of each type: a new one replaces the old. */
export const storeOnlyPhoto = (jobId: string, photo: PhotoDetails & { type: string }, on: Queries = database) =>
  transaction(async tx => {
    const stored = await one(
      tx
        .selectFrom('photos')
        .select('id')
        .where('jobid', '=', jobId)
        .where('type', '=', photo.type)
        .orderBy('id')
        .limit(1),
      timedFailure('AddOrUpdateJobPhoto', `Failed to find the ${photo.type} photo of job ${jobId}`),
    )
    return AddOrUpdateJobPhoto(jobId, { ...photo, photoId: stored?.id }, tx)
  }, on)

/** Stores several photos and gives their ids. */
export const AddOrUpdateJobPhoto_MultipleDetails = async (
  jobId: string,
  photos: readonly PhotoDetails[],
  on: Queries = database,
): Promise<number[]> =>
  photos.length ? (await writePhotos(jobId, photos, 'AddOrUpdateJobPhoto_MultipleDetails', on)).map(({ id }) => id) : []

const selectPhotos = (jobId: string, on: Queries) =>
  on.selectFrom('photos').selectAll().where('jobid', '=', jobId).orderBy('id')

export const hasUnsentPhotos = async (jobId: string, on: Queries): Promise<boolean> =>
  (await one(
    on.selectFrom('photos').select('id').where('jobid', '=', jobId).where('synced', '=', 'false').limit(1),
    failure('hasUnsentPhotos', `Failed to look for unsent photos of job ${jobId}`, 203),
  )) !== null

export const GetPhotoDetailsByJobId = (jobId: string, on: Queries = database) =>
  all(selectPhotos(jobId, on), failure('GetPhotoDetailsByJobId', `Failed to find photos for job ${jobId}`, 201))

/** Gives the last photo without a type apart from the others. */
export async function GetPhotoDetailsByJobAndWheelPosition(jobId: string, position: string, on: Queries = database) {
  const photos = await all(
    selectPhotos(jobId, on).where('position', '=', position),
    timedFailure(
      'GetPhotoDetailsByJobAndWheelPosition',
      `Failed to get photos for job id ${jobId} and wheel position ${position}`,
    ),
  )
  return {
    photos: photos.filter(({ type }) => type !== ''),
    untyped: photos.filter(({ type }) => type === '').at(-1) ?? null,
  }
}

const readFirstOfType = (jobId: string, type: string, location: string, subject: string, on: Queries) =>
  one(
    selectPhotos(jobId, on).where('type', '=', type).limit(1),
    timedFailure(location, `Failed to get ${subject} for job id ${jobId}`),
  )

export const GetMileagePhotoDetailsByJob = (jobId: string, on: Queries = database) =>
  readFirstOfType(jobId, 'Mileage', 'GetMileagePhotoDetailsByJob', 'mileage photos', on)
export const GetRegPhotoDetailsByJob = (jobId: string, on: Queries = database) =>
  readFirstOfType(jobId, 'VehicleReg', 'GetRegPhotoDetailsByJob', 'Reg/Fleet Number photo', on)

export const GetVehicleAfterPhotoDetailsByJob = async (jobId: string, on: Queries = database) =>
  orNull(
    await all(
      selectPhotos(jobId, on).where('type', '=', 'VehicleAfter'),
      timedFailure('GetVehicleAfterPhotoDetailsByJob', `Failed to get vehicle photo for job id ${jobId}`),
    ),
  )

export const GetQuickInspectPhotos_ByJobId = (jobId: string, on: Queries = database) =>
  all(
    selectPhotos(jobId, on).where('type', '=', 'QuickInspectImage'),
    timedFailure('GetQuickInspectPhotos_ByJobId', `Failed to get QuickInspect photos against job id ${jobId}`),
  )

/** Photos without a type. Those without a source count as taken with the camera. */
const isPlainFrom = (source: 'Camera' | 'Gallery') =>
  sql<boolean>`coalesce(type, '') = '' and coalesce(nullif(imageSource, ''), 'Camera') = ${source}`

const readFirstPlain = (jobId: string, position: string, source: 'Camera' | 'Gallery', location: string, on: Queries) =>
  one(
    selectPhotos(jobId, on).where('position', '=', position).where(isPlainFrom(source)).limit(1),
    timedFailure(
      location,
      `Failed to get ${source.toLowerCase()} photos for job id ${jobId} and wheel position ${position}`,
    ),
  )

export const GetCameraPhotoDetailsByJobAndWheelPosition = (jobId: string, position: string, on: Queries = database) =>
  readFirstPlain(jobId, position, 'Camera', 'GetCameraPhotoDetailsByJobAndWheelPosition', on)
export const GetGalleryPhotoDetailsByJobAndPosition = (jobId: string, position: string, on: Queries = database) =>
  readFirstPlain(jobId, position, 'Gallery', 'GetGalleryPhotoDetailsByJobAndPosition', on)

const deleteFailure = (location: string, subject: string, jobId: string, position: string) =>
  timedFailure(location, `Failed to delete ${subject} against job id ${jobId} and wheel position ${position}`)

const deleteAt = (
  jobId: string,
  position: string,
  condition: ReturnType<typeof isPlainFrom>,
  location: string,
  subject: string,
  on: Queries,
) =>
  run(
    on.deleteFrom('photos').where('jobid', '=', jobId).where('position', '=', position).where(condition),
    deleteFailure(location, subject, jobId, position),
  )

export const DeleteCameraPhotosByPositionAndJobId = (jobId: string, position: string, on: Queries = database) =>
  deleteAt(jobId, position, isPlainFrom('Camera'), 'DeleteCameraPhotosByPositionAndJobId', 'camera photos', on)
export const DeleteGalleryPhotosByPositionAndJobId = (jobId: string, position: string, on: Queries = database) =>
  deleteAt(jobId, position, isPlainFrom('Gallery'), 'DeleteGalleryPhotosByPositionAndJobId', 'gallery photos', on)
export const DeleteQuickInspectPhoto_ByWheelPositionAndJobId = (
  jobId: string,
  position: string,
  on: Queries = database,
) =>
  deleteAt(
    jobId,
    position,
    sql`type = 'QuickInspectImage'`,
    'DeleteQuickInspectPhoto_ByWheelPositionAndJobId',
    'quick inspect photos',
    on,
  )

export const DeleteJobPhotosByTypeAndPosition = (
  type: string,
  position: string,
  jobId: string,
  on: Queries = database,
) =>
  run(
    on.deleteFrom('photos').where('jobid', '=', jobId).where('position', '=', position).where('type', '=', type),
    timedFailure(
      'DeleteJobPhotosByTypeAndPosition',
      `Failed to delete ${type} photo for job ${jobId} against position ${position}`,
    ),
  )

/** The job's id makes sure that no photo of another job is deleted. */
export const DeletePhotos_ByPhotoId = (photoId: number | null, jobId: string, on: Queries = database) =>
  run(
    on.deleteFrom('photos').where('id', '=', photoId).where('jobid', '=', jobId),
    timedFailure('DeletePhotos_ByPhotoId', `Failed to delete photo ${photoId}`),
  )

export const DeletePhotoById = (photoId: number, on: Queries = database) =>
  run(
    on.deleteFrom('photos').where('id', '=', photoId),
    failure('DeletePhotoById', `Failed to delete photo ID ${photoId}`, 201),
  )

/** A wheel's work moves to another position, or is deleted where `to` is null. */
interface PhotoMove {
  from: string
  to: string | null
  /**
   * Set for work without a wheel: several items can have the position "UNASSIGNED", and each takes only its own photos
   * along.
   */
  workItemId?: number
}

const moveFailure = (jobId: string, { from, to }: PhotoMove) =>
  to === null
    ? deleteFailure('DeletePhotosByPositionAndJobId', 'photos', jobId, from)
    : failure(
        'UpdateWorkItemPhotoPositions',
        `Unable to update workitem photos for ${from} of Job ${jobId} to wheelposition ${to}`,
        201,
      )

/** Photos without a wheel that name no work item stay until the last work without a wheel leaves. */
const isNobodyElses = sql<boolean>`not (position = ${UNASSIGNED} and workitemid is null and exists (
  select 1 from workitems where workitems.jobid = photos.jobid and wheelposition = ${UNASSIGNED}))`

const nameNewPosition = (comment: string | null, moves: readonly PhotoMove[], position: string) =>
  moves.reduce((text, { from }) => text.replace(from, position), comment ?? '')

/**
 * Moves and deletes the photos of several wheels at once. Each goes by the position that it had before, since two
 * wheels can change places. If two moves start at the same position, the first one counts. The comments of the photos
 * name the new position.
 */
export async function movePhotos(
  jobId: string,
  moves: readonly PhotoMove[],
  inComments: boolean,
  on: Queries = database,
) {
  const changed = moves.filter(({ from, to }) => from && from !== to)
  if (!changed.length) return
  await transaction(async tx => {
    const photos = await all(
      tx
        .selectFrom('photos')
        .select(['id', 'position', 'comment', 'workitemid'])
        .where('jobid', '=', jobId)
        .orderBy('id'),
      moveFailure(jobId, changed[0]!),
    )
    const update = (id: number, values: Pick<Photo, 'position' | 'comment' | 'workitemid'>, failed: Failure) =>
      run(tx.updateTable('photos').set(values).where('id', '=', id), failed)

    for (const { id, position, comment, workitemid } of photos) {
      const first = moves.find(
        ({ from, workItemId }) => from === position && (!workitemid || !workItemId || workitemid === workItemId),
      )
      const move = changed.find(one => one === first)
      if (!move) {
        const arrivals = changed.filter(({ to }) => to === position)
        if (!inComments || !arrivals.length) continue
        // A photo that stays can name a wheel whose work has come to its own.
        await update(
          id,
          { position, comment: nameNewPosition(comment, arrivals, position!), workitemid },
          failure(
            'UpdateWorkItemPhotoComments',
            `Unable to update workitem photos comment for ${position} of Job ${jobId}`,
            201,
          ),
        )
        continue
      }
      const { to, workItemId = null } = move
      if (to === null) {
        await run(tx.deleteFrom('photos').where('id', '=', id).where(isNobodyElses), moveFailure(jobId, move))
        continue
      }
      const newComment = inComments ? nameNewPosition(comment, [move], to) : comment
      const owner = to === UNASSIGNED ? workItemId : null
      await update(id, { position: to, comment: newComment, workitemid: owner }, moveFailure(jobId, move))
    }
  }, on)
}

export const UpdateWorkItemPhotoPositions = (
  from: string,
  to: string,
  jobId: string,
  inComments: boolean,
  on: Queries = database,
) => movePhotos(jobId, [{ from, to }], inComments, on)

export const DeletePhotosByPositionAndJobId = (jobId: string, position: string, on: Queries = database) =>
  movePhotos(jobId, [{ from: position, to: null }], false, on)
