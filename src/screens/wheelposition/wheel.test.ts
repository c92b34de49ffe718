/*
 * Runs the wheel position form from opening to saving against a real database and compares what
 * the fitter sees with the rows that are left. The setup fills the cached lists, the job, the
 * vehicle and the company's settings; a test may change these before it calls visit, which opens a
 * wheel and hands back the form with a save bound to it. The fit helper then fills in a complete
 * fitted tyre, from which tests vary single answers. A save gives null when it stored the work and
 * otherwise a word for what is lacking, such as 'mandatory' or 'tread'.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { liveStock, setCompany, setVehicle } from '~test/fitter'
import { device, session } from '@/device/stores'
import { leaveField, set, setSupplied, typeText } from './changes'
import { emptyValues, type Key } from './fields'
import { addStock, reloadStock } from './fitting'
import { isDemanded, isLocked, isMissing, isShown, type WheelForm } from './form'
import { sectionsOf } from './layout'
import { photoForm, WheelPositionMandatoryFieldsEntered } from './missing'
import { readBrandOrPattern, openWheel, PrepopulateRemovedTyreDetails } from './open'
import { photoKinds } from './photoKinds'
import { DeleteExistingDetails, SaveWheelPositionDetails } from './save'
import { asAddedStock } from './stock'

// These ids are what the tests choose by. Removal reason 7 holds its apostrophe as %27, the form
// in which texts are stored, and pattern 0 is a real pattern, so an id of 0 must not be taken for
// none.
beforeEach(async () => {
  await rows(`insert into cache_workitemtypes (id, description, classificationid) values
    (1, 'Fit', 1), (2, 'Removal', 1), (3, 'Inspection', 1), (4, 'Casing', 1), (25, 'Swap', 1), (26, 'Repair', 1), (27, 'Quick', 1),
    (5, 'Regroove', 3), (6, 'balance', 3), (12, 'Retorque', 3), (16, 'Extension', 2), (23, 'Valve', 2)`)
  await rows(
    `insert into cache_tyreremovalreasons (id, description) values (3, 'Worn'), (7, 'Driver%27s wish'), (14, 'Other')`,
  )
  await rows(`insert into cache_tyrebranddata (id, name) values (1, 'Nordal'), (2, 'Orn')`)
  await rows(`insert into cache_tyresizedata (id, size) values (1, '315/80R22.5')`)
  await rows(`insert into cache_tyrepatterndata (id, pattern_combined, brandid) values (0, 'PLAIN', 0), (6, 'Haul', 1)`)
  // Link 9 joins brand 1, size 1 and pattern 6 with 154 and M, exactly what fit chooses. That is
  // why a fitted tyre is stored with otc_ref '9', and isRemould 'false' makes neworremould 1.
  await rows(
    `insert into cache_otclinks (id, brandid, sizeid, patternid, loadIndex, speedRating, isRemould, isObsolete) values (9, 1, 1, 6, '154', 'M', 'false', 'false')`,
  )
  await rows(`insert into jobs (id) values ('7')`)
  session.set('currentjobid', '7')
  session.set('job_current_type', '1')
  // The positions are deliberately not in alphabetical order, so that the sorted list expected for
  // wheelpositionoverride can't come about by itself.
  setVehicle({ vehicleId: '1', fleetId: 1, wheelPositions: ['A1', 'B1', 'B2', 'A2'] })
  device.set('displayMode', 'tablet')
  setCompany({})
})

const notice = vi.fn()
const wheelAt = (position: string) => ({ jobId: '7', position, label: 'Wheel Position' })

/**
 * Opens the wheel as the screen would. Clearing the notice first makes its call count belong to
 * this opening alone. The returned save passes on what was stored when the wheel was opened, so
 * calling it twice repeats a save from the same form, while a second visit reads the wheel anew.
 */
async function visit(position = 'A1') {
  notice.mockClear()
  const { form, lists, stored } = await openWheel(wheelAt(position), {
    tellFitter: notice,
    // Each question whether stock may be returned is answered with yes, so no test stops there.
    mayReturnStock: async () => true,
  })
  return { form, lists, save: () => SaveWheelPositionDetails(form, wheelAt(position), stored) }
}

const choice = (value: number | string, text = String(value)) => ({ value, text })

/**
 * Fills in a fitted tyre that can be saved without further answers. The type of work comes first
 * because changing it can empty other fields. Neither neworremould nor the catalogue reference is
 * set here: both follow from the five choices. With notyreremoved true, nothing is asked about a
 * removed tyre.
 */
async function fit(form: WheelForm) {
  await set(form, 'work', 'worktype', 1)
  for (const [key, value] of [
    ['brand', 1],
    ['size', 1],
    ['pattern', 6],
    ['loadindex', '154'],
    ['speedrating', 'M'],
  ] as const)
    await set(form, 'work', key, choice(value))
  // Both texts are awkward on purpose: the apostrophe is stored as O%271, and the comma counts as
  // a decimal point, so 15,25 becomes 15.3 once the field is left.
  typeText(form, 'work', 'serialnumber', `O'1`)
  typeText(form, 'work', 'treaddepthmiddle', '15,25')
  await leaveField(form, 'work', 'treaddepthmiddle')
  await set(form, 'work', 'wheelremoved', false)
  await set(form, 'work', '30MinRetorque', false)
  await set(form, 'work', 'notyreremoved', true)
}

/**
 * One row for each work item in the order of insertion: type, wheel, 1 if it hangs below another
 * item and 0 if not, and the completion mark, which a save sets to 1.
 */
const items = () =>
  rows('select workitemtypeid, wheelposition, parentworkitemid is not null, completeddate from workitems order by id')
/**
 * The lowest id is that of the main work, since its goods and services are inserted after it.
 */
const first = async (columns: string) => (await rows(`select ${columns} from workitems order by id limit 1`))[0]
/**
 * Reads marks that are already on the form and checks nothing itself. A save or
 * WheelPositionMandatoryFieldsEntered must have run before, or the list says nothing about the
 * present values.
 */
const missing = (form: WheelForm, part: 'work' | 'removed' = 'work') =>
  Object.entries(form[part].states)
    .filter(([, { isMissing }]) => isMissing)
    .map(([key]) => key)
/**
 * Keeps the order in which the keys are passed, so an expected list must name them in that order
 * too.
 */
const shown = (form: WheelForm, ...keys: Key<'work'>[]) => keys.filter(key => isShown(form, 'work', key))

test('a fitted tyre is stored with its goods and services, found again, and written over', async () => {
  const { form, save } = await visit()
  await fit(form)
  await setSupplied(form, 'goods', 23, true)
  await setSupplied(form, 'services', 6, true)
  expect(await save()).toBeNull()
  // The work itself stands first with no parent; the valve (23) and the service (6) follow as its
  // children.
  expect(await items()).toEqual([
    [1, 'A1', 0, 1],
    [23, 'A1', 1, 1],
    [6, 'A1', 1, 1],
  ])
  expect(
    await first(
      'jobid, isparent, tyrebrandid, tyrepatternid, isnew, isremould, serialnumber, treaddepthmiddle, treaddepthouter, otc_ref, isObsolete, wheelremoved, LoadSpeedIndex, notyreremoved, OriginalWheelPosition',
    ),
  ).toEqual(['7', 'true', 1, 6, 'true', 'false', 'O%271', 15.3, null, '9', 'false', 'false', '154', 'true', 'A1'])

  const again = await visit()
  // Everything comes back decoded, but wheelremoved is null although 'false' was stored. The
  // fitter has to answer it again, which is why it is set once more before the second save.
  expect(again.form).toMatchObject({
    goods: [23],
    services: [6],
    work: {
      values: { serialnumber: `O'1`, brand: { text: 'Nordal' }, neworremould: 1, worktype: 1, wheelremoved: null },
    },
  })
  expect(notice).not.toHaveBeenCalled()
  await set(again.form, 'work', 'wheelremoved', false)
  await set(again.form, 'work', '30MinRetorque', true)
  await setSupplied(again.form, 'goods', 23, false)
  expect(await again.save()).toBeNull()
  // The second save replaces the children instead of adding to them: 23 was taken back and is
  // gone, 6 stays, and the yes to 30MinRetorque has become a child of type 12. The next opening
  // turns that row into true again.
  expect(await items()).toEqual([
    [1, 'A1', 0, 1],
    [6, 'A1', 1, 1],
    [12, 'A1', 1, 1],
  ])
  expect((await visit()).form.work.values['30MinRetorque']).toBe(true)
})

test('the tyre that came off is kept below the work, until there was none or the work is a removal', async () => {
  const { form, save } = await visit()
  await fit(form)
  await set(form, 'work', 'notyreremoved', false)
  // Fills the removed tyre with the same brand, speed rating and neworremould as the fitted one.
  // The reason and the destination of the casing stay empty, so the save below still refuses.
  await PrepopulateRemovedTyreDetails(form)
  expect(form.removed.values).toMatchObject({ brand: { value: 1 }, speedrating: { value: 'M' }, neworremould: 1 })
  expect(await save()).toBe('mandatory')
  expect([missing(form, 'removed'), form.lacksRemovedTyre]).toEqual([['tyreremovalreason', 'casingdestination'], true])
  await set(form, 'removed', 'tyreremovalreason', [3, 7])
  await set(form, 'removed', 'casingdestination', 4)
  expect(await save()).toBeNull()
  // Two reasons don't fit into one column. The main column then holds 14, and the chosen ids 3 and
  // 7 are joined as '3^7' in the additional one; reading them back gives [3, 7] without the 14.
  expect(
    await rows(
      'select tyreremovalreason, additionaltyreremovalreasons, casingdestinationid, otc_ref, isObsolete from workitems where workitemtypeid = 2',
    ),
  ).toEqual([[14, '3^7', 4, '9', 'false']])

  const again = await visit()
  expect(again.form.removed.values.tyreremovalreason).toEqual([3, 7])
  // Calling fit again sets notyreremoved to true, which empties the removed tyre on the form. The
  // save must then delete its row as well, leaving one item.
  await fit(again.form)
  expect(again.form.removed.values).toMatchObject({ tyreremovalreason: [], brand: null })
  expect(await again.save()).toBeNull()
  expect(await items()).toHaveLength(1)
})

test('a save that fails leaves everything as it was, and the next one stores the work once', async () => {
  const { form, save } = await visit()
  await fit(form)
  await setSupplied(form, 'services', 6, true)
  // The trigger refuses the main work first and its service next. In the second round the main
  // work could already be inserted when the failure comes, so an empty table shows that the save
  // is undone as a whole.
  for (const type of [1, 6]) {
    await rows(
      `create trigger refuse before insert on workitems when new.workitemtypeid = ${type} begin select raise(abort, 'no'); end`,
    )
    await expect(save()).rejects.toThrow()
    expect(await items()).toEqual([])
    await rows('drop trigger refuse')
  }
  // After the failures the same form still saves. The second of the two saves writes over the
  // first: two rows are left, the work and its service, not four.
  expect([await save(), await save()]).toEqual([null, null])
  expect(await items()).toHaveLength(2)
})

test('work goes to another wheel with all that belongs to it, and is deleted with it', async () => {
  const { form, lists, save } = await visit()
  await fit(form)
  // A photo that isn't stored yet, so it is the save that has to write it, and under the new
  // wheel.
  form.plainPhotos.Camera = { id: null, image: 'data:', isStored: false }
  expect(lists.offered.wheelpositionoverride.map(({ text }) => text)).toEqual(['A1', 'A2', 'B1', 'B2'])
  // Wanting another wheel makes naming it mandatory, so the first save is refused until B2 is
  // chosen.
  await set(form, 'work', 'changewheelposition', true)
  expect(await save()).toBe('mandatory')
  await set(form, 'work', 'wheelpositionoverride', 'B2')
  await setSupplied(form, 'goods', 23, true)
  expect(await save()).toBeNull()
  // The child moves along to B2, but only the main work remembers A1 as the wheel it came from.
  expect(await rows('select wheelposition, OriginalWheelPosition from workitems')).toEqual([
    ['B2', 'A1'],
    ['B2', null],
  ])
  expect(await rows('select position from photos')).toEqual([['B2']])

  const id = (await first('id'))![0] as number
  // With photos refusing to be deleted, the work items must survive too. Otherwise a failed
  // deletion would leave photos whose work is gone.
  await rows(`create trigger refuse before delete on photos begin select raise(abort, 'no'); end`)
  await expect(DeleteExistingDetails(id, wheelAt('B2'), {})).rejects.toThrow()
  expect(await items()).toHaveLength(2)
  await rows('drop trigger refuse')
  // The id of the main work is enough: its child and the photo at B2 go with it.
  await DeleteExistingDetails(id, wheelAt('B2'), {})
  expect([await items(), await rows('select id from photos')]).toEqual([[], []])
})

test('the tyres of an axle are mostly alike: what is empty is filled, up to the first difference', async () => {
  const { form, save } = await visit('A1')
  await fit(form)
  await save()
  const other = await visit('A2')
  // A2 was never saved and shares its axle with A1, so it opens with that tyre. Choosing a type of
  // work afterwards must not empty it again, and B1, on the other axle, gets nothing.
  expect(other.form.work.values).toMatchObject({ brand: { value: 1 }, loadindex: { value: '154' }, neworremould: 1 })
  await set(other.form, 'work', 'worktype', 1)
  expect(other.form.work.values.brand).not.toBeNull()
  expect((await visit('B1')).form.work.values.brand).toBeNull()
  expect(await readBrandOrPattern('7', 'A1', 'pattern')).toEqual({ choice: { value: 6, text: 'Haul' } })
  // Null means that there is no work at the wheel. Work without a brand gives an object whose
  // choice is null, as seen after the update, and a stored pattern 0 gives PLAIN rather than no
  // choice.
  expect(await readBrandOrPattern('7', 'B1', 'brand')).toBeNull()
  await rows('update workitems set tyrebrandid = null, tyrepatternid = 0')
  expect([await readBrandOrPattern('7', 'A1', 'brand'), await readBrandOrPattern('7', 'A1', 'pattern')]).toEqual([
    { choice: null },
    { choice: { value: 0, text: 'PLAIN' } },
  ])

  // Brand 2 at A2 differs from what A1 holds, so the filling stops there: size and pattern stay
  // empty although A1 has both.
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid, tyrebrandid) values ('7', 'A2', 1, 2)`)
  expect((await visit('A2')).form.work.values).toMatchObject({ brand: { value: 2 }, size: null, pattern: null })
  setCompany({ CompanyHasLiveStock: true })
  await rows(`delete from workitems where wheelposition = 'A2'`)
  expect((await visit('A2')).form.work.values.brand).toBeNull()
})

// In each case A2 agrees with A1 in brand and size and lacks only the pattern. It is filled with 6
// while completeddate is 0, and for type 27 even when that is 1. For the types 1 and 25 any
// completion shown here counts as saved, and the gap stays.
test.each([
  ['ordered work', 1, 0, 6],
  ['a quick inspection, which is done at every wheel', 27, 1, 6],
  ['a tyre that a colleague has fitted', 1, 1_766_221_200_000, undefined],
  ['a tyre that came from another wheel', 25, 1, undefined],
])('the axle fills what is empty only until the wheel was saved: %s', async (_, type, completed, pattern) => {
  await rows(
    `insert into workitems (jobid, wheelposition, workitemtypeid, completeddate, tyrebrandid, tyresizeid, tyrepatternid) values
    ('7', 'A1', 1, 1, 1, 1, 6), ('7', 'A2', ?, ?, 1, 1, null)`,
    type,
    completed,
  )
  expect((await visit('A2')).form.work.values.pattern?.value).toBe(pattern)
})

test('what the fitter empties of a tyre is still empty when he opens the wheel again', async () => {
  const fitted = await visit('A1')
  await fit(fitted.form)
  await fitted.save()
  // Job type 5 opens the wheel as an audit. The pattern offered from A1 is emptied and saved; were
  // A2 filled from its axle once more, the fitter's empty answer would be lost.
  session.set('job_current_type', '5')
  const { form, save } = await visit('A2')
  expect(form.work.values.pattern).not.toBeNull()
  await set(form, 'work', 'pattern', null)
  expect(await save()).toBeNull()
  expect((await visit('A2')).form.work.values).toMatchObject({ size: { value: 1 }, pattern: null })
})

/**
 * The order counts: the shown fields come out in this order and are compared with the table below
 * as ordered lists.
 */
const dependent: Key<'work'>[] = [
  'tyreremovalreason',
  'casingdestination',
  'barcode',
  'wheelremoved',
  'wheelnuttorque',
  'followupworkrequired',
  'swapfromposition',
  '30MinRetorque',
  'notyreremoved',
]
test.each([
  [1, ['barcode', 'wheelremoved', 'wheelnuttorque', '30MinRetorque', 'notyreremoved'], ['treaddepthmiddle', 'brand']],
  [2, ['tyreremovalreason', 'casingdestination', '30MinRetorque'], ['treaddepthmiddle', 'treaddepthouter', 'brand']],
  [
    3,
    ['barcode', 'wheelremoved', 'wheelnuttorque', 'followupworkrequired'],
    ['treaddepthmiddle', 'treaddepthouter', 'brand'],
  ],
  [
    25,
    ['barcode', 'wheelremoved', 'wheelnuttorque', 'swapfromposition', '30MinRetorque', 'notyreremoved'],
    ['treaddepthmiddle', 'brand'],
  ],
  [26, ['barcode', 'wheelremoved', 'wheelnuttorque', '30MinRetorque'], ['treaddepthmiddle', 'brand']],
  [27, ['barcode', 'wheelremoved', 'wheelnuttorque', 'followupworkrequired'], []],
])('work of type %i has fields of its own', async (worktype, fields, demanded) => {
  // The first list holds the dependent fields that must be open, and those not named must be
  // hidden. So swapfromposition belongs to type 25 alone, and followupworkrequired to 3 and 27.
  // The second list holds which of three fields are mandatory: the outer tread depth only for 2
  // and 3, and none of them for 27.
  const { form } = await visit()
  await set(form, 'work', 'worktype', worktype)
  expect(shown(form, ...dependent)).toEqual(fields)
  expect(
    (['treaddepthmiddle', 'treaddepthouter', 'brand'] as const).filter(key => isDemanded(form, 'work', key)),
  ).toEqual(demanded)
})

test('another type of work takes away what it has no use for', async () => {
  device.set('setting_torquewrenchnumber', 'TW-7')
  const { form } = await visit()
  await set(form, 'work', 'worktype', 27)
  // Type 27 leaves the number of the wrench empty and takes nothing away, so there is no notice.
  // Changing to type 1 brings in TW-7 from the device and tells the fitter once that follow-up
  // answers were dropped.
  expect([notice.mock.calls.length, form.work.values.torquewrenchnumber]).toEqual([0, ''])
  await set(form, 'work', 'followupworkrequired', true)
  await set(form, 'work', 'createfollowupjob', true)
  await set(form, 'work', 'workpriority', 2)
  await set(form, 'work', 'worktype', 1)
  expect(notice).toHaveBeenCalledOnce()
  expect(form.work.values).toMatchObject({
    followupworkrequired: false,
    createfollowupjob: false,
    workpriority: null,
    torquewrenchnumber: 'TW-7',
  })
  // Service 5 opens regroovedto and goods 16 open extensiontype. Both are set so that the change
  // to a removal has goods, services, a retorque and removal reasons to clear.
  await setSupplied(form, 'services', 5, true)
  await setSupplied(form, 'goods', 16, true)
  await set(form, 'work', 'extensiontype', 3)
  await set(form, 'work', '30MinRetorque', true)
  await set(form, 'removed', 'tyreremovalreason', [14])
  typeText(form, 'removed', 'othertyreremovalreason', 'nail')
  expect(shown(form, 'regroovedto', 'extensiontype')).toHaveLength(2)
  await set(form, 'work', 'worktype', 2)
  expect(form).toMatchObject({
    goods: [],
    services: [],
    retorque: { original: null, current: null },
    removed: { values: { tyreremovalreason: [], othertyreremovalreason: '' } },
  })
  expect(form.work.values).toMatchObject({ '30MinRetorque': null, extensiontype: null })
})

test('a tyre of the warehouse asks where the other one is, also when it is opened again or the type went to and fro', async () => {
  setCompany(liveStock)
  const { form, save } = await visit()
  await set(form, 'work', 'worktype', 4)
  await set(form, 'work', 'wmsfitcop', true)
  // The detour over type 3 must not lose the answer to wmsfitcop or what depends on it: back at
  // type 4 the barcode of the casing is still mandatory.
  await set(form, 'work', 'worktype', 3)
  await set(form, 'work', 'worktype', 4)
  expect(isDemanded(form, 'removed', 'casingbarcode')).toBe(true)
  // Declaring that there is no barcode locks that field. The change to type 2 has to release the
  // lock, or the field could no longer be filled in.
  await set(form, 'removed', 'nocasingbarcode', true)
  await set(form, 'work', 'worktype', 2)
  expect(isLocked(form, 'removed', 'casingbarcode')).toBe(false)
  await rows(`insert into cache_vehiclestock (itemId, stockType) values (101, 'T')`)
  await fit(form)
  // The stock item was inserted after the form was opened, so the form knows it only after this
  // reload; tyreStock[0] would be missing without it.
  await reloadStock(form)
  await addStock(form, asAddedStock(form.stock!.tyreStock[0]!))
  await fit(form)
  expect(await save()).toBeNull()
  expect(isDemanded((await visit()).form, 'removed', 'casingbarcode')).toBe(true)
})

test('what the catalogue fills is no longer missing', async () => {
  const { form, save } = await visit()
  await set(form, 'work', 'worktype', 1)
  // This save is there to set the marks. The choices made by fit then fill neworremould from the
  // catalogue, and the mark must go without another save.
  await save()
  expect(isMissing(form, 'work', 'neworremould')).toBe(true)
  await fit(form)
  expect(isMissing(form, 'work', 'neworremould')).toBe(false)
})

/**
 * Gives the vehicle a type with its own rules for fields, each key being a column of the table. As
 * the tests below show, 0 makes a field mandatory, 1 shows it without asking for it and 2 hides
 * it. Call it before visit, since the form takes its family and rules when it is opened.
 */
const rules = async (settings: object) => {
  await rows(
    `insert into cache_vehicletypes (vehicleTypeId, vehicleTypeName${Object.keys(settings)
      .map(key => `, ${key}`)
      .join('')}) values (3, 'Tractor'${Object.values(settings)
      .map(state => `, ${state}`)
      .join('')})`,
  )
  session.set('currentVehicleType', JSON.stringify({ vehicleTypeId: 3, vehicleTypeName: 'Tractor' }))
  setCompany({ EnableVehicleTypes: true })
}

// Only the phone together with the agricultural form drops the question; either of them alone
// still asks for the size.
test.each([
  ['tablet', 'agricultural', true],
  ['phone', 'agricultural', false],
  ['phone', 'default', true],
])('on a %s the %s form asks for the size of the removed tyre: %s', async (displayMode, family, isAsked) => {
  device.set('displayMode', displayMode)
  if (family !== 'default') await rules({})
  const { form } = await visit()
  await set(form, 'work', 'worktype', 1)
  expect([form.visit.family, isDemanded(form, 'removed', 'size')]).toEqual([family, isAsked])
})

test('on an agricultural vehicle, too, a repair shows nothing above the type of the work', async () => {
  await rules({ DamageSize: 0, RepairType: 0, DamageReason: 0, Pressure: 0 })
  const { form } = await visit()
  const above = () => {
    const parts = sectionsOf(form.visit.family).flatMap(({ fields = [], photos = [] }) => [
      ...fields.map(([key]) => ({ key, isOpen: isShown(form, 'work', key) })),
      ...photos.map(key => ({ key, isOpen: photoKinds[key].isShown(photoForm(form)) })),
    ])
    // The index counts in the full list, so the cut must come before the filter. Filtering first
    // would shift it and let fields below the type of work slip in.
    return parts
      .slice(
        0,
        parts.findIndex(({ key }) => key === 'worktype'),
      )
      .filter(({ isOpen }) => isOpen)
  }
  const before = above()
  await set(form, 'work', 'worktype', 26)
  // The same parts are open above as before the change, while damagesize has opened, so it must
  // stand further down.
  expect([above(), shown(form, 'damagesize')]).toEqual([before, ['damagesize']])
})

test('the type of the vehicle has the last word, and nothing hidden is asked for', async () => {
  await rules({
    Brand: 2,
    Pressure: 0,
    TreadDepthMiddle: 1,
    WheelRemoved: 1,
    ThirtyMinReTorque: 2,
    DamageSize: 0,
    DamageReason: 2,
    TyreServiceable: 0,
    dotCode: 0,
  })
  const { form } = await visit()
  expect(form.visit.family).toBe('agricultural')
  await set(form, 'work', 'worktype', 1)
  // The brand is hidden here and can't be chosen. The size must be open all the same, while the
  // pattern stays locked.
  expect([isLocked(form, 'work', 'size'), isLocked(form, 'work', 'pattern')]).toEqual([false, true])
  WheelPositionMandatoryFieldsEntered(form)
  // Brand is absent because its rule is 2, and the middle tread depth because its rule is 1.
  // Pressure and dotcode are asked for by their rule of 0. The rule for DamageSize applies to the
  // removed tyre here, and moves to the work itself when the type becomes a repair.
  expect(missing(form)).toEqual([
    'size',
    'pattern',
    'loadindex',
    'speedrating',
    'neworremould',
    'serialnumber',
    'dotcode',
    'pressure',
  ])
  expect(missing(form, 'removed')).toContain('damagesize')
  await set(form, 'work', 'worktype', 26)
  WheelPositionMandatoryFieldsEntered(form)
  expect(missing(form)).toEqual([
    'damagesize',
    'size',
    'pattern',
    'loadindex',
    'speedrating',
    'neworremould',
    'serialnumber',
    'dotcode',
    'pressure',
    'serviceable',
  ])
  expect(shown(form, 'repairreason', 'damagesize')).toEqual(['damagesize'])
  await set(form, 'work', 'worktype', 27)
  expect(shown(form, 'damagesize')).toEqual([])
  // The rule of the vehicle doesn't open everything: pressure is set to 0 and yet stays hidden for
  // a removal.
  await set(form, 'work', 'worktype', 2)
  expect(shown(form, 'pressure', 'damagesize')).toEqual(['damagesize'])
})

test('a quick inspection takes one tread depth, where any is shown', async () => {
  const { form, save } = await visit()
  await set(form, 'work', 'worktype', 27)
  // Without a tread depth the save answers 'tread'; a single one, here the inner, is enough.
  expect(await save()).toBe('tread')
  typeText(form, 'work', 'treaddepthinner', '2.5')
  expect(await save()).toBeNull()
  await rules({ TreadDepthInner: 2, TreadDepthMiddle: 2, TreadDepthOuter: 2, TyreServiceable: 1 })
  expect(shown((await visit()).form, 'serviceable', 'treaddepthinner')).toEqual(['serviceable'])
  // With all three depths hidden there is nothing the fitter could enter, so the save must not
  // insist on one.
  const hidden = await visit('B1')
  await set(hidden.form, 'work', 'worktype', 3)
  await set(hidden.form, 'work', 'worktype', 27)
  expect(await hidden.save()).toBeNull()
})

test.each([
  ['5', false, 'audit', ['brand', 'size']],
  ['2', true, 'individual', []],
  ['2', false, null, null],
])('inspections: a job of type %s, one of its own %s', async (jobType, isIndividual, mode, demanded) => {
  session.set('job_current_type', jobType)
  if (isIndividual) session.set('individualAudit', 'true')
  const { form, save } = await visit()
  expect(form.visit.inspection).toBe(mode)
  // An ordinary job of type 2 is no inspection, and the rest holds for inspections only.
  if (!mode) return
  expect([
    isLocked(form, 'work', 'worktype'),
    shown(form, 'wheelnuttorque', 'changewheelposition', '30MinRetorque'),
  ]).toEqual([true, []])
  // Elsewhere a removed wheel makes the torque mandatory. In an inspection that field is hidden,
  // so it must not turn up among the missing ones.
  await set(form, 'work', 'wheelremoved', true)
  await save()
  expect(missing(form)).toEqual(demanded)
})

test('what is typed is kept in bounds', async () => {
  const { form } = await visit()
  for (const [key, typed, left] of [
    ['dotcode', '03a', ''],
    ['dotcode', '03189', '0318'],
    ['damagesize', '1000', '999.9'],
    ['pressure', '1e5', ''],
    ['pressure', '-1', ''],
    ['plyrating', '12345678901', '1234567890'],
  ] as const) {
    // Each case starts from an empty field, so that no result depends on what the case before left
    // there.
    form.work.values[key] = ''
    typeText(form, 'work', key, typed)
    expect(form.work.values[key]).toBe(left)
  }
  typeText(form, 'work', 'pressure', '2.395')
  await leaveField(form, 'work', 'pressure')
  typeText(form, 'work', 'treaddepthouter', '999.96')
  await leaveField(form, 'work', 'treaddepthouter')
  await leaveField(form, 'work', 'treaddepthinner')
  // Leaving a field rounds it, but not beyond the limit: 999.96 would round to 1000.0 and is held
  // at 999.9. An inner tread depth left empty becomes 0.0.
  expect(form.work.values).toMatchObject({ pressure: '2.4', treaddepthouter: '999.9', treaddepthinner: '0.0' })
  device.set('userid', '42')
  await set(form, 'removed', 'nocasingbarcode', true)
  // The barcode filled in for a casing without one starts with the user's id, 42. It is locked
  // while the answer stands, and withdrawing the answer empties it.
  expect([form.removed.values.casingbarcode, isLocked(form, 'removed', 'casingbarcode')]).toEqual(['421', true])
  await set(form, 'removed', 'nocasingbarcode', false)
  expect(form.removed.values.casingbarcode).toBe('')
})

test('a torque is asked for with the wheel off, and for a photo of the wrench once it is entered', async () => {
  setCompany({ AdditionalPhotosEnabled: true, AdditionalPhotosMandatory: true })
  const { form } = await visit()
  await fit(form)
  await set(form, 'work', 'wheelremoved', true)
  expect(isDemanded(form, 'work', 'wheelnuttorque')).toBe(true)
  typeText(form, 'work', 'wheelnuttorque', '450')
  // The photo of the wrench is asked for once a torque is entered, so the check has to run after
  // the field was filled and left.
  await leaveField(form, 'work', 'wheelnuttorque')
  WheelPositionMandatoryFieldsEntered(form)
  expect(form.missingPhotos).toContain('Torque')
  await set(form, 'work', 'wheelremoved', null)
  expect(isDemanded(form, 'work', 'wheelnuttorque')).toBe(false)
})

test('all photos that a repair lacks are marked at the first save', async () => {
  setCompany({ AdditionalPhotosEnabled: true, AdditionalPhotosMandatory: true })
  const { form, save } = await visit()
  await fit(form)
  await setSupplied(form, 'services', 6, true)
  expect(await save()).toBe('mandatory')
  // Order doesn't matter here, and further photos may be missing as well.
  expect(form.missingPhotos).toEqual(
    expect.arrayContaining(['TreadBefore', 'WheelnutAfter', 'RepairPhoto', 'RepMaterial', 'CompleteRep']),
  )
})

test('a form that could be filled only in part does not open', async () => {
  // One table at a time is out of reach, and it gets its name back before the next round, so each
  // of the three is shown to stop the opening by itself.
  for (const table of ['workitems', 'cache_workitemtypes', 'cache_tyreremovalreasons']) {
    await rows(`alter table ${table} rename to elsewhere`)
    await expect(visit()).rejects.toThrow()
    await rows(`alter table elsewhere rename to ${table}`)
  }
  await rows('drop table cache_commonbrands')
  await rows('drop table photos')
  // The common brands and the photos are not needed to fill the form: without their tables it
  // still opens, empty.
  expect((await visit()).form.work.values).toEqual(emptyValues('work'))
})

test('the fleet audit notices a changed type of work', async () => {
  const { form, save } = await visit()
  await fit(form)
  await save()
  session.set('job_current_type', '5')
  const again = await visit()
  // Work saved as type 1 opens as type 3 in an audit, and the fitter is told so once.
  expect([notice.mock.calls.length, again.form.work.values.worktype]).toEqual([1, 3])
})
