import { sql } from 'kysely'
import { localDateTimeText } from '@/device/clock'
import { database, transaction, type Queries } from '@/database/connection'
import { failure, message, logFailure } from '@/database/log'
import { one, run } from '@/database/query'
import { requiredText } from '@/database/rows'
import { flagOf } from '@/database/text'
import { CheckIfJobExists, GetTabletJobById } from '@/jobs/lookups'
import { isVehicleAwaited } from '@/upload/newVehicles'
import { VehicleChange_PostProcessing } from './changes'
import type { CurrentVehicle } from './current'

function encodeRegistrations(jobId: string, chosen: CurrentVehicle, former: CurrentVehicle) {
  try {
    return [requiredText(chosen.vrm), requiredText(former.vrm)] as const
  } catch (error) {
    throw logFailure(error, {
      location: 'UpdateJobVehicleData',
      description: 'Failed to update job record with changed vehicle details.',
      code: 0,
      details: fault =>
        `Time Stamp = ${localDateTimeText()}|   Error: ${message(fault)}|   Vehicle: ${JSON.stringify(chosen)}|   Job: ${jobId}`,
    })
  }
}

/**
 * Gives the job another vehicle. It keeps a note of the first one, and that the server does not know of the change yet.
 */
export async function UpdateJobVehicleData(
  jobId: string,
  chosen: CurrentVehicle,
  former: CurrentVehicle,
  on: Queries = database,
) {
  const [vrm, formerVrm] = encodeRegistrations(jobId, chosen, former)
  const keepFirst = (column: string, value: string) =>
    sql<string>`iif(${sql.ref(column)} = 'NULL', ${value}, ${sql.ref(column)})`
  await run(
    on
      .updateTable('jobs')
      .set({
        vehicleid: chosen.vehicleId,
        vehiclevrm: vrm,
        osvaxleconfig: chosen.osvAxleConfig || null,
        istrailer: chosen.isTrailer,
        fleetid: chosen.fleetId,
        originalVehicleId: keepFirst('originalVehicleId', former.vehicleId),
        originalVehicleVrm: keepFirst('originalVehicleVrm', formerVrm),
        hasVehicleChanged: 'true',
        timestamp_vehicleChanged: localDateTimeText(),
      })
      .where('id', '=', jobId),
    failure('UpdateJobVehicleData', 'Failed to update Job UpdateJobVehicleData', 205),
  )
}

const CheckUploadQueueForJob = async (jobId: string, on: Queries = database): Promise<boolean> =>
  (await one(
    on.selectFrom('uploadqueue').select('id').where('jobid', '=', jobId).limit(1),
    failure('CheckUploadQueueForJob', 'Failed to find Job in uploadqueue', 205),
  )) !== null

const UpdateUploadQueueVehicleId = (jobId: string, vehicleId: string, on: Queries = database) =>
  run(
    on.updateTable('uploadqueue').set({ vehicleid: vehicleId }).where('jobid', '=', jobId),
    failure('UpdateUploadQueueVehicleId', `Failed to update Job ${jobId} in uploadqueue`, 205),
  )

const updateSnapshots = (jobId: string, on: Queries) => on.updateTable('queue_jobs').where('jobid', '=', jobId)
const notInSnapshots = (jobId: string) =>
  failure('UpdateQueue_JobsTable', `Failed to update Job ${jobId} in queue_jobs`, 205)

/** The axles that were entered for the job belong to the vehicle that it had before. */
export async function dropFormerAxles(jobId: string, tx: Queries) {
  const none = { osvaxleconfig: null }
  const failed = failure('dropFormerAxles', `Failed to drop the former axles of job ${jobId}`, 205)
  await run(tx.updateTable('jobs').set(none).where('id', '=', jobId), failed)
  await run(updateSnapshots(jobId, tx).set(none), failed)
}

/** The server has the job at this vehicle, so the copies that wait for upload name it, and tell of no change. */
export const UpdateQueue_JobsTable = (jobId: string, vehicleId: string, on: Queries = database) =>
  run(updateSnapshots(jobId, on).set({ vehicleid: vehicleId, hasVehicleChanged: 'false' }), notInSnapshots(jobId))

/**
 * Call it once the server knows of the change. If the fitter has chosen yet another vehicle in the meantime, that one
 * is still to be sent.
 */
export const settleVehicleChange = (jobId: string, vehicleId: string) =>
  transaction(async tx => {
    if (String((await GetTabletJobById(jobId, tx))?.vehicleid) !== vehicleId) return
    await VehicleChange_PostProcessing(jobId, tx)
    await UpdateQueue_JobsTable(jobId, vehicleId, tx)
  })

/** Changes the vehicle of what the job has in the upload queue. */
export async function changeQueuedVehicle(jobId: string, vehicleId: string, on: Queries = database) {
  if (await CheckUploadQueueForJob(jobId, on)) await UpdateUploadQueueVehicleId(jobId, vehicleId, on)
}

/**
 * A job that waits to be made on the server will be made with this vehicle. It no longer waits for one that the server
 * has refused.
 */
async function changePendingVehicle(jobId: string, { vehicleId, vrm, fleetId }: CurrentVehicle, tx: Queries) {
  const failed = failure('UpdateJobVehicleData', `Failed to update Job ${jobId} in pending_newjobs`, 205)
  const pending = await one(
    tx
      .updateTable('pending_newjobs')
      .set({
        vehicleid: vehicleId,
        vehiclevrm: requiredText(vrm),
        fleetid: fleetId,
        holdinqueue: flagOf(await isVehicleAwaited(vehicleId, tx)),
      })
      .where('id', '=', jobId)
      .returning('id'),
    failed,
  )
  if (pending) await run(tx.updateTable('uploadqueue').set({ holdinqueue: 'false' }).where('jobid', '=', jobId), failed)
}

/**
 * Moves a job with everything that belongs to it to another vehicle. Copies that wait for upload move too: sent as they
 * were, they would give the server's job its old vehicle back. Gives false, and changes nothing, where the device does
 * not have the job.
 */
export const moveJobToVehicle = (
  jobId: string,
  chosen: CurrentVehicle,
  former: CurrentVehicle,
  on: Queries = database,
): Promise<boolean> =>
  transaction(async tx => {
    if (!(await CheckIfJobExists(jobId, tx))) return false
    await UpdateJobVehicleData(jobId, chosen, former, tx)
    await changeQueuedVehicle(jobId, chosen.vehicleId, tx)
    const { vehicleId, osvAxleConfig } = chosen
    await run(
      updateSnapshots(jobId, tx).set({
        vehicleid: vehicleId,
        osvaxleconfig: osvAxleConfig || null,
        hasVehicleChanged: 'true',
      }),
      notInSnapshots(jobId),
    )
    await changePendingVehicle(jobId, chosen, tx)
    return true
  }, on)
