import { localDateTimeText } from '@/device/clock'
import { JobType } from '@/database/kinds'
import { reported } from '@/database/log'
import { encodeText } from '@/database/text'
import { GetTabletJobById } from '@/jobs/lookups'
import { isServerThere } from '@/server/connection'
import { CallFailed, SignedOut } from '@/server/failures'
import type { ServerJobRecord } from '@/server/jobs'
import { GetKorvelVehicleDetailsById } from '@/server/vehicles'
import { GetVehicleDetailsById } from './cache'
import { findOnServer } from './identity'
import { UpdateQueue_JobsTable } from './jobVehicle'
import { reconcile, log, UpdateJobVehicleIdAndVrm, type Check, type Outcome } from './reconciliation'

const complete = 'Discrepancy Check Complete.'
const checkAt = (location: string): Check => ({ location, end: `${complete} ` })

const hasNoVehicle = (jobTypeId: number | null) => jobTypeId === JobType.FleetAudit || jobTypeId === JobType.SupplyOnly
const mismatchOf = (vrm: string | null) => `Vehicle Discrepancy found for vehicle reg ${encodeText(vrm ?? '')}`

/** What a check belongs to goes on, whatever fails in it: only the end of the session is passed on. */
async function runCheck(check: Check, work: () => Promise<Outcome | null>, agreed = complete) {
  try {
    const outcome = await work()
    if (!outcome?.isTold) log(check, outcome?.differed === false ? agreed : complete)
  } catch (error) {
    if (error instanceof SignedOut) throw error
    if (error instanceof CallFailed) return log(check, complete)
    const { message, stack } = error as Error
    reported(error, {
      location: check.location,
      description: 'Error occured while attempting to check for vehicle discrepancy.',
      code: 0,
      details: () => `Time Stamp = ${localDateTimeText()}|   Error Message: ${message}|   Stack trace: ${stack}`,
    })
  }
}

/**
 * Brings the vehicle of a paused or completed job into line with the server's, before the upload sends its copies: they follow. The
 * job is sent however this ends; only the end of the session is passed on.
 */
export async function VehicleDiscrepancyCheck_PauseOrComplete(
  jobId: string,
  { jobTypeId, vehicleVRM, fleetId }: ServerJobRecord,
) {
  const check = checkAt('VehicleDiscrepancyCheck_PauseOrComplete')
  await runCheck(
    check,
    async () => {
      if (hasNoVehicle(jobTypeId) || !vehicleVRM) return null
      return reconcile(check, findOnServer({ vrm: vehicleVRM, fleetNumber: null }, fleetId), async tx => {
        const job = await GetTabletJobById(jobId, tx)
        // The vehicle that the fitter has chosen stays until the server has taken it.
        if (job?.hasVehicleChanged !== 'false') return null
        return {
          vehicle: await GetVehicleDetailsById(job.vehicleid ?? '', tx),
          difference: mismatchOf(job.vehiclevrm),
          async follow(record) {
            await UpdateJobVehicleIdAndVrm(job, record, tx)
            await UpdateQueue_JobsTable(jobId, String(record.vehicleId), tx)
          },
        }
      })
    },
    'No discrepancy detected',
  )
}

/** The same for a job that is being started, which keeps the vehicle that it came with. */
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
