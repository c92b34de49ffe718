import { expect, test } from 'vitest'
import { breakAfter, keep, mend, rows, useMemory } from '~test/database'
import { liveStock } from '~test/fitter'
import type { WarehouseItem } from '@/server/stock'
import { ProcessCasingsToSend, ProcessLiveStockAdded_JobMain } from './jobStock'
import { UpdateWMSWheelPositions } from './positions'
import { CancelLiveStock, ProcessJobStockCancellation, returnUnfittedTyres } from './returns'
import { casingGoods, receiveItems, sendItems, stockGoods, type CasingCode, type StockCode } from './transfers'
import { UpdateCache_VehicleStock } from './vanStock'

const anew = { ItemId: 503, UniqueId: 903, StockId: 5, StockCode: 'M1', StockType: 'M' } as WarehouseItem

const otherVan = { depotId: '12', destination: 'VAN302' }
const stockCode = { iId: 503, sId: 5, uId: 903, dId: null } as StockCode
const casingCode = { cId: 601, sId: 31, dId: null } as CasingCode

const held = () =>
  Promise.all([
    rows('select id, itemId, stockCode, jobId, wheelPosition from cache_vehiclestock order by id'),
    rows('select itemId, jobId, wheelPosition from cache_casings order by itemId'),
    rows('select id, wheelPosition from queue_casings order by id'),
    rows('select id, transactionType, itemId, vehicleStockId, wheelPosition from livestock_transactions order by id'),
    rows('select type, itemid, jobid from uploadqueue order by id'),
  ])

test.each([
  ['a job gives its stock back', () => CancelLiveStock('7')],
  ['an item is taken off a wheel', () => ProcessJobStockCancellation({ itemId: 501 }, '7')],
  ['unfitted tyres go back', () => returnUnfittedTyres('7')],
  [
    'the job takes stock as a whole',
    () => ProcessLiveStockAdded_JobMain('7', [{ id: 3, itemId: 503, uniqueId: 903 }], liveStock),
  ],
  ['removed tyres become casings', () => ProcessCasingsToSend('7', liveStock)],
  [
    'two wheels change places',
    () =>
      UpdateWMSWheelPositions(
        '7',
        [
          { from: 'A1', to: 'B1' },
          { from: 'B1', to: 'A1' },
        ],
        liveStock,
      ),
  ],
  ['the work of a wheel is deleted', () => UpdateWMSWheelPositions('7', [{ from: 'A1', to: null }], liveStock)],
  [
    'stock goes to another van',
    () => sendItems(stockGoods, [stockCode, { ...stockCode, iId: 502, uId: 902 }], otherVan),
  ],
  ['a casing goes to another van', () => sendItems(casingGoods, [casingCode], otherVan)],
  [
    'stock comes from another van',
    () =>
      receiveItems(stockGoods, [
        { ...stockCode, iId: 504 },
        { ...stockCode, iId: 506 },
      ]),
  ],
  [
    'casings come from another van',
    () =>
      receiveItems(casingGoods, [
        { ...casingCode, cId: 602 },
        { ...casingCode, cId: 603 },
      ]),
  ],
  ["the van's stock comes anew", () => UpdateCache_VehicleStock([anew])],
])('%s: whatever breaks, stock, movements and queue agree', async (_, work) => {
  await rows(`insert into cache_vehiclestock (id, itemId, uniqueId, stockType, jobId, wheelPosition, isAncillaryStock) values
    (1, 501, 901, 'T', '7', 'A1', 'false'), (2, 502, 902, 'T', '7', null, 'false'), (3, 503, 903, 'M', null, null, 'false'),
    (4, 0, 0, null, '7', 'A1', 'true'), (5, 505, 0, null, '7', 'B1', 'true')`)
  await rows(`insert into cache_casings (itemId, casingStockId, jobId, wheelPosition) values (601, 31, '7', 'B1')`)
  await rows(`insert into queue_casings (id, jobId, wheelPosition) values (71, '7', 'A1'), (72, '7', 'B1')`)
  await rows(
    `insert into livestock_transactions (transactionType, itemId, vehicleStockId, jobId, wheelPosition) values ('MoveItem_Job_NonStock', 0, 4, '7', 'A1')`,
  )
  const [kept, before] = [keep(), await held()]
  await work()
  const after = await held()
  expect(after).not.toEqual(before)

  for (const how of ['a statement fails', 'the page is closed'] as const) {
    for (let hasBroken = true, statements = 0; hasBroken; statements++) {
      useMemory(kept)
      breakAfter(statements, how)
      const isDone = await work().then(
        () => true,
        () => false,
      )
      hasBroken = mend()
      expect(await held()).toEqual(isDone ? after : before)
    }
  }
})
