/*
 * Checks on a test database how the results of an upload are written back: the server's ids into
 * work items and their queued copies, and the sent mark onto photos. Each test seeds its rows,
 * calls one of the two functions and reads the tables again. A temporary trigger or a dropped
 * table forces the failures.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { UpdatePhotoSyncedStatus_ForLIstOfIds, UpdateWorkItemApiIds } from './sent'

const apiIds = () => rows('select id, apiid from workitems union all select id, apiid from queue_workitems')

test(`the server's ids reach the work and each waiting copy of it, or none of them`, async () => {
  await rows(`insert into workitems (id, jobid, apiid) values (5, 'j', null), (6, 'j', null), (7, 'other', 900)`)
  await rows(
    `insert into queue_workitems (id, workitemid, jobid, jobqueueid, apiid) values (50, 5, 'j', 1, -1), (51, 5, 'j', 2, -1), (60, 6, 'j', 1, -1)`,
  )
  // Work item 7 belongs to another job, so 903 must not be stored. Item 6 comes last: when its
  // copy is refused, item 5 has already been changed and must be rolled back.
  const ids = [
    { apiId: 901, localId: 5 },
    { apiId: 903, localId: 7 },
    { apiId: 902, localId: 6 },
  ]
  const before = await apiIds()
  await rows(
    `create trigger refuse before update on queue_workitems when old.id = 60 begin select raise(abort, 'no'); end`,
  )
  await expect(UpdateWorkItemApiIds(ids, 'j')).rejects.toMatchObject({ shown: true })
  expect(prompts).toMatchObject([{ text: 'Failed to update work item 902 with new Api Id' }])
  expect(await apiIds()).toEqual(before)
  await rows('drop trigger refuse')
  await UpdateWorkItemApiIds(ids, 'j')
  expect(await apiIds()).toEqual([
    [5, 901],
    [6, 902],
    [7, 900],
    [50, 901],
    [51, 901],
    [60, 902],
  ])
})

test('only photos that are still those of the snapshot count as sent', async () => {
  await rows(`insert into photos (id, time, position, synced) values
    (1, 1000, 'A1', 'false'), (2, 2500, '', 'false'), (3, null, null, 'false'), (4, 4000, 'B1', 'false'), (5, 5000, '', 'false')`)
  // Copy 2 differs in time, copy 4 in position, and copy 5 is in another snapshot. Copy 3 matches
  // because a missing time is compared as 'null' and a missing position as ''.
  await rows(`insert into queue_photos (jobqueueid, localid, time, position) values
    (8, 1, '1000', 'A1'), (8, 2, '2000', ''), (8, 3, 'null', ''), (8, 4, '4000', 'A1'), (9, 5, '5000', '')`)
  await UpdatePhotoSyncedStatus_ForLIstOfIds([1, 2, 3, 4, 5], 8)
  // An empty list marks nothing and raises no error.
  await UpdatePhotoSyncedStatus_ForLIstOfIds([], 8)
  expect(await rows(`select id from photos where synced = 'true'`)).toEqual([[1], [3]])
  await rows('drop table queue_photos')
  await expect(UpdatePhotoSyncedStatus_ForLIstOfIds([4], 8)).rejects.toThrow('Failed to update photo synced status')
})
