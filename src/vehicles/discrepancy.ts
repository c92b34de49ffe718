import { localDateTimeText } from '@/device/clock'
import { JobType } from '@/database/kinds'
import { logFailure } from '@/database/log'
import { encodeText } from '@/database/text'
import { GetTabletJobById } from '@/jobs/lookups'
import { isServerThere } from '@/server/connection'
import { CallFailed, SignedOut } from '@/server/failures'
import type { ServerJobRecord } from '@/server/jobs'
import { GetKorvelVehicleDetailsById } from '@/server/vehicles'
import { GetVehicleDetailsById } from './cache'
import { findOnServer } from './identity'
import { dropFormerAxles, UpdateQueue_JobsTable } from './jobVehicle'
import { reconcile, log, UpdateJobVehicleIdAndVrm, type Check, type Outcome } from './reconciliation'

const completed = 'Discrepancy Check Complete.'
const checkAt = (location: string): Check => ({ location, end: `${completed} ` })

const hasNoVehicle = (jobTypeId: number | null) => jobTypeId === JobType.FleetAudit || jobTypeId === JobType.SupplyOnly
const mismatchOf = (vrm: string | null) => `Vehicle Discrepancy found for vehicle reg ${encodeText(vrm ?? '')}`

/** Logs whatever fails in a check, so that the job goes on without it. Only the end of the session is thrown on. */
async function runCheck(check: Check, compare: () => Promise<Outcome | null>, agreement = completed) {
  try {
    const outcome = await compare()
    const result = outcome?.differed === false ? agreement : completed
    if (!outcome?.isLogged) log(check, result)
  } catch (error) {
    if (error instanceof SignedOut) throw error
    if (error instanceof CallFailed) return log(check, completed)
    const { message, stack } = error as Error
    logFailure(error, {
      location: check.location,
      description: 'Error occured while attempting to check for vehicle discrepancy.',
      code: 0,
      details: () => `Time Stamp = ${localDateTimeText()}|   Error Message: ${message}|   Stack trace: ${stack}`,
    })
  }
}

/**
 * Corrects the vehicle of a paused or completed job by the server's, just before the upload sends the job. The copies
 * that wait in the queue are corrected too.
 */
export async function VehicleDiscrepancyCheck_PauseOrComplete(
  jobId: string,
  { jobTypeId, vehicleId, vehicleVRM, fleetId }: ServerJobRecord,
) {
  const check = checkAt('VehicleDiscrepancyCheck_PauseOrComplete')
  await runCheck(
    check,
    async () => {
      if (hasNoVehicle(jobTypeId) || !vehicleVRM) return null
      return reconcile(check, findOnServer({ vrm: vehicleVRM, fleetNumber: null }, fleetId), async tx => {
        const job = await GetTabletJobById(jobId, tx)
        // The fitter has given the job another vehicle, and the server does not know that yet.
        if (job?.hasVehicleChanged !== 'false') return null
        return {
          vehicle: await GetVehicleDetailsById(job.vehicleid ?? '', tx),
          difference: mismatchOf(job.vehiclevrm),
          async follow(record, isAnother) {
            // The server has the job at the same vehicle as the device, so another vehicle with that name is not meant.
            if (vehicleId > 0 && Number(job.vehicleid) === vehicleId && record.vehicleId !== vehicleId) return
            await UpdateJobVehicleIdAndVrm(job, record, isAnother, tx)
            await UpdateQueue_JobsTable(jobId, String(record.vehicleId), tx)
            if (isAnother) await dropFormerAxles(jobId, tx)
          },
        }
      })
    },
    'No discrepancy detected',
  )
}

/** Does the same for a job that is about to start. The job itself keeps its vehicle. */
export async function VehicleDiscrepancyCheck_JobsToDo({ vehicleId, vehicleVRM }: ServerJobRecord) {
  const check = checkAt('VehicleDiscrepancyCheck_JobsToDo')
  await runCheck(check, async () => {
    if (!(await isServerThere())) return null
    return reconcile(check, GetKorvelVehicleDetailsById(vehicleId), async tx => ({
      vehicle: await GetVehicleDetailsById(vehicleId, tx),
      difference: mismatchOf(vehicleVRM),
    }))
  })
}
