/*
 * Checks the tyre report from opening to saving against a database that the tests fill and read
 * with plain SQL. Before each test the job is set up with two wheels: A1, which has work and a
 * tyre, and C1, which has neither. A test changes stored rows, settings or the job type first and
 * calls `openReport` after that, as the report carries the rules that the checks use. It then
 * edits the rows of the report, and compares what `findRefusal`, `SaveDetails` or the functions of
 * the tyre dialog make of them.
 */
import { beforeEach, expect, test } from 'vitest'
import { rows } from '~test/database'
import { setCompany, setVehicle } from '~test/fitter'
import { workedJob } from '~test/workedJob'
import { session } from '@/device/stores'
import { loadInspectionPhotos } from '@/jobs/inspectionPhotos'
import { setCurrentVehicleType } from '@/vehicles/type'
import { stateOf, type Field } from './fields'
import { openReport, findRefusal, SaveDetails, type TyreReportRow } from './report'
import { chosenTyre, openTyre, tyreRules, unknownFirst } from './tyre'

const jobId = '845001'
const truck = { vehicleTypeId: 1, vehicleTypeName: 'Truck' }

beforeEach(async () => {
  session.set('currentjobid', jobId)
  session.set('job_current_type', '2')
  // The order of the wheels matters: the tests take `rows[0]` as A1 and `rows[1]` as C1.
  setVehicle({ vrm: 'AB12 CDE', wheelPositions: ['A1', 'C1'] })
  await workedJob()
  await rows(`insert into cache_tyrebranddata (id, name) values (21, 'Nordal'), (31, 'Örn')`)
  await rows(`insert into cache_tyresizedata (id, size) values (22, '315/80R22.5')`)
  // Pattern 0 is a real entry, so a chosen 0 has to be stored as 0 and not as null.
  await rows(
    `insert into cache_tyrepatterndata (id, pattern_combined, brandid) values (0, 'PLAIN', 0), (23, 'Trek', 21)`,
  )
  await rows(`insert into cache_tyreconditions (id, conditionText) values (2, 'Good')`)
})

/** Of the job's vehicle type. */
async function rule(settings: Partial<Record<string, number>>) {
  // Puts rules in force for the truck. Each key is a column name of the table and each value a
  // state: 0 needed, 1 optional, 2 hidden. Keys and values go into the SQL as they are, so the
  // word 'null' ends up as an SQL null. Call it before `openReport`.
  setCompany({ EnableVehicleTypes: true })
  setCurrentVehicleType(truck)
  await rows(
    `insert or replace into cache_vehicletypes (vehicleTypeId ${Object.keys(settings)
      .map(key => `, ${key}`)
      .join('')}) values (1 ${Object.values(settings)
      .map(value => `, ${value}`)
      .join('')})`,
  )
}

/**
 * Gives the values of the wheel's first parent work item, in the order of `columns`, or undefined
 * if the wheel has none.
 */
const item = async (columns: string, wheel = 'A1') =>
  (
    await rows(
      `select ${columns} from workitems where jobid = ? and wheelposition = ? and parentworkitemid is null order by id`,
      jobId,
      wheel,
    )
  )[0]

/**
 * A condition is the one thing a report needs without rules, and 2 is the condition stored above.
 */
const good: Partial<TyreReportRow> = { tyreCondition: 2 }

/**
 * Saves a freshly opened report. All rows get the condition, but `changed` reaches only A1 and is
 * applied last, so a test can take the condition away again with null.
 */
async function save(changed: Partial<TyreReportRow> = {}) {
  const report = await openReport()
  for (const row of report.rows) Object.assign(row, good)
  Object.assign(report.rows[0]!, changed)
  await SaveDetails(report)
}

test('a wheel keeps its work and its tyre under the report; one without gets an inspection', async () => {
  const report = await openReport()
  expect(report.rows[0]).toMatchObject({
    treadDepthOuter: '14.5',
    treadDepthMiddle: '14',
    pressure: '120',
    pressureAfter: '125',
    isRegrooved: true,
    TyreServiceable: true,
    tyreCondition: 2,
    comments: `it's new`,
    brandId: 21,
    loadIndex: '152',
    isNew: 'true',
    isRemould: 'false',
    plyRating: '16',
    dotCode: '2319',
  })
  // Emptied texts have to arrive as null, and the typed '12.3' as a number.
  Object.assign(report.rows[0]!, { treadDepthOuter: '12.3', pressureAfter: '', comments: '', TyreServiceable: false })
  Object.assign(report.rows[1]!, { dotCode: '0318', patternId: 0, loadIndex: 'UNKNOWN', comments: `the "kerb"` })
  await SaveDetails(report)
  const columns = `workitemtypeid, treaddepthouter, PressureAfter, comments, TyreServiceable, tyrepatternid, LoadSpeedIndex, dotCode, completeddate, otc_ref, isparent,
    tabletinitiated`
  expect(await item(columns)).toEqual([
    1,
    12.3,
    null,
    null,
    'false',
    23,
    '152',
    '2319',
    1_790_000_300_000,
    55,
    'true',
    'false',
  ])
  // C1 had no work, so the save adds an item of type 27 that counts as made on the device. The
  // quotes in the comment are stored encoded.
  expect(await item(columns, 'C1')).toEqual([
    27,
    null,
    null,
    'the %22kerb%22',
    null,
    0,
    'UNKNOWN',
    '0318',
    1,
    null,
    'true',
    'true',
  ])

  // Saving an unchanged report must change nothing: C1 gets no second item, and its encoded
  // comment is not encoded again.
  const stored = await rows('select * from workitems order by id')
  await SaveDetails(await openReport())
  expect(await rows('select * from workitems order by id')).toEqual(stored)
})

test.each([
  [3, 1],
  [27, 1],
  [1, ''],
  [null, ''],
])('of work of type %s that is open the save makes the date %s', async (type, date) => {
  // An empty date makes the work open. Only types 3 and 27 get a date from the save.
  await rows(`update workitems set workitemtypeid = ?, completeddate = '' where id = 6`, type)
  await save()
  expect(await item('workitemtypeid, completeddate')).toEqual([type, date])
})

// Ply rating and DOT code don't decide which product a tyre is, so product 55 stays. Size, speed
// rating and new or remould do. The product is then cleared with the text 'null', not with an SQL
// null.
test.each<[string, unknown, Partial<TyreReportRow>]>([
  ['the same tyre', 55, { plyRating: '18', dotCode: '0125' }],
  ['another size', 'null', { sizeId: 1 }],
  ['another speed rating', 'null', { speedRating: 'L' }],
  ['a remould', 'null', { isNew: 'false', isRemould: 'true' }],
])('with %s the product at the wheel is %s', async (_, product, changed) => {
  await save(changed)
  expect(await item('otc_ref, isObsolete')).toEqual([product, product === 55 ? 'false' : 'null'])
})

test('what a type of vehicle does not show is left alone, in an audit too', async () => {
  await rule({ Regrooved: 2, TreadDepthOuter: 2, TyreCondition: 2, TyreServiceable: 2, Size: 2 })
  session.set('job_current_type', '5')
  await rows(`update workitems set hasbeenregrooved = null where id = 6`)
  // The outer depth and the two nulls belong to hidden columns and must not reach the database.
  // The inner depth is shown, so its 2 is stored.
  await save({ treadDepthOuter: '1', treadDepthInner: '2', TyreServiceable: null, tyreCondition: null })
  expect(
    await item('hasbeenregrooved, treaddepthouter, treaddepthinner, TyreServiceable, TyreCondition, tyresizeid'),
  ).toEqual([null, 14.5, 2, 'true', 2, 22])
})

test('a save that fails leaves work and photos as they were', async () => {
  const report = await openReport()
  report.photos.push({ id: null, position: 'A1', image: 'data:A1', imageSource: 'Gallery' })
  const before = await rows('select * from workitems')
  // The trigger lets updates through. The save therefore fails on C1, which needs a new work item.
  await rows(`create trigger refuse before insert on workitems begin select raise(abort, 'no'); end`)
  await expect(SaveDetails(report)).rejects.toThrow('Failed to create quick inspect work item')
  expect([await rows('select * from workitems'), await loadInspectionPhotos(jobId)]).toEqual([before, []])
  await rows('drop trigger refuse')
  // The same report is saved again, so the failed attempt must not have marked its photo as
  // stored.
  await SaveDetails(report)
  expect(await rows(`select comment, imageSource from photos where type = 'QuickInspectImage'`)).toEqual([
    ['Image - Tyre Report A1', 'Gallery'],
  ])
})

test('what is missing is asked for in one order, and nothing that is not shown', async () => {
  await rule({ TreadDepthInner: 0, TreadDepthMiddle: 1, TyreServiceable: 0, Brand: 0, plyRating: 2, NewOrRemould: 0 })
  setCompany({ EnableVehicleTypes: true, AdditionalPhotosEnabled: true, AdditionalPhotosMandatory: true })
  const report = await openReport()
  const [, second] = report.rows
  const photo = (position: string) => report.photos.push({ id: null, position, image: 'data:', imageSource: 'Camera' })
  photo('A1')
  // The steps add up on C1, as each is assigned over the one before. A depth of '0' counts as
  // entered, and so does false for serviceable, while brand 0 counts as missing. The photo of C1
  // is added just before step 4, which lets the check get past 'photos' to 'identity'.
  const steps: [Partial<TyreReportRow>, string | undefined][] = [
    [{}, 'fields'],
    [{ treadDepthInner: '0' }, 'fields'],
    [{ tyreCondition: 2 }, 'serviceable'],
    [{ TyreServiceable: false }, 'photos'],
    [{ brandId: 0, isRemould: 'true' }, 'identity'],
    [{ brandId: 21 }, undefined],
  ]
  for (const [place, [entered, check]] of steps.entries()) {
    Object.assign(second!, entered)
    if (place === 4) photo('C1')
    expect(findRefusal(report)).toEqual(check ? { check, wheel: 'C1' } : null)
  }
})

test('without rules only a condition is asked for, as far as there are any', async () => {
  expect(findRefusal(await openReport())).toEqual({ check: 'fields', wheel: 'C1' })
  // With no conditions to choose from, none can be asked for. The save that follows still keeps
  // the 2 stored at A1.
  await rows('delete from cache_tyreconditions')
  expect(findRefusal(await openReport())).toBeNull()
  await SaveDetails(await openReport())
  expect(await item('TyreCondition')).toEqual([2])
})

// Example: ply rating in state 0 is marked outside an audit. In an audit the mark comes from the
// built form, which has none, but the need still follows the vehicle type, which gives 'shown
// needed'. State 3 is no known state and works like null.
test.each<[Field, number | null, boolean, string]>([
  ['treadDepthInner', null, false, 'shown marked'],
  ['treadDepthInner', 0, false, 'shown marked needed'],
  ['treadDepthInner', 1, false, 'shown'],
  ['treadDepthInner', 2, false, ''],
  ['treadDepthInner', 0, true, 'shown marked'],
  ['treadDepthInner', 2, true, 'marked'],
  ['tyreCondition', null, false, 'shown marked needed'],
  ['tyreCondition', 1, false, 'shown'],
  ['tyreCondition', 1, true, 'shown marked needed'],
  ['tyreCondition', 2, true, 'marked'],
  ['TyreServiceable', 0, true, 'shown marked needed'],
  ['isRegrooved', 0, false, 'shown needed'],
  ['brand', 2, false, 'shown marked'],
  ['brand', 0, false, 'shown marked needed'],
  ['size', 2, false, ''],
  ['size', 2, true, 'shown marked'],
  ['size', 3, false, 'shown marked'],
  ['plyrating', null, false, 'shown'],
  ['plyrating', 0, false, 'shown marked needed'],
  ['plyrating', 0, true, 'shown needed'],
])('%s in state %s (in an audit: %s) is %s', async (field, state, isAudit, held) => {
  // All seven settings get the same state, so each case can name any of these fields. The cast is
  // there because `rule` takes only numbers.
  await rule(
    Object.fromEntries(
      ['TreadDepthInner', 'TyreCondition', 'TyreServiceable', 'Regrooved', 'Brand', 'Size', 'plyRating'].map(
        setting => [setting, state ?? 'null'],
      ),
    ) as never,
  )
  const { rules } = await openReport()
  const { isShown, isMarked, isNeeded } = stateOf(field, { ...rules, isAudit })
  expect([isShown && 'shown', isMarked && 'marked', isNeeded && 'needed'].filter(Boolean).join(' ')).toBe(held)
})

test('a tyre is shown as it is stored, and stays so up to the first other choice', async () => {
  // The catalogue has this tyre only as a remould with a blank load index, while the wheel's row
  // says new. The dialog therefore shows NONE and 2, and `isDecided` is true.
  await rows(
    `insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values (1, 21, 22, 23, '', 'M', 'true', 'false')`,
  )
  await rows(`update workitems set LoadSpeedIndex = '' where id = 6`)
  const {
    rows: [row, empty],
    rules,
  } = await openReport()
  const tyre = await openTyre(row!, tyreRules(rules))
  expect(tyre.values).toMatchObject({
    brand: { text: 'Nordal' },
    size: { text: '315/80R22.5' },
    pattern: { text: 'Trek' },
    loadindex: { text: 'NONE' },
    neworremould: 2,
  })
  expect([tyre.isDecided, unknownFirst(tyre.offered.loadindex).map(({ text }) => text)]).toEqual([
    true,
    ['UNKNOWN', 'NONE'],
  ])
  // Only what differs from the row is given. The blank load index is left out although the dialog
  // shows it as NONE.
  expect(await chosenTyre(row!, tyre.values)).toEqual({ isNew: 'false', isRemould: 'true' })

  // After another size is chosen, the load index is given as the text NONE. The brand is still the
  // row's own and stays out.
  const other = { ...tyre.values, size: { value: 9, text: '11R22.5' }, pattern: null }
  expect(await chosenTyre(row!, other)).toMatchObject({
    sizeId: 9,
    patternId: null,
    loadIndex: 'NONE',
    speedRating: 'M',
  })
  expect(await chosenTyre(row!, other)).not.toHaveProperty('brandId')

  // The catalogue of the device lacks its brand.
  const strange = { ...row!, brandId: 999 }
  expect((await openTyre(strange, tyreRules(rules))).values.brand).toBeNull()
  expect(await chosenTyre(empty!, (await openTyre(empty!, tyreRules(rules))).values)).toEqual({})
})

test('a tyre whose names can not be read does not open', async () => {
  const {
    rows: [row],
    rules,
  } = await openReport()
  // The table goes after the report is open, so that the failure comes from `openTyre`. It has to
  // reject instead of showing the tyre without a size.
  await rows('drop table cache_tyresizedata')
  await expect(openTyre(row!, tyreRules(rules))).rejects.toThrow('Failed to read size description for size 22')
})
