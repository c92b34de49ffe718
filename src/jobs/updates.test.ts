/*
 * Checks what the updates leave in the row of a job when it is completed, paused or noted as sent.
 * Rows are written and read with plain SQL, so the expected values are the stored ones: flags are
 * the texts 'true' and 'false', and statuses are numbers. The completion of a job is followed
 * further, into the stock transaction and its place in the upload queue.
 */
import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { CheckJobIndividualInspection } from './uncalled'
import * as updates from './updates'

const job = async (columns: string) => (await rows(`select ${columns} from jobs where id = '7'`))[0]

// A completion gives status 11 and leaves the stored version at 3.4; a pause gives 9 and writes
// the app's version, 3.5, over it. The last value is the number of stock movements expected in the
// queue.
test.each([
  ['a completion', true, liveStock, [11, 'false', '3.4'], 1],
  [
    'a completion without live stock at the place',
    true,
    { ...liveStock, LocationHasLiveStock: false },
    [11, 'false', '3.4'],
    0,
  ],
  ['a pause', false, liveStock, [9, 'false', '3.5'], 0],
])(
  '%s closes the job and tells the warehouse where it has to know',
  async (_, complete, settings, closed, movements) => {
    device.set('app_version', '3.5')
    device.set('wmsCurrentTransactionCount', '41')
    await rows(`insert into jobs (id, VersionNumOnPause) values ('7', '3.4')`)
    await updates.UpdateJobLocalCopy('7', complete, settings)
    expect(await job('status, synced, VersionNumOnPause')).toEqual(closed)
    expect(
      await rows(
        `select type, uploadqueue.jobid, transactionType, transactionCount, quantity from uploadqueue join livestock_transactions t on t.id = uploadqueue.itemid`,
      ),
    ).toEqual(Array(movements).fill(['LiveStockTransaction', '7', 'CompleteInvoice', 41, 1]))
  },
)

test('a completion that the warehouse could not be told of is none', async () => {
  await rows(`insert into jobs (id, status) values ('7', 4)`)
  // The queue is written after the job row has changed, so status 4 and the null below show that
  // the whole transaction was rolled back.
  await rows(`create trigger refuse before insert on uploadqueue begin select raise(abort, 'no'); end`)
  await expect(updates.UpdateJobLocalCopy('7', true, liveStock)).rejects.toMatchObject({ shown: true })
  expect(await job('status, synced')).toEqual([4, null])
  expect(await rows('select * from livestock_transactions')).toEqual([])
  expect(prompts).toHaveLength(1)
  await rows('drop trigger refuse')
  // With the trigger gone, it is the missing job that fails: the update returns no row, and this
  // throws before any stock is written.
  await expect(updates.UpdateJobLocalCopy('not held', true, liveStock)).rejects.toMatchObject({ shown: true })
  expect(await rows('select * from livestock_transactions')).toEqual([])
})

test('a job that was sent is sent, a pause that was sent stays a pause', async () => {
  vi.useFakeTimers({ now: 5000, toFake: ['Date'] })
  await rows(`insert into jobs (id, status, lastmodifieddate, synced) values ('7', 9, 100, 'false')`)
  // 99 is not the stored 100 and status 9 is a pause, so the row stays unsynced although it gets
  // its date.
  await updates.UpdateLocalJobDetails_PostSend('7', 9, 99)
  expect(await job('status, sentdate, synced')).toEqual([9, 5000, 'false'])
  await updates.UpdateLocalJobDetails_PostSend('7', 9, 100)
  expect(await job('status, sentdate, synced')).toEqual([9, 5000, 'true'])
  // Status 15 is neither paused nor completed, so the job counts as synced although 200 is not
  // 100.
  await rows(`update jobs set status = 15, lastmodifieddate = 200, synced = 'false'`)
  await updates.UpdateLocalJobDetails_PostSend('7', 9, 100)
  expect(await job('status, synced')).toEqual([15, 'true'])
  // 12 is the one status that is written to the row; the 9 passed above left 15 in place.
  await updates.UpdateLocalJobDetails_PostSend('7', 12, 100)
  vi.useRealTimers()
  expect(await job('status, sentdate, synced')).toEqual([12, 5000, 'true'])
})

test('an individual inspection is told by its flag; a job that is not held is none', async () => {
  await rows(`insert into jobs (id, isIndividualAudit) values ('7', 'true'), ('8', 'false')`)
  expect([
    await CheckJobIndividualInspection('7'),
    await CheckJobIndividualInspection('8'),
    await CheckJobIndividualInspection('9'),
  ]).toEqual([true, false, false])
})
