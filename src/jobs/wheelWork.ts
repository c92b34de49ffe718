import { database, type Queries } from '@/database/connection'
import { WorkClass, WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { all } from '@/database/query'

/** What the work at a wheel is, as its picture shows it. */
interface WheelState {
  kind: 'work' | 'inspection' | 'quickinspection'
  completed: boolean
}

type Reading = number | null

export interface WheelReading {
  /** Outer, middle, inner. */
  depths: [Reading, Reading, Reading]
  pressure: Reading
}

/** The job's work by wheel position. */
export interface WheelWork {
  states: Map<string, WheelState>
  readings: Map<string, WheelReading>
}

/** Work for which the server sent no value counts as done, not so work with the date of what has none. */
export const isCompleted = ({ completeddate }: { completeddate: string | number | null }) =>
  completeddate === null || Number(completeddate) > 0

const kindOf = (type: number | null) =>
  type === WorkItemType.FullInspection
    ? 'inspection'
    : type === WorkItemType.QuickInspection
      ? 'quickinspection'
      : 'work'

/** The first item stored at a wheel decides: for the state the first primary one, for the readings the first that is work on the fitted tyre. */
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
