import { database, type Queries } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all } from '@/database/query'

/** The state of the work at a wheel, as the picture of the vehicle shows it. */
interface WheelState {
  kind: 'work' | 'inspection' | 'quickinspection'
  completed: boolean
}

type Reading = number | null

export interface WheelReading {
  /** The outer, middle and inner tread depth. */
  depths: [Reading, Reading, Reading]
  pressure: Reading
}

/** The work of a job, by wheel position. */
export interface WheelWork {
  states: Map<string, WheelState>
  readings: Map<string, WheelReading>
}

/** Work without any value counts as done. 0, an empty text and dates before 1970 mean that it is not. */
export const isCompleted = ({ completeddate }: { completeddate: string | number | null }) =>
  completeddate === null || Number(completeddate) > 0

function kindOf(type: number | null): WheelState['kind'] {
  if (type === WorkItemType.FullInspection) return 'inspection'
  return type === WorkItemType.QuickInspection ? 'quickinspection' : 'work'
}

/**
 * Where a wheel has several items, the first one without a parent gives the state, and the first one on the fitted tyre
 * the readings.
 */
export async function GetWheelWork(jobId: string, file: string, on: Queries = database): Promise<WheelWork> {
  const work = await all(
    on
      .selectFrom('workitems')
      .leftJoin('cache_workitemtypes as types', 'types.id', 'workitemtypeid')
      .select([
        'wheelposition',
        'parentworkitemid',
        'workitemtypeid',
        'completeddate',
        'classificationid',
        'treaddepthouter',
        'treaddepthmiddle',
        'treaddepthinner',
        'pressure',
      ])
      .where('jobid', '=', jobId)
      .where('wheelposition', 'is not', null)
      .orderBy('workitems.id'),
    failure('DetermineTyreImage', 'Failed to get primary work item details for the wheel positions', 203, file),
  )

  const states: WheelWork['states'] = new Map()
  const readings: WheelWork['readings'] = new Map()
  for (const item of work) {
    const position = item.wheelposition!
    if (item.parentworkitemid === null && !states.has(position)) {
      states.set(position, { kind: kindOf(item.workitemtypeid), completed: isCompleted(item) })
    }
    if (
      item.classificationid === WorkClass.Work &&
      item.workitemtypeid !== WorkItemType.TyreRemoval &&
      !readings.has(position)
    ) {
      readings.set(position, {
        depths: [item.treaddepthouter, item.treaddepthmiddle, item.treaddepthinner],
        pressure: item.pressure,
      })
    }
  }
  return { states, readings }
}
