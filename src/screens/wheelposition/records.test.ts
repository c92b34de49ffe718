/*
 * Runs the wheel screen against the test database from opening to saving: a test stores work,
 * opens the wheel, changes the form, saves it and then looks at the tables or at the job as it is
 * queued for upload. `visit` ties these steps together, since the save needs both the form and the
 * `stored` state that opening gave. The current job id lives in the session and is read when
 * `wheel` is called, so it has to be set before a visit. A save that resolves to null went
 * through, while 'mandatory' means that the form still lacks an answer.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { setCompany, setVehicle } from '~test/fitter'
import { session } from '@/device/stores'
import { transaction } from '@/database/connection'
import { UpdateJobWithNewJobId_All } from '@/jobs/ids'
import { storeJob } from '@/jobs/saveLocally'
import type { ServerJobRecord, ServerWorkItemRecord } from '@/server/jobs'
import { ReadJobDetailsFromQueue } from '@/upload/payloadReading'
import { AddJobToUploadQueue } from '@/upload/snapshots'
import { set, setSupplied, typeText } from './changes'
import { openWheel } from './open'
import { takeTypedPhoto } from './photos'
import { DeleteExistingDetails, SaveWheelPositionDetails } from './save'

beforeEach(async () => {
  await rows(`insert into cache_workitemtypes (id, description, classificationid) values
    (1, 'Fit', 1), (2, 'Removal', 1), (26, 'Repair', 1), (6, 'Balance', 3), (9, 'Turn', 3), (12, 'Retorque', 3), (17, 'Valve', 2), (23, 'Wheel', 2)`)
  await rows(`insert into cache_tyreremovalreasons (id, description) values (3, 'Worn'), (7, 'Cut'), (14, 'Other')`)
  await rows(`insert into cache_tyrebranddata (id, name) values (1, 'Nordal')`)
  await rows(`insert into cache_tyresizedata (id, size) values (1, '315/80R22.5')`)
  await rows(`insert into cache_tyrepatterndata (id, pattern_combined) values (6, 'Haul')`)
  // This product agrees with the tyre of the ordered work in brand, size, pattern and ratings, and
  // its id 9 is the `OtcReference` there.
  await rows(
    `insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values (9, 1, 1, 6, '154', 'M', 'false', 'false')`,
  )
  session.set('currentjobid', '7')
  session.set('job_current_type', '1')
  setVehicle({ vehicleId: '1', fleetId: 1, wheelPositions: ['A1', 'B1', 'B2', 'A2'] })
  setCompany({ AdditionalPhotosEnabled: true })
})

/**
 * The job id is fixed at the moment of the call. A wheel that is kept while the job gets another
 * id still carries the earlier one.
 */
const wheel = (position = 'A1') => ({ jobId: session.get('currentjobid')!, position, label: 'Wheel Position' })

/**
 * The callbacks stand in for the screen: messages go nowhere, and returning stock is always agreed
 * to. `save` can be called repeatedly on the same form, which the tests of a refused or failed
 * save rely on.
 */
async function visit(position?: string) {
  const { form, stored } = await openWheel(wheel(position), { tellFitter() {}, mayReturnStock: async () => true })
  return { form, stored, save: () => SaveWheelPositionDetails(form, wheel(position), stored) }
}

/** Answers what is asked anew at each visit. */
async function visitAgain(position?: string) {
  const { form, ...rest } = await visit(position)
  await set(form, 'work', 'wheelremoved', false)
  await set(form, 'work', '30MinRetorque', false)
  return { form, ...rest }
}

const tyre = {
  TyreBrandId: 1,
  TyreSizeId: 1,
  TyrePatternId: 6,
  IsNew: true,
  IsRemould: false,
  LoadSpeedIndex: '154',
  SpeedRating: 'M',
  OtcReference: 9,
  SerialNumber: `O'1`,
  TreadDepth_Middle: 15.5,
}

/** A fit as the server orders it, with the tyre that comes off, a service and a good. */
async function ordered(reason = 'Cut') {
  // Parents are linked by the server's ids: 902, 903 and 904 all hang below 901. The apostrophes
  // in the serial number and the comments show whether text survives the way in and out.
  const items: Partial<ServerWorkItemRecord>[] = [
    {
      ...tyre,
      WorkItemId: 901,
      WorkItemTypeId: 1,
      IsParent: true,
      TyreRemovalReason: 'Worn',
      Comments: `Driver's side`,
      Pressure: -1,
      TorquedTo: 0,
    },
    {
      ...tyre,
      WorkItemId: 902,
      WorkItemTypeId: 2,
      ParentWorkItemId: 901,
      TyreRemovalReason: reason,
      CasingDestinationId: 4,
    },
    { WorkItemId: 903, WorkItemTypeId: 6, ParentWorkItemId: 901 },
    { WorkItemId: 904, WorkItemTypeId: 23, ParentWorkItemId: 901 },
  ]
  const workItemList = items.map(item => ({ JobId: 7, WheelPosition: 'A1', CompletedDate: 0, ...item }))
  await storeJob({ jobId: 7, jobTypeId: 1, workItemList } as unknown as ServerJobRecord)
}

/**
 * Queues a snapshot of the job and reads it back, so the result is what an upload would carry at
 * this moment. Each call adds a row to the queue, hence the highest id.
 */
async function sent() {
  await transaction(tx => AddJobToUploadQueue('7', false, tx))
  const [[id]] = (await rows('select max(id) from queue_jobs')) as [[number]]
  return (await ReadJobDetailsFromQueue(id, false))!.workItems
}

/**
 * The result has the work items at index 0 and the photos at index 1. The fixed order by id lets
 * two snapshots be compared directly.
 */
const everything = () => Promise.all(['workitems', 'photos'].map(table => rows(`select * from ${table} order by id`)))
const primary = () => rows('select workitemtypeid, wheelposition from workitems where parentworkitemid is null')

test('ordered work that is saved unchanged goes back as it came, and is done', async () => {
  await ordered()
  const before = await sent()
  expect(await (await visitAgain()).save()).toBeNull()
  // Completion reaches all four items, the service and the good included. The obsolete flag and
  // the DOT code change just for types 1 and 2, the two items that describe a tyre.
  expect(await sent()).toEqual(
    before.map(item => ({
      ...item,
      CompletedDate: 1,
      ...(Number(item.WorkItemTypeId) < 3 && { IsObsolete: false, DotCode: null }),
    })),
  )
})

test('a removal reason that the device does not know goes back as it came, until another is chosen', async () => {
  await ordered(`Driver's wish`)
  const reasons = async () => (await sent()).map(item => item.TyreRemovalReason)
  // The list follows the items as ordered: fit, removed tyre, service and good. The last two have
  // no reason and send an empty text.
  expect(await reasons()).toEqual(['Worn', `Driver's wish`, '', ''])
  const { form, save } = await visitAgain()
  // The unknown reason has no id on this device, so the form shows none and the save is refused
  // until one is chosen.
  expect(await save()).toBe('mandatory')
  await set(form, 'removed', 'tyreremovalreason', [7])
  expect(await save()).toBeNull()
  expect(await reasons()).toEqual(['Worn', 'Cut', '', ''])
  // The kept text has to go once reason 7 is chosen, as the item would otherwise hold two reasons
  // that disagree.
  expect(await rows('select unknownremovalreason from workitems where workitemtypeid = 2')).toEqual([[null]])
})

test('a casing destination or reasons that the server does not have are asked for', async () => {
  await ordered()
  // The list should hold ids, but here it holds names. `readReasons` drops both as they are no
  // numbers, and does not fall back on the 14, so the field comes out empty.
  await rows(
    `update workitems set casingdestinationid = -1, tyreremovalreason = 14, additionaltyreremovalreasons = 'Worn^Cut' where workitemtypeid = 2`,
  )
  const { form, save } = await visitAgain()
  expect(await save()).toBe('mandatory')
  expect([form.removed.states.casingdestination.isMissing, form.removed.states.tyreremovalreason.isMissing]).toEqual([
    true,
    true,
  ])
})

// Each row names a statement that is made to fail. The optional third entry narrows it to one kind
// of row, such as the service of type 6, so that the failure can come after other writes of the
// same save.
test.each([
  ['insert', 'photos'],
  ['update', 'photos'],
  ['insert', 'workitems'],
  ['delete', 'workitems'],
  ['update', 'workitems'],
  ['update of completeddate', 'workitems', 'new.workitemtypeid = 6'],
  ['update of tyreremovalreason', 'workitems', 'new.workitemtypeid = 2'],
  ['update of wheelposition', 'workitems', `new.wheelposition = 'B2'`],
])(
  'where the %s of %s fails, stored work is as before, and the next save changes all of it',
  async (event, table, when = 'true') => {
    await ordered()
    const { form, save } = await visitAgain()
    await takeTypedPhoto(wheel(), form.typedPhotos, 'Torque', 'data:1', 'Camera', '')
    // Taking out 23, adding 17 and moving to B2 give the save something to delete, insert and
    // update, so the triggers on work items have a statement to stop.
    await setSupplied(form, 'goods', 23, false)
    await setSupplied(form, 'goods', 17, true)
    await set(form, 'work', 'changewheelposition', true)
    await set(form, 'work', 'wheelpositionoverride', 'B2')
    // The torque photo was already stored when it was taken. Without this unsaved one, the save
    // would have no photo to insert.
    if (event === 'insert') form.plainPhotos.Camera = { id: null, image: 'data:2', isStored: false }
    const before = await everything()
    await rows(`create trigger refuse before ${event} on ${table} when ${when} begin select raise(abort, 'no'); end`)
    await expect(save()).rejects.toThrow()
    // Comparing whole rows shows that nothing of the failed save stayed behind in the work items,
    // not even writes made before the trigger struck.
    expect((await everything())[0]).toEqual(before[0])
    await rows('drop trigger refuse')
    // The same form is saved again without reopening, so the failed attempt must not have marked
    // anything in it as stored.
    expect(await save()).toBeNull()
    expect(
      await rows(`select workitemtypeid from workitems where wheelposition = 'B2' and completeddate = 1 order by id`),
    ).toEqual([[1], [2], [6], [17]])
    expect(await rows(`select count(*) from photos where position <> 'B2'`)).toEqual([[0]])
  },
)

test('a job that gets its id while the form is open has the work once, with its photos', async () => {
  // This replaces the id from the setup and must come before `wheel` and `visitAgain`, which both
  // read the session.
  session.set('currentjobid', '5_12_x')
  await rows(`insert into jobs (id) values ('5_12_x')`)
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid, tyrebrandid, serialnumber, treaddepthmiddle, notyreremoved, isnew, otc_ref)
    values ('5_12_x', 'A1', 1, 1, '1', 3, 'true', 'true', '9')`)
  const held = wheel()
  const { form, stored } = await visitAgain()
  await UpdateJobWithNewJobId_All('7', '5_12_x')
  // `held` still names '5_12_x', although the rows have moved to job 7. The photo has to end up
  // under the new id all the same.
  await takeTypedPhoto(held, form.typedPhotos, 'Torque', 'data:1', 'Camera', '')
  form.plainPhotos.Camera = { id: null, image: 'data:2', isStored: false }
  await setSupplied(form, 'goods', 17, true)
  expect(await SaveWheelPositionDetails(form, held, stored)).toBeNull()
  // A save that trusted the earlier id would miss the stored fit and leave a second one, so
  // exactly one row of type 1 is expected, plus the new good.
  expect(await rows('select jobid, workitemtypeid from workitems')).toEqual([
    ['7', 1],
    ['7', 17],
  ])
  expect(await rows('select jobid from photos')).toEqual([['7'], ['7']])
})

// In the second case the other work no longer stands at A1 and is tied to it by `lostposition`
// alone. That must be enough to keep the photos.
test.each([
  ['shares the wheel', 'A1', null],
  ['has lost it', 'UNASSIGNED', 'A1'],
])('photos stay for other work that %s, and go with the last', async (_, position, lost) => {
  await ordered()
  await rows(
    `insert into workitems (id, jobid, wheelposition, lostposition, workitemtypeid) values (50, '7', ?, ?, 26)`,
    position,
    lost,
  )
  await rows(`insert into photos (jobid, position, type) values ('7', 'A1', 'Torque')`)
  const { stored } = await visit()
  await DeleteExistingDetails(stored.id!, wheel(), {})
  expect([await primary(), await rows('select position from photos')]).toEqual([[[26, position]], [['A1']]])
  // Item 50 now stands at A1 in both cases. It is the last work there, so deleting it must empty
  // both tables.
  await rows('update workitems set lostposition = null, wheelposition = ?', 'A1')
  await DeleteExistingDetails(50, wheel(), {})
  expect(await everything()).toEqual([[], []])
})

test('a tyre that came off with work at another wheel is found again when it has become a fit', async () => {
  await ordered()
  // The removed tyre now stands at B1 while its parent stays at A1, so opening B1 finds a removal
  // without work of its own.
  await rows(`update workitems set wheelposition = 'B1' where workitemtypeid = 2`)
  const { form, save } = await visit('B1')
  await set(form, 'work', 'worktype', 26)
  await set(form, 'work', 'wheelremoved', false)
  await set(form, 'work', '30MinRetorque', false)
  expect(await save()).toBeNull()
  expect(await primary()).toEqual([
    [1, 'A1'],
    [26, 'B1'],
  ])
  // Loading accepts items without a parent and removals. Had the link to the fit at A1 stayed,
  // this item of type 26 would be neither, and the wheel would open empty.
  expect((await visit('B1')).form.work.values.worktype).toBe(26)
})

test('a third party has no barcode for the casings of agriculture', async () => {
  await ordered()
  await rows(`update workitems set ThirdPartyCasingBarcode = '77'`)
  await rows(`insert into cache_vehicletypes (vehicleTypeId, vehicleTypeName) values (3, 'Tractor')`)
  const barcodes = () => rows('select ThirdPartyCasingBarcode from workitems where workitemtypeid = 2')
  await (await visitAgain()).save()
  expect(await barcodes()).toEqual([['77']])
  // The vehicle type and the company setting are both put in place before the second visit, and
  // the barcode that the first save kept is then cleared.
  session.set('currentVehicleType', JSON.stringify({ vehicleTypeId: 3, vehicleTypeName: 'Tractor' }))
  setCompany({ EnableVehicleTypes: true })
  expect(await (await visitAgain()).save()).toBeNull()
  expect(await barcodes()).toEqual([[null]])
})

test('what the fitter empties of a tyre is gone with the save', async () => {
  await ordered()
  const fit = await visitAgain()
  await set(fit.form, 'removed', 'pattern', null)
  expect([
    await fit.save(),
    await rows('select tyrebrandid, tyrepatternid from workitems where workitemtypeid < 3'),
  ]).toEqual([
    null,
    [
      [1, 6],
      [1, null],
    ],
  ])

  await rows(
    `insert into workitems (jobid, wheelposition, workitemtypeid, treaddepthmiddle, tyrebrandid, tyresizeid, tyrepatternid) values ('7', 'B1', 27, 7, 1, 1, 6)`,
  )
  const inspection = await visit('B1')
  // Emptying the size takes the pattern with it, while the brand stays: 1, 1, 6 becomes 1, null,
  // null.
  await set(inspection.form, 'work', 'size', null)
  expect([
    await inspection.save(),
    await rows('select tyrebrandid, tyresizeid, tyrepatternid from workitems where workitemtypeid = 27'),
  ]).toEqual([null, [[1, null, null]]])
})

test('a tyre of no product stays obsolete, beside another one too', async () => {
  await rows(`insert into cache_tyrebranddata (id, name) values (2, 'Orn')`)
  // Reference 77 has no product, so the obsolete state can come from the item alone. The tyre at
  // A2 has none recorded, and that must not carry over to A1.
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid, treaddepthmiddle, tyrebrandid, tyresizeid, isnew, isObsolete, otc_ref) values
    ('7', 'A1', 27, 7, 1, 1, 'true', 'true', '77'), ('7', 'A2', 1, null, 2, 1, 'true', null, null)`)
  expect([
    await (await visit()).save(),
    await rows('select isObsolete, otc_ref from workitems where workitemtypeid = 27'),
  ]).toEqual([null, [['true', 'null']]])
})

test('a tyre that the catalogue lacks stays with its work until another is chosen', async () => {
  const tyre = async () =>
    (await rows(`select tyrebrandid, tyresizeid, tyrepatternid from workitems where wheelposition = 'A1'`))[0]
  await rows(
    `insert into workitems (jobid, wheelposition, workitemtypeid, tyrebrandid, tyresizeid, tyrepatternid) values ('7', 'A1', 27, 88, 1, 99), ('7', 'A2', 1, 1, 1, 6)`,
  )
  const { form, save } = await visit()
  // Brand 88 is in the row but not in the catalogue, so the form can't show it. An empty field
  // here does not mean that the fitter emptied it, and the save must leave the column alone.
  expect(form.work.values.brand).toBeNull()
  typeText(form, 'work', 'treaddepthmiddle', '7')
  expect([await save(), await tyre()]).toEqual([null, [88, 1, 99]])
  await set(form, 'work', 'brand', { value: 1, text: 'Nordal' })
  // Choosing a brand replaces 88 and drops pattern 99, which belonged to the earlier tyre, while
  // size 1 stays.
  expect([await save(), await tyre()]).toEqual([null, [1, 1, null]])
})
