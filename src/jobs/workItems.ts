import type { Selectable } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure, timedFailure } from '@/database/log'
import { all, one, orNull, run } from '@/database/query'
import type { Schema } from '@/database/schema/schema'

/** As stored. The rules that read whole rows need none of their texts. */
export type WorkItem = Selectable<Schema['workitems']>

/** Where work stands that has no wheel. */
export const UNASSIGNED = 'UNASSIGNED'

/** As stored, of the fitter's work and of the server's; an empty cell says the same. */
export const withoutWheel = [UNASSIGNED, 'UNKNOWN', '']

const workOf = (jobId: string, on: Queries) => on.selectFrom('workitems').where('jobid', '=', jobId)

/** The local id of an item that the server sent, or null. */
export async function GetWorkItemId_ForApiId(
  apiId: number | null | undefined,
  on: Queries = database,
): Promise<number | null> {
  if (!apiId) return null
  const item = await one(
    on.selectFrom('workitems').select('id').where('apiid', '=', apiId),
    failure('GetWorkItemId_ForApiId', 'Failed to retrive work item Id', 203),
  )
  return item?.id ?? null
}

/** The server's id; null until it has the item. */
export async function GetWorkItemAPIId_ForId(id: number, on: Queries = database): Promise<number | null> {
  const item = await one(
    on.selectFrom('workitems').select('apiid').where('id', '=', id),
    failure('GetWorkItemAPIId_ForId', 'Failed to retrive work item API Id', 203),
  )
  return item?.apiid ? Number(item.apiid) : null
}

/** All of the job's, or null where it has none. */
export const GetWorkitemsByJobId = async (jobId: string, on: Queries = database) =>
  orNull(
    await all(
      workOf(jobId, on).selectAll(),
      timedFailure('GetWorkitemsByJobId', `Failed to get workitems for JobId: ${jobId}`),
    ),
  )

export const GetJobWorkitemsByWheelPosition = (jobId: string, wheelPosition: string, on: Queries = database) =>
  all(
    workOf(jobId, on).selectAll().where('wheelposition', '=', wheelPosition),
    timedFailure(
      'GetJobWorkitemsByWheelPosition',
      `Failed to get workitems for job ${jobId} against position ${wheelPosition}`,
    ),
  )

export const GetAll30MinRetorqueTimestampsByJob = (jobId: string, on: Queries = database) =>
  all(
    workOf(jobId, on).select(['ReTorqueTime', 'wheelposition']).where('isparent', '=', 'true'),
    timedFailure('GetAll30MinRetorqueTimestampsByJob', `Failed to get retorque timestamps for job ${jobId}`),
  )

export async function GetWorkItemWheelPosition(id: number, on: Queries = database): Promise<string | null> {
  const item = await one(
    on.selectFrom('workitems').select('wheelposition').where('id', '=', id),
    timedFailure('GetWorkItemWheelPosition', 'Failed to get wheel position from workitem'),
  )
  return item?.wheelposition ?? null
}

export const GetTyreReportDetailsByPositionsAndJob = (
  wheelPositions: readonly string[],
  jobId: string,
  on: Queries = database,
) =>
  all(
    workOf(jobId, on).selectAll().where('isparent', '=', 'true').where('wheelposition', 'in', wheelPositions),
    failure('GetTyreReportDetailsByPositionsAndJob', 'Unable to get workitem types', 201),
  )

/** The fitted tyres, and those of the warehouse that were fitted as casings. */
export const GetFitWorkItemsForJob = (jobId: string, on: Queries = database) =>
  all(
    workOf(jobId, on)
      .selectAll()
      .where(item =>
        item.or([
          item('workitemtypeid', '=', WorkItemType.TyreFit),
          item.and([item('workitemtypeid', '=', WorkItemType.WarehouseFit), item('WmsFitCop', '=', 'true')]),
        ]),
      ),
    timedFailure('GetFitWorkItemsForJob', 'Failed to get workitems'),
  )

const notMoved = (location: string) => failure(location, 'Failed to update work item wheel position', 202)

/** What belongs to the work goes with it: none is left at a wheel that it had lost. */
const at = (position: string) => ({ wheelposition: position, lostposition: null })

export const UpdateWorkItemWheelPosition_ForWorkItemId = (
  workItemId: number,
  position: string,
  on: Queries = database,
) =>
  run(
    on.updateTable('workitems').set(at(position)).where('id', '=', workItemId),
    notMoved('UpdateWorkItemWheelPosition_ForWorkItemId'),
  )

/** The goods, services and removed tyre below an item; not the item itself. */
export const UpdateWorkItemWheelPosition_ForParentItemId = (
  parentWorkItemId: number,
  position: string,
  on: Queries = database,
) =>
  run(
    on.updateTable('workitems').set(at(position)).where('parentworkitemid', '=', parentWorkItemId),
    notMoved('UpdateWorkItemWheelPosition_ForParentItemId'),
  )

/** Work that loses its wheel keeps it in mind: the photos and the stock are still there. */
export const UpdateWorkItemWheelPosition_ForWheelPosition = (
  jobId: string,
  current: string,
  position: string,
  on: Queries = database,
) =>
  run(
    on
      .updateTable('workitems')
      .set(position === UNASSIGNED ? { wheelposition: position, lostposition: current } : at(position))
      .where('jobid', '=', jobId)
      .where('wheelposition', '=', current),
    notMoved('UpdateWorkItemWheelPosition_ForWheelPosition'),
  )
