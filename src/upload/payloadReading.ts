/*
 * Reads a stored copy of a job from the queue tables and shapes it for the upload.
 * ReadJobDetailsFromQueue fetches the job row first, then its work items and photos, which refer
 * to that row by jobqueueid. Work items pass through workToSend, which replaces ids by words
 * before fieldsOf picks the fields. readWorkToSend can do the same for the job as it is now,
 * without a copy.
 */
import { sql, type RawBuilder, type Selectable } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { RemovalReason } from '@/database/kinds'
import { failure, logInfo } from '@/database/log'
import { all, one, raw } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { decodeText, wholeNumber } from '@/database/text'
import {
  GetTabletDamageReasonById,
  GetTabletFollowUpWorkOptionById,
  GetTabletRepairTypeById,
  GetWorkPriorityById,
} from '@/reference/choices'
import { GetRemovalReasonDescription_ForReasonId } from '@/reference/descriptions'
import { fieldsOf, type PhotoPushRecord, type QueuedJobDetails, type WorkItemPushRecord } from './payload'
import { photoColumns, workItemColumns } from './sentColumns'
import { ProduceWorkItemList } from './snapshotLists'

const file = 'backgroundupload'

type QueuedWorkItem = Selectable<Schema['queue_workitems']>

const log = (location: string, description: string, details: string) =>
  void logInfo({ file, location, description, details })

/** The server's field has room for one reason only, so the comments name several. */
async function tyreRemovalReasons(
  { tyreremovalreason, additionaltyreremovalreasons, othertyreremovalreason }: QueuedWorkItem,
  on: Queries,
): Promise<string> {
  // For a reason other than this one the work item's own reason field says enough, so the comments
  // get nothing more.
  if (wholeNumber(tyreremovalreason) !== RemovalReason.Other) return ''
  // The text 'null' counts as no entry, just as a real null does.
  const [additional, other] = [additionaltyreremovalreasons, othertyreremovalreason].map(text =>
    text === 'null' ? '' : (text ?? ''),
  )
  if (!additional) return `\nTyre removal reason: ${other}`
  const ids = additional.split('^').map(wholeNumber)
  let reasons = ''
  for (const id of ids)
    if (id !== RemovalReason.Other) reasons += ` ${await GetRemovalReasonDescription_ForReasonId(id, on)},`
  // Each description ends with a comma. With two ordinary reasons A and B, ' A, B,' loses its last
  // comma. If the list ends with Other, the comma stays, because the fitter's own text follows: '
  // A, worn'.
  if (ids.at(-1) !== RemovalReason.Other) reasons = reasons.slice(0, -1)
  return `\nTyre removal reasons:${reasons}${other && ` ${other}`}`
}

/** The comments of a completed job also say in words what the work item has as ids. */
async function commentsOf(item: QueuedWorkItem, isComplete: boolean, on: Queries): Promise<string> {
  const comments = item.comments ?? ''
  // A job that is not complete sends just what was typed.
  if (!isComplete) return decodeText(comments)
  const repair = await GetTabletRepairTypeById(item.RepairTypeId, on)
  const damage = await GetTabletDamageReasonById(item.DamageReason, on)
  const priority = await GetWorkPriorityById(item.workPriority, on)
  const followUpWork = await GetTabletFollowUpWorkOptionById(item.followUpWorkOption, on)
  // A part without a value is empty. An item with just a damage size of 40 and the comment 'ok'
  // gives 'Damage Size: 40mm| ok'. Decoding comes after the joining, so it covers the descriptions
  // too.
  return decodeText(
    [
      repair ? `${repair.repairType}. ` : '',
      damage ? `Reason: ${damage.damageReason}. ` : '',
      item.DamageSize === null ? '' : `Damage Size: ${item.DamageSize}mm| `,
      comments,
      await tyreRemovalReasons(item, on),
      priority ? ` |Follow Up Work Priority: ${priority.priority}` : '',
      followUpWork === null ? '' : ` |Follow Up Work: ${followUpWork}`,
    ].join(''),
  )
}

/** Makes work items as the server gets them. */
async function workToSend(items: readonly QueuedWorkItem[], isComplete: boolean, on: Queries) {
  const workItems: WorkItemPushRecord[] = []
  for (const item of items) {
    // Without a reason id, the text in unknownremovalreason takes its place.
    const removalReason = item.tyreremovalreason
      ? await GetRemovalReasonDescription_ForReasonId(item.tyreremovalreason, on)
      : decodeText(item.unknownremovalreason ?? '')
    // commentsOf gets the item as stored, because tyreRemovalReasons compares the reason's id. The
    // words replace that id only in the record for fieldsOf.
    const inWords = { tyreremovalreason: removalReason, comments: await commentsOf(item, isComplete, on) }
    workItems.push(fieldsOf(workItemColumns, { ...item, ...inWords }) as WorkItemPushRecord)
  }
  return workItems
}

/**
 * The id is that of the row in queue_jobs, not the job's own id.
 */
export interface JobCopy {
  id: number
  isComplete: boolean
}

/** Gives the work of a copy as the server gets it, or that of the job as it would get it now. */
export async function readWorkToSend(jobId: string, copy: JobCopy | null, on: Queries = database) {
  // Both sources give rows of the same shape, so a comparison of the two results is not upset by
  // different conversion.
  const items = copy
    ? on.selectFrom('queue_workitems').selectAll().where('jobqueueid', '=', copy.id).orderBy('id')
    : raw(ProduceWorkItemList(jobId, 0).rows as RawBuilder<QueuedWorkItem>, on)
  const failed = failure('ReadWorkItemsFromQueue', 'Failed to read work items from upload queue', 203, file)
  // Without a copy the work counts as not complete, so its comments lack the added words.
  return workToSend(await all<QueuedWorkItem>(items, failed), copy?.isComplete ?? false, on)
}

async function ReadWorkItemsFromQueue(jobId: string, copy: JobCopy): Promise<WorkItemPushRecord[]> {
  const workItems = await readWorkToSend(jobId, copy)
  log(
    'ReadWorkItemsFromQueue',
    'Successfully read work item details from queue - reading photos details...',
    `Job Queue Id: ${copy.id}  WorkItem Count:${workItems.length}`,
  )
  return workItems
}

/** Leaves out photos that the server has got with an earlier copy of the job. */
async function ReadPhotosFromQueue(jobQueueId: number): Promise<PhotoPushRecord[]> {
  // A photo counts as sent only if the device's row has the same id and job, is synced and still
  // has the time of the copy. A missing time is compared as the text 'null'. A photo that has
  // since been deleted from photos, or whose time has changed, is therefore sent.
  const isSent = sql<boolean>`exists (select 1 from photos where photos.id = localid and photos.jobid = queue_photos.jobid
    and synced = 'true' and coalesce(cast(photos.time as text), 'null') = queue_photos.time)`
  const photos = await all(
    database
      .selectFrom('queue_photos')
      .selectAll()
      .where('jobqueueid', '=', jobQueueId)
      .where(photo => photo.not(isSent))
      .orderBy('id'),
    failure('ReadPhotosFromQueue', 'Failed to read photos from upload', 203, file),
  )
  log('ReadPhotosFromQueue', 'Successfully read photos from upload queue', `Job Queue Id: ${jobQueueId}`)
  return photos.map(photo => fieldsOf(photoColumns, photo) as PhotoPushRecord)
}

/** Null where the copy does not exist. */
export async function ReadJobDetailsFromQueue(
  jobQueueId: number,
  isComplete: boolean,
): Promise<QueuedJobDetails | null> {
  const job = await one(
    database.selectFrom('queue_jobs').selectAll().where('id', '=', jobQueueId),
    failure('ReadJobDetailsFromQueue', 'Failed to read job details from upload queue', 201, file),
  )
  // UploadQueuedJob then removes the queue item without sending anything.
  if (!job) return null
  log(
    'ReadJobDetailsFromQueue',
    'Successfully read job details from queue - reading work item details...',
    `Job Id: ${job.jobid}`,
  )
  // The copy's id, not the job's, selects work items and photos, so several copies of one job stay
  // apart.
  return {
    job,
    workItems: await ReadWorkItemsFromQueue(job.jobid!, { id: jobQueueId, isComplete }),
    photos: await ReadPhotosFromQueue(jobQueueId),
  }
}
