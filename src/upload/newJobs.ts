import { sql } from 'kysely'
import { readAuditId } from '@/audits/together'
import { deviceIdentifier } from '@/device/identity'
import { alert } from '@/device/prompts'
import { device } from '@/device/stores'
import { database, transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { failure } from '@/database/log'
import { one, run } from '@/database/query'
import { requiredText, textOr } from '@/database/rows'
import { flagOf, isServerId, isSet, wholeNumber } from '@/database/text'
import { DeleteJobByJobId, GetJobToDelete } from '@/jobs/deletion'
import { UpdateCompanyJobId_ForJobId, UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { CheckIfJobExists, GetPendingJob, GetServerJobId } from '@/jobs/lookups'
import { changeJob } from '@/jobs/updates'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { InitiateTabletJob, type NewJobReply } from '@/server/jobs'
import { InsertLiveStockTransaction, storedTransactionCount } from '@/stock/transactions'
import { isVehicleAwaited, vehicleIdToSend } from './newVehicles'
import { hold, keep, remove, taken, tryAgain, type Outcome, type QueuedItem } from './outcome'
import { AddQueueItem } from './queue'
import { countRefusal, holdNewJob } from './refusedJobs'

const file = 'backgroundupload'

const nextSuffix = () => wholeNumber(device.get('jobIdSuffix')) ?? 1

/** The id of a job until the server has given it one. The suffix grows with each job. */
export const newTemporaryJobId = () =>
  [deviceIdentifier(), device.get('userid'), new Date().toISOString(), nextSuffix()].join('_')

export interface MadeJob {
  /** Given where the answers to its risk assessment are stored under an id already. */
  id?: string | null
  jobTypeId: number
  fleetId: number | null
  /** The server recognises the job by this if it has made it before and the answer was lost. */
  compositeId?: string | null
  /** "-1" for jobs that have no vehicle. */
  vehicleId: string
  vrm?: string | null
  location: string
  startedDate: number
  /** The audit to which an inspection belongs. */
  parentJobId?: string | null
  locationId?: number | null
}

const typesWithInvoice: readonly number[] = [JobType.Breakdown, JobType.ScheduledWork, JobType.SupplyOnly]

/**
 * Queues a job that the server is to make, and gives its temporary id. With live stock the warehouse is told too. Store
 * all that belongs to the job in the same transaction.
 */
export const AddNewJobToUploadQueue = (
  job: MadeJob,
  settings: CompanySettings = {},
  on: Queries = database,
): Promise<string> =>
  transaction(async tx => {
    const temporaryId = newTemporaryJobId()
    const id = job.id ?? temporaryId
    const insert = tx
      .insertInto('pending_newjobs')
      .values({
        id,
        type: job.jobTypeId,
        fleetid: job.fleetId,
        vehicleid: job.vehicleId,
        vehiclevrm: textOr(job.vrm, 'null'),
        location: requiredText(job.location),
        starteddate: job.startedDate,
        jobcompositeid: job.compositeId ?? temporaryId,
        parentjobid: job.jobTypeId === JobType.FleetAudit ? id : (job.parentJobId ?? 'null'),
        holdinqueue: flagOf(await isVehicleAwaited(job.vehicleId, tx)),
        locationid: job.locationId ?? 'null',
      })
      .returning(sql<number>`rowid`.as('itemId'))
    const stored = await one(
      insert,
      failure('AddNewJobToUploadQueue', 'Failed to add new job to upload queue', 201, file),
    )
    device.set('jobIdSuffix', String(nextSuffix() + 1))
    await AddQueueItem({ type: 'PendingNewJob', jobId: id, itemId: stored!.itemId }, tx)
    const hasLiveStock = usesLiveStock(settings) && storedTransactionCount() !== null
    if (hasLiveStock && typesWithInvoice.includes(job.jobTypeId))
      await InsertLiveStockTransaction({ type: 'AcceptInvoice', jobId: id }, tx)
    return id
  }, on)

const RemoveNewJobFromUploadQueue = (id: string, on: Queries = database) =>
  run(
    on.deleteFrom('pending_newjobs').where('id', '=', id),
    failure('RemoveNewJobFromUploadQueue', 'Failed to removed new job from upload queue', 204, file),
  )

type PendingJob = NonNullable<Awaited<ReturnType<typeof GetPendingJob>>>

/**
 * The server has made the job, so everything changes to its id. The device can have the job twice: if an answer was
 * lost, it also came with the server's list.
 */
const takeNewId = (
  { KorvelUniqueJobId, JobSeedId, isUnlinked }: NewJobReply,
  { id: temporaryId, vehicleid, parentjobid }: PendingJob,
) =>
  taken(async tx => {
    const jobId = String(KorvelUniqueJobId)
    if (await CheckIfJobExists(jobId, tx)) await DeleteJobByJobId(await GetJobToDelete(jobId, temporaryId, tx), tx)
    await UpdateJobWithNewJobId_All(jobId, temporaryId, tx)
    // The inspections of an audit find it by its temporary id, whichever copy stays.
    await changeJob(
      jobId,
      { batchnumber: temporaryId },
      failure('ProcessPendingNewJob', 'Failed to keep the temporary id', 202, file),
      tx,
    )
    await UpdateCompanyJobId_ForJobId(JobSeedId, jobId, tx)
    await RemoveNewJobFromUploadQueue(temporaryId, tx)
    if (isUnlinked && isSet(parentjobid))
      await AddQueueItem({ type: 'SetInspectionAuditId', jobId, vehicleId: vehicleid, itemId: null }, tx)
  })

export const refuseNewJob = async ({ jobid }: QueuedItem): Promise<Outcome> =>
  hold(async tx => {
    if (!(await holdNewJob(jobid!, tx))) return
    await countRefusal(jobid!, tx)
    // For an audit with all of its inspections the text is the same, so that the fitter reads it once.
    const auditId = await readAuditId(jobid!, tx)
    const name = auditId === null ? `job ${jobid}` : `audit ${auditId}`
    whenCommitted(() => void alert(`Failed to create new job - suspending all related data uploads for ${name}`))
  })

/** Has the server make the job. What waits for that can follow in the same upload, under the server's id. */
export async function ProcessPendingNewJob({ jobid }: QueuedItem): Promise<Outcome> {
  const job = await GetPendingJob(jobid!)
  if (!job) return remove()
  if (await isVehicleAwaited(job.vehicleid)) return keep
  const reply = await InitiateTabletJob(
    {
      jobTypeId: job.type!,
      location: job.location!,
      fleetId: job.fleetid,
      vehicleId: wholeNumber(vehicleIdToSend(job.vehicleid)),
      startedDate: new Date(Number(job.starteddate)).toISOString(),
      jobCompositeId: job.jobcompositeid!,
      parentjobid: await GetServerJobId(job.parentjobid),
    },
    job.transactionCount,
  )
  return reply && isServerId(reply.KorvelUniqueJobId) ? takeNewId(reply, job) : tryAgain
}
