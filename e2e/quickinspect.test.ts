/*
 * Takes the quick inspection through three uses, told apart by values in session storage: within a
 * job, for a single vehicle, and as part of an audit. The same page and the same wheels serve
 * throughout, so each stage also checks that what the one before entered is still there. Tread
 * depths are typed by keyboard, a photo is attached to the second wheel, and the job's row is
 * checked at the end.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, openApp, openJob, picture, signIn, sql, takePhoto, useBrowser, withCamera } from './browser'

useBrowser(...withCamera)

/** Opens the quick inspection by its name, since the sample company uses the tyre report in its place. */
async function openInspection(page: Page) {
  await page.evaluate(() => window.brenlow.openPage('quickinspect'))
  await page.waitForSelector('#all.shown #table_quickinspection')
}

test('a fitter inspects every wheel with a photo, finds it again, and completes the inspection of an audit', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, '50054')
  await openInspection(page)
  // The wheels come in the order of the page, which is also the order in which Enter moves on.
  const wheels = await page
    .locator('.wheel')
    .evaluateAll(all => all.map(wheel => (wheel as HTMLElement).dataset.wheel!))
  const [first, second] = wheels as [string, string]

  await page.click(`#input_treaddepthouter_${first}`)
  // Four entries, each closed with Enter, fill the fields of the first wheel and put the focus on
  // the second. The first, 12,35, is read with a decimal comma and rounded to one place, giving
  // 12.4.
  for (const typed of ['12,35', '11.5', '11.8', '120']) {
    await page.keyboard.type(typed)
    await page.keyboard.press('Enter')
  }
  expect(await page.inputValue(`#input_treaddepthouter_${first}`)).toBe('12.4')
  expect(await page.evaluate(() => document.activeElement?.id)).toBe(`input_treaddepthouter_${second}`)

  // Saving is refused while wheels are not measured; closing the message moves the focus to the
  // first field that is missing.
  await page.click('#button_save')
  await page.click('#button_ok')
  await page.waitForSelector(`#input_treaddepthouter_${second}:focus`)
  await picture(page, 'quickinspect-marked')
  // The first wheel is already filled, so the rest start at index 1. One depth for each is enough
  // to be able to save.
  for (const wheel of wheels.slice(1)) await page.fill(`#input_treaddepthinner_${wheel}`, '6.2')

  await page.click(`[data-wheel="${second}"] .code`)
  await page.click(`#checkbox_followupworkrequired_${second}`)
  await page.click(`#select_worktodo_${second}`)
  await page.locator('.options .q-item').first().click()
  await page.click(`#checkbox_createfollowupjob_${second}`)
  await page.click(`#select_workpriority_${second}`)
  await page.locator('.options .q-item').first().click()
  await page.fill(`#input_comments_${second}`, 'Inner shoulder worn to the cord')
  await picture(page, 'quickinspect', { upright: true })

  await page.click('#btn_takeaditionalphotos')
  await takePhoto(page, `#photos_${second} .button`)
  await page.waitForSelector(`#imagepreview_${second} img`)
  await picture(page, 'quickinspect-photos')
  await page.click('#button_additionalphotos_close')
  await page.click('#button_save')
  await page.waitForSelector('#all.shown .vehicle')

  // In the inspection of a single vehicle no wheel has to be measured, and only the arrow leads back.
  await page.evaluate(() => {
    // Set before the page is opened again, so that it opens as the inspection of a single vehicle.
    sessionStorage.setItem('job_current_type', '2')
    sessionStorage.setItem('individualAudit', 'true')
  })
  await openInspection(page)
  expect(await page.inputValue(`#input_treaddepthouter_${first}`)).toBe('12.4')
  await page.click('#btn_takeaditionalphotos')
  await page.waitForSelector(`#imagepreview_${second} img`)
  await page.click('#button_additionalphotos_close')
  // Back must leave the inspection open here, since the next steps go on using its fields.
  await page.goBack()
  await picture(page, 'quickinspect-individual')
  // An emptied depth does not stop the saving here, unlike in the job above.
  await page.fill(`#input_treaddepthinner_${second}`, '')
  await page.click('#button_save')
  await page.waitForSelector('#all.shown .vehicle')
  await openInspection(page)
  await page.click('#button_back')
  await page.waitForSelector('#all.shown .vehicle')

  await page.evaluate(() => {
    // Type 5 opens the same page as an audit, with a save button of its own and the registration
    // in the head.
    sessionStorage.setItem('job_current_type', '5')
    window.brenlow.openPage('quickinspect')
  })
  await page.waitForSelector('#all.shown #button_audit_save')
  await page.click(`[data-wheel="${second}"] .code`)
  const plate = await page.evaluate(() => (JSON.parse(sessionStorage.getItem('vehicledata')!) as { vrm: string }).vrm)
  expect(await page.textContent('.head')).toContain(plate)
  await picture(page, 'quickinspect-audit')

  // What was entered is still there after a visit to the axles.
  await page.fill(`#input_pressure_${second}`, '98.55')
  await page.click('#button_add_edit_schema')
  await page.waitForSelector('#all.shown #button_cancel')
  await page.click('#button_cancel')
  await page.waitForSelector('#all.shown #button_audit_save')
  // The pressure comes back with both decimals, 98.55, so the detour neither lost nor rounded it.
  expect(await page.inputValue(`#input_pressure_${second}`)).toBe('98.55')
  await page.click('#button_audit_save')
  await page.click('#button_areyousure_complete_yes')
  await page.waitForSelector('#all.shown #button_startInspection')
  expect(await sql(page, `select status, quickinspectcomplete from jobs where id = '50054'`)).toEqual([
    { status: 9, quickinspectcomplete: 'true' },
  ])
})
