/*
 * Ends the page again and again without a signal and checks that the fitter gets back the same
 * screen with what he had typed. One job is taken through its details, a tyre, the tyre report and
 * the signatures, then paused. The lists on the home screen follow.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { comeBack, device, openApp, openJob, signIn, sql, useBrowser, waitForHome } from './browser'

useBrowser()

const open = async (page: Page, button: string, shown: string) => {
  // Buttons such as #button_cancel and #button_back occur on several screens, so the click is
  // limited to the one that is shown.
  await page.click(`.screen:has(#all.shown) ${button}`)
  await page.waitForSelector(`#all.shown ${shown}`)
}

test('a page that ends opens again where the fitter was, as entered so far, without a signal', async () => {
  const context = await device()
  const page = await openApp(context)
  await signIn(page)
  await sql(page, `insert into jobs (id, status, jobtypeid) values ('50001', 4, 2), ('50002', 12, 2)`)
  await openJob(page, '50054')
  // Only a page under the control of the service worker can load again offline, so this must come
  // before the signal goes.
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  await context.setOffline(true)
  await comeBack(page)

  await page.click('#button_details')
  await page.fill('#input_details_ordernumber', 'PO 77')
  await comeBack(page)
  // The dialog has to be opened again after the page comes back, unlike the screens below, which
  // return by themselves.
  await page.click('#button_details')
  expect(await page.inputValue('#input_details_ordernumber')).toBe('PO 77')
  await page.click('#button_details_close')

  await open(page, '.tyre:has(img[alt="A1"])', '#button_save')
  await page.fill('#input_serialnumber', 'DOT 77')
  await comeBack(page)
  expect(await page.inputValue('#input_serialnumber')).toBe('DOT 77')
  await open(page, '#button_cancel', '.vehicle')

  await open(page, '#button_tyrereport', '#table_quickinspection')
  // The locator is looked up at each use, so it also finds the field in the page that opens again.
  const pressure = page.locator('input[id^=input_pressure_]').first()
  await pressure.fill('104')
  await comeBack(page)
  expect(await pressure.inputValue()).toBe('104')
  await open(page, '#button_back', '.vehicle')

  await open(page, '#button_signatures', '#table_summary')
  await page.fill('#input_location', 'Hof 2')
  await comeBack(page)
  expect(await page.inputValue('#input_location')).toBe('Hof 2')
  await open(page, '#button_cancel', '.vehicle')

  await page.click('#button_pause')
  await page.click('#button_areyousure_pause_yes')
  await waitForHome(page)
  for (const list of ['jobsonhold', 'jobstodo', 'completedjobs']) {
    await open(page, `#button_${list}`, `#table_${list}`)
    await comeBack(page)
    await page.waitForSelector(`#table_${list}`)
    await open(page, '#button_back', '#button_logout')
  }
  await comeBack(page)
  await waitForHome(page)
})
