/*
 * Drives the wheel screen's form through a real database to check that the form, the stock rows
 * and the queued warehouse movements agree. A typical test opens the wheel, answers the questions,
 * scans stock, saves, and then reads the tables back. Opening the wheel again builds a new form
 * from what was stored, so it shows what a save really kept. Reading the movements also deletes
 * them, so the order of these reads decides which movements an expectation sees. The rows put in
 * before each test are the source of the bare numbers in the expectations.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { liveStock, setCompany, setVehicle } from '~test/fitter'
import { device, session } from '@/device/stores'
import { database } from '@/database/connection'
import { noteMadeCasings } from '@/stock/queuedCasings'
import { set, setSupplied, typeText } from './changes'
import { enteredFields, isLocked, isShown, type WheelForm } from './form'
import { AddAncillaryStock, addStock, chooseValue, DeleteAddedStock, findStock, RemoveAncillaryStock } from './fitting'
import { updateRestoredForm, openWheel } from './open'
import { DeleteExistingDetails, SaveWheelPositionDetails } from './save'
import { fittedStock, fittedWheel, keyOf, offeredCasings, offeredStock, stockAtWheel, type Added } from './stock'
import { lacksStock } from './stockSave'

/** The job has a tyre and a flap on the van. The last tyre is of a brand that the device lacks. */
const van = `insert into cache_vehiclestock (id, itemId, uniqueId, stockId, stockCode, barcode, stockType, jobId, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values
  (1, 101, 901, 9, 'T9', 'S101', 'T', null, 1, 1, 6, '154', 'M', 'false', 'false'),
  (2, 102, 902, 9, 'T9', 'S102', 'T', '7', 1, 1, 6, '154', 'M', 'false', 'false'),
  (3, 103, 903, 8, 'T8', 'S103', 'T', null, 99, 1, 6, '', 'M', null, null),
  (4, 104, 904, 40, 'WH', 'S104', 'W', null, null, null, null, null, null, null, null),
  (5, 105, 905, 40, 'WH', 'S105', 'W', null, null, null, null, null, null, null, null),
  (6, 106, 906, 41, 'FL', 'S106', 'M', '7', null, null, null, null, null, null, null),
  (7, 107, 907, 42, 'NUT', 'S107', null, null, null, null, null, null, null, null, null)`

// The ids here return as bare numbers below: work types 1 to 4 are chosen as the work itself,
// while 17, 19 and 23 are ticked as goods. Changing one means changing the expectations that use
// it.
beforeEach(async () => {
  await rows(`insert into cache_workitemtypes (id, description, classificationid) values
    (1, 'Fit', 1), (2, 'Removal', 1), (3, 'Inspection', 1), (4, 'Casing', 1), (25, 'Swap', 1), (6, 'Balance', 3), (17, 'Valve', 2), (19, 'Flap', 2), (23, 'Wheel', 2)`)
  // Reason 14 stands for a choice of several. The removal test picks 3 and 7 and expects 14 in the
  // queued casing.
  await rows(`insert into cache_tyreremovalreasons (id, description) values (3, 'Worn'), (7, 'Cut'), (14, 'Other')`)
  await rows(`insert into cache_tyrebranddata (id, name) values (1, 'Nordal'), (2, 'Orn')`)
  await rows(`insert into cache_tyresizedata (id, size) values (1, '315/80R22.5'), (2, '295/80R22.5')`)
  await rows(`insert into cache_tyrepatterndata (id, pattern_combined, brandid) values (6, 'Haul', 1)`)
  // This product has the same brand, size, pattern, load index and speed rating as the tyre that
  // `removeTyre` describes, so the queued casing is expected to carry 9 as its otcRef.
  await rows(
    `insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values (9, 1, 1, 6, '154', 'M', 'false', 'false')`,
  )
  await rows(`insert into cache_companydata (id) values (70)`)
  await rows(`insert into cache_fleetdata (id, companyid) values (1, 70)`)
  await rows(`insert into cache_ostivcustomerdetail (korvelFleetId, ostivLedgerFleetId) values (1, 1)`)
  // The casing can be scanned by 8801 or by 5001, and the tests use both. Its itemId 4 is also the
  // row id of a wheel on the van, so a mix-up of the two lists would show.
  await rows(`insert into cache_casings (itemId, casingStockId, casingStockCode, casingBarcode, casingBarcodeId, casingSerialNumber, ledgerFleetId, brandid, sizeid, patternid, loadIndex, speedRating, isRemould)
    values (4, 301, 'CAS', '8801', '5001', 'CS 1', 1, 2, 1, 6, '154', 'M', 'true')`)
  // Destination 2 makes the warehouse expect a casing. Destination 1 is left out on purpose of the
  // expectations, and one test adds 5 later.
  await rows('insert into cache_wmscasingdestinations values (2)')
  // Both stock lines are for size 315/80R22.5. The other size, 295/80R22.5, has none, which the
  // removal test needs for its notice.
  await rows(
    `insert into cache_casingstockids values (301, '315/80R22.5', 'Premium'), (302, '315/80R22.5', 'Standard')`,
  )
  await rows(
    `insert into cache_ancillarystock (stockId, workItemTypeId, stockCode) values (101, 17, 'VALVE'), (102, 6, 'WEIGHT')`,
  )
  await rows(van)
  await rows(`insert into jobs (id) values ('7')`)
  session.set('currentjobid', '7')
  session.set('job_current_type', '1')
  setCompany(liveStock)
  setVehicle({ vehicleId: '1', fleetId: 1, wheelPositions: ['A1', 'B1'] })
  // The barcode that the device makes up for a casing is this user id followed by the sequence
  // number: 57 and 1 give 571, and the next one is 572.
  device.set('userid', '57')
  device.set('currentVehicleContainer', 'VAN1')
  device.set('wmsCurrentTransactionCount', '41')
})

/**
 * Both mocks are shared by all tests here. `mayReturnStock` agrees unless a test overrides it, and
 * a test that looks at its calls clears them first, because opening a wheel or an earlier step
 * could have left some.
 */
const notice = vi.fn()
const mayReturnStock = vi.fn(async () => true)
const wheel = { jobId: '7', position: 'A1', label: '' }

/**
 * The returned `save` holds on to the same `stored` object that was read on opening. A committed
 * save updates that object, so a second save in the same visit writes over the first one's work
 * item instead of inserting another.
 */
async function visit() {
  const { form, stored } = await openWheel(wheel, { tellFitter: notice, mayReturnStock })
  return { form, save: () => SaveWheelPositionDetails(form, wheel, stored) }
}

/**
 * Gives the answers that the tests need before a save, with no removed tyre to describe. The
 * serial number is typed only if it is empty, because a fitted casing brings its own and locks the
 * field.
 */
async function answer(form: WheelForm, worktype = 1) {
  await set(form, 'work', 'worktype', worktype)
  await set(form, 'work', 'wheelremoved', false)
  await set(form, 'work', '30MinRetorque', false)
  await set(form, 'work', 'notyreremoved', true)
  if (!form.work.values.serialnumber) typeText(form, 'work', 'serialnumber', 'S1')
  typeText(form, 'work', 'treaddepthmiddle', '15')
}

/**
 * Gives null if the stock was accepted, or else the message for the fitter. The code must match
 * something, since the result of `findStock` is taken as not null.
 */
const scan = async (form: WheelForm, kind: 'tyre' | 'wheel' | 'additional', code: string) =>
  addStock(form, (await findStock(form, kind, code))!, true)
const stands = (form: WheelForm) => stockAtWheel(form).map(keyOf)
const entryOf = (form: WheelForm, key: string) =>
  stockAtWheel(form).find(entry => keyOf(entry) === key) as Added<'tyre'>
/**
 * Matches the ancillary row with stock 101 for work type 17. Until it is saved its key is
 * `stock_101`; after that the key is `ancillary_` with the id of its new van row.
 */
const valve = { stockId: 101, stockCode: 'VALVE', stockLongDescription: null, workItemTypeId: 17 }

/** What the warehouse is yet to hear, each with its queue item; and forgets it. */
async function movements() {
  // The inner join drops a movement that has no queue item and repeats one that has two. The count
  // that follows would then differ from the number of rows, so both mistakes fail here.
  const told =
    await rows(`select transactionType, movement.itemId, vehicleStockId, wheelPosition, destination from livestock_transactions as movement
    join uploadqueue on uploadqueue.type = 'LiveStockTransaction' and uploadqueue.itemid = movement.id and uploadqueue.jobid = movement.jobId order by movement.id`)
  expect(await rows('select count(*) from livestock_transactions')).toEqual([[told.length]])
  // Without these deletions the next call would give the earlier movements again, and the
  // expectations list just what happened since the last call.
  await rows('delete from livestock_transactions')
  await rows('delete from uploadqueue')
  return told
}
/**
 * Includes stock that is reserved for the job but stands at no wheel. The flap in row 6 starts
 * that way, which is why `[6, null]` turns up in expectations that have nothing to do with flaps.
 */
const onJob = () => rows('select id, wheelPosition from cache_vehiclestock where jobId is not null order by id')

test('a tyre is scanned, saved, found again and taken off: the row and the warehouse agree each time', async () => {
  const { form, save } = await visit()
  await answer(form)
  // The stock is checked before the mandatory fields, and nothing is written when it is refused,
  // so the same form can be saved again once a tyre is scanned.
  expect(await save()).toBe('tyrestock')
  // The one that was taken for the job comes first.
  expect(await scan(form, 'tyre', 'T9')).toBeNull()
  // Stock code T9 fits rows 1 and 2, and row 2 is taken because it belongs to job 7. Its columns
  // fill the form, with isRemould 'false' becoming 1 for a new tyre.
  expect(form.work.values).toMatchObject({
    brand: { text: 'Nordal' },
    size: { value: 1 },
    pattern: { value: 6 },
    loadindex: { value: '154' },
    neworremould: 1,
  })
  expect(
    (['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould'] as const).map(key =>
      isLocked(form, 'work', key),
    ),
  ).not.toContain(false)
  expect(await scan(form, 'tyre', 'S101')).toContain('Please delete the current tyre')
  expect(await save()).toBeNull()
  // Tyre 102 was on the job already, so the warehouse hears only of its new wheel position. A tyre
  // from the van, such as 101 in later tests, gives `MoveItem_Job` instead.
  expect([await onJob(), await movements()]).toEqual([
    [
      [2, 'A1'],
      [6, null],
    ],
    [['MoveItem_WheelPosition', 102, 2, 'A1', null]],
  ])

  // The new form finds the tyre through the wheel position in its van row. Saving again with the
  // tyre unchanged sends `MoveItem_Job`, not a second change of position.
  const again = await visit()
  expect([stands(again.form), isLocked(again.form, 'work', 'pattern')]).toEqual([['tyre_102'], true])
  await answer(again.form)
  expect(await again.save()).toBeNull()
  expect(await movements()).toEqual([['MoveItem_Job', 102, 2, 'A1', null]])

  // Taking saved stock off is written at once, without a save. The position is cleared first and
  // then the tyre goes back to container VAN1.
  await DeleteAddedStock(again.form, entryOf(again.form, 'tyre_102'))
  expect(await movements()).toEqual([
    ['MoveItem_WheelPosition', 102, 2, null, null],
    ['MoveItem_Job_Cancel', 102, 2, null, 'VAN1'],
  ])
  expect([await onJob(), fittedStock(again.form), isLocked(again.form, 'work', 'brand')]).toEqual([
    [[6, null]],
    null,
    false,
  ])
  // It is the van's again, not the job's.
  expect(offeredStock(again.form, 'tyreStock').map(({ id }) => id)).toEqual([1, 2, 3])
})

test('what the device does not know of a tyre stays open, and no choice empties what it knows', async () => {
  const { form } = await visit()
  await set(form, 'work', 'worktype', 1)
  await scan(form, 'tyre', 'S103')
  const locked = () =>
    (['brand', 'size', 'pattern', 'loadindex', 'speedrating'] as const).filter(key => isLocked(form, 'work', key))
  // Brand 99 is not in the catalogue and the load index is empty, so these two fields stay open.
  // The other three are known from the row and locked.
  expect([form.work.values.brand, locked()]).toEqual([null, ['size', 'pattern', 'speedrating']])
  // Pattern 6 belongs to brand 1 in the catalogue, yet choosing brand 2 must leave it, because it
  // comes from the scanned tyre.
  await chooseValue(form, 'work', 'brand', { value: 2, text: 'Orn' })
  await chooseValue(form, 'work', 'loadindex', { value: '152', text: '152' })
  expect(form.work.values).toMatchObject({
    brand: { value: 2 },
    size: { value: 1 },
    pattern: { value: 6 },
    speedrating: { value: 'M' },
  })
})

test('a casing is fitted again beside a wheel, and its number stays', async () => {
  const { form, save } = await visit()
  await set(form, 'work', 'worktype', 1)
  await setSupplied(form, 'goods', 23, true)
  // This is the casing's barcode id, not its barcode 8801. Both must lead to the same casing.
  expect(await scan(form, 'tyre', '5001')).toBeNull()
  await scan(form, 'wheel', 'S105')
  expect(await scan(form, 'wheel', 'S104')).toContain('Please delete the current wheel')
  await answer(form)
  expect([form.work.values.serialnumber, isLocked(form, 'work', 'serialnumber')]).toEqual(['CS 1', true])
  expect(await save()).toBeNull()
  // The casing is told with its own movement type, and its item id 4 stands in both number
  // columns. The wheel is told as item 105 from van row 5.
  expect(await movements()).toEqual([
    ['MoveItem_Job_Casing', 4, 4, 'A1', null],
    ['MoveItem_Job', 105, 5, 'A1', null],
  ])

  const again = await visit()
  expect(stands(again.form)).toEqual(['casing_4', 'wheel_105'])
  // The casing goes back with a single cancel movement, and its own row loses both the job and the
  // wheel position. The wheel stays where it is.
  await DeleteAddedStock(again.form, entryOf(again.form, 'casing_4'))
  expect([await movements(), await rows('select jobId, wheelPosition from cache_casings')]).toEqual([
    [['MoveItem_Job_Cancel', 4, 4, null, 'VAN1']],
    [[null, null]],
  ])
  // The van's row with the number of the casing is another item.
  expect([fittedStock(again.form), offeredCasings(again.form), await onJob()]).toEqual([
    null,
    [],
    [
      [2, null],
      [5, 'A1'],
      [6, null],
    ],
  ])
  // Its number does not pass for that of the next tyre.
  expect([again.form.work.values.serialnumber, isLocked(again.form, 'work', 'serialnumber')]).toEqual(['', false])
})

// The columns are the goods that are ticked, the stock that is fitted, the expected refusal and
// the goods that are marked as lacking stock. In the second case nothing is ticked, yet 23 is
// marked, because a fitted wheel needs its good as well.
test.each([
  ['a wheel that is ticked and not fitted', [23], [], 'wheelstock', [23]],
  ['a wheel that is fitted and not ticked', [], ['wheel_104'], 'wheelgood', [23]],
  ['a flap without stock', [19], [], 'additionalstock', [19]],
  ['a flap with other stock', [19], ['additional_107'], 'additionalstock', [19]],
  ['a flap from the van', [19], ['additional_106'], null, []],
  ['a valve without an item', [17], [], 'ancillarystock', [17]],
  ['a valve with its item', [17], ['stock_101'], null, []],
])('%s', async (_, goods, chosen, refusal, marked) => {
  const { form, save } = await visit()
  // The tyre has to be there in each case, since work type 1 would otherwise be refused with
  // `tyrestock` before the goods matter.
  await scan(form, 'tyre', 'S101')
  await answer(form)
  for (const good of goods) await setSupplied(form, 'goods', good, true)
  for (const key of chosen) {
    // The last three characters of the key are the item id, and the van's barcodes are S with that
    // id: `additional_106` is scanned as S106.
    if (key === 'stock_101') AddAncillaryStock(form, valve)
    else await scan(form, key.startsWith('wheel') ? 'wheel' : 'additional', `S${key.slice(-3)}`)
  }
  expect(await save()).toBe(refusal)
  expect([17, 19, 23].filter(type => lacksStock(form, type))).toEqual(marked)
})

test('what others have fitted needs no stock here, but what the fitter adds does', async () => {
  // Both the work and its valve have a server id and needsStock 'false'. That lets the first save
  // pass without a tyre or a valve item, while the flap that is ticked afterwards has no such mark
  // and is refused.
  await rows(`insert into workitems (id, apiid, jobid, wheelposition, isparent, parentworkitemid, workitemtypeid, completeddate, needsStock, tyrebrandid, tyresizeid, tyrepatternid, LoadSpeedIndex, SpeedRating, isnew, isremould)
    values (1, 51, '7', 'A1', 'true', null, 1, 1000, 'false', 1, 1, 6, '154', 'M', 'true', 'false'), (2, 52, '7', 'A1', 'false', 1, 17, 1000, 'false', null, null, null, null, null, null, null)`)
  const { form, save } = await visit()
  expect(form.goods).toEqual([17])
  await answer(form)
  expect(await save()).toBeNull()
  await setSupplied(form, 'goods', 19, true)
  expect(await save()).toBe('additionalstock')
})

// In the second case the plan is a query that changes nothing, so the first save has to create the
// work item itself. In the first case it writes over the planned one.
test.each([
  [
    'was planned by the office',
    `insert into workitems (apiid, jobid, wheelposition, isparent, workitemtypeid, completeddate) values (51, '7', 'A1', 'true', 1, 0)`,
  ],
  ['is new', 'select 1'],
])('a tyre that the fitter has fitted needs its stock also after it was sent, where the work %s', async (_, plan) => {
  await rows(plan)
  const first = await visit()
  await answer(first.form)
  expect(await first.save()).toBe('tyrestock')
  await scan(first.form, 'tyre', 'S101')
  expect(await first.save()).toBeNull()
  // Acts as if the server had answered with its id. From here both cases look alike, and having an
  // id must not by itself excuse the work from needing stock.
  await rows('update workitems set apiid = 51')
  const { form, save } = await visit()
  await DeleteAddedStock(form, entryOf(form, 'tyre_101'))
  expect(await save()).toBe('tyrestock')
})

// Each row puts one item at the wheel by hand, with no work item. The casing is told apart by
// brand 2 and by its serial number, which the tyre doesn't have.
test.each([
  ['tyre', `update cache_vehiclestock set jobId = '7', wheelPosition = 'A1' where id = 1`, 1, ''],
  ['casing', `update cache_casings set jobId = '7', wheelPosition = 'A1'`, 2, 'CS 1'],
])(
  'a %s that stands at a wheel without work fills the form, and no other takes its place',
  async (_, place, brand, serialnumber) => {
    await rows(place)
    const { form } = await visit()
    mayReturnStock.mockClear()
    // Type 1 fits a tyre, so the one at the wheel can stay and the fitter isn't asked to return
    // it. The next test chooses type 2, where the question does come.
    await chooseValue(form, 'work', 'worktype', 1)
    expect(mayReturnStock).not.toHaveBeenCalled()
    expect(form.work.values).toMatchObject({
      brand: { value: brand },
      size: { value: 1 },
      pattern: { value: 6 },
      serialnumber,
    })
    expect(
      (['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould'] as const).map(key =>
        isLocked(form, 'work', key),
      ),
    ).not.toContain(false)
  },
)

test('work that fits no tyre asks first for the one that stands at its wheel', async () => {
  await rows(`update cache_vehiclestock set jobId = '7', wheelPosition = 'A1' where id = 1`)
  const { form } = await visit()
  mayReturnStock.mockClear()
  await chooseValue(form, 'work', 'worktype', 2)
  expect([mayReturnStock.mock.calls, fittedStock(form)]).toEqual([[['text_changeworktype']], null])
  expect([form.work.values.brand, isLocked(form, 'work', 'brand')]).toEqual([null, false])
})

test('an add-on item that stands at a wheel without work leaves it with the first save', async () => {
  // The row stands at the wheel with job 7 but no work item refers to it. The removal must
  // therefore be worked out from the row, not from earlier saved work.
  await rows(
    `insert into cache_vehiclestock (id, itemId, uniqueId, stockId, jobId, wheelPosition, isAncillaryStock) values (9, 109, 0, 101, '7', 'A1', 'true')`,
  )
  const { form, save } = await visit()
  RemoveAncillaryStock(form, stockAtWheel(form)[0] as Added<'ancillary'>)
  await scan(form, 'tyre', 'S101')
  await answer(form)
  expect(await save()).toBeNull()
  expect((await movements()).at(-1)).toEqual(['MoveItem_Job_RemoveNonStock', 109, 9, null, 'VAN1'])
})

test('add-on items and other stock are recorded once, and leave with the next save', async () => {
  const { form, save } = await visit()
  await scan(form, 'tyre', 'S101')
  await answer(form)
  await scan(form, 'additional', 'FL')
  AddAncillaryStock(form, valve)
  AddAncillaryStock(form, valve)
  // The awaits in the array run one after the other, so the second save starts after the first has
  // been stored.
  expect([await save(), await save()]).toEqual([null, null])
  const added = (await rows(`select id from cache_vehiclestock where isAncillaryStock = 'true'`)).flat()
  expect(added).toHaveLength(1)
  // The first three movements are from the first save. The second save repeats only the tyre's
  // movement, and neither the flap nor the valve is told again.
  expect((await movements()).map(([type, itemId, id]) => [type, itemId, id])).toEqual([
    ['MoveItem_Job', 101, 1],
    ['MoveItem_Job', 106, 6],
    ['MoveItem_Job_NonStock', 0, added[0]],
    ['MoveItem_Job', 101, 1],
  ])

  const again = await visit()
  expect(stands(again.form)).toEqual(['tyre_101', 'additional_106', `ancillary_${added[0]}`])
  await answer(again.form)
  // Unlike `DeleteAddedStock`, this only notes the removal in the form. The item vanishes from the
  // list, but no movement exists until the save.
  RemoveAncillaryStock(again.form, stockAtWheel(again.form)[2] as Added<'ancillary'>)
  expect([stands(again.form).length, await movements()]).toEqual([2, []])
  expect(await again.save()).toBeNull()
  expect((await movements()).at(-1)).toEqual(['MoveItem_Job_RemoveNonStock', 0, added[0], null, 'VAN1'])
})

test('where stock can not stay with another choice the fitter is asked first', async () => {
  const { form, save } = await visit()
  await scan(form, 'tyre', 'S102')
  await answer(form)
  await scan(form, 'additional', 'S107')
  await save()
  await movements()
  // The flap is scanned but not saved, so it differs from the tyre and the other item, which are
  // recorded at the wheel by now.
  await scan(form, 'additional', 'S106')
  mayReturnStock.mockResolvedValueOnce(false)
  await chooseValue(form, 'work', 'worktype', 2)
  // The refusal must leave everything as it was: work type 1, three items and no movement.
  expect([form.work.values.worktype, stands(form).length, await movements()]).toEqual([1, 3, []])
  await chooseValue(form, 'work', 'worktype', 2)
  expect([form.work.values.worktype, stands(form), await onJob()]).toEqual([2, [], [[6, null]]])
  // The saved items 102 and 107 are cancelled. The flap was only chosen, so it leaves the form
  // without a movement and its row stays reserved for the job.
  expect((await movements()).map(([type, itemId]) => [type, itemId])).toEqual([
    ['MoveItem_Job_Cancel', 102],
    ['MoveItem_Job_Cancel', 107],
  ])

  mayReturnStock.mockClear()
  await scan(form, 'additional', 'S107')
  // Additional stock may stay when type 2 becomes 4, so there is no question. Type 3 can't keep
  // it, so the question comes again.
  await chooseValue(form, 'work', 'worktype', 4)
  expect(mayReturnStock).not.toHaveBeenCalled()
  await chooseValue(form, 'work', 'worktype', 3)
  expect([mayReturnStock.mock.calls, stands(form)]).toEqual([[['text_changeworktype']], []])
  await chooseValue(form, 'work', 'worktype', 4)
  // With type 4 this answer lets a tyre be fitted. Emptying the answer takes that ground away, and
  // the fitter is asked with a text of its own.
  await chooseValue(form, 'work', 'wmsfitcop', true)
  await scan(form, 'tyre', 'S101')
  await chooseValue(form, 'work', 'wmsfitcop', null)
  expect([mayReturnStock.mock.lastCall, fittedStock(form)]).toEqual([['text_changefitcop'], null])
})

/**
 * Describes the tyre by hand, since removal work has no scanned stock to fill the fields. The two
 * reasons and destination 2 are what the casing tests build on.
 */
async function removeTyre(form: WheelForm) {
  await answer(form, 2)
  for (const [key, value] of [
    ['brand', 1],
    ['size', 1],
    ['pattern', 6],
    ['loadindex', '154'],
    ['speedrating', 'M'],
  ] as const)
    await set(form, 'work', key, { value, text: key === 'size' ? '315/80R22.5' : String(value) })
  for (const key of ['treaddepthinner', 'treaddepthouter'] as const) typeText(form, 'work', key, '3.5')
  await set(form, 'work', 'tyreremovalreason', [3, 7])
  await set(form, 'work', 'casingdestination', 2)
}

test('of a removed tyre the warehouse makes a casing, as long as it goes there', async () => {
  const { form, save } = await visit()
  await removeTyre(form)
  form.work.values.serialnumber = ''
  // Gives the casing a barcode made by the device. The save still fails, because the serial number
  // was emptied just before.
  await set(form, 'work', 'nocasingbarcode', true)
  expect(await save()).toBe('mandatory')
  typeText(form, 'work', 'serialnumber', 'S1')
  await set(form, 'work', 'casingstockid', 302)
  expect(await save()).toBeNull()
  const queued = () =>
    rows(
      'select wheelPosition, casingStockId, casingBarcode, casingSerialNumber, itemId, companyId, casingDestinationId, removalReasonId, otcRef, treadDepthMiddle from queue_casings',
    )
  expect(await queued()).toEqual([['A1', 302, '571', 'S1', 0, 70, 2, 14, 9, 15]])
  expect(device.get('casingBarcodeSequence')).toBe('2')

  // Makes 5 a warehouse destination too, so that the work can change its destination and still
  // need a casing.
  await rows('insert into cache_wmscasingdestinations values (5)')
  const again = await visit()
  expect(again.form.work.values.casingstockid).toBe(302)
  await set(again.form, 'work', '30MinRetorque', false)
  await set(again.form, 'work', 'casingdestination', 5)
  await set(again.form, 'work', 'tyreremovalreason', [7])
  await set(again.form, 'work', 'nocasingbarcode', true)
  expect(await again.save()).toBeNull()
  // The list still has one row, so the second save replaced the queued casing instead of adding
  // one. Its barcode moved on from 571 to 572, and the single reason 7 is sent as it is.
  expect(await queued()).toEqual([['A1', 302, '572', 'S1', 0, 70, 5, 7, 9, 15]])
  expect(device.get('casingBarcodeSequence')).toBe('3')

  await set(again.form, 'work', 'casingdestination', 1)
  // Destination 1 is not among the warehouse's, so the stock line is hidden and the save takes the
  // queued casing away again.
  expect([isShown(again.form, 'work', 'casingstockid'), await again.save(), await queued()]).toEqual([false, null, []])
  await set(again.form, 'work', 'casingdestination', 2)
  await set(again.form, 'work', 'size', { value: 2, text: '295/80R22.5' })
  expect(notice).toHaveBeenLastCalledWith('warning_nocasingstockids')
})

test('the next removed tyre does not go to the warehouse under the stock line of one that was called off', async () => {
  const { form } = await visit()
  await answer(form)
  await set(form, 'work', 'notyreremoved', false)
  await set(form, 'removed', 'casingdestination', 2)
  await set(form, 'removed', 'casingstockid', 302)
  await set(form, 'work', 'notyreremoved', true)
  expect(form.removed.values.casingstockid).toBeNull()
})

test('a removed tyre that came done from the server gets no second casing, also where one of its numbers is corrected', async () => {
  await rows(`insert into workitems (apiid, jobid, wheelposition, isparent, workitemtypeid, completeddate, needsStock, casingbarcode, casingdestinationid, serialnumber)
    values (51, '7', 'A1', 'true', 2, 1000, 'false', '71', 2, 'S1')`)
  // Has to come before the visits: it records the casing of the finished server work as made,
  // under the numbers 71 and S1.
  await noteMadeCasings('7', [], database)
  const first = await visit()
  await removeTyre(first.form)
  // Opens the wheel anew each time and gives the casings that are not yet sent. The later
  // expectations build on what the earlier calls stored.
  const save = async (barcode: string, serialNumber: string, destination = 2) => {
    const { form, save } = await visit()
    await set(form, 'work', '30MinRetorque', false)
    await set(form, 'work', 'casingdestination', destination)
    typeText(form, 'work', 'casingbarcode', barcode)
    typeText(form, 'work', 'serialnumber', serialNumber)
    await set(form, 'work', 'casingstockid', 302)
    expect(await save()).toBeNull()
    return rows(`select casingBarcode from queue_casings where sent = 'false'`)
  }
  await set(first.form, 'work', 'casingstockid', 302)
  expect([first.form.work.values.casingbarcode, await first.save()]).toEqual(['71', null])
  expect(await rows(`select casingBarcode from queue_casings where sent = 'false'`)).toEqual([])
  // One known number is enough: 72 is new but S1 is known, and after that save 72 is known when S1
  // becomes S2.
  expect([await save('72', 'S1'), await save('72', 'S2')]).toEqual([[], []])
  // Neither 73 nor S3 is known, so a casing is queued. 74 then replaces it, still unsent, and
  // going back to 72 and S2 removes it.
  expect([await save('73', 'S3'), await save('74', 'S3'), await save('72', 'S2')]).toEqual([[['73']], [['74']], []])
  expect([await save('71', 'S2', 1), await save('71', 'S2')]).toEqual([[], []])

  await rows('update workitems set apiid = 51')
  // Even after the work is deleted and entered anew, barcode 71 must still count as made.
  await DeleteExistingDetails((await rows('select id from workitems'))[0]![0] as number, wheel, liveStock)
  const again = await visit()
  await removeTyre(again.form)
  await set(again.form, 'work', 'casingstockid', 302)
  typeText(again.form, 'work', 'casingbarcode', '71')
  expect([await again.save(), await rows(`select id from queue_casings where sent = 'false'`)]).toEqual([null, []])
})

test('a casing that was fitted earlier needs no second one, unless the fitter has answered that there was none', async () => {
  await rows(`insert into workitems (apiid, jobid, wheelposition, isparent, workitemtypeid, completeddate, needsStock, tyrebrandid, tyresizeid, tyrepatternid, LoadSpeedIndex, SpeedRating, isnew, isremould)
    values (51, '7', 'A1', 'true', 4, 1000, 'false', 1, 1, 6, '154', 'M', 'true', 'false')`)
  const save = async (isOfWarehouse: boolean) => {
    const { form, save } = await visit()
    await answer(form, 4)
    await set(form, 'work', 'wmsfitcop', isOfWarehouse)
    return save()
  }
  // The calls depend on their order. The first two pass on the tyre that was fitted earlier, the
  // third stores that there was no warehouse casing, and after that the fourth needs stock of its
  // own.
  expect([await save(true), await save(true), await save(false), await save(true)]).toEqual([
    null,
    null,
    null,
    'tyrestock',
  ])
})

test.each([
  ['cache_vehiclestock', 'update'],
  ['cache_vehiclestock', 'insert'],
  ['cache_casings', 'update'],
  ['livestock_transactions', 'insert'],
  ['uploadqueue', 'insert'],
])('nothing is half recorded where the device refuses a change of %s (%s)', async (table, statement) => {
  const { form, save } = await visit()
  // Only a casing causes an update of `cache_casings`; with a tyre that trigger would not fire.
  await scan(form, 'tyre', table === 'cache_casings' ? '8801' : 'S101')
  await answer(form)
  await setSupplied(form, 'goods', 23, true)
  await scan(form, 'wheel', 'S104')
  AddAncillaryStock(form, valve)
  const tables = [
    'workitems',
    'cache_vehiclestock',
    'cache_casings',
    'livestock_transactions',
    'uploadqueue',
    'queue_casings',
  ]
  const all = () => Promise.all(tables.map(name => rows(`select * from ${name}`)))
  const refused = async (work: () => Promise<unknown>) => {
    const [before, shown] = [await all(), stands(form)]
    // The last of them fails, after the others went well.
    const [[count]] = (await rows(`select count(*) from ${table}`)) as [[number]]
    // The trigger runs before the insert, so with n rows at the start the first insert sees n and
    // passes, and the second sees n + 1 and fails. The van table gets no such condition, because
    // the valve is the one row that the save inserts there.
    const last =
      statement === 'insert' && table !== 'cache_vehiclestock' ? `when (select count(*) from ${table}) > ${count}` : ''
    await rows(`create trigger refuse before ${statement} on ${table} ${last} begin select raise(abort, 'no'); end`)
    await expect(work()).rejects.toThrow()
    await rows('drop trigger refuse')
    // The form is compared as well as the tables: after a rollback the screen must show the same
    // stock as before.
    expect([await all(), stands(form)]).toEqual([before, shown])
  }
  await refused(save)
  expect(await save()).toBeNull()
  // Taking stock off inserts no van row, so the trigger would not fire and the next two steps
  // would not fail.
  if (statement === 'insert' && table === 'cache_vehiclestock') return
  await refused(() => DeleteAddedStock(form, fittedStock(form)!))
  await refused(() => chooseValue(form, 'work', 'worktype', 2))
})

test('what was chosen outlives the page, as far as it is still free; the van has new row ids by then', async () => {
  const { form } = await visit()
  await answer(form)
  await scan(form, 'tyre', 'S101')
  await scan(form, 'wheel', 'S104')
  await scan(form, 'additional', 'S107')
  AddAncillaryStock(form, valve)
  await set(form, 'removed', 'nocasingbarcode', true)
  // Turning the fields into JSON and back leaves plain data, as when a draft is kept outside the
  // page.
  const draft = JSON.parse(
    JSON.stringify(Object.fromEntries(enteredFields.map(key => [key, form[key]]))),
  ) as Partial<WheelForm>
  // Row 1 becomes 101 while its item id stays 101. Chosen stock must therefore be found by item
  // id, and the new row id must be taken over.
  await rows('update cache_vehiclestock set id = id + 100')
  await rows(`delete from cache_vehiclestock where itemId = 104`)
  device.set('casingBarcodeSequence', '2')

  const again = await visit()
  Object.assign(again.form, draft)
  // Brings the copied fields in line with the present: the wheel that is gone is dropped, and the
  // barcode 571 becomes 572 because the sequence has moved on.
  await updateRestoredForm(again.form)
  expect([stands(again.form), again.form.removed.values.casingbarcode]).toEqual([
    ['tyre_101', 'additional_107', 'stock_101'],
    '572',
  ])
  expect([fittedStock(again.form)!.item, fittedWheel(again.form), isLocked(again.form, 'work', 'size')]).toMatchObject([
    { id: 101 },
    null,
    true,
  ])
  expect(await again.save()).toBeNull()
  expect(
    await rows(`select id from cache_vehiclestock where wheelPosition = 'A1' and isAncillaryStock = 'false'`),
  ).toEqual([[101], [107]])
})

test('a wheel without one of its stock lists does not open, and without live stock it needs none', async () => {
  for (const table of [
    'cache_vehiclestock',
    'cache_casings',
    'cache_wmscasingdestinations',
    'cache_ancillarystock',
    'queue_casings',
  ]) {
    // Renaming makes reading this one list fail. The table gets its name back at the end of the
    // round, so that each round lacks a single list.
    await rows(`alter table ${table} rename to elsewhere`)
    await expect(visit()).rejects.toThrow()
    // This setting alone is not enough for live stock on the screen. The form then opens without
    // the list, and its stock is null.
    setCompany({ CompanyHasLiveStock: true })
    expect((await visit()).form.stock).toBeNull()
    setCompany(liveStock)
    await rows(`alter table elsewhere rename to ${table}`)
  }
})
