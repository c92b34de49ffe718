// @vitest-environment jsdom
import { nextTick } from 'vue'
import { expect, test } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setCompany, setVehicle } from '~test/fitter'
import { found, press, show, soon } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { session } from '@/device/stores'
import WheelPosition from './WheelPosition.vue'

/**
 * Shows the screen for wheel A1 of job 7. The session, the vehicle and the job's row have to be
 * there before show, as the screen starts from them. A test stores its own rows and settings
 * before it calls this, but not the job, which is inserted here.
 */
async function openScreen() {
  useBackOffice()
  session.set('currentjobid', '7')
  session.set('currentwheelpos', 'A1')
  setVehicle({ vehicleId: '3', vrm: 'A 1', wheelPositions: ['A1', 'B1'] })
  await rows(`insert into jobs (id, jobtypeid, status, vehicleid) values ('7', 1, 8, '3')`)
  show(WheelPosition)
}

// A1 has photos but no work item, so cancelling drops its photo. B1 is there to prove that the
// photos of other wheels stay.
test('photos of a wheel that is left without work go with it', async () => {
  await rows(`insert into photos (jobid, position, type) values ('7', 'A1', 'Damage'), ('7', 'B1', 'Damage')`)
  await openScreen()
  await press('#all.shown #button_cancel')
  await soon(() => expect(page.value.screen).toBe('job-main'))
  expect(await rows('select position from photos')).toEqual([['B1']])
})

test('a wheel that is only looked at stores nothing', async () => {
  setCompany(liveStock)
  await openScreen()
  await found('#all.shown #button_save')
  // Gives Vue a turn to run the watchers that opening the screen has queued. Without it the check
  // could come before a draft is written and pass for nothing.
  await nextTick()
  expect(await rows('select field from drafts')).toEqual([])
})

test("the fitted tyre's brand and size can be picked of those that the company uses most", async () => {
  await rows(`insert into cache_workitemtypes (id, description, classificationid) values (1, 'Fit', 1)`)
  await rows(`insert into cache_commonbrands (brandid, brandname) values (5, 'Nordal'), (6, 'Orn')`)
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid) values ('7', 'A1', 1)`)
  await openScreen()
  const brand = await found('#all.shown #input_brand')
  brand.focus()
  brand.click()
  await soon(() =>
    expect([...document.querySelectorAll('.options .q-item')].map(item => item.textContent)).toEqual(['Nordal', 'Orn']),
  )
})

test('a tyre can be scanned and picked where the type of the vehicle hides all that would tell of it', async () => {
  setCompany({ ...liveStock, EnableVehicleTypes: true })
  session.set('currentVehicleType', JSON.stringify({ vehicleTypeId: 1, vehicleTypeName: 'Truck' }))
  const hidden = [
    'Brand',
    'Size',
    'Pattern',
    'loadIndex',
    'speedRating',
    'NewOrRemould',
    'Regrooved',
    'SerialNumber',
    'dotCode',
    'plyRating',
  ]
  // Gives vehicle type 1, which the session names as the current one, the same value 2 in all ten
  // columns.
  await rows(
    `insert into cache_vehicletypes (vehicleTypeId, ${hidden.join()}) values (1, ${hidden.map(() => 2).join()})`,
  )
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid) values ('7', 'A1', 1)`)
  await openScreen()
  await found('#all.shown #btn_scan_stock_tyre')
  // The missing serial number proves that the type's rules are applied. Only then does it mean
  // something that the buttons for stock tyres are still there.
  expect([document.querySelector('#input_serialnumber'), document.querySelector('#btn_add_stock_tyre')]).toEqual([
    null,
    expect.anything(),
  ])
})

test('goods and services that lack their stock are marked', async () => {
  setCompany(liveStock)
  await rows(
    `insert into cache_workitemtypes (id, description, classificationid) values (6, 'Balance', 3), (9, 'Wash', 3), (17, 'Valve', 2)`,
  )
  // Balance (6) and Valve (17) have a stock line here and Wash (9) has none. All three are ticked
  // and no stock is chosen, so saving marks the first two and leaves Wash alone.
  await rows(
    `insert into cache_ancillarystock (stockId, workItemTypeId, stockCode) values (101, 17, 'VALVE'), (102, 6, 'WEIGHT')`,
  )
  await openScreen()
  for (const id of ['#chk_service_6', '#chk_service_9', '#chk_goods_17', '#button_save'])
    await press(`#all.shown ${id}`)
  // The ids come in the order of the page, so this also expects the services before the goods.
  await soon(() =>
    expect([...document.querySelectorAll('.tick.error')].map(({ id }) => id)).toEqual([
      'chk_service_6',
      'chk_goods_17',
    ]),
  )
})

test('a quick inspection without a tread depth leads to the first', async () => {
  await rows(`insert into cache_workitemtypes (id, description, classificationid) values (27, 'Quick Inspection', 1)`)
  await openScreen()
  await press('#all.shown #input_worktype')
  await press('.options .q-item')
  await press('#button_save')
  // The save stops at a prompt. The focus moves to the field only after that is answered, so the
  // test has to answer it before it looks at the active element.
  await soon(() => expect(prompts).toHaveLength(1))
  prompts[0]!.answer(undefined as never)
  // The first tread depth on this screen is the outer one.
  await soon(() => expect(document.activeElement?.id).toBe('input_treaddepthouter'))
})

test('each photo, and what is said where it lacks, has a name of its own', async () => {
  // Photos have to be mandatory here, or saving would not complain about the one that is missing.
  session.set(
    'KorvelCompanySettings',
    JSON.stringify({ AdditionalPhotosEnabled: true, AdditionalPhotosMandatory: true }),
  )
  await rows(`insert into workitems (jobid, wheelposition, workitemtypeid) values ('7', 'A1', 1)`)
  // A1 gets photos of two types and none of the sidewall, so after saving only the sidewall may be
  // reported as missing.
  await rows(`insert into photos (jobid, position, type, image) values
    ('7', 'A1', 'TreadDepth', 'data:,1'), ('7', 'A1', 'TreadBefore', 'data:,2'), ('7', 'A1', 'TreadBefore', 'data:,3')`)
  await openScreen()
  expect((await found('#all.shown #treaddepth_image_preview')).getAttribute('src')).toBe('data:,1')
  expect(document.querySelectorAll('#div_treadbefore_previews img')).toHaveLength(1)
  await press('#button_save')
  // Waiting for this message shows that the save has made its checks. The label for the tread
  // could otherwise be absent just because it is too early.
  expect((await found('#label_sidewallbefore_nottaken')).textContent).toContain('At Least One Sidewall Image')
  expect(document.querySelector('#label_treadbefore_nottaken')).toBeNull()
})
