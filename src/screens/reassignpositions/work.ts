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

/** Chosen in place of a wheel. */
export const DELETE = 'DELETE'

export interface Work {
  id: number
  type: string
  size: string
  brand: string
  pattern: string
  servicesSupplied: string[]
  goodsSupplied: string[]
  /** The wheel that is chosen for it, or one of the two other choices. */
  position: string
  /** Other work has the same wheel. */
  isTwice: boolean
}

const unread = failure('LoadWorkItems', 'Failed to get work items', 203, 'reassignpositions')

/** The job's work at wheels, what has none first. Work at a wheel that the vehicle lacks has none either. */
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

/** Marks the work that shares its wheel, and gives whether there is any. */
export function CheckForDuplicates(work: readonly Work[]): boolean {
  for (const item of work)
    item.isTwice = hasWheel(item) && work.some(other => other !== item && other.position === item.position)
  return work.some(({ isTwice }) => isTwice)
}

/** What is left alone at a wheel is no longer marked. */
export function choose(item: Work, position: string, work: readonly Work[]) {
  const left = work.filter(other => other !== item && other.position === item.position)
  item.position = position
  item.isTwice = false
  if (left.length === 1) left[0]!.isTwice = false
}

type Chosen = Pick<Work, 'id' | 'position'>

/**
 * Where works share a place, the first in this order takes what is there: one that stays, then one that gets another
 * wheel. It is deleted only with the last.
 */
function inOrder(
  chosen: readonly Chosen[],
  stored: readonly Pick<WorkItem, 'id' | 'wheelposition' | 'lostposition'>[],
) {
  const moves = stored.map(({ id, wheelposition, lostposition }) => {
    const { position } = chosen.find(item => item.id === id)!
    const from = lostposition ?? wheelposition ?? ''
    const rank =
      position === DELETE ? 4 : position === UNASSIGNED ? 3 : lostposition !== null ? 2 : Number(position !== from)
    return { from, to: position === DELETE ? null : position, workItemId: id, rank }
  })
  return moves.sort((one, other) => one.rank - other.rank)
}

/** Each work item goes to its wheel with all that belongs to it, or nothing does. */
export const UpdateWorkItemWheelPositions = (chosen: readonly Chosen[], settings: CompanySettings) =>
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
    const moves = inOrder(chosen, stored)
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
