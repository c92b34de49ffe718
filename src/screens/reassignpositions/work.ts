import { sql } from 'kysely'
import { database, transaction, type Queries } from '@/database/connection'
import { WorkClass } from '@/database/kinds'
import { failure } from '@/database/log'
import { all, allDecoded } from '@/database/query'
import { currentJob } from '@/jobs/currentJob'
import { DeleteWorkItem_ForWorkItemId } from '@/jobs/deletion'
import { movePhotos } from '@/jobs/photos'
import {
  UNASSIGNED,
  UpdateWorkItemWheelPosition_ForParentItemId,
  UpdateWorkItemWheelPosition_ForWorkItemId,
  type WorkItem,
} from '@/jobs/workItems'
import type { CompanySettings } from '@/server/companySettings'
import { UpdateWMSWheelPositions } from '@/stock/positions'

/** What the fitter chooses in place of a wheel to delete the work. */
export const DELETE = 'DELETE'

export interface Work {
  id: number
  type: string
  size: string
  brand: string
  pattern: string
  servicesSupplied: string[]
  goodsSupplied: string[]
  /** The chosen wheel, `UNASSIGNED` or `DELETE`. */
  position: string
  /** True if other work has the same wheel. */
  isTwice: boolean
}

const unread = failure('LoadWorkItems', 'Failed to get work items', 203, 'reassignpositions')

/**
 * Gives the job's work, what is stored without a wheel first. Work at a wheel that the vehicle does not have is given
 * as unassigned too.
 */
export async function LoadWorkItems(
  jobId: string,
  wheelPositions: readonly string[],
  on: Queries = database,
): Promise<Work[]> {
  const idIn = (column: string) => sql<number>`cast(${sql.ref(column)} as integer)`
  const work = await allDecoded(
    on
      .selectFrom('workitems as work')
      .innerJoin('cache_workitemtypes as types', 'types.id', 'workitemtypeid')
      .leftJoin('cache_tyresizedata as sizes', join => join.on('sizes.id', '=', idIn('tyresizeid')))
      .leftJoin('cache_tyrebranddata as brands', join => join.on('brands.id', '=', idIn('tyrebrandid')))
      .leftJoin('cache_tyrepatterndata as patterns', join => join.on('patterns.id', '=', idIn('tyrepatternid')))
      .select(['work.id', 'description', 'size', 'name', 'pattern_combined', 'wheelposition'])
      .where('jobid', '=', jobId)
      .where('parentworkitemid', 'is', null)
      .where('classificationid', '=', WorkClass.Work)
      .orderBy('work.id'),
    unread,
  )
  const supplied = await allDecoded(
    on
      .selectFrom('workitems')
      .innerJoin('cache_workitemtypes as types', 'types.id', 'workitemtypeid')
      .select(['parentworkitemid', 'description', 'classificationid'])
      .where('jobid', '=', jobId)
      .orderBy('workitems.id'),
    unread,
  )
  const suppliedWith = (id: number, classification: number) =>
    supplied
      .filter(
        ({ parentworkitemid, classificationid }) => parentworkitemid === id && classificationid === classification,
      )
      .map(({ description }) => description ?? '')
  const isUnassigned = ({ wheelposition }: { wheelposition: string | null }) => wheelposition === UNASSIGNED
  return [...work.filter(isUnassigned), ...work.filter(item => !isUnassigned(item))].map(item => ({
    id: item.id,
    type: item.description ?? '',
    size: item.size ?? '',
    brand: item.name ?? '',
    pattern: item.pattern_combined ?? '',
    servicesSupplied: suppliedWith(item.id, WorkClass.Services),
    goodsSupplied: suppliedWith(item.id, WorkClass.Goods),
    position: wheelPositions.includes(item.wheelposition!) ? item.wheelposition! : UNASSIGNED,
    isTwice: false,
  }))
}

const hasWheel = ({ position }: Pick<Work, 'position'>) => position !== UNASSIGNED && position !== DELETE

/** Marks the work that shares its wheel, and tells whether there is any. */
export function CheckForDuplicates(work: readonly Work[]): boolean {
  for (const item of work)
    item.isTwice = hasWheel(item) && work.some(other => other !== item && other.position === item.position)
  return work.some(({ isTwice }) => isTwice)
}

/** Work that now has its wheel for itself is no longer marked. */
export function changePosition(item: Work, position: string, work: readonly Work[]) {
  const othersAtWheel = work.filter(other => other !== item && other.position === item.position)
  item.position = position
  item.isTwice = false
  if (othersAtWheel.length === 1) othersAtWheel[0]!.isTwice = false
}

type ChosenPosition = Pick<Work, 'id' | 'position'>

type StoredPosition = Pick<WorkItem, 'id' | 'wheelposition' | 'lostposition'>

/**
 * Several work items can begin at one wheel. The one with the lowest rank takes the stock of the wheel, and the photos
 * that belong to no work item.
 */
function rankOf(chosen: string, from: string, { lostposition }: StoredPosition): number {
  if (chosen === DELETE) return 4
  if (chosen === UNASSIGNED) return 3
  if (lostposition !== null) return 2
  return chosen === from ? 0 : 1
}

/**
 * The first move that begins at a wheel decides what becomes of its stock, and of photos that belong to no work item.
 * So they go with work that has a wheel, as long as there is any.
 */
function orderMoves(chosen: readonly ChosenPosition[], stored: readonly StoredPosition[]) {
  const moves = stored.map(item => {
    const { position } = chosen.find(({ id }) => id === item.id)!
    const from = item.lostposition ?? item.wheelposition ?? ''
    const to = position === DELETE ? null : position
    return { from, to, workItemId: item.id, rank: rankOf(position, from, item) }
  })
  return moves.sort((one, other) => one.rank - other.rank)
}

/** Moves each work item to its wheel, with all that belongs to it. If one move fails, nothing moves. */
export const UpdateWorkItemWheelPositions = (chosen: readonly ChosenPosition[], settings: CompanySettings) =>
  transaction(async tx => {
    const jobId = currentJob().id
    const stored = await all(
      tx
        .selectFrom('workitems')
        .select(['id', 'wheelposition', 'lostposition'])
        .where(
          'id',
          'in',
          chosen.map(({ id }) => id),
        )
        .orderBy('id'),
      failure('GetWorkItemWheelPosition', 'Failed to get wheel position from workitem', 205),
    )
    const moves = orderMoves(chosen, stored)
    await UpdateWMSWheelPositions(
      jobId,
      moves.map(({ from, to }) => ({ from, to: to === UNASSIGNED ? null : to })),
      settings,
      tx,
    )
    for (const { workItemId, to } of moves) {
      if (to === null) {
        await DeleteWorkItem_ForWorkItemId(workItemId, true, tx)
      } else {
        await UpdateWorkItemWheelPosition_ForWorkItemId(workItemId, to, tx)
        await UpdateWorkItemWheelPosition_ForParentItemId(workItemId, to, tx)
      }
    }
    await movePhotos(jobId, moves, settings.AdditionalPhotosEnabled === true, tx)
  })
