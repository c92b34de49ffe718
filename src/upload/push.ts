import { alert } from '@/device/prompts'
import { whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { CreateLogEntry, failure, logInfo, reported, timedFault } from '@/database/log'
import { all, one } from '@/database/query'
import { isServerId } from '@/database/text'
import { DeleteJob_ForJobId } from '@/jobs/deletion'
import {
  SetJobCompletionDate, SetJobStatusToPaused_ForJobId, UpdateJobStatus_ForJobId, UpdateJobSyncedStatus_ForJobId,
  UpdateLocalJobDetails_PostSend,
} from '@/jobs/updates'
import { CallFailed, inPassing } from '@/server/failures'
import { CompleteOrPauseJob, LoadJobDetails } from '@/server/jobs'
import { ChangeVehicleOnKorvel } from '@/server/vehicles'
import { settleVehicleChange } from '@/vehicles/jobVehicle'
import { isUnsentVehicle } from './newVehicles'
import { keep, remove, type Outcome, type QueuedItem } from './outcome'
import { JobPushForm, type QueuedJobDetails, type QueuedJobRecord } from './payload'
import { ReadJobDetailsFromQueue } from './payloadReading'
import { UpdatePhotoSyncedStatus_ForLIstOfIds, UpdateWorkItemApiIds, type WorkItemIds } from './sent'
import { DeleteJobDetailsFromUploadQueue } from './snapshots'
import { AddQueuedStatusUpdate } from './statusUpdates'
import { FixZeroVehicleId } from './zeroVehicle'

const file = 'backgroundupload'

const tell = (location: 'UploadQueuedJob' | 'PushJob', description: string, details?: string) =>
  void logInfo({ file, location, description, details })

/** A snapshot on its way to the server, with its item. */
interface Push extends QueuedJobDetails {
  item: QueuedItem
  jobId: string
  isComplete: boolean
}

/** The item and its snapshot go, with what else follows from the answer. */
const settled = ({ item, jobId }: Push, follows: (tx: Queries) => Promise<unknown>) =>
  remove(async tx => {
    await follows(tx)
    await DeleteJobDetailsFromUploadQueue(item.itemid!, jobId, tx)
  })

/** The office, or an earlier push whose answer was lost, was first. */
function closedOnServer(push: Push, status: number): Outcome {
  const { jobId } = push
  const told = `Job ID: ${jobId}`
  tell('UploadQueuedJob', `Korvel Job Status = ${status}. Removing UploadQueue Item`, told)
  if (status === JobStatus.Cancelled) {
    tell('UploadQueuedJob', `Job ${jobId} cancelled in Korvel. Deleting Cancelled Job`, told)
    return settled(push, tx => DeleteJob_ForJobId(jobId, tx))
  }
  tell('UploadQueuedJob', `Job ${jobId} complete in Korvel. Setting completed status on tablet`, told)
  return settled(push, async tx => {
    await UpdateJobSyncedStatus_ForJobId(jobId, true, tx)
    await UpdateJobStatus_ForJobId(jobId, JobStatus.Sent, tx)
    await SetJobCompletionDate(jobId, tx)
  })
}

/** The ids are JSON in a text. An answer without them says as well that the server has the job. */
function workItemIds(answer: unknown): WorkItemIds[] {
  try {
    return Object.entries(JSON.parse(answer as string) as object)
      .map(([apiId, localId]) => ({ apiId: Number(apiId), localId: Number(localId) }))
      .filter(({ apiId, localId }) => isServerId(apiId) && isServerId(localId))
  } catch {
    return []
  }
}

/** Copies that the fitter made earlier, and that wait all the same, say nothing new: sent now, they would take the server's job back. */
async function dropEarlierCopies({ item, jobId }: Push, tx: Queries) {
  const earlier = tx.deleteFrom('uploadqueue').where('jobid', '=', jobId).where('type', '=', 'pause').where('id', '<', item.id).returning('itemid')
  const failed = failure('PostPushJobProcessing', `Failed to remove earlier items of job ${jobId}`, 204, file)
  for (const { itemid } of await all(earlier, failed)) await DeleteJobDetailsFromUploadQueue(itemid!, jobId, tx)
}

function PostPushJobProcessing(push: Push, answer: unknown): Outcome {
  const { job, jobId, photos, isComplete, item } = push
  tell('PushJob', `Job ${jobId} sent successfully - beginning post processing`)
  return settled(push, async tx => {
    await UpdateLocalJobDetails_PostSend(jobId, isComplete ? JobStatus.Sent : JobStatus.Paused, job.lastModifiedDate, tx)
    await UpdatePhotoSyncedStatus_ForLIstOfIds(photos.map(({ tabletPhotoId }) => tabletPhotoId!), item.itemid!, tx)
    await UpdateWorkItemApiIds(workItemIds(answer), jobId, tx)
    await dropEarlierCopies(push, tx)
    whenCommitted(() => tell('PushJob', 'Job post processing complete'))
  })
}

function JobAlreadyCompleteHandler(push: Push): Outcome {
  const { job, jobId } = push
  tell('PushJob', `Job ${jobId} has already been completed - removing from queue`)
  return settled(push, tx => UpdateLocalJobDetails_PostSend(jobId, JobStatus.Sent, job.lastModifiedDate, tx))
}

/** What the fitter did with the job later goes to the server by itself, and holds. */
const hasLaterItem = async ({ item, jobId }: Push, tx: Queries) =>
  (await one(tx.selectFrom('uploadqueue').select('id').where('jobid', '=', jobId).where('type', 'in', ['pause', 'complete', 'cancel'])
    .where('id', '>', item.id).limit(1), failure('FailedToPushJobHandler', `Failed to find later items of job ${jobId}`, 203, file))) !== null

const givenUpText = ({ companyJobId, id }: QueuedJobRecord) =>
  `Failed to send Job${companyJobId === null ? '' : ` ${companyJobId}`}! (VantroID: ${id})\n` +
  'This job has been placed on hold. Please check the job details and try resending.'

/** The server will not take the job as it is: the fitter finds it on hold. */
const FailedToPushJobHandler = (push: Push): Outcome =>
  settled(push, async tx => {
    if (await hasLaterItem(push, tx)) return
    const { job, jobId } = push
    await AddQueuedStatusUpdate(jobId, JobStatus.Paused, { comments: 'Job upload failed' }, tx)
    await SetJobStatusToPaused_ForJobId(jobId, tx)
    await UpdateJobSyncedStatus_ForJobId(jobId, false, tx)
    whenCommitted(() => void alert(givenUpText(job)))
  })

function formOf(push: Push) {
  try {
    return JobPushForm(push, push.isComplete)
  } catch (fault) {
    const description = 'Failed to prepare form data object for sending'
    throw reported(fault, { file, location: 'PushJob', description, code: 100, details: timedFault })
  }
}

const resends = 3

async function PushJob(push: Push): Promise<Outcome> {
  const { jobId, isComplete } = push
  const { parts, logged } = formOf(push)
  for (let attempt = 0; ; attempt++) {
    tell('PushJob', `Pushing job ${jobId} to Korvel (${isComplete ? 'Complete' : 'Pause'})`, `Form Data Payload = ${logged}`)
    try {
      return PostPushJobProcessing(push, await CompleteOrPauseJob(parts))
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      if (error.status === 409) return JobAlreadyCompleteHandler(push)
      if (error.status === 410) return PostPushJobProcessing(push, null)
      if (error.status !== 400 && error.status !== 500) return keep
    }
    if (!isComplete || attempt === resends) return FailedToPushJobHandler(push)
    const description = `Failed to push completed job. Attempt ${attempt}/2`
    void CreateLogEntry({ file, location: 'PushJob', description, code: 500, isError: false })
  }
}

const closed: readonly number[] = [JobStatus.Completed, JobStatus.Sent, JobStatus.Closed, JobStatus.Cancelled]

/** Sends a paused or completed job as it stood then. */
export async function UploadQueuedJob(item: QueuedItem, isComplete: boolean): Promise<Outcome> {
  tell('UploadQueuedJob', `Beginning upload of job queue item ${item.itemid} - reading job details from queue`)
  const details = await ReadJobDetailsFromQueue(item.itemid!, isComplete)
  if (!details) {
    tell('UploadQueuedJob', 'No data to read from job queue, removing main upload queue item')
    return remove()
  }
  const push = { ...details, item, jobId: String(details.job.id), isComplete }
  const { job: { hasVehicleChanged, vehicleId }, jobId } = push

  const known = await inPassing(LoadJobDetails(jobId))
  if (known && closed.includes(known.jobStatusId)) return closedOnServer(push, known.jobStatusId)
  if (hasVehicleChanged !== 'false') {
    if (await isUnsentVehicle(vehicleId)) return keep
    if (isServerId(vehicleId) && known?.vehicleId !== Number(vehicleId)) await ChangeVehicleOnKorvel(jobId, vehicleId)
    await settleVehicleChange(jobId, vehicleId!)
  }
  tell('UploadQueuedJob', `Successfully read details for job ${jobId} from queue`)
  if (isComplete) await inPassing(FixZeroVehicleId(jobId, details.workItems))
  return PushJob(push)
}
