import { localDateTimeText } from '@/device/clock'
import { transaction, whenCommitted, type Queries } from '@/database/connection'
import { JobType } from '@/database/kinds'
import { CreateLogEntry, failure, logInfo } from '@/database/log'
import { all, one, run } from '@/database/query'
import { encodeText, flagOf, isServerId, orEmpty, wholeNumber } from '@/database/text'
import { GetTabletJobById } from '@/jobs/lookups'
import { changeJob } from '@/jobs/updates'
import { CallFailed, nullIfFailed } from '@/server/failures'
import { FixVehicleOnKorvel, type KorvelVehicleRecord } from '@/server/vehicles'
import { GetVehicleDetailsById } from '@/vehicles/cache'
import { axleRows } from '@/vehicles/download'
import { isSameVehicle } from '@/vehicles/identity'
import { replaceEntered } from './newVehicles'
import { askPastFaults, isRefusal } from './outcome'
import type { WorkItemPushRecord } from './payload'

const file = 'backgroundupload'

type TabletJob = NonNullable<Awaited<ReturnType<typeof GetTabletJobById>>>

const log = (location: string, description: string, details = '') =>
  void logInfo({ file, location, description, details })
/** Logs a step of the repair only if its transaction is committed. */
const logWhenCommitted = (...entry: Parameters<typeof log>) => whenCommitted(() => log(...entry))

const failed = (location: string, description: string) => failure(location, description, 204, file)
const notDeleted = (description: string) => failed('DeleteZeroVehicleFromQueue', description)

/** Stores the vehicle. If the device has it already, its row and its axles stay. */
async function InsertFixedVehicle({ vehicleId, axles, ...vehicle }: KorvelVehicleRecord, tx: Queries) {
  const id = String(vehicleId)
  const text = (value: string | null) => encodeText(value ?? '')
  const inserted = await one(
    tx
      .insertInto('cache_vehicledata')
      .values({
        id,
        vrm: text(vehicle.vrm),
        fleetid: vehicle.fleetId,
        companyid: vehicle.companyId,
        companyname: text(vehicle.companyName),
        fleetnumber: text(vehicle.fleetNumber),
        make: text(vehicle.make),
        istrailer: flagOf(vehicle.isTrailer),
        locationid: vehicle.locationId,
      })
      .onConflict(conflict => conflict.column('id').doNothing())
      .returning('id'),
    failed('InsertFixedVehicle', `Else statement 2. Failed to insert vehicle ${id}`),
  )
  if (!inserted || !axles?.length) return
  await run(
    tx.insertInto('cache_vehicleaxledata').values(axleRows(id, axles)),
    failed('InsertAxles', `Failed to insert axles for vehicle ${id}`),
  )
}

/** Deletes changes of axles that name the vehicle "0": they can never be sent. */
async function DeleteZeroVehicleAxles(tx: Queries) {
  const configs = await all(
    tx.selectFrom('queue_axleconfigs').selectAll().where('vehicleid', '=', '0'),
    notDeleted('Failed to find queue_axleconfigs records for vehicle id of 0'),
  )
  if (!configs.length) return
  await run(
    tx.deleteFrom('queue_axles').where(
      'axleconfigqueueid',
      'in',
      configs.map(({ id }) => id),
    ),
    notDeleted(`Failed to delete queue_axles records ${JSON.stringify(configs)}`),
  )
  await run(
    tx.deleteFrom('queue_axleconfigs').where('vehicleid', '=', '0'),
    notDeleted('Failed to delete queue_axleconfigs records for vehicle id of 0'),
  )
  const items = tx.deleteFrom('uploadqueue').where('vehicleid', '=', '0').where('type', '=', 'axleconfig')
  logWhenCommitted(
    'DeleteZeroVehicleAxles',
    'Deleting queued axle config for vehicle with ID of 0',
    items.compile().sql,
  )
  await run(items, notDeleted('Failed to delete uploadqueue records for vehicle id of 0 and type of axleconfig'))
}

async function FixQueue(jobId: string, vehicle: KorvelVehicleRecord, tx: Queries) {
  logWhenCommitted(
    'FixQueue',
    'Attempting to Fix Queue',
    'Will attempt to delete references to 0 vehicle id in pending_newvehicles, queue_axleconfigs, and queue_axles',
  )
  await replaceEntered(vehicle, null, tx)
  logWhenCommitted('FixQueue', 'Attempting to delete axles from queue')
  await DeleteZeroVehicleAxles(tx)
  logWhenCommitted(
    'FixQueue',
    'Attempting to Fix job within uploadqueue',
    'Deleted references to vehicle id 0 in queue_axleconfigs and relevant queue_axles records',
  )
  await run(
    tx
      .updateTable('queue_jobs')
      .set({ vehicleid: String(vehicle.vehicleId) })
      .where('jobid', '=', jobId),
    failed('FixQueuedJob', `Failed to update vehicle id in queue_jobs for job ${jobId}`),
  )
  logWhenCommitted('FixQueue', 'Queue Fix Attempted', `Time stamp = ${localDateTimeText()}|   Queue Fix completed`)
}

/** Stores the vehicle, and gives it to the job and to whatever else waits for it. */
const takeFixedVehicle = (jobId: string, vehicle: KorvelVehicleRecord) =>
  transaction(async tx => {
    const location = 'FixZeroVehicleId'
    await InsertFixedVehicle(vehicle, tx)
    logWhenCommitted(location, 'Vehicle Record Fixed on Tablet')
    await changeJob(
      jobId,
      { vehicleid: String(vehicle.vehicleId) },
      failed('UpdateJobVehicleId', `Failed to update vehicle id 0 to vehicle id ${vehicle.vehicleId} for job ${jobId}`),
      tx,
    )
    logWhenCommitted(location, 'Job Record Fixed on Tablet')
    await FixQueue(jobId, vehicle, tx)
    logWhenCommitted(location, 'Queued items for references to vehicle id of 0 fixed for this job')
  })

async function isVehicleOfJob({ vehicleid, vehiclevrm }: TabletJob, found: KorvelVehicleRecord): Promise<boolean> {
  const entered = await GetVehicleDetailsById(vehicleid ?? '')
  return isSameVehicle({ vrm: entered?.vrm ?? vehiclevrm, fleetNumber: entered?.fleetnumber ?? null }, found)
}

const typesWithoutVehicle: readonly (number | null)[] = [JobType.SupplyOnly, JobType.FleetAudit]

/**
 * Has the server find or make the vehicle of a completed job that has none there, and gives its id. Null where the
 * server has none for it, or the job needs none. If the server did not answer, that failure is thrown on, and the job
 * waits: after its completion nothing else would bring it the vehicle.
 */
export async function FixZeroVehicleId(
  jobId: string,
  workItems: readonly WorkItemPushRecord[],
): Promise<string | null> {
  const location = 'FixZeroVehicleId'
  const job = await GetTabletJobById(jobId)
  if (!job || typesWithoutVehicle.includes(wholeNumber(job.jobtypeid)) || isServerId(job.vehicleid)) return null
  const vrm = orEmpty(job.vehiclevrm)
  // Without a name the server would give any vehicle that has none either.
  if (!vrm) return null
  log(location, '0 Vehicle ID detected', 'Attempting to fix')
  const positions = workItems.map(({ WheelPosition }) => WheelPosition).join(',')
  const repair = () => FixVehicleOnKorvel(jobId, vrm, job.fleetid, positions)
  const answer = await askPastFaults(repair).catch((error: unknown) => {
    if (error instanceof CallFailed) return error
    throw error
  })
  const found = answer instanceof CallFailed ? null : answer
  // The fitter has moved the job to another vehicle. The server may only give that one: the work must not end up at a
  // third.
  const isThirdVehicle = job.hasVehicleChanged === 'true' && !!found && !(await isVehicleOfJob(job, found))
  const vehicle = isThirdVehicle ? null : found
  log(
    location,
    'Korvel Vehicle Check complete',
    `Korvel Returned: ${JSON.stringify(vehicle ?? false)} for parameters: Job ID = ${jobId}` +
      ` Job VRM = ${vrm} Fleet Id = ${job.fleetid} Workitems = ${JSON.stringify(workItems)}`,
  )
  if (!vehicle || !isServerId(vehicle.vehicleId)) {
    void CreateLogEntry({
      file,
      location,
      isApiCall: true,
      description: 'Retrieved Korvel vehicle was null',
      code: 0,
      details: `Time stamp = ${localDateTimeText()}|   Job Details = Job Id: ${jobId}, VRM: ${vrm}, Fleet ID: ${job.fleetid}`,
    })
    if (answer instanceof CallFailed && !isRefusal(answer)) throw answer
    return null
  }
  // On the server the job has its vehicle now, so it can be sent even if that can't be stored here.
  await nullIfFailed(takeFixedVehicle(jobId, vehicle))
  return String(vehicle.vehicleId)
}
