/*
 * Derives two things from a job's stored work and the wheels of its vehicle: whether the job is a
 * quick or a full inspection, and how many work items have no place on the vehicle. Both read the
 * work through `on`, which lets them join the caller's transaction.
 */
import { localDateTimeText } from '@/device/clock'
import { database, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { CreateLogEntry, logInfo } from '@/database/log'
import { SetInspectionType } from './updates'
import { GetWorkitemsByJobId, withoutWheel, type WorkItem } from './workItems'

const isPrimary = ({ isparent }: WorkItem) => isparent === 'true'

/**
 * Compares exactly, so a1 does not stand at A1.
 */
const standsAt =
  (wheelPositions: readonly string[]) =>
  ({ wheelposition }: WorkItem) =>
    wheelposition !== null && wheelPositions.includes(wheelposition)

const isInspection = ({ workitemtypeid }: WorkItem) =>
  workitemtypeid === WorkItemType.FullInspection || workitemtypeid === WorkItemType.QuickInspection

/**
 * One depth is enough: null counts as 0, so 8, null and null give 8.
 */
const isMeasured = ({ treaddepthouter, treaddepthmiddle, treaddepthinner }: WorkItem) =>
  (treaddepthouter ?? 0) + (treaddepthmiddle ?? 0) + (treaddepthinner ?? 0) > 0

/** Anything beside full inspections makes it a quick inspection, goods and services too. */
function inspectionOf(work: readonly WorkItem[], wheelPositions: readonly string[]) {
  const wheels = wheelPositions.length
  const primary = work.filter(isPrimary)
  // The second count catches work at an unknown wheel: five items at known wheels and one at C1
  // are 6 primary items, but only 5 stand at a wheel. Totals are compared, not wheel by wheel.
  if (primary.length !== wheels || work.filter(standsAt(wheelPositions)).length < wheels)
    return { isQuick: false, isFull: false }
  // This looks at child items too, so one with goods turns six full inspections into a quick one.
  const isFull = work.every(({ workitemtypeid }) => workitemtypeid === WorkItemType.FullInspection)
  return { isFull, isQuick: !isFull && primary.every(item => isInspection(item) || isMeasured(item)) }
}

/** Marks the job as a quick or a full inspection by its work. If the work can't be read, the marks stay. */
export async function InspectionCheck(
  jobId: string,
  wheelPositions: readonly string[] | undefined,
  on: Queries = database,
) {
  const entry = { file: 'datacommon', location: 'InspectionCheck' }
  const work = await GetWorkitemsByJobId(jobId, on)
  // This comes before the check of the wheels, so a job with neither is logged as having no work.
  if (!work) {
    await logInfo(
      {
        ...entry,
        description: `No workitems found for job ${jobId}`,
        details: `Time Stamp = ${localDateTimeText()}|   Could not find workitems for Job ${jobId}`,
      },
      on,
    )
    return
  }
  if (!wheelPositions) {
    await CreateLogEntry(
      {
        ...entry,
        description: 'Error occured when attempting to check workitems for setting inspection type.',
        details: `Time Stamp = ${localDateTimeText()}|    Job: ${jobId}|    Its vehicle has no wheels`,
        code: 0,
      },
      on,
    )
    return
  }
  const { isQuick, isFull } = inspectionOf(work, wheelPositions)
  // Two false values are stored as well, so a job that no longer qualifies loses its former mark.
  await SetInspectionType(jobId, isQuick, isFull, on)
}

/** Adds to the count the work at wheels that the vehicle does not have. Work without a wheel is counted already. */
export async function GetCountOfUnassignedWorkItems_WheelPositionDiscrepancy(
  wheelPositions: readonly string[],
  jobId: string,
  currentCount: number,
  on: Queries = database,
): Promise<number> {
  const atWheels = ((await GetWorkitemsByJobId(jobId, on)) ?? []).filter(
    item => isPrimary(item) && !withoutWheel.includes(item.wheelposition ?? ''),
  )
  // With 2 counted so far, items at A1 and C1, and only A1 known, this gives 2 + 2 - 1 = 3.
  return currentCount + atWheels.length - atWheels.filter(standsAt(wheelPositions)).length
}
