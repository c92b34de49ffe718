/*
 * These tests take stock movements of each type from the device's tables through the upload queue
 * to a simulated warehouse, and check what is left on both sides. `record` stores a movement and
 * its stamp, `run` makes one pass over the queue, and `control` sets what the warehouse answers on
 * a path. `asked` hands over the calls made since it was last read, so tests also call it just to
 * drop earlier ones. The outcome is read from the queue, the stock and casing tables, and the
 * prompts. The last tests break a whole day of movements at many points and require that queue,
 * movements and stock still agree.
 */
import { beforeEach, expect, test } from 'vitest'
import { asked, control, hold, useBackOffice } from '~test/backOffice'
import { breakAfter, mend, rows, useCreated } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { GetAllItemsByContainerAndDepot } from '@/server/stock'
import type { StockTransactionType } from '@/stock/movementFacts'
import { CancelLiveStock } from '@/stock/returns'
import { InsertLiveStockTransaction, type StockMovement } from '@/stock/transactions'
import { AddNewJobToUploadQueue } from './newJobs'
import { ProcessUploadQueue } from './pass'
import { AddQueueItem } from './queue'
import { forgetSignOfLife } from './reach'

/** Accepted, with a tyre on the van. */
const jobId = '50008'
/**
 * The simulated warehouse reports this count too: the test that sets the device to 7 gets 41 back.
 * So a stamp of `count - 1` means that the warehouse has counted something since the movement was
 * made.
 */
const count = 41

/**
 * Runs before each test and again inside tests that loop, as every round needs untouched tables
 * for the fixed ids below.
 */
async function newDay() {
  useCreated()
  useBackOffice()
  forgetSignOfLife()
  setCompany(liveStock)
  for (const [key, value] of Object.entries({
    currentWmsVehicleId: 301,
    employeeRef: 'E7',
    currentVehicleContainer: 'VAN301',
    depotId: 12,
    wmsCurrentTransactionCount: count,
  })) {
    // The cast only satisfies the type of the key. Values are stored as strings, so the count is
    // '41' in the device's store.
    device.set(key as 'employeeRef', String(value))
  }
  await rows('insert into jobs (id, jobtypeid, status) values (?, 1, 4)', jobId)
  // A tyre, an add-on item that is yet to be made, and one that the warehouse has.
  await rows(`insert into cache_vehiclestock (id, itemId, uniqueId, stockId, jobId, wheelPosition, isAncillaryStock) values
    (1, 10002, 710002, 1, null, null, 'false'), (2, 0, 0, 50170, '50008', 'A1', 'true'), (3, 10009, 0, 50171, '50008', 'A1', 'true')`)
  // Its id 5 is what `movements.CreateCasing` carries as `itemId`: for that type the field names a
  // queued casing and not a warehouse item.
  await rows(
    `insert into queue_casings (id, jobId, wheelPosition, casingStockId, casingBarcode, casingSerialNumber, itemId) values (5, '50008', 'A1', 30001, '71', 'S1', 0)`,
  )
}

beforeEach(newDay)

/**
 * One valid example for each type. The Record type demands an entry for a new type, and `types`
 * then takes it through all tests that run over the types. The ids match the rows of `newDay`,
 * such as `vehicleStockId` 2 for the add-on item without a number.
 */
const movements: Record<StockTransactionType, Omit<StockMovement, 'type'>> = {
  AcceptInvoice: { jobId },
  MoveItem_Job: { jobId, itemId: 10002, uniqueId: 710002, vehicleStockId: 1, wheelPosition: 'A1' },
  MoveItem_WheelPosition: { jobId, itemId: 10001, uniqueId: 710001, wheelPosition: 'B1' },
  MoveItem_Job_Casing: { jobId, itemId: 10015, vehicleStockId: 10015, wheelPosition: 'C1' },
  MoveItem_Job_NonStock: { jobId, itemId: 0, uniqueId: 0, vehicleStockId: 2, wheelPosition: 'A1' },
  MoveItem_Job_RemoveNonStock: { jobId, itemId: 10009, uniqueId: 0, vehicleStockId: 3, destination: 'VAN301' },
  MoveItem_Job_Cancel: { jobId, itemId: 10002, uniqueId: 710002, vehicleStockId: 1, destination: 'VAN301' },
  MoveItem_UnloadVehicle: { itemId: 10007, uniqueId: 710007, destination: 'VAN302' },
  MoveItem_LoadVehicle: { itemId: 20001, uniqueId: 720001, destination: 'VAN301' },
  CreateCasing: { jobId, itemId: 5, uniqueId: 0 },
  AcceptJob: { jobId },
  CompleteInvoice: { jobId },
  RejectInvoice: { jobId },
}
const types = Object.keys(movements) as StockTransactionType[]
/** `stamp` is the van's count as the movement was made. */
async function record(type: StockTransactionType, stamp: number | null = count, over = {}) {
  // `over` is spread last, so a test can replace single fields of the example. The stamp goes to
  // the highest id, which is this movement as long as nothing else records one in between.
  await InsertLiveStockTransaction({ type, ...movements[type], ...over })
  await rows(
    'update livestock_transactions set transactionCount = ? where id = (select max(id) from livestock_transactions)',
    stamp,
  )
}

const run = () => ProcessUploadQueue(async () => true)
/**
 * Reads through `asked`, so it uses the calls up: a test that needs them twice must keep the
 * result. '/LiveStockAPI/MoveItem' becomes 'MoveItem'.
 */
const calls = async () => (await asked()).map(({ path }) => path.split('/').at(-1)!)
/**
 * Movements show under their transaction type, other entries under their queue type. The join also
 * compares the type, as the `itemid` of another kind of entry could equal the id of a movement.
 */
const queued = async () =>
  (
    await rows(`select coalesce(transactionType, q.type) from uploadqueue q
  left join livestock_transactions t on t.id = q.itemid and q.type = 'LiveStockTransaction' order by q.id`)
  ).flat()

/**
 * Types that are not listed go to MoveItem, apart from AcceptJob, which `pathOf` sends to another
 * API.
 */
const endpoints: Partial<Record<StockTransactionType, string>> = {
  MoveItem_WheelPosition: 'UpdateWheelPosition',
  MoveItem_Job_NonStock: 'MoveAddOnItem',
  MoveItem_Job_RemoveNonStock: 'DeleteAddOnItem',
  CreateCasing: 'CreateCasingItem',
  AcceptInvoice: 'AcceptInvoice',
  CompleteInvoice: 'CompleteInvoice',
  RejectInvoice: 'RejectLiveStockInvoice',
}
const pathOf = (type: StockTransactionType) =>
  type === 'AcceptJob' ? '/TabletAPI/PushStatusUpdate_JSON' : `/LiveStockAPI/${endpoints[type] ?? 'MoveItem'}`

/** What has become of the movement: its end, how often it was sent, and whether the fitter was told. */
const answers = {
  'is taken': [[], count, ['closed', 1, 0]],
  'has no content': [[204], count, ['closed', 1, 0]],
  'is a conflict once': [[409], count, ['closed', 2, 0]],
  'says that it was played': [[409, 409], count - 1, ['closed', 2, 0]],
  'is a conflict at the same count': [[409, 409], count, ['waits', 2, 0]],
  'is a conflict without a stamp': [[409, 409], null, ['waits', 2, 0]],
  "is a fault of the warehouse's": [[500], count - 1, ['waits', 1, 0]],
  'is none': [[0], count - 1, ['waits', 1, 0]],
  'is that nobody knows the item': [[404], count, ['closed', 1, 1]],
  'is a refusal': [[400], count, ['closed', 1, 1]],
} as const

// Pairs 13 types with 10 answers, which makes 130 cases. Each row brings the statuses in order,
// the stamp, and the expected end, number of sends and number of prompts.
test.each(types.flatMap(type => Object.entries(answers).map(([answer, row]) => [type, answer, ...row] as const)))(
  'the answer to %s %s',
  async (type, _, statuses, stamp, outcome) => {
    await record(type, stamp)
    const path = pathOf(type)
    // Each status answers one call only, then the warehouse answers as usual. So [409] is a
    // conflict followed by a success, which makes two sends, and [409, 409] is a conflict on the
    // second try as well.
    for (const status of [...statuses].reverse()) {
      await control('answers', { path, status, body: status ? { Message: 'No' } : undefined, times: 1 })
    }
    await asked()
    await run()
    const [[sent]] = (await rows('select sent from livestock_transactions')) as [[string]]
    // The `sent` flag and the queue must tell the same story: a sent movement has no entry left,
    // and an unsent one still has its own.
    expect(await queued()).toEqual(sent === 'true' ? [] : [type])
    const sends = (await calls()).filter(call => path.endsWith(`/${call}`)).length
    const [end, sendings, told] = outcome
    // What was to be taken off and is gone already needs no word.
    const isGone = type === 'MoveItem_Job_RemoveNonStock' && statuses[0] === 404
    // What the warehouse has made shows on the van, and not by the count.
    const isUnmade = ['MoveItem_Job_NonStock', 'CreateCasing'].includes(type) && statuses[1] === 409
    // Two exceptions bend the common table. A 404 for the removal of an add-on item closes it with
    // 0 prompts instead of 1. A second 409 leaves a type that makes an item waiting, even with the
    // stamp 40 that closes the other types.
    expect([sent === 'true' ? 'closed' : 'waits', sends, prompts.length]).toEqual([
      isUnmade ? 'waits' : end,
      sendings,
      isGone ? 0 : told,
    ])
    if (prompts.length) expect(prompts).toMatchObject([{ text: 'No' }])
  },
)

/**
 * `casings` mixes two kinds of numbers: warehouse items in `cache_casings` and ids of queued
 * casings not yet sent. It goes from [5] to [90413] when the casing is made.
 */
const held = async () => ({
  stock: await rows('select id, itemId from cache_vehiclestock order by id'),
  casings: [
    ...(await rows('select itemId from cache_casings')),
    ...(await rows(`select id from queue_casings where sent = 'false'`)),
  ].flat(),
})
const before = {
  stock: [
    [1, 10002],
    [2, 0],
    [3, 10009],
  ],
  casings: [5],
}

// Both objects hold only the differences from `before`, so {} means that nothing changes. The
// removal ends alike in both cases, because its `follows` deletes the vehicle stock whatever was
// heard.
test.each<[StockTransactionType, object, object]>([
  [
    'MoveItem_Job_NonStock',
    {
      stock: [
        [1, 10002],
        [2, 90413],
        [3, 10009],
      ],
    },
    {},
  ],
  [
    'MoveItem_Job_RemoveNonStock',
    {
      stock: [
        [1, 10002],
        [2, 0],
      ],
    },
    {
      stock: [
        [1, 10002],
        [2, 0],
      ],
    },
  ],
  ['CreateCasing', { casings: [90413] }, {}],
  ['MoveItem_Job_Cancel', {}, {}],
])('%s changes what the device holds when it is taken, and when it was played before', async (type, taken, played) => {
  await record(type)
  await run()
  expect(await held()).toEqual({ ...before, ...taken })
  // Puts the rows back as they were, so that the second half is compared with the same `before`.
  await rows('delete from cache_vehiclestock')
  await rows('delete from cache_casings')
  await rows(
    `insert into cache_vehiclestock (id, itemId, stockId) values (1, 10002, 1), (2, 0, 50170), (3, 10009, 50171)`,
  )
  await rows('insert or replace into queue_casings (id, jobId) values (5, ?)', jobId)
  await control('answers', { path: pathOf(type), status: 409 })
  // The stamp 0 lies below the warehouse's 41, and the 409 has no limit of `times`, so each try is
  // a conflict with a count that has moved on.
  await record(type, 0)
  await run()
  expect(await held()).toEqual({ ...before, ...played })
})

// None of these bodies describes a casing that can be stored. The failed insert is swallowed and
// the queued casing is still marked as sent, so both lists end empty and no second casing is asked
// for.
test.each([{ StockId: 7 }, '{"ItemId":90413}', [], 7])(
  'a casing is made once, even if the answer is %j',
  async body => {
    await control('answers', { path: pathOf('CreateCasing'), body })
    await record('CreateCasing')
    await run()
    expect([await queued(), (await held()).casings]).toEqual([[], []])
  },
)

test.each(types)('%s is sent once, though the answer can not be stored for a while', async type => {
  await record(type)
  // SQLite now refuses writes but still reads, so the movement has to be recorded before this.
  // Three passes may leave no trace in queue or stock.
  await rows('pragma query_only = on')
  for (let left = 3; left; left--) await run()
  expect([await queued(), await held()]).toEqual([[type], before])
  await rows('pragma query_only = off')
  await run()
  // Counts the sends of all four passes together: the one after the database takes writes again
  // must not repeat a call that got through.
  const sends = (await calls()).filter(call => pathOf(type).endsWith(`/${call}`))
  const kept = await held()
  // The same movement on an undisturbed day gives the stock to compare with. `kept` has to be read
  // before this resets the tables.
  await newDay()
  await record(type)
  await run()
  expect([sends.length, await queued(), kept]).toEqual([1, [], await held()])
})

test.each<[StockTransactionType, number, string]>([
  ['MoveItem_Job', 1, 'MoveItem'],
  ['MoveItem_Job_NonStock', 2, 'DeleteAddOnItem'],
])('%s is undone if the job is cancelled while the warehouse is told', async (type, stockId, undoing) => {
  // Leaves one item on the job, so the cancellation has only that one to undo.
  await rows('delete from cache_vehiclestock where id <> ?', stockId)
  await rows('update cache_vehiclestock set jobId = ?', jobId)
  await record(type)
  const warehouse = await hold(pathOf(type))
  const running = run()
  // The cancellation must fall between the call and its answer, so the test waits until the
  // warehouse has been asked and lets it answer only afterwards.
  await warehouse.isAsked()
  await CancelLiveStock(jobId)
  await warehouse.answer()
  await running
  // Drops the first send. The tyre goes out and comes back through MoveItem, so the first call
  // could otherwise pass for the undoing one.
  await asked()
  await run()
  expect([(await calls()).at(-1), await queued()]).toEqual([undoing, []])
})

test('an add-on item made and taken off without a signal is removed by the number that the warehouse gave it', async () => {
  await record('MoveItem_Job_NonStock')
  // The removal is recorded with item number 0, since the warehouse has not made the item yet. The
  // answer to the creation, 90413, is written into the waiting removal through vehicle stock 2.
  await record('MoveItem_Job_RemoveNonStock', count, { itemId: 0, vehicleStockId: 2 })
  // A casing of the same number is another thing.
  await record('MoveItem_Job_Cancel', count, { itemId: 10015, vehicleStockId: 2 })
  await run()
  expect(await queued()).toEqual([])
  // The removal sends its number as `itemId`, while the moves write `ItemId`, so this picks out
  // the removal alone.
  expect((await asked()).flatMap(({ body }) => (body as { itemId?: string } | null)?.itemId ?? [])).toEqual(['90413'])
  expect(await rows('select itemId from livestock_transactions')).toEqual([[90413], [90413], [10015]])
  expect((await held()).stock).toEqual([
    [1, 10002],
    [3, 10009],
  ])
})

// Both removals name item 10009. The second one finds it gone, and `wantsGone` makes that an end
// without a prompt.
test('an add-on item that the warehouse has taken off already, unheard, is gone without a word', async () => {
  await record('MoveItem_Job_RemoveNonStock')
  await record('MoveItem_Job_RemoveNonStock')
  await run()
  expect([await queued(), prompts.length, (await calls()).filter(call => call === 'DeleteAddOnItem').length]).toEqual([
    [],
    0,
    2,
  ])
})

// Five entries lack something they need: vehicle stock 99, a number for vehicle stock 2, queued
// casing 99, movement 99, and job 777 on the device. All must leave the queue in one pass, with
// four errors in the log.
test('what can never be sent holds nothing up', async () => {
  await record('MoveItem_Job_NonStock', count, { vehicleStockId: 99 })
  await record('MoveItem_Job_RemoveNonStock', count, { itemId: 0, vehicleStockId: 2 })
  await record('CreateCasing', count, { itemId: 99 })
  await AddQueueItem({ type: 'LiveStockTransaction', jobId, itemId: 99 })
  await record('MoveItem_Job', count, { jobId: '777' })
  await run()
  expect(await queued()).toEqual([])
  expect(await rows(`select description from log where iserror = 'true'`)).toHaveLength(4)
  expect(await calls()).not.toContain('MoveItem')
})

// The tyre's move stays after a 500. The unloading of 10002 waits for the same item and the wheel
// position for the same job. The casing passes, as its 10002 is a queued casing's id, and so does
// the risk assessment, which shares the job but is no movement.
test('behind a movement that stays wait those of its job and its item; all else has its turn', async () => {
  await control('answers', { path: '/LiveStockAPI/MoveItem', status: 500, times: 1 })
  await record('MoveItem_Job')
  await record('MoveItem_UnloadVehicle', count, { itemId: 10002 })
  await record('MoveItem_WheelPosition')
  await record('CreateCasing', count, { jobId: '50009', itemId: 10002 })
  await record('MoveItem_UnloadVehicle')
  await AddQueueItem({ type: 'riskAssessmentAnswers', jobId, itemId: 0 })
  await run()
  expect(await queued()).toEqual(['MoveItem_Job', 'MoveItem_UnloadVehicle', 'MoveItem_WheelPosition'])
  await run()
  expect(await queued()).toEqual([])
})

// A 404 with a message from the warehouse closes a movement and prompts the fitter. Here the 404
// has a foreign body or belongs to the count, so the movement must stay and nobody is told.
test.each([
  ['the page of somebody on the way', '/LiveStockAPI/MoveItem', '<html>'],
  ['a refusal to count', '/LiveStockAPI/GetVehicleTransactionCount', undefined],
])('%s is no refusal of the movement', async (_, path, body) => {
  await control('answers', { path, status: 404, body })
  await record('MoveItem_Job')
  await run()
  expect([await queued(), prompts.length]).toEqual([['MoveItem_Job'], 0])
})

test('a movement that the warehouse has no use for ends at last', async () => {
  await control('answers', { path: '/LiveStockAPI/MoveItem', status: 500 })
  await record('MoveItem_Job')
  // The limit lies exactly at 4000: the pass at 3999 leaves the entry, which the next round checks
  // first, and the pass at 4000 drops it and marks the movement as sent.
  for (const waited of [3999, 4000]) {
    expect(await queued()).toEqual(['MoveItem_Job'])
    await rows('update uploadqueue set waited = ?', waited)
    await run()
  }
  expect(await queued()).toEqual([])
  expect(await rows('select sent from livestock_transactions')).toEqual([['true']])
})

// The two movements share neither item nor job, so after a 500 the second would have its turn.
// After a 503 it is not tried, while the entry that is no movement still goes out.
test('a warehouse that can not be heard is not asked again in the same run', async () => {
  await control('answers', { path: '/LiveStockAPI/MoveItem', status: 503 })
  await record('MoveItem_UnloadVehicle')
  await record('MoveItem_LoadVehicle')
  await AddQueueItem({ type: 'riskAssessmentAnswers', jobId, itemId: 0 })
  await run()
  expect(await queued()).toEqual(['MoveItem_UnloadVehicle', 'MoveItem_LoadVehicle'])
  expect((await calls()).filter(call => call === 'MoveItem')).toHaveLength(1)
})

// The device has handed the item on, and the warehouse does not have it on VAN301, so both
// movements close without a MoveItem. A new loading with nothing after it is sent.
test('an item that was received and handed on is not taken back from the van that has it', async () => {
  const received = movements.MoveItem_LoadVehicle
  await record('MoveItem_LoadVehicle')
  await record('MoveItem_UnloadVehicle', count, { ...received, destination: 'VAN302' })
  await run()
  expect([await queued(), (await calls()).filter(call => call === 'MoveItem')]).toEqual([[], []])
  await record('MoveItem_LoadVehicle')
  await run()
  expect((await calls()).filter(call => call === 'MoveItem')).toHaveLength(1)
})

test('a movement waits until the server has its job', async () => {
  const temporary = await AddNewJobToUploadQueue({
    jobTypeId: 1,
    fleetId: 100,
    vehicleId: '10001',
    location: 'Yard',
    startedDate: 5,
  })
  await rows('insert into jobs (id) values (?)', temporary)
  // Holds back only the entry of the new job, because the movements are recorded after it.
  await rows(`update uploadqueue set holdinqueue = 'true'`)
  await record('MoveItem_Job', count, { jobId: temporary })
  await record('MoveItem_UnloadVehicle')
  await run()
  expect((await queued()).slice(-1)).toEqual(['MoveItem_Job'])
  await rows(`update uploadqueue set holdinqueue = 'false'`)
  await asked()
  await run()
  expect(await queued()).toEqual([])
  const [moved] = (await asked()).filter(({ path }) => path.endsWith('/MoveItem'))
  // The movement was recorded with the temporary id, but the body must carry a job number of
  // digits only.
  expect(moved!.body).toMatchObject({ VantroID: expect.stringMatching(/^\d+$/) as string })
})

// A move to a job makes up for the failed count by checking and sending the acceptance, then goes
// out in the same pass. The unloading has no `afterFailedCount`: it stops after looking into the
// container. The rejection sends nothing at all in that pass.
test("after a failed read of the count the job's acceptance comes first, but not between vans", async () => {
  const acceptance = ['IsWmsAcceptanceSet', 'AcceptInvoice']
  for (const [type, expected] of [
    ['MoveItem_Job', [...acceptance, 'MoveItem']],
    ['MoveItem_UnloadVehicle', ['GetAllItemsByContainer']],
    ['RejectInvoice', []],
  ] as const) {
    await control('answers', { path: '/LiveStockAPI/GetVehicleTransactionCount', status: 500, times: 1 })
    await control('answers', { path: '/LiveStockAPI/IsWmsAcceptanceSet', body: false, times: 1 })
    await record(type)
    await asked()
    await run()
    expect((await calls()).filter(call => call !== 'GetVehicleTransactionCount' && call !== 'SignalHeartbeat')).toEqual(
      expected,
    )
    await control('answers', { path: '/LiveStockAPI/IsWmsAcceptanceSet' })
    await run()
    await asked()
  }
})

// A 410 means that the job is lost: both movements close unsent, and `follows` gets null for the
// casing and deletes its queued row. With 409 or 500 the acceptance is still open, so both wait
// and casing 5 stays.
test.each([
  [409, 'waits'],
  [500, 'waits'],
  [410, 'closed'],
])('an acceptance on the way answered by %i: the movement %s', async (status, end) => {
  await control('answers', { path: '/LiveStockAPI/IsWmsAcceptanceSet', body: false })
  await control('answers', { path: '/LiveStockAPI/AcceptInvoice', status })
  await record('CompleteInvoice', count - 1)
  await record('CreateCasing', count - 1, { jobId })
  await run()
  expect(await queued()).toEqual(end === 'closed' ? [] : ['CompleteInvoice', 'CreateCasing'])
  expect(await calls()).not.toContain('CompleteInvoice')
  expect(await rows('select id from queue_casings')).toEqual(end === 'closed' ? [] : [[5]])
})

// Status 6 marks a lost job: after a 410, or after a 409 if the check says that it is not
// allocated. A check that fails itself (null) proves nothing, so the job keeps status 4 and the
// acceptance waits. A job already begun keeps 4 even after a 410.
test.each([
  [410, null, null, 6],
  [409, false, null, 6],
  [409, true, null, 4],
  [409, null, null, 4],
  [410, null, 'true', 4],
])('an acceptance answered by %i, the job allocated: %s, begun: %s', async (status, allocated, begun, left) => {
  await rows('update jobs set begun = ?', begun)
  await control('answers', { path: '/LiveStockAPI/AcceptInvoice', status })
  await control('answers', {
    path: '/KorvelAPI/JobAllocationCheck',
    ...(allocated === null ? { status: 500 } : { body: allocated }),
  })
  await record('AcceptInvoice')
  await run()
  expect(await rows('select status from jobs')).toEqual([[left]])
  expect(await queued()).toEqual(status === 409 && allocated !== false ? ['AcceptInvoice'] : [])
})

test("the device's count is the warehouse's again once nothing waits", async () => {
  await control('answers', { path: '/LiveStockAPI/MoveItem', status: 409 })
  device.set('wmsCurrentTransactionCount', '7')
  await record('MoveItem_UnloadVehicle', 7)
  await record('MoveItem_LoadVehicle', null)
  await run()
  expect(device.get('wmsCurrentTransactionCount')).toBe('7')
  // Without a stamp, the 409 can not show whether the loading was counted, so it waits and the
  // device keeps 7. Stamped with 7 against the warehouse's 41 it counts as played, the queue
  // empties, and the device takes over 41.
  await rows('update livestock_transactions set transactionCount = 7')
  await run()
  expect(device.get('wmsCurrentTransactionCount')).toBe(String(count))
})

/** A day's movements: what was recorded is in the queue until the warehouse has it, with all that changes by it. */
const day: StockTransactionType[] = [
  'AcceptInvoice',
  'MoveItem_Job',
  'MoveItem_WheelPosition',
  'MoveItem_Job_Casing',
  'MoveItem_Job_NonStock',
  'MoveItem_Job_RemoveNonStock',
  'MoveItem_Job_Cancel',
  'MoveItem_UnloadVehicle',
  'MoveItem_LoadVehicle',
  'CreateCasing',
  'CompleteInvoice',
]

/**
 * Holds at any moment, also after a broken pass: a movement is either queued with its effect still
 * missing, or closed with its effect in place. It tells them apart by type, so a day may contain
 * each type only once.
 */
async function expectAgreement() {
  const closed = (
    await rows(`select transactionType from livestock_transactions where sent = 'true' and sentDate is not null`)
  ).flat()
  expect(await queued()).toEqual(
    (await rows('select transactionType from livestock_transactions order by id'))
      .flat()
      .filter(type => !closed.includes(type)),
  )
  const { stock, casings } = await held()
  expect(stock.map(([id]) => id)).toEqual(closed.includes('MoveItem_Job_RemoveNonStock') ? [1, 2] : [1, 2, 3])
  // Row 2 is at index 1 whether or not row 3 has been removed.
  expect(stock[1]![1] !== 0).toBe(closed.includes('MoveItem_Job_NonStock'))
  expect(casings.includes(5)).toBe(!closed.includes('CreateCasing'))
}

async function expectAllClosed() {
  await run()
  await expectAgreement()
  expect(await queued()).toEqual([])
  // The tyre 10002 went to the job and came back, and 20001 was loaded, so both are on the van
  // with job 0. The day's other items must have left it.
  const van = await GetAllItemsByContainerAndDepot('VAN301', 12)
  expect(
    van
      .filter(({ ItemId }) => [10001, 10002, 10007, 10009, 10015, 20001].includes(ItemId))
      .map(({ ItemId, VantroID }) => [ItemId, VantroID]),
  ).toEqual([
    [10002, 0],
    [20001, 0],
  ])
}

test.each(['a statement fails', 'the page is closed'] as const)(
  'wherever %s, stock, movement and queue agree, and the next runs end with all of it',
  async how => {
    // Moves the break three statements further each round. `mend` tells whether it was reached, so
    // the loop ends with the first pass that finishes before its break.
    for (let statements = 0, hasBroken = true; hasBroken; statements += 3) {
      if (statements) await newDay()
      for (const type of day) await record(type)
      // Set after the recording, so that only statements of the pass are counted. `mend` has to
      // come before the checks, which need a working database.
      breakAfter(statements, how)
      await run().catch(() => {})
      hasBroken = mend()
      await expectAgreement()
      await expectAllClosed()
    }
  },
)

test('whichever call fails, stock, movement and queue agree, and the next run ends with all of it', async () => {
  for (const type of day) await record(type)
  await asked()
  await run()
  // An undisturbed day yields the paths to break, so a new call is covered without a list to
  // maintain. The minimum of ten keeps the loop from passing on next to nothing.
  const paths = new Set((await asked()).map(({ path }) => path))
  expect(paths.size).toBeGreaterThan(9)
  for (const path of paths)
    for (const status of [0, 409, 500]) {
      await newDay()
      for (const type of day) await record(type)
      // Fails only once, so the pass in `expectAllClosed` can finish whatever this one left
      // waiting.
      await control('answers', { path, status, times: 1 })
      await run()
      await expectAgreement()
      await expectAllClosed()
    }
})
