/*
 * Checks that a quick second tap at the same place does not press what appears once the first tap
 * has closed or moved a control. `pressedBelow` taps once and then asks the page what lies at that
 * point, without really tapping twice. The tests use it on an alert, a list, a dialog, the camera
 * and the lines of a tyre report.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, openApp, openJob, signIn, tablet, useBrowser, withCamera } from './browser'

useBrowser(...withCamera)

/**
 * Taps the control, which then closes or moves. Gives the part of the screen that a second tap at the same
 * place would press right after that, if there is any.
 */
async function pressedBelow(page: Page, selector: string) {
  const control = page.locator(selector).first()
  // The trial waits until the control is visible, still and uncovered but does not press it, so
  // the box is measured at rest.
  await control.click({ trial: true })
  const { x, y, width, height } = (await control.boundingBox())!
  const at = [x + width / 2, y + height / 2] as const
  // The promise sits in an object so that `evaluateHandle` returns at once, with the observer
  // running before the tap.
  const second = await control.evaluateHandle(
    (control, at) => ({
      pressed: new Promise<string | undefined>(tell => {
        const { top } = control.getBoundingClientRect()
        const watch = new MutationObserver(() => {
          // Other changes of the page are passed over until the control is gone or has another
          // top. If neither happens, the promise stays open and the test runs into its time limit.
          if (control.isConnected && control.getBoundingClientRect().top === top) return
          watch.disconnect()
          // The timeout lets the work under way finish first. `elementFromPoint` skips elements
          // that take no pointer events, and the result is undefined when the element found is not
          // inside a `.screen`.
          setTimeout(() => tell(document.elementFromPoint(...at)?.closest('.screen *')?.outerHTML))
        })
        watch.observe(document.body, { childList: true, subtree: true })
      }),
    }),
    at,
  )
  await page.touchscreen.tap(...at)
  return second.evaluate(({ pressed }) => pressed)
}

test('the second of two quick taps on what closes a list, a dialog, an alert or the camera presses nothing below', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, '50054')
  await page.click('.tyre:has(img[alt="A1"])')
  await page.click('#all.shown #div_worktype .label')
  await page.click('.options .q-item:has-text("Tyre Fit")')
  expect(await pressedBelow(page, '#button_ok')).toBeUndefined()
  await page.click('#div_tyrecondition .label')
  expect(await pressedBelow(page, '.options .q-item')).toBeUndefined()
  await page.click('#button_removedtyredetails_show')
  expect(await pressedBelow(page, '#button_removedtyredetails_done')).toBeUndefined()
  await page.click('#button_takephoto')
  // The button is enabled once a photo can be taken, and the tap has to wait for that.
  expect(await pressedBelow(page, '#button_take_photo:enabled')).toBeUndefined()
})

test('a second quick tap presses nothing where the line of a wheel has moved away', async () => {
  const page = await openApp(await device(tablet))
  await signIn(page)
  await openJob(page, '50005')
  await page.click('#button_tyrereport')
  await page.click('#all.shown #btnServiceable_yes_A1')
  // A1 has been answered first, so that the answer for B1 is the one that moves its line away
  // under the finger.
  expect(await pressedBelow(page, '#btnServiceable_yes_B1')).toBeUndefined()
})
