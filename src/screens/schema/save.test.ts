/*
 * Runs edits, saves and work checks of a vehicle's axles against real tables and compares the rows
 * afterwards. Job 7 is the current one, job 8 shares its vehicle T1, and vehicle 9 shows whether
 * anything spills over. A test opens a layout, edits the list and then saves. The layout given to
 * `open` is what the save compares with, so it may differ from the config stored in the tables.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { session } from '@/device/stores'
import { axlesOf } from '@/vehicles/axleConfig'
import { currentVehicle, setCurrentVehicle } from '@/vehicles/current'
import { CalculateWheelPositions } from '@/vehicles/wheelPositions'
import { CheckForWorkitems, CheckJobsForVehicle, EditedAxles } from './axles'
import { saveAxles } from './save'

/** The fitter has opened the editor of the job's vehicle. */
async function open(osvaxleconfig: string) {
  const axles = axlesOf(osvaxleconfig)
  const vehicle = {
    vehicleId: 'T1',
    vrm: 'AB1',
    make: null,
    fleetId: 4,
    fleetNumber: null,
    axles,
    wheelPositions: await CalculateWheelPositions(axles),
  }
  // `saveAxles` takes the vehicle's id from the current job and not from its arguments, so this
  // has to come before a save.
  setCurrentVehicle(vehicle)
  const edited = new EditedAxles()
  // Ids are given from 0 in the order of the axles, so at first each id equals its place.
  // `saveAxles` relies on that: an axle keeps its letter only while the two are equal.
  for (const { axleType, numWheels } of axles) edited.AddNewAxle(axleType, numWheels)
  // The list is read when `save` is called, so edits made after opening count, while `vehicle`
  // remains the layout from before them.
  return { edited, save: () => saveAxles(edited.list, vehicle) }
}

beforeEach(async () => {
  session.set('currentjobid', '7')
  await rows(`insert into cache_vehicledata (id, osvaxleconfig) values ('T1', '2S;4D;'), ('9', '2S;')`)
  await rows(
    `insert into cache_vehicleaxledata (vehicleid, axleOrder, axleType, numWheels) values ('T1', 0, 'axle_steer', 2), ('9', 0, 'axle_steer', 2)`,
  )
  await rows(`insert into jobs (id, vehicleid, osvaxleconfig) values ('7', 'T1', null), ('8', 'T1', null)`)
  // Item 3 is a child of item 2 and shares its wheel. Item 4 is at the same wheel B4, but in job
  // 8, so it must stay untouched when job 7 is saved.
  await rows(`insert into workitems (id, jobid, parentworkitemid, wheelposition) values
    (1, '7', null, 'B2'), (2, '7', null, 'B4'), (3, '7', 2, 'B4'), (4, '8', null, 'B4')`)
})

const tables = [
  'jobs',
  'workitems',
  'cache_vehicledata',
  'cache_vehicleaxledata',
  'queue_axleconfigs',
  'queue_axles',
  'uploadqueue',
]
/**
 * The vehicle held in memory is included, because it is replaced only after the commit and a
 * failed save must leave it alone too.
 */
const everything = async () => [
  currentVehicle(),
  ...(await Promise.all(tables.map(table => rows(`select * from ${table}`)))),
]

test("new axles are the vehicle's and the job's, wait for the server, and leave work without its wheel", async () => {
  const { edited, save } = await open('2S;4D;')
  // The second axle goes from four wheels to two but keeps its place and so its letter B. Of the
  // work on it, B2 still exists and stays, while B4 has gone.
  edited.UpdateAxle(1, 'axle_trailer', 2)
  expect(await save()).toBe(true)
  expect(await rows('select id, osvaxleconfig from cache_vehicledata')).toEqual([
    ['T1', '2S;2T;'],
    ['9', '2S;'],
  ])
  // The rows of T1 are deleted and inserted anew, which gives them higher ids than the row of
  // vehicle 9 and puts them after it.
  expect(await rows('select vehicleid, axleOrder, axleType, numWheels from cache_vehicleaxledata order by id')).toEqual(
    [
      ['9', 0, 'axle_steer', 2],
      ['T1', 0, 'axle_steer', 2],
      ['T1', 1, 'axle_trailer', 2],
    ],
  )
  expect(await rows('select id, osvaxleconfig, axleconfigchanged from jobs')).toEqual([
    ['7', '2S;2T;', 'true'],
    ['8', null, null],
  ])
  // The wheel that was lost is kept in `lostposition`, for the child item as well.
  expect(await rows('select id, wheelposition, lostposition from workitems')).toEqual([
    [1, 'B2', null],
    [2, 'UNASSIGNED', 'B4'],
    [3, 'UNASSIGNED', 'B4'],
    [4, 'B4', null],
  ])
  expect(currentVehicle()).toMatchObject({
    vrm: 'AB1',
    axles: [
      { axleOrder: 0, axleType: 'axle_steer' },
      { axleOrder: 1, numWheels: 2 },
    ],
    wheelPositions: ['A1', 'B1', 'B2', 'A2'],
  })
  // The joins repeat the single queue entry for each of its axles, so two rows here are one upload
  // with two axles.
  expect(
    await rows(`select q.type, q.jobid, q.vehicleid, c.vehicleid as changed, c.modifieddate > 0 as dated, axleorder, axletype, numwheels
    from uploadqueue q join queue_axleconfigs c on c.id = q.itemid join queue_axles a on a.axleconfigqueueid = c.id order by a.id`),
  ).toEqual([
    ['axleconfig', '', 'T1', 'T1', 1, 0, 'axle_steer', 2],
    ['axleconfig', '', 'T1', 'T1', 1, 1, 'axle_trailer', 2],
  ])
})

// The two booleans are whether an upload is queued and what `saveAxles` returns. They differ for
// the vehicle without axles: its change is stored, but with no wheels before there is nothing to
// reassign, although the job has work.
test.each([
  [
    'the axles are as they were',
    '2S;4D;',
    (edited: EditedAxles) => {
      // Four wheels become two and then four again. Only the final layout is compared, so this
      // counts as no change.
      edited.UpdateAxle(1, 'axle_drive', 2)
      edited.UpdateAxle(1, 'axle_drive', 4)
    },
    false,
    false,
  ],
  ['only a type is another', '2S;4D;', edited => edited.UpdateAxle(0, 'axle_steer_lift', 2), true, true],
  ['the vehicle had no axles', 'NULL', edited => edited.AddNewAxle('axle_steer', 2), true, false],
  ['an axle has no type', '2;4D;', edited => edited.AddNewAxle('axle_spare', 1), true, true],
] as [string, string, (edited: EditedAxles) => void, boolean, boolean][])(
  '%s',
  async (_, config, edit, isQueued, toReassign) => {
    const { edited, save } = await open(config)
    edit(edited)
    expect(await save()).toBe(toReassign)
    expect(await rows('select count(*) from uploadqueue')).toEqual([[Number(isQueued)]])
    expect(await rows(`select count(*) from workitems where wheelposition = 'UNASSIGNED'`)).toEqual([[0]])
  },
)

test.each([
  ['gone', []],
  ['gone and another added', ['axle_spare']],
] as const)('work whose axle has another letter, as one in front of it is %s, loses its wheel', async (_, added) => {
  // Without the second axle, the ids 0, 2 and 3 stand at places 0, 1 and 2, so only letter A is
  // kept. The last axle now supplies a C2, but it is not the axle that the work was on, so the
  // work must not stay there.
  await rows(`update workitems set wheelposition = 'C2' where id = 1`)
  await rows(`insert into workitems (id, jobid, wheelposition) values (9, '7', 'A2')`)
  await rows(`delete from workitems where id in (2, 3)`)
  const { edited, save } = await open('2S;4D;2D;2T;')
  edited.remove(1)
  for (const axleType of added) edited.AddNewAxle(axleType, 4)
  expect(await save()).toBe(true)
  expect(await rows(`select id, wheelposition, lostposition from workitems where jobid = '7'`)).toEqual([
    [1, 'UNASSIGNED', 'C2'],
    [9, 'A2', null],
  ])
})

test('a job without work has nothing to reassign', async () => {
  await rows('delete from workitems')
  const { edited, save } = await open('2S;4D;')
  edited.remove(1)
  // The axle change itself is saved. The result is false only because the count of work items is
  // 0.
  expect(await save()).toBe(false)
})

test.each([
  ['insert', 'queue_axles'],
  ['insert', 'uploadqueue'],
  ['delete', 'cache_vehicleaxledata'],
  ['insert', 'cache_vehicleaxledata'],
  ['update', 'cache_vehicledata'],
  ['update', 'jobs'],
  ['update', 'workitems'],
])('where the %s of %s fails, all is as before and can be saved again', async (event, table) => {
  const { edited, save } = await open('2S;4D;')
  // Going from four wheels to two takes B4 away, so the save also reaches the update of
  // `workitems`, and each trigger in the table gets its turn.
  edited.UpdateAxle(1, 'axle_drive', 2)
  const before = await everything()
  await rows(`create trigger refuse before ${event} on ${table} begin select raise(abort, 'no'); end`)
  await expect(save()).rejects.toThrow('Failed')
  // All writes share one transaction, so a failure at the last of them undoes the first as well.
  expect(await everything()).toEqual(before)
  await rows('drop trigger refuse')
  expect(await save()).toBe(true)
})

test('an axle is checked for work by the letter that it had, in all jobs of the vehicle', async () => {
  // Job 6 gets its vehicle as a number. The check casts the column to text, so '9' finds it at the
  // end of the test.
  await rows(`insert into jobs (id, vehicleid, status) values ('5', 'T1', 12), ('6', 9, null)`)
  await rows(
    `insert into workitems (jobid, wheelposition) values ('5', 'C1'), ('5', 'C2'), ('7', 'C2'), ('6', 'A1'), ('7', 'UNASSIGNED')`,
  )
  const { edited } = await open('2S;4D;2D;')
  const jobsOn = async (axleId: number) => CheckForWorkitems(await CheckJobsForVehicle(), axleId)
  edited.remove(1)
  // The id has already gone, so this second removal does nothing and must not take the axle that
  // moved up into its place.
  edited.remove(1)
  edited.AddNewAxle('axle_spare', 1)
  expect(edited.list.map(({ id }) => id)).toEqual([0, 2, 3])
  // Axle 2 is now second in the list but is still looked up as C. The added axle, 3, has no work.
  // Counting on from A at 0, 20 is U, the first letter of UNASSIGNED, which must not pass for a
  // wheel.
  expect([await jobsOn(0), await jobsOn(1), await jobsOn(2), await jobsOn(3), await jobsOn(20)]).toEqual([
    [],
    ['7', '8'],
    ['5', '7'],
    [],
    [],
  ])
  setCurrentVehicle({ ...currentVehicle()!, vehicleId: '9' })
  expect(await jobsOn(0)).toEqual(['6'])
})
