/*
 * Checks the supply only form against a test database: how a stored job becomes a form, how tyres
 * are entered and tied to the van's stock, and what the ways out of the job write. Job 7 is laid
 * down anew before each test with two lines and six stock items, and the code under test finds it
 * through the session. A typical test opens the job, changes the form in memory, runs an exit, and
 * then compares the form, the rows and the upload queue. The exits get their transaction and the
 * answers to their questions as functions, so no screen is needed.
 */
import { beforeEach, expect, test } from 'vitest'
import { answers, useBackOffice } from '~test/backOffice'
import { breakAfter, keep, mend, rows, useMemory } from '~test/database'
import { liveStock } from '~test/fitter'
import { transaction, type Queries } from '@/database/connection'
import { device, session } from '@/device/stores'
import { cancelJob, completeJob, pauseJob, rejectJob } from './exits'
import { LoadJobDetails_SupplyOnly, matchDraft, findMissing, type SupplyForm } from './job'
import { deleteLine, duplicateLine } from './lines'
import { findItem, firstLike, listOffered } from './stock'
import { changeQuantity, choose, confirmTyre, openLine, openNewLine, RoundQuantity, rulesOf, takeItem } from './tyre'
import { isLocked, type IdentityField } from '@/reference/tyreCascade'

const right = async () => true
const idsOf = (tyres: readonly { itemId: unknown }[]) => tyres.map(({ itemId }) => itemId)
/**
 * Passed where no question may come up: if `completeJob` asks after all, it rejects and the test
 * fails.
 */
const never = async () => {
  throw new Error('Nothing is to be asked')
}
/**
 * A plain transaction. The tests keep no stored draft that it would have to delete as well.
 */
const store = (write: (tx: Queries) => Promise<unknown>) => transaction(write)

const open = (settings = {}) => LoadJobDetails_SupplyOnly('7', settings)
/**
 * Lists the queue in the order of entry. A stock transaction appears by its own type, such as
 * MoveItem_Job, and other entries, for which the join finds nothing, by the type of the queue,
 * such as pause.
 */
const queue = async () =>
  (
    await rows(`select coalesce(transactionType, type) from uploadqueue q
  left join livestock_transactions t on type = 'LiveStockTransaction' and t.id = q.itemid order by q.id`)
  ).flat()
const shown = ({ lines }: SupplyForm) =>
  lines.map(({ row, brand, size, pattern, loadIndex, speedRating, isRemould }) => [
    row,
    brand,
    size,
    pattern,
    loadIndex,
    speedRating,
    isRemould,
  ])

beforeEach(async () => {
  session.set('currentjobid', '7')
  session.set('username', 'Sam Hartley')
  device.set('currentVehicleContainer', 'VAN-7')
  await rows(`insert into cache_tyrebranddata (id, name) values (1, 'Nordal'), (2, 'Örn')`)
  await rows(`insert into cache_tyresizedata (id, size) values (1, '315/80R22.5'), (2, '11R22.5')`)
  await rows(
    `insert into cache_tyrepatterndata (id, pattern_combined, brandid) values (-1, 'NO PATTERN', null), (0, 'PLAIN', 0), (5, 'Trek', 1), (6, 'Haul', 1)`,
  )
  // Products 11 and 12 differ only in `isObsolete`, and the tests expect 12 to be chosen. 14 and
  // 15 differ only in `isRemould`, so new or remould decides between them.
  await rows(`insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values
    (11, 1, 1, 5, '156', 'L', 'true', 'true'), (12, 1, 1, 5, '156', 'L', 'true', 'false'), (13, 1, 1, 6, '', 'M', 'false', 'false'),
    (14, 1, 1, 6, '154', 'M', 'false', 'false'), (15, 1, 1, 6, '154', 'M', 'true', 'false')`)
  await rows(`insert into cache_fleetdata (id, fullname) values (4, 'Marlow%27s')`)
  // Some values are percent-encoded and some are the words null or NULL. The form has to show the
  // first decoded and the second as empty.
  await rows(`insert into jobs (id, jobtypeid, status, fleetid, location, fittername, drivername, fittersignatureimage, tabletinitiated, fitternotes)
    values ('7', 3, null, 4, 'Gate %22B%22', 'Una', 'null', 'NULL', 'true', 'NULL')`)
  await rows(`insert into workitems (id, apiid, jobid, workitemtypeid, tyrebrandid, tyresizeid, tyrepatternid, quantity, serialnumber, LoadSpeedIndex, SpeedRating,
    isremould, isObsolete, otc_ref, dotCode, strecord, comments) values
    (21, 901, '7', 24, 2, 2, 99, '1', 'S%271', '-1', '', 'false', null, null, '0318', '31', 'kept'),
    (22, 902, '7', 24, 2, 2, 0, '1', '', null, 'K', 'true', 'false', '14', null, '31', null)`)
  // Items 1 and 2 are booked to the job, with N/A as wheel position. Item 3 has the job but no
  // wheel position, so it is merely set aside for it. Items 4 and 5 are free, and item 6 is of
  // another stock type.
  await rows(`insert into cache_vehiclestock (id, itemId, uniqueId, stockId, stockCode, stockType, jobId, wheelPosition, isAncillaryStock, brandid, sizeid, patternid,
    loadIndex, speedRating, barcode) values
    (1, 501, 901, 31, 'T31', 'T', '7', 'N/A', 'false', 1, 1, 6, '154', 'M', null), (2, 502, 902, 31, 'T31', 'T', '7', 'N/A', 'false', 1, 1, 6, '154', 'M', null),
    (3, 503, 903, 32, 'T32', 'T', '7', null, 'false', 1, 1, 5, '156', 'L', null), (4, 504, 904, 32, 'T32', 'T', null, null, 'false', 1, 1, 0, '', null, 'S4'),
    (5, 505, 905, 32, 'T32', 'T', null, null, 'false', 1, 1, 5, '156', 'L', 'S5'), (6, 506, 906, 40, 'M40', 'M', null, null, 'false', null, null, null, null, null, null)`)
})

/** What stands for a choice in a list. */
const choice = (value: number | string) => ({ value, text: String(value) })
/**
 * Makes the choices one after another, awaiting each, since a later one works on what the earlier
 * ones left in `form.tyre`. New or remould is passed as a bare number, the other fields as a value
 * with its text.
 */
async function enter(form: SupplyForm, steps: [IdentityField, number | string][], quantity = '1') {
  for (const [field, value] of steps)
    await choose(form.tyre, field, field === 'neworremould' ? (value as 1) : choice(value))
  form.tyre.quantity = quantity
}
/**
 * Names no new or remould: the catalogue has this tyre as a remould only, and the lines made from
 * it are expected to be remoulds.
 */
const trek: [IdentityField, number | string][] = [
  ['brand', 1],
  ['size', 1],
  ['pattern', 5],
  ['loadindex', '156'],
  ['speedrating', 'L'],
]

test('the job opens as it is stored: a product says what its tyre is, and each line has a tyre of its own', async () => {
  const { form, fleet, isTabletInitiated, stock } = await open(liveStock)
  expect([fleet, isTabletInitiated]).toEqual(["Marlow's", true])
  expect(form).toMatchObject({
    location: 'Gate "B"',
    fittersname: 'Sam Hartley',
    fitterssig: null,
    customersname: '',
    customersnumber: '',
    fitternotes: '',
  })
  expect(shown(form)).toEqual([
    [0, 'Örn', '11R22.5', '', 'UNKNOWN', 'NONE', false],
    [1, 'Nordal', '315/80R22.5', 'Haul', '154', 'M', false],
  ])
  // Both lines name stock 31, of which 501 and 502 are booked to the job. Each line takes one, and
  // none is given twice.
  expect(form.lines.map(({ serialNumber, dotCode, tyres }) => [serialNumber, dotCode, ...idsOf(tyres)])).toEqual([
    ["S'1", '0318', 501],
    ['', '', 502],
  ])
  // 503 is set aside and stands on no line. 504 and 505 belong to no job. 506 is offered in
  // neither list.
  expect([listOffered(form, stock!, 'requested'), listOffered(form, stock!, 'free')].map(idsOf)).toEqual([
    [503],
    [504, 505],
  ])
  // Without live stock in the settings the same lines open with no tyres.
  expect((await open()).form.lines.map(({ tyres }) => tyres)).toEqual([[], []])
  await rows('delete from jobs')
  await expect(open()).rejects.toThrow('no longer on the device')
})

test.each([
  ['12.345', '12'],
  ['0.5', '1'],
  ['123456', '99999'],
  ['99999', '99999'],
  ['-3', '1'],
  ['', '1'],
  ['7,9', '7'],
  ['x', '1'],
])('a quantity of "%s" is %s', (typed, quantity) => expect(RoundQuantity(typed)).toBe(quantity))

test('a tyre is entered, changed, doubled and deleted', async () => {
  const { form } = await open()
  openNewLine(form)
  // An empty entry is not accepted: it adds no line, but sets `isAsked`.
  expect(await confirmTyre(form)).toBe(false)
  expect([form.tyre.isAsked, form.lines.length]).toEqual([true, 2])
  await enter(form, trek)
  changeQuantity(form.tyre)
  Object.assign(form.tyre, { serialNumber: 'S9', dotCode: '0318' })
  expect(await confirmTyre(form)).toBe(true)
  // The id stays null until an exit stores the line. Of the two equal products the one that is not
  // obsolete is taken, 12 and not 11.
  expect(form.lines[2]).toMatchObject({
    row: 2,
    id: null,
    isRemould: true,
    isObsolete: false,
    otcRef: 12,
    quantity: '1',
    serialNumber: 'S9',
    dotCode: '0318',
  })
  expect(form.tyre).toMatchObject({ isOpen: false, quantity: '', isAsked: false })

  await duplicateLine(form, form.lines[2]!)
  // A duplicate keeps the product and the DOT code but not the serial number, which would
  // otherwise stand on two lines.
  expect(form.lines[3]).toMatchObject({ row: 3, id: null, otcRef: 12, serialNumber: '', dotCode: '0318' })

  await openLine(form, form.lines[3]!)
  expect(form.tyre).toMatchObject({
    row: 3,
    isSingle: false,
    values: { brand: { text: 'Nordal' }, loadindex: { text: '156' }, neworremould: 2 },
  })
  // A new pattern is followed by new choices for the fields after it. With 154, M and new the
  // product is 14; as a remould it would be 15.
  await enter(
    form,
    [
      ['pattern', 6],
      ['loadindex', '154'],
      ['speedrating', 'M'],
      ['neworremould', 1],
    ],
    '7',
  )
  await confirmTyre(form)
  expect(form.lines[3]).toMatchObject({ row: 3, pattern: '6', otcRef: 14, isRemould: false, quantity: '7' })

  // After an edit that was given up by the device's Back a new line is made.
  await openLine(form, form.lines[2]!)
  form.tyre.isOpen = false
  openNewLine(form)
  await confirmTyre(form)
  expect(form.lines.map(({ row }) => row)).toEqual([0, 1, 2, 3, 4])

  await deleteLine(form, form.lines[0]!)
  // After the first deletion index 3 is row 4. The remaining rows keep their numbers, so a row is
  // no index into `lines`.
  await deleteLine(form, form.lines[3]!)
  expect(form.lines.map(({ row }) => row)).toEqual([1, 2, 3])
  expect(await rows('select id from workitems')).toEqual([[22]])
  await rows(`create trigger refuse before delete on workitems begin select raise(abort, 'no'); end`)
  await expect(deleteLine(form, form.lines[0]!)).rejects.toThrow('Failed to delete work item')
  expect(form.lines).toHaveLength(3)
})

// Null for `isObsolete` means that it cannot be told, because a part is unknown or there is no
// pattern. A tyre that is described in full but is not in the catalogue gives false.
test.each<[string, [IdentityField, number | string][], unknown]>([
  [
    'that nobody can tell in full',
    [
      ['brand', 1],
      ['size', 1],
      ['pattern', 5],
      ['loadindex', -1],
      ['speedrating', 'L'],
    ],
    { isObsolete: null, otcRef: null },
  ],
  [
    'without a pattern',
    [
      ['brand', 1],
      ['size', 1],
      ['pattern', 0],
      ['loadindex', '1'],
      ['speedrating', 'L'],
      ['neworremould', 1],
    ],
    { isObsolete: null, otcRef: null },
  ],
  [
    'that the catalogue lacks',
    [
      ['brand', 2],
      ['size', 1],
      ['pattern', 5],
      ['loadindex', '1'],
      ['speedrating', 'L'],
      ['neworremould', 1],
    ],
    { isObsolete: false, otcRef: null },
  ],
])('a tyre %s has no product', async (_, steps, product) => {
  const { form } = await open()
  openNewLine(form)
  await enter(form, steps)
  // `enter` uses the value itself as its text, so -1 is given the text here that an unknown load
  // index has on a line.
  if (steps.some(([, value]) => value === -1)) form.tyre.values.loadindex = { value: -1, text: 'UNKNOWN' }
  // Fills in new where it is still open, as in the first case, whose steps do not name it.
  form.tyre.values.neworremould ??= 1
  await confirmTyre(form)
  expect(form.lines.at(-1)).toMatchObject(product as object)
})

test('what is missing before a job is sent', async () => {
  const { form } = await open()
  Object.assign(form, { fittersname: ' ', additionalemail: 'nobody' })
  // A name of one space counts as missing. The malformed address is reported because the setting
  // allows an address; with empty settings below it is not.
  expect(findMissing(form, { EnableAdditionalEmailDestinations: true })).toEqual([
    'fittersname',
    'fitterssig',
    'customersname',
    'customerssig',
    'additionalemail',
  ])
  form.lines[0]!.speedRating = null
  expect(findMissing(form, {})).toContain('lines')
  // Having no line at all is reported under a key of its own, in place of `lines`.
  form.lines = []
  expect(findMissing(form, {})).toEqual(['fittersname', 'fitterssig', 'customersname', 'customerssig', 'suppliedtyres'])
})

test('an address for the e-mail counts only where the company allows one', async () => {
  await rows(`update jobs set additionalEmailDestination = 'a@b'`)
  const addresses = [await open({ EnableAdditionalEmailDestinations: true }), await open()].map(
    ({ form }) => form.additionalemail,
  )
  expect(addresses).toEqual(['a@b', ''])
})

test('a paused job keeps all that was entered, and the server ids that came meanwhile', async () => {
  const { form } = await open()
  Object.assign(form, { customersname: "O'Dell", ordernumber: 'PO-1', fitterssig: 'data:one' })
  openNewLine(form)
  await enter(form, trek)
  await confirmTyre(form)
  // The server's id reaches the table after the form was read. Saving must not put the old 901
  // back.
  await rows('update workitems set apiid = 999 where id = 21')
  await pauseJob(form, {}, store)
  // Status 9 is a paused job. Text is stored percent-encoded again, and an address that the
  // settings do not allow is left null.
  expect(
    await rows(
      'select status, completeddate, totalminutesworked, fleetid, drivername, additionalEmailDestination from jobs',
    ),
  ).toEqual([[9, 0, -1, 4, 'O%27Dell', null]])
  expect(
    await rows(
      'select id, apiid, workitemtypeid, quantity, serialnumber, LoadSpeedIndex, isnew, isremould, otc_ref, dotCode, comments from workitems order by id',
    ),
  ).toEqual([
    [21, 999, 24, '1', 'S%271', 'UNKNOWN', 'true', 'false', null, '0318', 'kept'],
    [22, 902, 24, '1', '', '154', 'true', 'false', '14', null, null],
    [23, -1, 24, '1', '', '156', 'false', 'true', '12', null, null],
  ])
  // The line in memory has received the id of its new row, by which a later save can recognise it
  // as stored.
  expect([form.lines[2]!.id, await queue()]).toEqual([23, ['pause']])
  expect((await open()).form).toMatchObject({
    customersname: "O'Dell",
    ordernumber: 'PO-1',
    fitterssig: 'data:one',
    lines: [{ id: 21 }, { id: 22 }, { id: 23 }],
  })
})

test('a tyre of the van is scanned or picked, and locks what the warehouse knows of it', async () => {
  const { form, stock } = await open(liveStock)
  openNewLine(form)
  expect(await findItem(form, stock!, 'nothing')).toBeUndefined()
  // A stock code fits several items: 503 and 504 are both T32, and the free one is given. The
  // longer code holds stock id and unique id and so names exactly one, here 503, even though it is
  // set aside.
  expect((await findItem(form, stock!, 'T32'))?.itemId).toBe(504)
  expect((await findItem(form, stock!, 'STK:32:903'))?.itemId).toBe(503)
  // 504 and 505 are of the same stock, so picking the second gives the first of them in the list.
  expect(firstLike(listOffered(form, stock!, 'free'), listOffered(form, stock!, 'free')[1]!).itemId).toBe(504)

  const locked = () =>
    (['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould'] as const).filter(field =>
      isLocked(form.tyre, field, rulesOf(form.tyre)),
    )
  await takeItem(form, listOffered(form, stock!, 'free')[0]!)
  // 504 has pattern 0, so the pattern is the one field left for the fitter to choose.
  expect([form.tyre.quantity, locked()]).toEqual(['1', ['brand', 'size', 'loadindex', 'speedrating', 'neworremould']])
  await takeItem(form, listOffered(form, stock!, 'requested')[0]!)
  // 503 has a real pattern, so all six fields are locked. Its 2 for remould follows from the
  // catalogue, as the stock row does not hold it.
  expect([form.tyre.values.neworremould, locked()]).toEqual([
    2,
    ['brand', 'size', 'pattern', 'loadindex', 'speedrating', 'neworremould'],
  ])
  await confirmTyre(form)
  expect(listOffered(form, stock!, 'requested')).toEqual([])
  expect(listOffered(form, stock!, 'free')).toHaveLength(2)
  await deleteLine(form, form.lines[2]!)
  // The tyre of a line that was never stored goes back to the list, and the warehouse hears
  // nothing, since it was never told of the line.
  expect([listOffered(form, stock!, 'requested').length, await queue()]).toEqual([1, []])
  await deleteLine(form, form.lines[0]!)
  // 501 was already booked to the job, so deleting its line has to be reported and frees the item
  // in the van's stock.
  expect(await queue()).toEqual(['MoveItem_Job_Cancel'])
  expect(await rows('select jobId, wheelPosition from cache_vehiclestock where id = 1')).toEqual([[null, null]])
})

test('the warehouse hears of each tyre once; No to the question about the others writes nothing', async () => {
  const { form, stock } = await open(liveStock)
  openNewLine(form)
  await takeItem(form, listOffered(form, stock!, 'free')[1]!)
  await confirmTyre(form)
  // The question is about 503, which is set aside and on no line. No must leave queue and status
  // untouched.
  expect(await completeJob(form, liveStock, async () => false, store)).toBe(false)
  expect([await queue(), await rows('select status from jobs')]).toEqual([[], [[null]]])
  await pauseJob(form, liveStock, store)
  // 505 is the one tyre not booked yet. 501 and 502 were booked when the job was opened and are
  // not reported again.
  expect(await queue()).toEqual(['MoveItem_Job', 'pause'])
  const again = (await open(liveStock)).form
  expect(again.lines.map(({ tyres }) => idsOf(tyres))).toEqual([[501], [502], [505]])
  // Both forms must know that 505 is booked: `form` because its tyre was marked after the commit,
  // `again` because it was read from the table. If either did not, a second MoveItem_Job would be
  // queued.
  for (const paused of [form, again]) await pauseJob(paused, liveStock, store)
  // Yes returns 503 to the van, which is the MoveItem_Job_Cancel before the two entries for the
  // completion.
  await completeJob(again, liveStock, right, store)
  expect(await queue()).toEqual([
    'MoveItem_Job',
    'pause',
    'pause',
    'pause',
    'MoveItem_Job_Cancel',
    'CompleteInvoice',
    'complete',
  ])
  expect(await rows('select itemId, jobId, wheelPosition from cache_vehiclestock where id in (3, 5)')).toEqual([
    [503, null, null],
    [505, '7', 'N/A'],
  ])
})

test('lines of the server take what is booked of their product; the rest is offered, and the warehouse hears of nothing twice', async () => {
  // Without the stock's number the lines can be matched by product alone.
  await rows('update workitems set strecord = null')
  const taken = async () => (await open(liveStock)).form.lines.map(({ tyres }) => idsOf(tyres))
  expect(await taken()).toEqual([[], [501]])
  await rows(`update workitems set quantity = '2' where id = 22`)
  expect(await taken()).toEqual([[], [501, 502]])
  await rows(`update workitems set quantity = '1' where id = 22`)
  // With another brand neither item looks like product 14 any more, but item 2 names it in
  // `otcRef`, so 502 is taken.
  await rows(`update cache_vehiclestock set brandid = 2, otcRef = iif(id = 2, '14', null) where id in (1, 2)`)
  expect(await taken()).toEqual([[], [502]])

  const { form, stock } = await open(liveStock)
  await deleteLine(form, form.lines[0]!)
  openNewLine(form)
  // 501 is booked to the job but stands on no line, so it can be scanned onto a new one. It is not
  // reported again on completion, and 503 alone goes back.
  await takeItem(form, (await findItem(form, stock!, 'STK:31:901'))!)
  await enter(form, trek)
  await confirmTyre(form)
  expect(idsOf(listOffered(form, stock!, 'requested'))).toEqual([503])
  await completeJob(form, liveStock, right, store)
  expect(await queue()).toEqual(['MoveItem_Job_Cancel', 'CompleteInvoice', 'complete'])
  expect(await rows('select itemId from cache_vehiclestock where jobId = ? order by itemId', '7')).toEqual([
    [501],
    [502],
  ])
})

test('a line that names its stock has its tyre before an equal one of the server', async () => {
  await rows(`update workitems set otc_ref = '14', strecord = iif(id = 22, '31', null)`)
  await rows('delete from cache_vehiclestock where id = 2')
  expect((await open(liveStock)).form.lines.map(({ tyres }) => idsOf(tyres))).toEqual([[], [501]])
})

test('a requested tyre on a line is none that was left', async () => {
  const { form, stock } = await open(liveStock)
  openNewLine(form)
  await takeItem(form, listOffered(form, stock!, 'requested')[0]!)
  // It is still the van's after the device's Back.
  form.tyre.isOpen = false
  openNewLine(form)
  await confirmTyre(form)
  // `never` throws when called, so this also proves that 503 is not counted among the tyres that
  // were left. It had no wheel position, hence the MoveItem_Job below.
  expect(await completeJob(form, liveStock, never, store)).toBe(true)
  expect(await queue()).toEqual(['MoveItem_Job', 'CompleteInvoice', 'complete'])
})

test('a draft brings back neither a deleted line nor a tyre that has gone', async () => {
  const { form, stock } = await open(liveStock)
  openNewLine(form)
  await takeItem(form, listOffered(form, stock!, 'free')[1]!)
  await confirmTyre(form)
  const draft = JSON.parse(JSON.stringify(form)) as SupplyForm
  await deleteLine(form, form.lines[0]!)
  await rows('delete from cache_vehiclestock where id = 5')
  const opened = await open(liveStock)
  // Matching a freshly opened form with its own lines removes nothing.
  matchDraft(opened.form, opened.form.lines, opened.stock)
  expect(opened.form.lines).toHaveLength(1)
  const restored = { ...opened.form, lines: draft.lines }
  // A draft line with an id that is no longer stored is dropped, as 21 is. A line without an id
  // was never stored and is kept, but loses 505, which the van no longer has. The next row is one
  // above the highest that is left.
  matchDraft(restored, opened.form.lines, opened.stock)
  expect(restored.lines.map(({ id, row, tyres }) => [id, row, idsOf(tyres)])).toEqual([
    [22, 1, [502]],
    [null, 2, []],
  ])
  expect(restored.nextRow).toBe(3)
})

/**
 * Reads the tables that the exits and a deletion may change, so that two states can be compared as
 * text. One table is read without an order.
 */
const held = () =>
  Promise.all(
    ['jobs', 'workitems', 'cache_vehiclestock', 'cache_requeststock', 'photos']
      .map(table =>
        rows(`select * from ${table} order by id`.replace('cache_requeststock order by id', 'cache_requeststock')),
      )
      .concat(
        rows('select transactionType, itemId from livestock_transactions order by id'),
        rows('select type, jobid from uploadqueue order by id'),
      ),
  )

// Runs each piece of work again and again with the failure one statement later, until a round
// comes in which nothing was broken.
test.each<[string, (form: SupplyForm) => Promise<unknown>]>([
  ['Send', form => completeJob(form, liveStock, right, store)],
  ['Pause', form => pauseJob(form, liveStock, store)],
  ['Reject', () => rejectJob({ reasonId: 3, comments: 'far' }, liveStock)],
  ['Cancel', () => cancelJob()],
  ['Delete', form => deleteLine(form, form.lines[0]!)],
])('%s: whichever statement fails, all is as before, and it works again', async (_, work) => {
  useBackOffice()
  await answers('/KorvelAPI/JobAllocationCheck', true)
  const [kept, before] = [keep(), JSON.stringify(await held())]
  let isDone = false
  for (let statements = 0; !isDone; statements++) {
    // Every round starts from the same kept database, so a later round does not build on what an
    // earlier one wrote.
    useMemory(kept)
    const { form, stock } = await open(liveStock)
    openNewLine(form)
    await takeItem(form, listOffered(form, stock!, 'free')[1]!)
    await confirmTyre(form)
    // Set after the form is prepared, so that the count covers the statements of the work itself.
    breakAfter(statements, 'a statement fails')
    const isWritten = await work(form).then(
      () => true,
      () => false,
    )
    isDone = !mend()
    // The work may also succeed in a round with a break, for instance if the failure is swallowed.
    // Then only the last check applies.
    if (!isWritten) {
      expect(JSON.stringify(await held())).toBe(before)
      // The form in memory must be unchanged too, with its two stored lines and the new one. The
      // same form is used for the second attempt, which would go wrong if a rolled-back write had
      // already marked its tyres as booked.
      expect(form.lines).toHaveLength(3)
      await work(form)
    }
    expect(JSON.stringify(await held())).not.toBe(before)
  }
})

test('a job that was rejected meanwhile is only left', async () => {
  const { form } = await open()
  // Status 6 is a rejected job. The four exits look for it before they write, so the queue stays
  // empty, the status is kept and no question is asked.
  await rows('update jobs set status = 6')
  await completeJob(form, {}, never, store)
  await pauseJob(form, {}, store)
  await rejectJob({ reasonId: 3, comments: '' }, {})
  await cancelJob()
  expect([await queue(), await rows('select status from jobs')]).toEqual([[], [[6]]])
})
