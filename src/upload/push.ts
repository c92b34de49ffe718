import { alert } from '@/device/prompts'
import { isBehindInspections, readAuditId } from '@/audits/together'
import { database, whenCommitted, type Queries } from '@/database/connection'
import { JobStatus } from '@/database/kinds'
import { CreateLogEntry, failure, logInfo, logFailure, timedFault } from '@/database/log'
import { isServerId } from '@/database/text'
import { currentJob } from '@/jobs/currentJob'
import { isClosed } from '@/jobs/lists'
import { GetCurrentJobStatus_ForJobId } from '@/jobs/lookups'
import { noteSent } from '@/jobs/seen'
import { keepOthersWork, noteTakenValues } from '@/jobs/serversCopy'
import { markEnded, UpdateLocalJobDetails_PostSend } from '@/jobs/updates'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { CompleteOrPauseJob, isJobAllocated, type ServerJobRecord } from '@/server/jobs'
import { ChangeVehicleOnKorvel } from '@/server/vehicles'
import { completeStockForOffice } from '@/stock/jobStock'
import { VehicleDiscrepancyCheck_PauseOrComplete } from '@/vehicles/discrepancy'
import { settleVehicleChange } from '@/vehicles/jobVehicle'
import { endAsOnServer, nameJob, removeWithCopy } from './endedJobs'
import { vehicleIdToSend, vehicleState } from './newVehicles'
import { askForJob, askPastFaults, isRefusal, keep, remove, taken, type Outcome, type QueuedItem } from './outcome'
import { JobPushForm, type QueuedJobDetails } from './payload'
import { ReadJobDetailsFromQueue } from './payloadReading'
import { giveWorkBack } from './refusedJobs'
import { UpdatePhotoSyncedStatus_ForLIstOfIds, UpdateWorkItemApiIds, type WorkItemIds } from './sent'
import { hasQueueItem, type QueueItemType } from './queue'
import { DeleteJobDetailsFromUploadQueue, dropCopies } from './snapshots'
import { AddQueuedStatusUpdate } from './statusUpdates'
import { FixZeroVehicleId } from './zeroVehicle'

const file = 'backgroundupload'

const log = (location: 'UploadQueuedJob' | 'PushJob', description: string, details?: string) =>
  void logInfo({ file, location, description, details })

/** The answer has the ids as a JSON text. Without them it still means that the server has the job. */
function workItemIds(answer: unknown): WorkItemIds[] {
  try {
    return Object.entries(JSON.parse(answer as string) as object)
      .map(([apiId, localId]) => ({ apiId: Number(apiId), localId: Number(localId) }))
      .filter(({ apiId, localId }) => isServerId(apiId) && isServerId(localId))
  } catch {
    return []
  }
}

/** Gives the work as it was sent, with the ids that the server has given it. */
const withIds = (workItems: QueuedJobDetails['workItems'], ids: readonly WorkItemIds[]) =>
  workItems.map(item => {
    const given = ids.find(({ localId }) => localId === item.Tablet_WorkItemId)
    return given ? { ...item, WorkItemId: given.apiId } : item
  })

const notDropped = (jobId: string) =>
  failure('PostPushJobProcessing', `Failed to remove earlier items of job ${jobId}`, 204, file)

/** A copy of a job on its way to the server, with its item in the queue. */
interface Push extends QueuedJobDetails {
  item: QueuedItem
  isComplete: boolean
}

function PostPushJobProcessing({ job, workItems, photos, isComplete, item }: Push, answer: unknown): Outcome {
  const jobId = item.jobid!
  log('PushJob', `Job ${jobId} sent successfully - beginning post processing`)
  const ids = workItemIds(answer)
  const outcome = removeWithCopy(item, async tx => {
    await UpdateLocalJobDetails_PostSend(
      jobId,
      isComplete ? JobStatus.Sent : JobStatus.Paused,
      job.lastmodifieddate,
      tx,
    )
    await UpdatePhotoSyncedStatus_ForLIstOfIds(
      photos.map(({ tabletPhotoId }) => tabletPhotoId),
      item.itemid!,
      tx,
    )
    await UpdateWorkItemApiIds(ids, jobId, tx)
    await noteSent(jobId, item.itemid!, withIds(workItems, ids), tx)
    // Earlier copies are out of date. Sent after this one, they would undo it on the server.
    await dropCopies(jobId, 'pause', notDropped(jobId), tx, item.id)
    whenCommitted(() => log('PushJob', 'Job post processing complete'))
  })
  return { ...outcome, afterwards: () => noteTakenValues(jobId) }
}

/** The job has ended on the server since the upload has asked for it. */
async function JobAlreadyCompleteHandler({ job, item }: Push): Promise<Outcome> {
  const jobId = item.jobid!
  const serversJob = await askForJob(jobId)
  if (serversJob && isClosed(serversJob)) return taken(tx => endAsOnServer(jobId, serversJob, tx))
  log('PushJob', `Job ${jobId} has already been completed - removing from queue`)
  return removeWithCopy(item, async tx => {
    await completeStockForOffice(jobId, tx)
    await UpdateLocalJobDetails_PostSend(jobId, JobStatus.Sent, job.lastmodifieddate, tx)
  })
}

/** Tells whether the fitter has paused, completed or cancelled the job again since. Then only the later item counts. */
const hasLaterItem = (
  { id, jobid }: QueuedItem,
  tx: Queries,
  types: QueueItemType[] = ['pause', 'complete', 'cancel'],
) =>
  hasQueueItem(
    { jobId: jobid, types, after: id },
    failure('FailedToPushJobHandler', `Failed to find later items of job ${jobid}`, 203, file),
    tx,
  )

const givenAwayText = (name: string, id: string) =>
  `${name} (VantroID: ${id}) is no longer allocated to you.\n` +
  'Your latest entries for it could not be sent. Please tell the office.'

async function givenUpText(item: QueuedItem, isForeign: boolean, tx: Queries) {
  const { name, id, isAudit } = await nameJob(item.jobid!, tx)
  if (isForeign) return givenAwayText(name, id)
  const advice = isAudit
    ? 'This audit has been placed on hold. Please check its inspections and try resending.'
    : 'This job has been placed on hold. Please check the job details and try resending.'
  return `Failed to send ${name}! (VantroID: ${id})\n${advice}`
}

/** The office has given the job to somebody else. */
const foreign = 403

/**
 * True for a completed inspection that the office has taken out of the fitter's audit. He can't reject it as he can a
 * job, so on hold it would keep the audit from ever being completed.
 */
async function isOutOfAudit(jobId: string): Promise<boolean> {
  if ((await GetCurrentJobStatus_ForJobId(jobId)) !== JobStatus.Completed) return false
  const auditId = await readAuditId(jobId, database)
  return auditId !== null && auditId !== jobId && (await nullIfFailed(isJobAllocated(auditId))) === true
}

/** What he has measured stays on the device as long as the audit does. */
async function endInspection(jobId: string, tx: Queries) {
  await markEnded(jobId, tx)
  whenCommitted(() => void alert(givenAwayText('Inspection', jobId)))
}

/**
 * The server refuses the job as it is. The fitter finds it on hold and reads that it was not sent. Of a job that is
 * somebody else's the server hears nothing more.
 */
export async function FailedToPushJobHandler(item: QueuedItem, status?: number): Promise<Outcome> {
  const jobId = item.jobid!
  const isForeign = status === foreign
  const endsHere = isForeign && (await isOutOfAudit(jobId))
  return remove(async tx => {
    const isLatest = !(await hasLaterItem(item, tx))
    if (isLatest && endsHere) await endInspection(jobId, tx)
    else if (isLatest) {
      if (!isForeign) await AddQueuedStatusUpdate(jobId, JobStatus.Paused, { comments: 'Job upload failed' }, tx)
      await giveWorkBack(jobId, tx)
      const text = await givenUpText(item, isForeign, tx)
      whenCommitted(() => void alert(text))
    }
    await DeleteJobDetailsFromUploadQueue(item.itemid!, jobId, tx)
  })
}

function makeForm(push: Push) {
  try {
    return JobPushForm(push, push.isComplete)
  } catch (fault) {
    const description = 'Failed to prepare form data object for sending'
    throw logFailure(fault, { file, location: 'PushJob', description, code: 100, details: timedFault })
  }
}

const mostResends = 3

async function PushJob(push: Push): Promise<Outcome> {
  const { item, isComplete } = push
  const { parts, logged } = makeForm(push)
  for (let attempt = 0; ; attempt++) {
    log(
      'PushJob',
      `Pushing job ${item.jobid} to Korvel (${isComplete ? 'Complete' : 'Pause'})`,
      `Form Data Payload = ${logged}`,
    )
    try {
      return PostPushJobProcessing(push, await CompleteOrPauseJob(parts))
    } catch (error) {
      if (!(error instanceof CallFailed)) throw error
      if (error.status === 409) return JobAlreadyCompleteHandler(push)
      if (error.status === 410) return PostPushJobProcessing(push, null)
      if (!isRefusal(error) || error.status === foreign || attempt === mostResends) throw error
    }
    const description = `Failed to push ${isComplete ? 'completed' : 'paused'} job. Attempt ${attempt}/2`
    void CreateLogEntry({ file, location: 'PushJob', description, code: 500, isError: false })
  }
}

/**
 * Gives the server's id of the vehicle to which the fitter has moved the job. "awaited" means that the vehicle is still
 * to be made, null that the server refuses it. For a completed job the server is asked at once to find or make the
 * vehicle, even if that is held.
 */
async function findNewVehicle(jobId: string, { job: { vehicleid }, workItems }: QueuedJobDetails, isComplete: boolean) {
  const state = await vehicleState(vehicleid)
  if (state === 'onServer') return vehicleid!
  if (state === 'waits' || (state === 'held' && !isComplete)) return 'awaited'
  return isComplete ? FixZeroVehicleId(jobId, workItems) : null
}

/** Sends a job that the fitter has moved to another vehicle. The server has to have that vehicle first. */
async function pushWithNewVehicle(
  item: QueuedItem,
  details: QueuedJobDetails,
  isComplete: boolean,
  serversVehicleId: number | undefined,
): Promise<Outcome> {
  const jobId = item.jobid!
  const vehicleId = await findNewVehicle(jobId, details, isComplete)
  // The job was completed since. The completion carries all of its work, and does not have to wait for the vehicle.
  if (vehicleId === 'awaited' && (await hasLaterItem(item, database, ['complete']))) return FailedToPushJobHandler(item)
  if (vehicleId === 'awaited') return keep
  // Without the new vehicle the work would end up at the old one, from which the fitter has moved the job away.
  if (!vehicleId) return FailedToPushJobHandler(item)
  if (serversVehicleId !== Number(vehicleId)) await askPastFaults(() => ChangeVehicleOnKorvel(jobId, vehicleId))
  await settleVehicleChange(jobId, vehicleId)
  return PushJob({ ...details, job: { ...details.job, vehicleid: vehicleId }, item, isComplete })
}

/**
 * Gives what the server is told of the vehicle. The office can have given the job another one, which the device could
 * not take over: the job stays there.
 */
function vehicleToSend({ vehicleid, osvaxleconfig }: QueuedJobDetails['job'], serversJob: ServerJobRecord | null) {
  const onServer = serversJob?.vehicleId
  const isOther = isServerId(vehicleid) && isServerId(onServer) && String(onServer) !== vehicleid
  if (isOther) return { vehicleid: String(onServer), osvaxleconfig: null }
  // This is the vehicle's id from before the repair, on purpose: the server has given the job its vehicle during the
  // repair, and a 0 changes nothing there.
  return { vehicleid: vehicleIdToSend(vehicleid), osvaxleconfig }
}

/**
 * Tells whether the fitter works at the job. Somebody else can have completed it, but it must not end under his hands:
 * he would not be told of what he enters from then on.
 */
const isOpenHere = async (item: QueuedItem) =>
  currentJob().id === item.jobid && !(await hasLaterItem(item, database, ['complete', 'cancel']))

/** Sends a job as it was when the fitter paused or completed it, but with the vehicle that it has now. */
export async function UploadQueuedJob(item: QueuedItem, isComplete: boolean): Promise<Outcome> {
  const { itemid, jobid } = item
  const jobId = jobid!
  log('UploadQueuedJob', `Beginning upload of job queue item ${itemid} - reading job details from queue`)
  const serversJob = await askForJob(jobId)
  const isCancelled = serversJob?.jobStatusId === JobStatus.Cancelled
  if ((isComplete || isCancelled) && (await isBehindInspections(jobId, isCancelled))) return keep
  if (serversJob && isClosed(serversJob))
    return !isCancelled && (await isOpenHere(item)) ? keep : taken(tx => endAsOnServer(jobId, serversJob, tx))
  if (serversJob) await VehicleDiscrepancyCheck_PauseOrComplete(jobId, serversJob)
  if (serversJob && !(await keepOthersWork(serversJob))) return keep

  const details = await ReadJobDetailsFromQueue(itemid!, isComplete)
  if (!details) {
    log('UploadQueuedJob', 'No data to read from job queue, removing main upload queue item')
    return remove()
  }
  log('UploadQueuedJob', `Successfully read details for job ${jobId} from queue`)
  if (details.job.hasVehicleChanged !== 'false')
    return pushWithNewVehicle(item, details, isComplete, serversJob?.vehicleId)
  const { vehicleid: vehicleId } = details.job
  // The server has made the job without its vehicle, and another job of the vehicle has brought the id since.
  if (serversJob?.vehicleId === 0 && isServerId(vehicleId)) await nullIfFailed(ChangeVehicleOnKorvel(jobId, vehicleId))
  if (isComplete) await FixZeroVehicleId(jobId, details.workItems)
  return PushJob({ ...details, job: { ...details.job, ...vehicleToSend(details.job, serversJob) }, item, isComplete })
}
