import { JobStatus, JobType } from '@/database/kinds'
import {
  downloadFleetAndVehicle,
  downloadJob,
  hindranceOfAllocation,
  isHindrance,
  type Hindrance,
} from '@/jobs/download'
import { countsAsAccepted } from '@/jobs/lists'
import { GetCurrentJobStatus_ForJobId } from '@/jobs/lookups'
import { markAccepted } from '@/jobs/steps'
import { IsFleetOnStop } from '@/reference/fleets'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { askForServer } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import type { ServerJobRecord } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'

export type Acceptance =
  | 'accepted'
  /** No longer allocated: its row goes. */
  | 'gone'
  | Hindrance
  /** The fitter wants no work for a fleet that is on stop; there is nothing to tell. */
  | 'declined'
  /** The server has yet to hear what the queue holds. */
  | 'waitsForQueue'
  | 'notAccepted'
  /** It is being accepted already; there is nothing to tell. */
  | 'underWay'

/** With live stock the server has to agree before the job is stored. */
async function refusalOfServer({ jobId, jobTypeId }: ServerJobRecord): Promise<Acceptance | null> {
  try {
    await PushStatusUpdate({ jobId, statusId: JobStatus.Accepted, comments: '', depotId: 0, createdDate: Date.now() })
    return null
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.status === 409 && jobTypeId === JobType.SupplyOnly ? 'waitsForQueue' : 'notAccepted'
  }
}

const underWay = new Set<string>()

/** Asks before it takes a job of a fleet that is on stop. */
export async function AcceptJob(
  jobId: string,
  settings: CompanySettings,
  isFleetWanted: () => Promise<boolean>,
): Promise<Acceptance> {
  if (underWay.has(jobId)) return 'underWay'
  underWay.add(jobId)
  try {
    // On an earlier visit to the screen, after the list was filled for this one.
    if (countsAsAccepted(await GetCurrentJobStatus_ForJobId(jobId))) return 'accepted'
    if (!(await askForServer())) return 'notDownloaded'
    const taken = await hindranceOfAllocation(jobId)
    if (taken) return taken
    const job = await downloadJob(jobId)
    if (isHindrance(job)) return job
    if ((await IsFleetOnStop(job.fleetId)) && !(await isFleetWanted())) return 'declined'
    const hindrance =
      (await downloadFleetAndVehicle(job)) ?? (usesLiveStock(settings) ? await refusalOfServer(job) : null)
    if (hindrance) return hindrance
    await markAccepted(job, settings)
    return 'accepted'
  } finally {
    underWay.delete(jobId)
  }
}
