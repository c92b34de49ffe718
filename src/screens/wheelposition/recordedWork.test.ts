/*
 * Stores work items beside a small catalogue in the test database, then reads the wheel back and
 * checks the values that the form would get. The catalogue rows are laid down before each test,
 * and a test adds its own work with `store`, so what it expects follows from both. `load` reads
 * job 7 at wheel A1, where `store` puts an item unless told otherwise. The product search and the
 * clearing of removal reasons are tested on the same setup.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import type { TyreIdentity } from '@/reference/tyreIdentity'
import { ClearTyreRemovalReasons, productOf } from './products'
import { CheckForExistingDetails } from './recordedWork'

beforeEach(async () => {
  await rows(`insert into cache_tyrebranddata (id, name) values (3, 'Nordal%27s')`)
  await rows(`insert into cache_tyresizedata (id, size) values (4, '315/80R22.5')`)
  await rows(
    `insert into cache_tyrepatterndata (id, pattern_combined) values (-1, 'NO PATTERN'), (0, 'PLAIN'), (5, 'Trek'), (6, 'Haul')`,
  )
  // Product 92 has the pattern 6 that `store` gives by default, while 90 differs in pattern,
  // ratings, remould and obsolete. This shows whether a value came from the product or from the
  // work item.
  await rows(`insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values
    (90, 3, 4, 5, '156', 'L', 'true', 'true'), (91, 3, 4, 6, '', 'L', 'false', 'false'), (92, 3, 4, 6, '154', 'M', 'false', 'false')`)
  // The second number sorts child items on loading: 2 makes type 23 a good, 3 makes types 6 and 12
  // services, and 1 keeps a removal out of both lists.
  await rows(`insert into cache_workitemtypes (id, classificationid) values (2, 1), (6, 3), (12, 3), (23, 2)`)
})

type Values = Record<string, string | number | null>

/**
 * Columns come from the keys after the merge, so a test can override a default or add a column. No
 * default names a parent, so an item stands on its own unless a test gives it one.
 */
const store = (values: Values) => {
  const item: Values = {
    jobid: '7',
    wheelposition: 'A1',
    isparent: 'true',
    workitemtypeid: 1,
    tyrebrandid: 3,
    tyresizeid: 4,
    tyrepatternid: 6,
    ...values,
  }
  const columns = Object.keys(item)
  return rows(
    `insert into workitems (${columns.join()}) values (${columns.map(() => '?').join()})`,
    ...Object.values(item),
  )
}

/**
 * The `!` affects types alone: with no work at the wheel this still gives null, which the first
 * test relies on.
 */
const load = async () => (await CheckForExistingDetails('7', 'A1'))!
const texts = ({ brand, size, pattern, loadindex, speedrating }: TyreIdentity) =>
  [brand, size, pattern, loadindex, speedrating].map(value => value?.text)

test('the first work without a parent is shown, and a removal only where there is none', async () => {
  expect(await load()).toBeNull()
  await store({ id: 1, parentworkitemid: 40, workitemtypeid: 23 })
  expect(await load()).toBeNull()
  await store({ id: 2, parentworkitemid: 40, workitemtypeid: 2 })
  expect(await load()).toMatchObject({ id: 2, previousType: null })
  await store({ id: 4 })
  // Item 3 comes before 4 by its lower id, though it was stored later, and before 2 because items
  // without a parent sort first.
  await store({ id: 3, workitemtypeid: 26 })
  expect(await load()).toMatchObject({ id: 3, previousType: 26 })
})

test('a product that exists decides on the tyre; where it is gone the work itself does', async () => {
  const own = { LoadSpeedIndex: '154', SpeedRating: 'M', isnew: 'true', isremould: 'false' }
  await store({ otc_ref: '90', ...own })
  const linked = await load()
  expect(texts(linked.fields)).toEqual([`Nordal's`, '315/80R22.5', 'Trek', '156', 'L'])
  expect([linked.otcRef, linked.isObsolete, linked.fields.neworremould]).toEqual([90, true, 2])
  // The text 'null', a reference without a product and a real null all lead back to the item's own
  // columns. Its `isObsolete` was never stored, so it reads as null, not as false.
  for (const reference of ['null', '89', null]) {
    await rows('update workitems set otc_ref = ?', reference)
    const { fields, isObsolete } = await load()
    expect([...texts(fields), fields.neworremould, isObsolete]).toEqual([
      `Nordal's`,
      '315/80R22.5',
      'Haul',
      '154',
      'M',
      1,
      null,
    ])
  }
})

// Pattern ids of zero and below can be real entries, so a check such as `id > 0` would lose two
// names here.
test.each([
  [-1, 'NO PATTERN'],
  [0, 'PLAIN'],
  [77, undefined],
  [null, undefined],
])('pattern %s shows its name', async (id, name) => {
  await store({ tyrepatternid: id, tyrebrandid: -1 })
  const { fields } = await load()
  expect([fields.pattern?.text, fields.brand]).toEqual([name, null])
})

test('no load index, none of the product, and an unknown one are told apart', async () => {
  await store({ LoadSpeedIndex: '', SpeedRating: 'UNKNOWN' })
  const { loadindex, speedrating } = (await load()).fields
  expect([loadindex, speedrating]).toEqual([
    { value: -2, text: 'NONE' },
    { value: -1, text: 'UNKNOWN' },
  ])
  await rows('update workitems set LoadSpeedIndex = null')
  expect((await load()).fields.loadindex).toBeNull()
})

test('fields take what was stored, each in its own way', async () => {
  await store({
    DamageSize: 0,
    plyrating: 0,
    TyreCondition: 'null',
    wheelremoved: 'false',
    TyreServiceable: 'false',
    comments: '5%22 cut',
    torque: 450,
    WmsFitCop: 'true',
    casingbarcode: 'null',
    ReTorqueTime: '2026-05-01 10:00:00',
  })
  // Equal stored values can read differently: 0 stays '0' as a damage size but empties the ply
  // rating, and 'false' answers `serviceable` but leaves `wheelremoved` unanswered.
  expect(await load()).toMatchObject({
    fields: {
      damagesize: '0',
      plyrating: '',
      tyrecondition: null,
      wheelremoved: null,
      serviceable: false,
      additionaldetails: '5" cut',
      wheelnuttorque: '450',
      pressure: '',
    },
    retorqueTimes: { original: null, current: '2026-05-01 10:00:00' },
  })
  await rows('update workitems set workitemtypeid = 4')
  expect((await load()).fields.wmsfitcop).toBe(true)
  // Where the list is filled it decides alone, so '3^14' gives [3, 14] and the 14 in the single
  // column adds nothing.
  await rows(`update workitems set workitemtypeid = 2, tyreremovalreason = 14, additionaltyreremovalreasons = '3^14'`)
  expect((await load()).fields).toMatchObject({ tyreremovalreason: [3, 14], casingbarcode: '' })
  await rows('update workitems set tyreremovalreason = 3, additionaltyreremovalreasons = null')
  expect((await load()).fields).toMatchObject({ tyreremovalreason: [3] })
})

test('the removed tyre, goods and services come with the work', async () => {
  await store({ id: 1 })
  expect(await load()).toMatchObject({ removed: null, goods: [], services: [] })
  for (const type of [23, 6, 12]) await store({ parentworkitemid: 1, isparent: 'false', workitemtypeid: type })
  // `isparent` stays 'true' from the defaults, yet this is found as the removed tyre, since the
  // reader goes by `parentworkitemid` and the type.
  await store({
    parentworkitemid: 1,
    workitemtypeid: 2,
    tyrepatternid: 5,
    isObsolete: 'true',
    otc_ref: 90,
    tyreremovalreason: 3,
    DamageReason: 8,
  })
  const { removed, ...work } = await load()
  expect(work).toMatchObject({ goods: [23], services: [6, 12] })
  expect(removed).toMatchObject({
    otcRef: 90,
    isObsolete: true,
    fields: { pattern: { value: 5 }, tyreremovalreason: [3], removalreason: 8 },
  })
})

test.each([
  'cache_tyrebranddata',
  'cache_tyresizedata',
  'cache_tyrepatterndata',
  'cache_otclinks',
  'cache_workitemtypes',
])('work that could be shown only in part is not shown: %s', async table => {
  await store({ otc_ref: '90' })
  await rows(`alter table ${table} rename to elsewhere`)
  await expect(load()).rejects.toThrow()
})

test('a tyre is a product of the catalogue only if all that is shown is', async () => {
  await store({ LoadSpeedIndex: '154', SpeedRating: 'M', isnew: 'true' })
  const tyre = (await load()).fields
  const none = { value: -2, text: 'NONE' }
  expect(await productOf(tyre, false)).toBe(92)
  // Product 92 fits in all else, but an unknown obsolete state matches nothing.
  expect(await productOf(tyre, null)).toBeNull()
  expect(await productOf({ ...tyre, neworremould: 2 }, false)).toBeNull()
  expect(await productOf({ ...tyre, pattern: null }, false)).toBeNull()
  expect(await productOf({ ...tyre, loadindex: none, speedrating: { value: 'L', text: 'L' } }, false)).toBeNull()
  // A search that fails must reject, because null already means that the tyre has no product.
  await rows('alter table cache_otclinks rename to elsewhere')
  await expect(productOf(tyre, false)).rejects.toThrow('Unable to get OTC product')
})

// The last column lists the rows left, as id, single reason and list. From 1 to 2 the child is
// deleted and item 1 keeps its reasons; from 2 to 1 it is the other way round; from null to 2
// nothing changes.
test.each([
  ['becomes a removal', 1, 2, [[1, 3, '3^14']]],
  [
    'is no removal any more',
    2,
    1,
    [
      [1, null, null],
      [2, 5, null],
    ],
  ],
  [
    'was not there before',
    null,
    2,
    [
      [1, 3, '3^14'],
      [2, 5, null],
    ],
  ],
])('work that %s keeps only the removal reasons that belong to it', async (_, previous, type, left) => {
  await store({ id: 1, tyreremovalreason: 3, additionaltyreremovalreasons: '3^14' })
  await store({ id: 2, parentworkitemid: 1, workitemtypeid: 2, tyreremovalreason: 5 })
  await ClearTyreRemovalReasons(1, previous, type)
  expect(await rows('select id, tyreremovalreason, additionaltyreremovalreasons from workitems')).toEqual(left)
})
