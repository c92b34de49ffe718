import { JobStatus, JobType, WorkClass } from '@/database/kinds'
import { isSet } from '@/database/text'
import { downloadJob, isHindrance } from '@/jobs/download'
import { GetCurrentJobStatus_ForJobId, GetTabletJobById } from '@/jobs/lookups'
import { GetWorkItemTypes } from '@/reference/descriptions'
import { GetFleetName_ForFleetId } from '@/reference/fleets'
import { askForServer, isServerThere, nullIfSlow } from '@/server/connection'
import type { ServerJobRecord, ServerWorkItemRecord } from '@/server/jobs'

/** The work at a wheel. */
interface WheelDetails {
  wheelPosition: string
  tyre: string
  size: string
  brand: string
  pattern: string
  /** None where the list is empty. */
  services: string[]
  goods: string[]
  comments: string
}

interface SupplyDetails {
  size: string
  brand: string
  pattern: string
  quantity: string
  serialNumber: string
}

interface Details {
  jobId: string
  fleetName: string
  canAccept: boolean
}

export type JobDetails =
  | (Details & {
      dialog: 'modal_details'
      heading: 'Breakdown' | 'ScheduledWork'
      registration: string
      externalJobId: string | null
      /** Without an answer of the server the device knows of none. */
      work: WheelDetails[]
    })
  | (Details & { dialog: 'modal_supplyonly_details'; supplies: SupplyDetails[] })

const headingOf = (jobTypeId: number | null) => (jobTypeId === JobType.Breakdown ? 'Breakdown' : 'ScheduledWork')
const orNone = (name: string | null) => (isSet(name) ? name! : 'NONE')
const tyreOf = (
  { TyreSize_Display, TyreBrand_Display, TyrePattern_Display }: ServerWorkItemRecord,
  show: (name: string | null) => string,
) => ({ size: show(TyreSize_Display), brand: show(TyreBrand_Display), pattern: show(TyrePattern_Display) })

async function wheelsOf(items: readonly ServerWorkItemRecord[]): Promise<WheelDetails[]> {
  const types = await GetWorkItemTypes()
  const isOf =
    (kind: number) =>
    ({ WorkItemTypeId }: ServerWorkItemRecord) =>
      types.get(WorkItemTypeId)?.classificationid === kind
  return items
    .filter(isOf(WorkClass.Work))
    .filter(({ WheelPosition }) => WheelPosition !== 'DELETE')
    .map(item => {
      const supplied = (kind: number) =>
        items
          .filter(isOf(kind))
          .filter(child => child.ParentWorkItemId === item.WorkItemId)
          .map(child => child.WorkItemType_Display ?? '')
      return {
        ...tyreOf(item, orNone),
        wheelPosition: (item.WheelPosition ?? '').toUpperCase(),
        tyre: types.get(item.WorkItemTypeId)?.description ?? 'Not Found',
        services: supplied(WorkClass.Services),
        goods: supplied(WorkClass.Goods),
        comments: item.Comments ?? '',
      }
    })
}

const acceptedHere: readonly (number | null)[] = [
  JobStatus.Accepted,
  JobStatus.EtaToSite,
  JobStatus.ArrivedOnSite,
  JobStatus.EstimatedCompletion,
]

async function suppliesOf(jobId: string, { fleetName, workItemList }: ServerJobRecord): Promise<JobDetails> {
  return {
    dialog: 'modal_supplyonly_details',
    jobId,
    fleetName: fleetName ?? '',
    canAccept: !acceptedHere.includes(await GetCurrentJobStatus_ForJobId(jobId)),
    supplies: (workItemList ?? []).map(item => ({
      ...tyreOf(item, name => name ?? ''),
      quantity: String(item.Quantity ?? ''),
      serialNumber: item.SerialNumber ?? '',
    })),
  }
}

/** Where the device has a copy, the fitter does not wait long for the server. */
async function askServer(jobId: string, isHeld: boolean) {
  if (!isHeld) return (await askForServer()) ? downloadJob(jobId) : 'notDownloaded'
  const job = (await isServerThere()) ? await nullIfSlow(downloadJob(jobId)) : null
  return job ?? 'notDownloaded'
}

/**
 * What a job asks for; the device's copy tells less. The server can refuse the job, and without a copy nothing is
 * known.
 */
export async function LoadDetails(
  jobId: string,
  isAccepted: boolean,
): Promise<JobDetails | 'notAllocated' | 'notDownloaded'> {
  const held = await GetTabletJobById(jobId)
  const job = await askServer(jobId, held !== null)
  const known = { dialog: 'modal_details', jobId, canAccept: !isAccepted } as const
  if (!isHindrance(job)) {
    if (job.jobTypeId === JobType.SupplyOnly) return suppliesOf(jobId, job)
    return {
      ...known,
      heading: headingOf(job.jobTypeId),
      fleetName: job.fleetName ?? '',
      registration: job.vehicleVRM ?? '',
      externalJobId: job.externalJobId || null,
      work: await wheelsOf(job.workItemList ?? []),
    }
  }
  if (job === 'notAllocated') return job
  if (!held) return 'notDownloaded'
  return {
    ...known,
    heading: headingOf(held.jobtypeid),
    fleetName: await GetFleetName_ForFleetId(held.fleetid),
    registration: held.vehiclevrm ?? '',
    externalJobId: null,
    work: [],
  }
}
