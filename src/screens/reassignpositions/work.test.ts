/*
 * Checks how the work of a job is listed, marked and moved between wheels, with its child items,
 * photos and tyres. Each test starts from the same seeded job, loads its list, changes positions
 * and saves, then reads the tables back as maps from id to position. The main rule under test is
 * that everything follows its own work, even when wheels are swapped or the work has no wheel for
 * a time. Triggers that refuse a write show that a failed save changes nothing.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { liveStock } from '~test/fitter'
import { session } from '@/device/stores'
import { changePosition, CheckForDuplicates, DELETE, LoadWorkItems, UpdateWorkItemWheelPositions } from './work'

const live = { ...liveStock, AdditionalPhotosEnabled: true }
/**
 * C1 is missing here on purpose: it is the wheel that work 4 has lost.
 */
const wheels = ['A1', 'A2', 'B1', 'B2']
const load = () => LoadWorkItems('7', wheels)

/**
 * Work at A1, B1 and B2, one that has lost C1, and one that the fitter once left without a wheel; each has a photo, a
 * child and a tyre.
 */
beforeEach(async () => {
  session.set('currentjobid', '7')
  // The last column decides where a child is listed: 'Valve' with 2 comes under goods, 'Balance'
  // with 3 under services, and 'Removal' with 1 under neither. The %22 must come out as a quote.
  await rows(`insert into cache_workitemtypes (id, description, classificationid) values
    (1, 'Tyre Fit', 1), (2, 'Removal', 1), (19, 'Valve %22L%22', 2), (30, 'Balance', 3)`)
  await rows(`insert into cache_tyresizedata (id, size) values (5, '315/70 R22.5')`)
  // Size 99 and brand -1 have no entry to be found, so they must show as blanks. Item 20 is at A1
  // too but belongs to job 8, so no save may touch it.
  await rows(`insert into workitems (id, jobid, workitemtypeid, parentworkitemid, wheelposition, lostposition, tyresizeid, tyrebrandid) values
    (1, '7', 1, null, 'A1', null, 5, -1), (2, '7', 1, null, 'B1', null, 99, null), (3, '7', 1, null, 'B2', null, null, null),
    (4, '7', 1, null, 'UNASSIGNED', 'C1', null, null), (5, '7', 1, null, 'UNASSIGNED', null, null, null),
    (11, '7', 19, 1, 'A1', null, null, null), (12, '7', 30, 2, 'B1', null, null, null), (13, '7', 2, 3, 'B2', null, null, null),
    (14, '7', 19, 4, 'UNASSIGNED', 'C1', null, null), (15, '7', 19, 5, 'UNASSIGNED', null, null, null), (20, '8', 1, null, 'A1', null, null, null)`)
  // Photo 4 still names C1 and is tied to work 4 only by the lost position. Photo 5 names its work
  // by id, since 'UNASSIGNED' could mean several works. Photo 6 has no position and must stay as
  // it is.
  await rows(`insert into photos (id, jobid, position, workitemid, comment) values (1, '7', 'A1', null, 'Wheel A1'), (2, '7', 'B1', null, 'Wheel B1'),
    (3, '7', 'B2', null, 'Wheel B2'), (4, '7', 'C1', null, 'Wheel C1'), (5, '7', 'UNASSIGNED', 5, 'Wheel UNASSIGNED'), (6, '7', '', null, 'Mileage')`)
  // A tyre names a wheel but no work, so the wheel is all there is to tell whose it is.
  await rows(
    `insert into cache_vehiclestock (id, itemId, jobId, wheelPosition) values (1, 501, '7', 'A1'), (2, 502, '7', 'B1'), (3, 503, '7', 'B2'), (4, 504, '7', 'C1')`,
  )
})

/**
 * Gives a function and not the rows themselves, so that each call reads the table as it is at that
 * moment.
 */
const positions =
  (table: string, column = 'wheelposition') =>
  async () =>
    Object.fromEntries(await rows(`select id, ${column} from ${table}`)) as Record<number, string | null>
const work = positions('workitems')
const photos = positions('photos', 'position')
const stock = positions('cache_vehiclestock')
/**
 * The five tables whose full contents are compared before and after a failed save.
 */
const everything = () =>
  Promise.all(
    ['workitems', 'photos', 'cache_vehiclestock', 'livestock_transactions', 'uploadqueue'].map(table =>
      rows(`select * from ${table}`),
    ),
  )

/**
 * Saves the whole list as the screen would, with new positions for the ids in `chosen`; work that
 * is not named there keeps the position it was loaded with.
 */
const save = async (chosen: Record<number, string>, settings = live) =>
  UpdateWorkItemWheelPositions(
    (await load()).map(item => ({ ...item, position: chosen[item.id] ?? item.position })),
    settings,
  )

test('the work is listed with what was supplied, first what has no wheel', async () => {
  // D4 is not a wheel of the vehicle, so work 3 must be listed as unassigned. It still comes last,
  // while the works stored without a wheel come first.
  await rows(`update workitems set wheelposition = 'D4' where id = 3`)
  const nothing = {
    type: 'Tyre Fit',
    size: '',
    brand: '',
    pattern: '',
    servicesSupplied: [],
    goodsSupplied: [],
    isTwice: false,
  }
  expect(await load()).toEqual([
    { ...nothing, id: 4, position: 'UNASSIGNED', goodsSupplied: ['Valve "L"'] },
    { ...nothing, id: 5, position: 'UNASSIGNED', goodsSupplied: ['Valve "L"'] },
    { ...nothing, id: 1, position: 'A1', size: '315/70 R22.5', goodsSupplied: ['Valve "L"'] },
    { ...nothing, id: 2, position: 'B1', servicesSupplied: ['Balance'] },
    { ...nothing, id: 3, position: 'UNASSIGNED' },
  ])
})

test('work that shares a wheel is marked until it has it alone; having none or being deleted is no sharing', async () => {
  const list = await load()
  const [lost, old, one, two, three] = list as [
    (typeof list)[0],
    (typeof list)[0],
    (typeof list)[0],
    (typeof list)[0],
    (typeof list)[0],
  ]
  const marked = () => list.filter(({ isTwice }) => isTwice).map(({ id }) => id)
  changePosition(lost, DELETE, list)
  changePosition(one, DELETE, list)
  expect([CheckForDuplicates(list), marked()]).toEqual([false, []])
  // Works 1 and 5 now join work 2 at B1, so all three are marked. The ids come in the order of the
  // list: 5, 1, 2.
  changePosition(one, 'B1', list)
  changePosition(old, 'B1', list)
  expect([CheckForDuplicates(list), marked()]).toEqual([true, [5, 1, 2]])
  // A1 is free, since work 1 has left it, so work 5 loses its mark while 1 and 2 still share B1.
  changePosition(old, 'A1', list)
  expect(marked()).toEqual([1, 2])
  // Moving work 2 away must also clear the mark of work 1, although that one did not move itself.
  changePosition(two, 'A2', list)
  expect(marked()).toEqual([])
  expect(three.position).toBe('B2')
})

test('wheels change places, and everything goes with its own work', async () => {
  // Works 1 and 2 swap wheels in one save. Moving A1 to B1 and then all of B1 to A1 would bring
  // both to A1, so the old owners have to be known before anything is written.
  await save({ 1: 'B1', 2: 'A1', 4: 'A2' })
  expect(await work()).toEqual({
    1: 'B1',
    11: 'B1',
    2: 'A1',
    12: 'A1',
    3: 'B2',
    13: 'B2',
    4: 'A2',
    14: 'A2',
    5: 'UNASSIGNED',
    15: 'UNASSIGNED',
    20: 'A1',
  })
  expect(await photos()).toEqual({ 1: 'B1', 2: 'A1', 3: 'B2', 4: 'A2', 5: 'UNASSIGNED', 6: '' })
  // Tyre 4 stood at C1 and reaches A2 through the position that work 4 had lost.
  expect(await stock()).toEqual({ 1: 'B1', 2: 'A1', 3: 'B2', 4: 'A2' })
  // The comment of a photo names its wheel, so it has to change with the position; 'Mileage' names
  // none and stays.
  expect((await rows('select comment from photos order by id')).flat()).toEqual([
    'Wheel B1',
    'Wheel A1',
    'Wheel B2',
    'Wheel A2',
    'Wheel UNASSIGNED',
    'Mileage',
  ])
  // Work 4 has a wheel again, so the memory of C1 must be gone.
  expect(await rows('select count(*) from workitems where lostposition is not null')).toEqual([[0]])
})

test('work that is left without a wheel or deleted gives its stock back; its photos wait for it or go too', async () => {
  await save({ 1: DELETE, 2: 'UNASSIGNED', 3: 'A1' })
  expect(await work()).toEqual({
    2: 'UNASSIGNED',
    12: 'UNASSIGNED',
    3: 'A1',
    13: 'A1',
    4: 'UNASSIGNED',
    14: 'UNASSIGNED',
    5: 'UNASSIGNED',
    15: 'UNASSIGNED',
    20: 'A1',
  })
  expect(await photos()).toEqual({ 2: 'UNASSIGNED', 3: 'A1', 4: 'UNASSIGNED', 5: 'UNASSIGNED', 6: '' })
  // Tyre 1 is released by the deletion and tyre 2 by the loss of its wheel. Tyre 4 is released as
  // well, because work 4 is still without a wheel.
  expect(await stock()).toEqual({ 1: null, 2: null, 3: 'A1', 4: null })
  // Later each has its own again.
  await save({ 2: 'B1', 4: 'B2', 5: DELETE })
  // Photos 2 and 4 both stood at 'UNASSIGNED', yet each finds its own work again: 2 goes to B1 and
  // 4 to B2. Photo 5 goes with its deleted work.
  expect(await photos()).toEqual({ 2: 'B1', 3: 'A1', 4: 'B2', 6: '' })
})

// Each case gives the new positions of works 1 and 2, then the place where their shared photo must
// end up.
test.each([
  ['stays with the one that stays', 'B1', 'A1', 'A1'],
  ['goes with the one that keeps a wheel', DELETE, 'B1', 'B1'],
  ['waits with the one that is not deleted', DELETE, 'UNASSIGNED', 'UNASSIGNED'],
])('what two works share %s', async (_, one, other, photo) => {
  // Puts work 2 beside work 1 at A1, so that photo 1 and tyre 1 belong to both.
  await rows(`update workitems set wheelposition = 'A1' where id = 2`)
  await save({ 1: one, 2: other })
  expect(await photos()).toMatchObject({ 1: photo, 4: 'UNASSIGNED' })
  // The tyre follows the photo except when no wheel is left: the photo then waits as 'UNASSIGNED',
  // while the tyre is given back with null.
  expect(await stock()).toMatchObject({ 1: photo === 'UNASSIGNED' ? null : photo, 4: null })
})

test.each([
  ['insert', 'livestock_transactions'],
  ['update', 'cache_vehiclestock'],
  ['delete', 'workitems'],
  ['update', 'workitems'],
  ['update', 'photos'],
])('where the %s of %s fails, all is as before and can be saved again', async (event, table) => {
  const before = await everything()
  await rows(`create trigger refuse before ${event} on ${table} begin select raise(abort, 'no'); end`)
  // A swap together with a deletion makes the save reach all five of the refused writes.
  const chosen = { 1: 'B1', 2: 'A1', 3: DELETE }
  await expect(save(chosen)).rejects.toThrow()
  expect(await everything()).toEqual(before)
  await rows('drop trigger refuse')
  // The same choice must go through once the trigger is gone, so the failure may leave nothing
  // that blocks a second try.
  await save(chosen)
  expect(await photos()).toMatchObject({ 1: 'B1', 2: 'A1' })
})
