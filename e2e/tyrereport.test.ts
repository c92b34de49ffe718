/*
 * Fills in the tyre report of job 50054 for two wheels, while the remaining wheels get complete
 * rows through `sql`. Each save is refused for the next thing that is missing: first a tread
 * depth, then the details of the tyres. The page is ended once in between, and the saved report is
 * opened again at the end. The wheels keep the order of the vehicle data throughout, and the
 * numbers in the element ids follow it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  comeBack,
  device,
  enterTyre,
  knownTyre,
  openApp,
  openJob,
  picture,
  signIn,
  sql,
  takePhoto,
  useBrowser,
  withCamera,
} from './browser'

useBrowser(...withCamera)

async function openReport(page: Page) {
  await page.click('#button_tyrereport')
  await page.waitForSelector('#all.shown #table_quickinspection')
}

test('a fitter reports on every tyre: what is missing is asked for, the tyre is found in the catalogue, and all of it is there again', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, '50054')
  // The wheel positions come from the session storage, so the job has to be open by now. At least
  // two are needed.
  const wheels = await page.evaluate(
    () => (JSON.parse(sessionStorage.getItem('vehicledata')!) as { wheelPositions: string[] }).wheelPositions,
  )
  const [first, second, ...others] = wheels as [string, string, ...string[]]
  await sql(page, `delete from workitems where jobid = '50054'`)
  // The other wheels already have their report.
  await sql(
    page,
    `insert into workitems (jobid, wheelposition, workitemtypeid, isparent, completeddate, tyrebrandid, tyresizeid, tyrepatternid, LoadSpeedIndex,
      SpeedRating, isnew, isremould, treaddepthinner, treaddepthmiddle, treaddepthouter, pressure, PressureAfter, TyreServiceable, TyreCondition)
    select '50054', value, 27, 'true', 1, brandid, sizeid, patternid, loadIndex, speedRating, 'true', 'false', 6.9, 7.2, 7, 108, 110, 'true', 1
    from json_each(?), (select * from cache_otclinks where loadIndex <> '' and speedRating <> '' and isRemould = 'false' limit 1)`,
    [JSON.stringify(others)],
  )

  await openReport(page)
  await page.click(`#input_treaddepthinner_${first}`)
  // Enter moves on to the next field, so the five entries fill the three depths and the two
  // pressures in turn. The empty one leaves the middle depth open for the save to find. 5,15 is
  // accepted with its comma and rounded to 5.2.
  for (const typed of ['5,15', '', '6.2', '104', '110']) {
    await page.keyboard.type(typed)
    await page.keyboard.press('Enter')
  }
  expect(await page.inputValue(`#input_treaddepthinner_${first}`)).toBe('5.2')
  // After the last field Enter leaves no field focused, and the body is then the active element.
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('BODY')
  await page.click(`#btnServiceable_no_${first}`)
  await page.click(`#select_tyrecondition_${first}`)
  await page.locator('.options .q-item').nth(2).click()
  await page.click(`#checkbox_followupworkrequired_${first}`)
  await page.fill(`#input_comments_${first}`, 'Cord visible')
  await picture(page, 'tyrereport', { upright: true })

  // What was entered is still there after the page has ended.
  await comeBack(page)
  expect(await page.inputValue(`#input_treaddepthouter_${first}`)).toBe('6.2')

  await page.click('#button_save')
  await page.click('#button_ok')
  // The refused save puts the cursor into the field that was left empty.
  await page.waitForSelector(`#input_treaddepthmiddle_${first}:focus`)
  await picture(page, 'tyrereport-missing')
  await page.fill(`#input_treaddepthmiddle_${second}`, '8')
  await page.fill(`#input_treaddepthmiddle_${first}`, '5.9')

  // Waiting for the preview with the number of the photo keeps the second from being taken before
  // the first has arrived.
  for (const photo of [1, 2]) {
    await takePhoto(page, '#button_takephotos_0')
    await page.waitForSelector(`#imagepreview_${first} img:nth-child(${photo})`)
  }
  await page.click('#button_save')
  await page.click('#button_ok')
  // The depths are there now, so this save gets further and marks the missing tyre details. The 1
  // stands for the second wheel, as the places count from 0.
  await page.waitForSelector('#label_additionaldetail_notentered_1')
  await picture(page, 'tyrereport-photos')

  const tyre = await knownTyre(page)
  for (const [place, wheel] of [first, second].entries()) {
    // The button is there while the line of its wheel is open, so the code is tapped just when it
    // is absent.
    if ((await page.locator(`#btn_additional_detail_${place}`).count()) === 0)
      await page.click(`[data-wheel="${wheel}"] .code`)
    await page.click(`#btn_additional_detail_${place}`)
    await enterTyre(page, tyre)
    // Five digits are typed and 0318 is expected in the database, so the fifth must be dropped.
    await page.locator('#input_dotcode').pressSequentially('03182')
    if (place === 0) await picture(page, 'tyrereport-identity')
    await page.click('#button_additional_tyre_detail_save')
    await page.waitForSelector('#modal_additional_tyre_detail', { state: 'detached' })
  }
  await page.click('#button_save')
  await page.waitForSelector('#all.shown .vehicle')
  const stored = await sql(
    page,
    `select treaddepthmiddle, PressureAfter, TyreServiceable, comments, LoadSpeedIndex, dotCode from workitems where jobid = '50054' and wheelposition = ?`,
    [first],
  )
  // The middle depth is the one entered after the refusal, and PressureAfter is the last of the
  // five values typed at the start.
  expect(stored).toEqual([
    {
      treaddepthmiddle: 5.9,
      PressureAfter: 110,
      TyreServiceable: 'false',
      comments: 'Cord visible',
      LoadSpeedIndex: tyre.loadindex,
      dotCode: '0318',
    },
  ])

  // The drafts have done their part with the save, so the photos and the pattern now have to come
  // back with the saved report.
  await openReport(page)
  await page.click(`[data-wheel="${first}"] .code`)
  await page.waitForSelector(`#imagepreview_${first} img:nth-child(2)`)
  await page.click('#btn_additional_detail_0')
  await page.waitForSelector('#modal_additional_tyre_detail')
  expect(await page.inputValue('#input_pattern')).toBe(tyre.pattern)
})
