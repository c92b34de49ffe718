import { JobStatus, JobType } from '@/database/kinds'
import {
  downloadFleetAndVehicle,
  downloadJob,
  hindranceOfAllocation,
  isHindrance,
  type Hindrance,
} from '@/jobs/download'
import { countsAsAccepted } from '@/jobs/lists'
import { readOwnStatus } from '@/jobs/lookups'
import { markAccepted } from '@/jobs/steps'
import { IsFleetOnStop } from '@/reference/fleets'
import { usesLiveStock, type CompanySettings } from '@/server/companySettings'
import { askForServer } from '@/server/connection'
import { CallFailed } from '@/server/failures'
import type { ServerJobRecord } from '@/server/jobs'
import { PushStatusUpdate } from '@/server/statusUpdates'

export type Acceptance =
  | 'accepted'
  /** The job is no longer the fitter's, so its row is to go. */
  | 'gone'
  | Hindrance
  /** The fitter does not want the job since its fleet is on stop. He need not be told. */
  | 'declined'
  /** The server can't accept the job before it has what waits in the queue. */
  | 'waitsForQueue'
  | 'notAccepted'
  /** The job is being accepted already. The fitter need not be told. */
  | 'underWay'

/** Call it with live stock before the job is stored. Null means that the server agrees. */
async function askServerToAccept({ jobId, jobTypeId }: ServerJobRecord): Promise<Acceptance | null> {
  try {
    await PushStatusUpdate({ jobId, statusId: JobStatus.Accepted, comments: '', depotId: 0, createdDate: Date.now() })
    return null
  } catch (error) {
    if (!(error instanceof CallFailed)) throw error
    return error.status === 409 && jobTypeId === JobType.SupplyOnly ? 'waitsForQueue' : 'notAccepted'
  }
}

const beingAccepted = new Set<string>()

/** `isFleetWanted` asks the fitter whether he wants a job of a fleet that is on stop. */
export async function AcceptJob(
  jobId: string,
  settings: CompanySettings,
  isFleetWanted: () => Promise<boolean>,
): Promise<Acceptance> {
  if (beingAccepted.has(jobId)) return 'underWay'
  beingAccepted.add(jobId)
  try {
    // It can have been accepted on an earlier visit to the screen, after the list was read for this one.
    if (countsAsAccepted(await readOwnStatus(jobId))) return 'accepted'
    if (!(await askForServer())) return 'notDownloaded'
    const allocationHindrance = await hindranceOfAllocation(jobId)
    if (allocationHindrance) return allocationHindrance
    const job = await downloadJob(jobId)
    if (isHindrance(job)) return job
    if ((await IsFleetOnStop(job.fleetId)) && !(await isFleetWanted())) return 'declined'
    const downloadHindrance = await downloadFleetAndVehicle(job)
    if (downloadHindrance) return downloadHindrance
    const refusal = usesLiveStock(settings) ? await askServerToAccept(job) : null
    if (refusal) return refusal
    await markAccepted(job, settings)
    return 'accepted'
  } finally {
    beingAccepted.delete(jobId)
  }
}
