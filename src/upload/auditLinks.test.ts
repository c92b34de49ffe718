/*
 * Queues the link between an inspection and its audit, runs an upload pass, and checks what the
 * server was asked and whether the item is still queued.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, asked, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { ProcessUploadQueue } from './pass'
import { AddQueueItem } from './queue'

const path = '/KorvelAPI/SetParentJobId'

beforeEach(async () => {
  useBackOffice()
  // Job 50004 has batch number 4fb1_1, so both names lead to 50004. 4fb1_2 has no other id yet.
  // The batch number 'null' of 50009 must not match an inspection whose parent is the text 'null'.
  await rows(`insert into jobs (id, batchnumber) values ('50004', '4fb1_1'), ('4fb1_2', '4fb1_2'), ('50009', 'null')`)
})

test.each([
  ["goes by the server's id of its audit", '50004', true, '50004', 0],
  ['goes by the id that its audit has by now', '4fb1_1', true, '50004', 0],
  ['waits until the server knows its audit', '4fb1_2', true, undefined, 1],
  ['waits without an audit', 'null', true, undefined, 1],
  ['is tried again where the server says no', '50004', false, '50004', 1],
  ['is dropped with its audit', '4fb1_3', true, undefined, 0],
  ['is dropped with its inspection', null, true, undefined, 0],
])('the link of an inspection %s', async (_, parent, answer, sent, left) => {
  // Without a parent the inspection itself is not stored either, which is the last case.
  if (parent) await rows(`insert into jobs (id, parentjobid) values ('50005', ?)`, parent)
  await AddQueueItem({ type: 'SetInspectionAuditId', jobId: '50005', vehicleId: '10001', itemId: null })
  await answers(path, answer)
  await ProcessUploadQueue(async () => true)
  expect((await asked()).find(asked => asked.path === path)?.query).toEqual(
    sent && { jobId: '50005', parentJobId: sent },
  )
  expect(await rows('select id from uploadqueue')).toHaveLength(left)
})
