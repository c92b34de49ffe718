/*
 * Checks which work items each query or move picks, using a few rows that differ in one or two
 * columns. The ids are set by hand, so that a result can be compared as a list of ids.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { GetJobWorkitemsByWheelPosition, GetWorkItemWheelPosition } from './uncalled'
import * as work from './workItems'

test('work moves by item, by parent and by wheel of one job', async () => {
  await rows(
    `insert into workitems (id, jobid, parentworkitemid, wheelposition) values (1, '7', null, 'A1'), (2, '7', 1, 'A1'), (3, '8', null, 'A1'), (4, '7', null, 'B1')`,
  )
  await work.UpdateWorkItemWheelPosition_ForParentItemId(1, 'C1')
  // Item 2 has gone to C1 by now, so item 1 is all that job 7 still has at A1. Item 3 is at A1
  // too, but in job 8, and stays.
  await work.UpdateWorkItemWheelPosition_ForWheelPosition('7', 'A1', 'D1')
  await work.UpdateWorkItemWheelPosition_ForWorkItemId(4, 'E1')
  expect((await rows('select wheelposition from workitems order by id')).flat()).toEqual(['D1', 'C1', 'A1', 'E1'])
})

test('the work of a job, by what is asked', async () => {
  await rows(`insert into workitems (id, apiid, jobid, isparent, workitemtypeid, wheelposition, WmsFitCop) values
    (1, 901, '7', 'true', 1, 'A1', null), (2, null, '7', 'false', 2, 'A1', null), (3, null, '7', 'true', 4, 'B1', 'true'),
    (4, null, '7', 'true', 4, 'B2', 'false'), (5, 902, '8', 'true', 1, 'A1', null)`)
  const ids = (items: { id: number | null }[]) => items.map(({ id }) => id)
  // Items 3 and 4 have the same type; the flag 'true' makes only item 3 a fit.
  expect(ids(await work.GetFitWorkItemsForJob('7'))).toEqual([1, 3])
  expect(ids(await GetJobWorkitemsByWheelPosition('7', 'A1'))).toEqual([1, 2])
  // Item 2 is at A1 but is no parent, and B2 gives its item once though it is asked for twice.
  expect(ids(await work.GetTyreReportDetailsByPositionsAndJob(['A1', 'B2', 'B2'], '7'))).toEqual([1, 4])
  expect(await work.GetAll30MinRetorqueTimestampsByJob('7')).toHaveLength(3)
  expect([
    await work.GetWorkitemsByJobId('9'),
    await GetWorkItemWheelPosition(9),
    await GetWorkItemWheelPosition(3),
  ]).toEqual([null, null, 'B1'])
  // An id of 0 gives null without a query.
  expect([
    await work.GetWorkItemId_ForApiId(902),
    await work.GetWorkItemId_ForApiId(0),
    await work.GetWorkItemAPIId_ForId(1),
    await work.GetWorkItemAPIId_ForId(2),
  ]).toEqual([5, null, 901, null])
})

test('a read that fails is no empty list', async () => {
  // Without the table the query itself fails, and the caller must get that as an error.
  await rows('drop table workitems')
  await expect(work.GetFitWorkItemsForJob('7')).rejects.toThrow('Failed to get workitems')
})
