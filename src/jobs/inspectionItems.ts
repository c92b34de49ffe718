import { database, type Queries } from '@/database/connection'
import { WorkItemType } from '@/database/kinds'
import { failure } from '@/database/log'
import { allDecoded, one, run } from '@/database/query'
import type { Cell } from './cells'
import type { WorkItem } from './workItems'

// An inspection has one work item for each wheel. If the wheel has work already, the first item without a parent takes
// the readings, whatever its type.

interface Wheel {
  wheelPosition: string
}

export type Cells<Row extends Wheel> = { readonly [Field in Exclude<keyof Row, 'wheelPosition'>]: Cell<Row[Field]> }

/** Special rules for how the rows are written. */
interface Writing<Row extends Wheel> {
  /** Values that the fitter does not see stay unchanged in existing work. */
  isShown?: (field: keyof Row) => boolean
  /** Other columns that change in existing work. */
  besides?: (before: WorkItem, after: Partial<WorkItem>) => Partial<WorkItem>
}

const fieldsOf = <Row extends Wheel>(cells: Cells<Row>) => Object.entries(cells) as [keyof Row, Cell<unknown>][]

const itemOf = <Row extends Wheel>(
  row: Row,
  cells: Cells<Row>,
  isWritten: (field: keyof Row) => boolean = () => true,
): Partial<WorkItem> =>
  Object.fromEntries(
    fieldsOf(cells)
      .filter(([field]) => isWritten(field))
      .map(([field, { column, stored }]) => [column, stored(row[field])]),
  )

const parentless = (jobId: string, on: Queries) =>
  on.selectFrom('workitems').where('jobid', '=', jobId).where('parentworkitemid', 'is', null).orderBy('id')

/** Gives a row for each wheel with its stored values. */
export async function RetrieveDetailsFromDatabase<Row extends Wheel>(
  jobId: string,
  wheelPositions: readonly string[],
  cells: Cells<Row>,
  on: Queries = database,
): Promise<Row[]> {
  const items = await allDecoded(
    parentless(jobId, on).selectAll(),
    failure(
      'LoadDetails/RetrieveDetailsFromDatabase',
      'Failed to load tyre details from database',
      203,
      'quickinspect',
    ),
  )
  return wheelPositions.map(wheelPosition => {
    const item = items.find(({ wheelposition }) => wheelposition === wheelPosition)
    const values = fieldsOf(cells).map(([field, { column, shown }]) => [field, shown(item?.[column] ?? null)])
    return { wheelPosition, ...Object.fromEntries(values) } as Row
  })
}

const CheckForExistingResults = (jobId: string, wheelPosition: string, tx: Queries): Promise<WorkItem | null> =>
  one(
    parentless(jobId, tx).selectAll().where('wheelposition', '=', wheelPosition).limit(1),
    failure('SaveDetails/CheckForExistingResults', 'Failed to determine existing work item Id', 203, 'quickinspect'),
  )

const UpdateExistingWorkItem = (id: number, item: Partial<WorkItem>, tx: Queries) =>
  run(
    tx.updateTable('workitems').set(item).where('id', '=', id),
    failure('SaveDetails/UpdateExistingWorkItem', `Failed to update work item ${id}`, 202, 'quickinspect'),
  )

/** The completion date has no meaning but that the work is done. */
const CreateNewWorkItem = (jobId: string, wheelPosition: string, item: Partial<WorkItem>, tx: Queries) =>
  run(
    tx.insertInto('workitems').values({
      ...item,
      jobid: jobId,
      wheelposition: wheelPosition,
      workitemtypeid: WorkItemType.QuickInspection,
      isparent: 'true',
      tabletinitiated: 'true',
      completeddate: 1,
    }),
    failure('SaveDetails/CreateNewWorkItem', 'Failed to create quick inspect work item', 201, 'quickinspect'),
  )

/** Writes the rows. Call it in the transaction of the save. */
export async function ProcessQuickInspections<Row extends Wheel>(
  jobId: string,
  rows: readonly Row[],
  cells: Cells<Row>,
  tx: Queries,
  { isShown, besides }: Writing<Row> = {},
) {
  for (const row of rows) {
    const existing = await CheckForExistingResults(jobId, row.wheelPosition, tx)
    if (!existing) {
      await CreateNewWorkItem(jobId, row.wheelPosition, itemOf(row, cells), tx)
      continue
    }
    const item = itemOf(row, cells, isShown)
    await UpdateExistingWorkItem(existing.id, { ...item, ...besides?.(existing, item) }, tx)
  }
}
