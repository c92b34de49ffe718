import { beforeEach, expect, test } from 'vitest'
import { asked, control, hold } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { upload } from '~test/upload'
import { jobId, useVan } from '~test/van'
import { transaction } from '@/database/connection'
import { device } from '@/device/stores'
import { prompts } from '@/device/prompts'
import { closeJob, openJob } from '@/jobs/currentJob'
import { deleteForeignJob } from '@/jobs/rejection'
import { reopenJobs } from '@/jobs/serversLists'
import { markResumed } from '@/jobs/steps'
import { UpdateJobLocalCopy } from '@/jobs/updates'
import { GetAllItemsByContainerAndDepot } from '@/server/stock'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { InsertMultipleAncillaryItems } from './addOnItems'
import { GetCasings, GetFittedCasingsByJobId, GetFreeCasings, UpdateFittedCasingJobIdAndPosition } from './casings'
import { ProcessCasingsToSend, WHOLE_JOB } from './jobStock'
import { InsertQueuedCasing, type RemovedCasing } from './queuedCasings'
import { ProcessJobStockCancellation } from './returns'
import { InsertLiveStockTransaction } from './transactions'
import { casingGoods, receiveItems, stockGoods } from './transfers'
import { ReloadVan } from './vanReload'
import { UpdateVehicleStockJobIdAndPosition } from './vanStock'
import { GetAllVehicleStockForStockTable, GetAssignedAllocatedTyreStockByJobId } from './vanStockReads'

const push = '/TabletAPI/CompleteOrPauseJob'

beforeEach(useVan)

async function fit(itemId: number, wheelPosition: string | null = 'A1') {
  const [[id]] = (await rows('select id from cache_vehiclestock where itemId = ?', itemId)) as [[number]]
  await UpdateVehicleStockJobIdAndPosition(jobId, id, wheelPosition)
  await InsertLiveStockTransaction({
    type: 'MoveItem_Job',
    itemId,
    uniqueId: itemId + 700_000,
    jobId,
    vehicleStockId: id,
    wheelPosition,
  })
}

async function fitCasing() {
  await UpdateFittedCasingJobIdAndPosition(jobId, 10015, 'B1')
  await InsertLiveStockTransaction({ type: 'MoveItem_Job_Casing', itemId: 10015, jobId, wheelPosition: 'B1' })
}

const close = (isComplete: boolean) =>
  transaction(async tx => {
    if (isComplete) await ProcessCasingsToSend(jobId, liveStock, tx)
    await UpdateJobLocalCopy(jobId, isComplete, liveStock, tx)
    await AddJobToUploadQueue(jobId, isComplete, tx)
  })

const ids = [10001, 10002, 10003]
const onDevice = () =>
  rows(`select itemId, jobId from cache_vehiclestock where itemId in (${ids.join()}) order by itemId`)
const inWarehouse = async () =>
  (await GetAllItemsByContainerAndDepot('VAN301', 12))
    .filter(({ ItemId }) => ids.includes(ItemId))
    .map(({ ItemId, VantroID }) => [ItemId, VantroID || null])
const told = () => prompts.splice(0).map(prompt => 'text' in prompt && prompt.text)

test('the server refuses a completed job: what the warehouse has sold can leave its wheel, and no casing is made twice', async () => {
  await fit(10002)
  await InsertQueuedCasing(jobId, 'A1', removedTyre)
  await close(true)
  await control('answers', { path: push, status: 400, times: 4 })
  await upload()
  await upload()
  expect([await ReloadVan(), await onDevice(), told().length]).toEqual([
    null,
    [
      [10002, jobId],
      [10003, null],
    ],
    1,
  ])

  // The wheel is saved again as it is, and then with another tyre.
  await fit(10002)
  await ProcessJobStockCancellation({ itemId: 10002 }, jobId)
  expect(told()).toMatchObject([expect.stringMatching('already sold this with the job')])
  expect([await onDevice(), await rows('select * from uploadqueue')]).toEqual([[[10003, null]], []])
  await fit(10003)
  await close(true)
  await upload()
  expect([await rows('select status from jobs'), await inWarehouse(), told()]).toEqual([[[12]], [], []])
  const calls = (await asked()).map(({ path }) => path)
  expect(['CreateCasingItem', 'CompleteInvoice'].map(name => calls.filter(path => path.endsWith(name)).length)).toEqual(
    [1, 2],
  )
})

const removedTyre = {
  casingStockId: 30_001,
  casingBarcode: '71',
  casingSerialNumber: 'S1',
  itemId: 10002,
  casingDestinationId: 2,
} as RemovedCasing
const nuts = { stockId: 50_170, stockCode: 'N', stockLongDescription: 'Nuts', quantity: 1 }
const stockCalls = async () =>
  (await asked()).flatMap(({ method, path }) =>
    method === 'POST' && path.startsWith('/LiveStockAPI/') ? path.slice(14) : [],
  )

test('what is sold stays at its wheel, should the office open the job again, and comes back only with a delivery', async () => {
  await fit(10002)
  await fitCasing()
  await close(true)
  await upload()
  const atWheels = async () =>
    [...(await GetAssignedAllocatedTyreStockByJobId(jobId)), ...(await GetFittedCasingsByJobId(jobId))].map(
      ({ itemId, wheelPosition }) => [itemId, wheelPosition],
    )
  const onVan = async () =>
    [...(await GetAllVehicleStockForStockTable()), ...(await GetCasings())].filter(item => item.jobId === jobId)
  expect([await ReloadVan(), await atWheels(), await onVan()]).toEqual([
    null,
    [
      [10002, 'A1'],
      [10015, 'B1'],
    ],
    [],
  ])

  const code = { sId: 1, sC: 'T1', sD: 'Tyre', bC: null, dId: device.get('depotId') }
  expect(await receiveItems(stockGoods, [{ ...code, iId: 10002, uId: 710_002, sT: 'T' }])).toBe(true)
  const casing = { ...code, cId: 10015, bCId: null, sN: null, f: 108, lF: 108, tL: null }
  expect(await receiveItems(casingGoods, [casing])).toBe(true)
  expect([await atWheels(), (await GetFreeCasings()).some(({ itemId }) => itemId === 10015)]).toEqual([[], true])
  expect(await rows(`select itemId from livestock_transactions where sent = 'false'`)).toEqual([[10002], [10015]])
})

test.each([200, 400, 404, 410])(
  'the office completes a paused job: the warehouse hears of it as from the fitter, and what it answers (%i) is no news',
  async status => {
    await fit(10002)
    await InsertQueuedCasing(jobId, 'A1', removedTyre)
    await close(false)
    await upload()
    // The fitter finds it out as he resumes the job, and tries it again.
    await AddJobToUploadQueue(jobId, false)
    await AddJobToUploadQueue(jobId, false)
    await control('answers', {
      path: '/TabletAPI/GetJobDetails_ForJobId',
      body: { jobId: Number(jobId), jobStatusId: 13 },
    })
    if (status !== 200)
      await control('answers', { path: '/LiveStockAPI/CompleteInvoice', status, body: { Message: 'No' } })
    await asked()
    await upload()
    await upload()
    expect(await stockCalls()).toEqual(['CreateCasingItem', 'MoveItem', 'CompleteInvoice'])
    expect(await inWarehouse()).toEqual([
      [10001, null],
      ...(status === 200 ? [] : [[10002, Number(jobId)]]),
      [10003, null],
    ])
    expect([await rows('select status from jobs'), await rows('select * from uploadqueue'), told()]).toEqual([
      [[12]],
      [],
      [],
    ])
  },
)

test('the warehouse hears of it too where only the refusal of a pause tells that the job is completed', async () => {
  await fit(10002)
  await close(false)
  await control('answers', { path: '/TabletAPI/GetJobDetails_ForJobId', status: 500 })
  await control('answers', { path: push, status: 409 })
  await upload()
  await upload()
  expect((await stockCalls()).at(-1)).toBe('CompleteInvoice')
})

test('a job that the office completes while it is open here ends once the fitter has left it, and he is told', async () => {
  await close(false)
  openJob(jobId, 2)
  await markResumed(jobId)
  await control('answers', {
    path: '/TabletAPI/GetJobDetails_ForJobId',
    body: { jobId: Number(jobId), jobStatusId: 13 },
  })
  await upload()
  await fit(10002)
  await rows(`insert into workitems (jobid, wheelposition, completeddate) values (?, 'A1', 1)`, jobId)
  await upload()
  expect([await rows('select status from jobs'), told()]).toEqual([[[9]], []])
  // The page ends here.
  closeJob()
  await upload()
  await upload()
  expect([await rows('select status from jobs'), await inWarehouse(), told()]).toEqual([
    [[12]],
    [
      [10001, null],
      [10003, null],
    ],
    [expect.stringContaining('was completed by the office')],
  ])
})

test('the fitter has completed the job himself: the warehouse hears of that once', async () => {
  await fit(10002)
  await close(true)
  await control('answers', { path: push, status: 0, times: 1 })
  await upload()
  await control('answers', {
    path: '/TabletAPI/GetJobDetails_ForJobId',
    body: { jobId: Number(jobId), jobStatusId: 13 },
  })
  await upload()
  await upload()
  expect((await stockCalls()).filter(call => call === 'CompleteInvoice')).toHaveLength(1)
})

test('the office cancels a job: its stock is free on the van again, and so is what is put on it later', async () => {
  await fit(10002)
  await upload()
  await fit(10003)
  await close(false)
  await control('answers', {
    path: '/TabletAPI/GetJobDetails_ForJobId',
    body: { jobId: Number(jobId), jobStatusId: 15 },
  })
  await control('answers', { path: '/LiveStockAPI/MoveItem', status: 500, times: 1 })
  const free = ids.map(itemId => [itemId, null])
  for (const mayGoOn of [true, false]) {
    await upload()
    expect([await rows('select id from jobs'), await onDevice()]).toEqual([[], free])
    await upload()
    expect([await inWarehouse(), told()]).toEqual([free, []])
    // The job is still open on the screen.
    if (mayGoOn) await fit(10002)
  }
})

test('a completion was on its way in vain as the office opened the job again, and somebody else gets it: nothing is sold', async () => {
  const completion = '/LiveStockAPI/CompleteInvoice'
  await fit(10002)
  await close(true)
  await control('answers', { path: completion, status: 500, times: 1 })
  await upload()
  const call = await hold(completion)
  const uploading = upload()
  await call.isAsked()
  await reopenJobs([{ jobId: Number(jobId), jobStatusId: 9 }], [jobId])
  await call.answer({ status: 500 })
  await uploading
  await deleteForeignJob(jobId)
  await upload()
  expect([await inWarehouse(), await rows('select id from uploadqueue')]).toEqual([
    [
      [10001, null],
      [10002, Number(jobId)],
      [10003, null],
    ],
    [],
  ])
})

test.each(['before', 'after'])(
  'somebody else gets the job, %s the warehouse has heard of its stock: only what is at no wheel goes back to the van',
  async time => {
    await fit(10001, null)
    await fit(10002)
    await fit(10003, WHOLE_JOB)
    await fitCasing()
    const [addOn] = await InsertMultipleAncillaryItems([nuts], jobId, 'A1')
    await InsertLiveStockTransaction({
      type: 'MoveItem_Job_NonStock',
      itemId: 0,
      jobId,
      vehicleStockId: addOn!.newId,
      wheelPosition: 'A1',
    })
    await InsertQueuedCasing(jobId, 'A1', removedTyre)
    if (time === 'after') await upload()
    await deleteForeignJob(jobId)
    await upload()
    await upload()

    const items = await GetAllItemsByContainerAndDepot('VAN301', 12)
    const onJob = items.filter(({ VantroID }) => VantroID === Number(jobId))
    expect(onJob.map(item => [item.StockId === nuts.stockId ? 'nuts' : item.ItemId, item.WheelPosition])).toEqual([
      [10002, 'A1'],
      [10003, WHOLE_JOB],
      [10015, 'B1'],
      ['nuts', 'A1'],
    ])
    expect(items.filter(({ Barcode }) => Barcode === removedTyre.casingBarcode)).toMatchObject([{ IsCasing: true }])
    expect([await onDevice(), await rows('select id from uploadqueue'), told()]).toEqual([
      [
        [10001, null],
        [10002, jobId],
        [10003, jobId],
      ],
      [],
      [],
    ])
  },
)
