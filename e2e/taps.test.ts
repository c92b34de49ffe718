import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, openApp, openJob, signIn, useBrowser, withCamera } from './browser'

useBrowser(...withCamera)

/** As in gloves: gives what the second tap has pressed on the screen, once the first has closed something over it. */
async function tapTwice(page: Page, selector: string) {
  const control = page.locator(selector).first()
  await control.click({ trial: true })
  const { x, y, width, height } = (await control.boundingBox())!
  const pressed = page.evaluate(selector => new Promise(tell => {
    addEventListener('click', ({ target }) => {
      if ((target as Element).closest('.screen')) tell((target as Element).outerHTML)
    }, { capture: true })
    const look = setInterval(() => {
      if (document.querySelector(selector)) return
      clearInterval(look)
      setTimeout(tell, 600, 'nothing')
    }, 10)
  }), selector)
  await page.touchscreen.tap(x + width / 2, y + height / 2)
  await control.waitFor({ state: 'detached' })
  await page.touchscreen.tap(x + width / 2, y + height / 2)
  return pressed
}

test('the second of two quick taps on what closes a list, a dialog, an alert or the camera presses nothing below', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, '50054')
  await page.click('.tyre:has(img[alt="A1"])')
  await page.click('#all.shown #div_worktype .label')
  await page.click('.options .q-item:has-text("Tyre Fit")')
  expect(await tapTwice(page, '#button_ok')).toBe('nothing')
  await page.click('#div_tyrecondition .label')
  expect(await tapTwice(page, '.options .q-item')).toBe('nothing')
  await page.click('#button_removedtyredetails_show')
  expect(await tapTwice(page, '#button_removedtyredetails_done')).toBe('nothing')
  await page.click('#button_takephoto')
  expect(await tapTwice(page, '#button_take_photo:enabled')).toBe('nothing')
})
