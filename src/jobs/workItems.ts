import type { Selectable } from 'kysely'
import { database, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure, timedFailure } from '@/database/log'
import { all, one, orNull, run } from '@/database/query'
import type { Schema } from '@/database/schema/schema'
import { isServerId, type Id } from '@/database/text'

/** A row with its texts still encoded. */
export type WorkItem = Selectable<Schema['workitems']>

/** The position of work that has no wheel. */
export const UNASSIGNED = 'UNASSIGNED'

/** All positions that mean "no wheel". The server has its own word for it. */
export const withoutWheel = [UNASSIGNED, 'UNKNOWN', '']

/**
 * All work at a wheel goes together. Work without a wheel, and each line of a supply-only job, stands for itself: by the
 * server's id, or by the device's until it has that.
 */
export function placeOf({ wheelposition, apiid, id }: { wheelposition: string | null; apiid: Id; id?: Id }): string {
  const wheel = (wheelposition ?? '').toUpperCase()
  if (!withoutWheel.includes(wheel)) return wheel
  return isServerId(apiid) ? `#${apiid}` : `new ${id}`
}

const selectWork = (jobId: string, on: Queries) => on.selectFrom('workitems').where('jobid', '=', jobId)

/** Gives the device's id of an item by the server's id, or null. */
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

/** Gives the server's id, or null until the server has the item. */
export async function GetWorkItemAPIId_ForId(id: number, on: Queries = database): Promise<number | null> {
  const item = await one(
    on.selectFrom('workitems').select('apiid').where('id', '=', id),
    failure('GetWorkItemAPIId_ForId', 'Failed to retrive work item API Id', 203),
  )
  return item?.apiid ? Number(item.apiid) : null
}

/** Gives all work items of a job, or null where it has none. */
export const GetWorkitemsByJobId = async (jobId: string, on: Queries = database) =>
  orNull(
    await all(
      selectWork(jobId, on).selectAll(),
      timedFailure('GetWorkitemsByJobId', `Failed to get workitems for JobId: ${jobId}`),
    ),
  )

export const GetAll30MinRetorqueTimestampsByJob = (jobId: string, on: Queries = database) =>
  all(
    selectWork(jobId, on).select(['ReTorqueTime', 'wheelposition']).where('isparent', '=', 'true'),
    timedFailure('GetAll30MinRetorqueTimestampsByJob', `Failed to get retorque timestamps for job ${jobId}`),
  )

export const GetTyreReportDetailsByPositionsAndJob = (
  wheelPositions: readonly string[],
  jobId: string,
  on: Queries = database,
) =>
  all(
    selectWork(jobId, on).selectAll().where('isparent', '=', 'true').where('wheelposition', 'in', wheelPositions),
    failure('GetTyreReportDetailsByPositionsAndJob', 'Unable to get workitem types', 201),
  )

/** Gives the work items that fit a tyre, also those that fit a casing of the warehouse. */
export const GetFitWorkItemsForJob = (jobId: string, on: Queries = database) =>
  all(
    selectWork(jobId, on)
      .selectAll()
      .where(item =>
        item.or([
          item('workitemtypeid', '=', WorkItemType.TyreFit),
          item.and([item('workitemtypeid', '=', WorkItemType.WarehouseFit), item('WmsFitCop', '=', 'true')]),
        ]),
      ),
    timedFailure('GetFitWorkItemsForJob', 'Failed to get workitems'),
  )

const moveFailure = (location: string) => failure(location, 'Failed to update work item wheel position', 202)

/** Work with a new wheel needs no note of the one that it had lost. */
const atWheel = (position: string) => ({ wheelposition: position, lostposition: null })

export const UpdateWorkItemWheelPosition_ForWorkItemId = (
  workItemId: number,
  position: string,
  on: Queries = database,
) =>
  run(
    on.updateTable('workitems').set(atWheel(position)).where('id', '=', workItemId),
    moveFailure('UpdateWorkItemWheelPosition_ForWorkItemId'),
  )

/** Moves the goods, services and removed tyre of an item, but not the item itself. */
export const UpdateWorkItemWheelPosition_ForParentItemId = (
  parentWorkItemId: number,
  position: string,
  on: Queries = database,
) =>
  run(
    on.updateTable('workitems').set(atWheel(position)).where('parentworkitemid', '=', parentWorkItemId),
    moveFailure('UpdateWorkItemWheelPosition_ForParentItemId'),
  )

/**
 * Moves the work of a wheel. If it loses its wheel, it keeps a note of it, since its photos and stock are still there.
 */
export const UpdateWorkItemWheelPosition_ForWheelPosition = (
  jobId: string,
  current: string,
  position: string,
  on: Queries = database,
) =>
  run(
    on
      .updateTable('workitems')
      .set(position === UNASSIGNED ? { wheelposition: position, lostposition: current } : atWheel(position))
      .where('jobid', '=', jobId)
      .where('wheelposition', '=', current),
    moveFailure('UpdateWorkItemWheelPosition_ForWheelPosition'),
  )
