/*
 * Gathers what a dialog shows about one job, preferring the server's record and falling back on
 * the device's copy. LoadDetails looks for the copy first, because whether there is one decides
 * how fetchJob waits for the server. A server record then becomes either a list of supplies or a
 * list of wheels, according to the type of the job. Without a record, a refusal comes before the
 * copy, and the copy before 'notDownloaded'.
 */
import { JobStatus, JobType, WorkClass } from '@/database/kinds'
import { isSet } from '@/database/text'
import { downloadJob, isHindrance } from '@/jobs/download'
import { GetTabletJobById, readOwnStatus } from '@/jobs/lookups'
import { GetWorkItemTypes } from '@/reference/descriptions'
import { GetFleetName_ForFleetId } from '@/reference/fleets'
import { askForServer, isServerThere, nullIfSlow } from '@/server/connection'
import type { ServerJobRecord, ServerWorkItemRecord } from '@/server/jobs'

/** The work at one wheel. */
interface WheelDetails {
  wheelPosition: string
  /**
   * The description of the work item's type, or 'Not Found' where the type has none.
   */
  tyre: string
  size: string
  brand: string
  pattern: string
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
  /**
   * Follows the caller's isAccepted for work on wheels, but the status on the device for a
   * supply-only job.
   */
  canAccept: boolean
}

export type JobDetails =
  | (Details & {
      dialog: 'modal_details'
      heading: 'Breakdown' | 'ScheduledWork'
      registration: string
      externalJobId: string | null
      /** Empty where the server did not answer, since the device does not have it. */
      work: WheelDetails[]
    })
  | (Details & { dialog: 'modal_supplyonly_details'; supplies: SupplyDetails[] })

const headingOf = (jobTypeId: number | null) => (jobTypeId === JobType.Breakdown ? 'Breakdown' : 'ScheduledWork')
const orNone = (name: string | null) => (isSet(name) ? name! : 'NONE')
/**
 * The caller decides what a missing name becomes: 'NONE' for a wheel, empty text for a supply.
 */
const tyreOf = (
  { TyreSize_Display, TyreBrand_Display, TyrePattern_Display }: ServerWorkItemRecord,
  textOf: (name: string | null) => string,
) => ({ size: textOf(TyreSize_Display), brand: textOf(TyreBrand_Display), pattern: textOf(TyrePattern_Display) })

async function buildWheels(items: readonly ServerWorkItemRecord[]): Promise<WheelDetails[]> {
  const types = await GetWorkItemTypes()
  // An item whose type is unknown matches no class, so it appears neither as a wheel nor under
  // one.
  const itemsOfClass = (workClass: number) =>
    items.filter(({ WorkItemTypeId }) => types.get(WorkItemTypeId)?.classificationid === workClass)
  // 'DELETE' is compared exactly, before the position is put in capitals. Services and goods are
  // reached only through their parent, so those of an item dropped here disappear with it.
  return itemsOfClass(WorkClass.Work)
    .filter(({ WheelPosition }) => WheelPosition !== 'DELETE')
    .map(item => {
      const suppliedWithIt = (workClass: number) =>
        itemsOfClass(workClass)
          .filter(({ ParentWorkItemId }) => ParentWorkItemId === item.WorkItemId)
          .map(({ WorkItemType_Display }) => WorkItemType_Display ?? '')
      return {
        ...tyreOf(item, orNone),
        wheelPosition: (item.WheelPosition ?? '').toUpperCase(),
        tyre: types.get(item.WorkItemTypeId)?.description ?? 'Not Found',
        services: suppliedWithIt(WorkClass.Services),
        goods: suppliedWithIt(WorkClass.Goods),
        comments: item.Comments ?? '',
      }
    })
}

const statusesOfAcceptedJobs: readonly (number | null)[] = [
  JobStatus.Accepted,
  JobStatus.EtaToSite,
  JobStatus.ArrivedOnSite,
  JobStatus.EstimatedCompletion,
]

async function buildSupplyDetails(jobId: string, { fleetName, workItemList }: ServerJobRecord): Promise<JobDetails> {
  return {
    dialog: 'modal_supplyonly_details',
    jobId,
    fleetName: fleetName ?? '',
    canAccept: !statusesOfAcceptedJobs.includes(await readOwnStatus(jobId)),
    supplies: (workItemList ?? []).map(item => ({
      ...tyreOf(item, name => name ?? ''),
      quantity: String(item.Quantity ?? ''),
      serialNumber: item.SerialNumber ?? '',
    })),
  }
}

/** The fitter does not wait long for the server if the device has a copy of the job. */
async function fetchJob(jobId: string, hasCopy: boolean) {
  if (!hasCopy) return (await askForServer()) ? downloadJob(jobId) : 'notDownloaded'
  // An absent server and a slow download both end as null. That becomes 'notDownloaded', on which
  // LoadDetails shows the copy.
  const job = (await isServerThere()) ? await nullIfSlow(downloadJob(jobId)) : null
  return job ?? 'notDownloaded'
}

/**
 * Gives what is to be done in a job. If the server does not answer, the device's copy is shown, which tells less.
 * "notAllocated" means that the server has refused the job, even if the device has a copy.
 */
export async function LoadDetails(
  jobId: string,
  isAccepted: boolean,
): Promise<JobDetails | 'notAllocated' | 'notDownloaded'> {
  const held = await GetTabletJobById(jobId)
  const job = await fetchJob(jobId, held !== null)
  const common = { dialog: 'modal_details', jobId, canAccept: !isAccepted } as const
  if (!isHindrance(job)) {
    if (job.jobTypeId === JobType.SupplyOnly) return buildSupplyDetails(jobId, job)
    // An empty externalJobId becomes null as well, while the other missing texts become empty.
    return {
      ...common,
      heading: headingOf(job.jobTypeId),
      fleetName: job.fleetName ?? '',
      registration: job.vehicleVRM ?? '',
      externalJobId: job.externalJobId || null,
      work: await buildWheels(job.workItemList ?? []),
    }
  }
  // This has to come before the copy is considered, or a refused job would still be shown from it.
  // Other hindrances go on to the copy.
  if (job === 'notAllocated') return job
  if (!held) return 'notDownloaded'
  return {
    ...common,
    heading: headingOf(held.jobtypeid),
    fleetName: await GetFleetName_ForFleetId(held.fleetid),
    registration: held.vehiclevrm ?? '',
    externalJobId: null,
    work: [],
  }
}
