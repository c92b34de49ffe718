/*
 * Runs the functions that put stock on a job or take it off, and compares both sides of the
 * result: the rows left in the database and the movements queued for the warehouse. Each test
 * starts from the same seeded stock, mostly of job 7, with rows of job 8 and free stock that must
 * stay out of it. The queue is read through `told`, whose column order the expected arrays follow.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { device } from '@/device/stores'
import { ProcessCasingsToSend, ProcessLiveStockAdded_JobMain } from './jobStock'
import { CancelLiveStock, ProcessJobStockCancellation, returnToVan, returnUnfittedTyres } from './returns'

const jobs = async () => (await rows('select jobId from cache_vehiclestock order by id')).flat()
/**
 * Reads through `uploadqueue`, so a movement that is recorded but not queued doesn't show, and the
 * order is that of queueing.
 */
const told = () =>
  rows(`select t.transactionType, t.itemId, t.uniqueId, t.vehicleStockId, t.destination, t.wheelPosition, t.transactionCount
  from uploadqueue join livestock_transactions t on t.id = uploadqueue.itemid where type = 'LiveStockTransaction' and t.jobId = '7' order by uploadqueue.id`)

/** A fitted tyre, one that is not, a wheel and an add-on item; another job's tyre, and a flap that is free. */
beforeEach(async () => {
  device.set('currentVehicleContainer', 'VAN-7')
  device.set('wmsCurrentTransactionCount', '41')
  await rows(`insert into cache_vehiclestock (id, itemId, uniqueId, stockType, jobId, wheelPosition, isAncillaryStock) values
    (1, 501, 901, 'T', '7', 'A1', 'false'), (2, 502, 902, 'T', '7', null, 'false'), (3, 503, 903, 'W', '7', null, 'false'),
    (4, 504, 0, null, '7', 'A1', 'true'), (5, 505, 905, 'T', '8', null, 'false'), (6, 506, 906, 'M', null, null, 'false')`)
  await rows(`insert into cache_casings (itemId, casingStockId, jobId, wheelPosition) values (601, 31, '7', 'B1')`)
  // Casing 72 belongs to another job and lies between the two of job 7, so a missing job filter
  // shows.
  await rows(`insert into queue_casings (id, jobId) values (71, '7'), (72, '8'), (73, '7')`)
})

/**
 * Row 1 was at A1, yet its movement has no wheel position: a return names the van as its
 * destination instead.
 */
const returned = [
  ['MoveItem_Job_Cancel', 501, 901, 1, 'VAN-7', null, 41],
  ['MoveItem_Job_Cancel', 502, 902, 2, 'VAN-7', null, 41],
  ['MoveItem_Job_Cancel', 503, 903, 3, 'VAN-7', null, 41],
  ['MoveItem_Job_RemoveNonStock', 504, 0, 4, 'VAN-7', null, 41],
]

test('the stock of a job that is given up goes back to the van, its casings too; add-on items wait for the warehouse', async () => {
  await CancelLiveStock('7')
  // A casing has no `uniqueId`, and its item id 601 also serves as its `vehicleStockId`.
  expect(await told()).toEqual([...returned, ['MoveItem_Job_Cancel', 601, null, 601, 'VAN-7', null, 41]])
  expect(await jobs()).toEqual([null, null, null, '7', '8', null])
  expect(await rows('select jobId, wheelPosition from cache_casings')).toEqual([[null, null]])
  // Should the fitter get the job again, no casing is made of tyres that he then leaves on.
  expect(await rows('select id from queue_casings')).toEqual([[72]])
  // Row 4 still carries job 7, so a second call could find it again. The count stays at 4 + 1 = 5.
  await CancelLiveStock('7')
  expect(await told()).toHaveLength(5)
})

test('what is taken off a wheel goes back if it was fitted there, whatever its row is called by now', async () => {
  await rows(`update cache_vehiclestock set id = 90, jobInitiated = 'true', workitemId = 4, quantity = 2 where id = 1`)
  // Items 502 (no wheel), 505 (job 8) and 506 (no job) must give no movement.
  for (const itemId of [501, 502, 505, 506, 601]) await ProcessJobStockCancellation({ itemId }, '7')
  expect(await told()).toEqual([
    ['MoveItem_Job_Cancel', 501, 901, 90, 'VAN-7', null, 41],
    ['MoveItem_Job_Cancel', 601, null, 601, 'VAN-7', null, 41],
  ])
  expect(
    await rows('select jobId, wheelPosition, jobInitiated, workitemId, quantity from cache_vehiclestock where id = 90'),
  ).toEqual([[null, null, null, null, 1]])
})

test('of a completed job only the tyres go back that were not fitted', async () => {
  await returnUnfittedTyres('7')
  // Wheel 503 has no position either but stays on the job, so the stock type counts as well as the
  // position.
  expect(await told()).toEqual([returned[1]])
  expect(await jobs()).toEqual(['7', null, '7', '7', '8', null])
})

test('what was picked for the whole job stays with it, and removed tyres become casings', async () => {
  await ProcessCasingsToSend('7', liveStock)
  await ProcessLiveStockAdded_JobMain('7', [{ id: 6, itemId: 506, uniqueId: 906 }], liveStock)
  // A casing's movement names its `queue_casings` id as `itemId`, with 0 as `uniqueId`.
  expect(await told()).toEqual([
    ['CreateCasing', 71, 0, null, null, null, 41],
    ['CreateCasing', 73, 0, null, null, null, 41],
    ['MoveItem_Job', 506, 906, 6, null, 'N/A', 41],
  ])
  expect(await rows('select jobId, wheelPosition from cache_vehiclestock where id = 6')).toEqual([['7', 'N/A']])

  // Stock at 'N/A' has a position, but here the caller chooses what goes back, and both job and
  // position are cleared.
  await returnToVan('7', [{ id: 6, itemId: 506, uniqueId: 906, stockCode: null, isAncillaryStock: 'false' }])
  expect((await told()).at(-1)).toEqual(['MoveItem_Job_Cancel', 506, 906, 6, 'VAN-7', null, 41])
  expect(await rows('select jobId, wheelPosition from cache_vehiclestock where id = 6')).toEqual([[null, null]])
})
