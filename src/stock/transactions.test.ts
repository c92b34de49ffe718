/*
 * Records movements through the real insert functions, then reads the tables back to check that
 * each movement and its upload queue entry are stored, rolled back or called off together.
 */
import { expect, test } from 'vitest'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { GetUploadQueueItemsByType } from '@/upload/uncalled'
import { InsertLiveStockTransaction, InsertLiveStockTransactions } from './transactions'
import { ProcessLiveStockTransactionCancellation } from './uncalled'

/**
 * Sorting by the queue's id makes the rows show upload order.
 */
const recorded = () =>
  rows(`select transactionType, t.jobId, t.itemId, quantity, transactionCount, q.jobid from livestock_transactions t
  left join uploadqueue q on q.type = 'LiveStockTransaction' and q.itemid = t.id order by q.id`)

test('several movements are queued in their order, or none', async () => {
  device.set('wmsCurrentTransactionCount', '41')
  await InsertLiveStockTransaction({ type: 'MoveItem_LoadVehicle', itemId: 4 })
  const movements = [
    { jobId: '7', itemId: 5, quantity: 3 },
    { jobId: '7', itemId: 6 },
  ]
  await InsertLiveStockTransactions('MoveItem_Job', movements)
  // A single insert leaves quantity out, so the column gives 1, while the batch writes null. The
  // count stays 41 because recording only reads it.
  const all = [
    ['MoveItem_LoadVehicle', null, 4, 1, 41, null],
    ['MoveItem_Job', '7', 5, 3, 41, '7'],
    ['MoveItem_Job', '7', 6, null, 41, '7'],
  ]
  expect(await recorded()).toEqual(all)
  // The queue's itemid is the movement's own id: three exist, so the batch gets 4 and 5, and fails
  // after its first movement is stored.
  await rows(
    `create trigger full before insert on uploadqueue when new.itemid = 5 begin select raise(abort, 'full'); end`,
  )
  await expect(InsertLiveStockTransactions('MoveItem_Job', movements)).rejects.toThrow()
  expect(await recorded()).toEqual(all)
})

test('movements that are called off leave the queue, but not what the warehouse has', async () => {
  for (const vehicleStockId of [1, 2, 1, 3])
    await InsertLiveStockTransaction({ type: 'MoveItem_Job', jobId: '7', vehicleStockId, uniqueId: 9 })
  await InsertLiveStockTransaction({ type: 'MoveItem_Job_Casing', jobId: '7', vehicleStockId: 3 })
  await rows(`update livestock_transactions set sent = 'true' where id = 1`)
  await ProcessLiveStockTransactionCancellation([{ id: 1 }, { id: 3 }])
  // Rows 3 and 4 go. Row 1 is already sent, and row 5 stays although its vehicleStockId is also 3,
  // because there it is a casing's item id.
  expect(await rows('select id from livestock_transactions')).toEqual([[1], [2], [5]])
  expect((await GetUploadQueueItemsByType('LiveStockTransaction')).map(({ itemid }) => itemid)).toEqual([1, 2, 5])
})
