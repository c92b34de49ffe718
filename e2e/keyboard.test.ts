/*
 * Drives forms by keyboard in a real browser and measures where the focus and the lists of options
 * land. Each test signs in on a page of its own, brings up a form, and reads positions inside the
 * page with getBoundingClientRect. Two tests then enlarge the page through a CDP session, which
 * shrinks the visual viewport as an open keyboard would, and measure the list against its field.
 */
import { expect, test } from 'vitest'
import { device, openApp, openJob, openWheel, press, signIn, tablet, useBrowser } from './browser'

useBrowser()

test('the Tab key leads through a form, and what has the focus is marked and clear of the head and the bar', async () => {
  const page = await openApp(await device(tablet))
  await signIn(page)
  await openJob(page, '50054')
  await openWheel(page, 'A1')
  const lost: string[] = []
  let stops = 0
  // The loop has no upper limit: it ends once Tab has left the last element and the focus is back
  // on the body.
  for (; ; stops++) {
    await page.keyboard.press('Tab')
    const place = await page.evaluate(() => {
      const focused = document.activeElement!
      if (focused === document.body) return null
      const marked = focused.closest('.field') ?? focused
      const { left, width, top, bottom } = marked.getBoundingClientRect()
      // Tests two points on the middle line, 4 px inside the top and bottom edges: a field from
      // 100 to 140 is probed at 104 and 136. A bar lying over either point, or a point outside the
      // window, makes this false.
      const isInSight = [top + 4, bottom - 4].every(y =>
        marked.contains(document.elementFromPoint(left + width / 2, y)),
      )
      return { id: focused.id, isFound: isInSight && getComputedStyle(marked).outlineStyle === 'solid' }
    })
    if (!place) break
    if (!place.isFound) lost.push(place.id)
  }
  // Without this count an empty list of lost stops would also pass when Tab leads nowhere.
  expect(stops).toBeGreaterThan(30)
  expect(lost).toEqual([])
})

test('the results of a search stand beside its field and in sight, also when the keyboard opens over them', async () => {
  const context = await device({ width: 390, height: 540 })
  const page = await openApp(context)
  await signIn(page)
  await press(page, 'button_newjob', 'button_supplyonly')
  await page.locator('#input_fleet').pressSequentially('ha')
  await page.locator('.options .q-item').nth(5).waitFor()

  const place = () =>
    page.evaluate(() => {
      const [list, field] = ['.options', '.field:focus-within'].map(name =>
        document.querySelector(name)!.getBoundingClientRect(),
      ) as [DOMRect, DOMRect]
      // Both rectangles count from the layout viewport, and so does offsetTop, which makes them
      // comparable. At a factor of 1.5 a height of 540 leaves about 360 in sight.
      const { offsetTop, height } = visualViewport!
      return {
        isInSight: list.top >= offsetTop && list.bottom <= offsetTop + height,
        isBeside: Math.min(Math.abs(list.top - field.bottom), Math.abs(list.bottom - field.top)) < 2,
      }
    })
  const browser = await context.newCDPSession(page)
  // An enlarged page is in sight only in part, as one beneath a keyboard.
  for (const pageScaleFactor of [1, 1.5]) {
    await browser.send('Emulation.setPageScaleFactor', { pageScaleFactor })
    await expect
      .poll(place, { message: `enlarged ${pageScaleFactor} times` })
      .toEqual({ isInSight: true, isBeside: true })
  }
})

test('a list in which nothing can be typed stays below its field while the keyboard of the field before leaves', async () => {
  const context = await device()
  const page = await openApp(context)
  await signIn(page)
  await openJob(page, '50054')
  await press(page, 'button_tyrereport')
  await page.locator('.wheel .code').nth(2).click()
  const browser = await context.newCDPSession(page)
  await browser.send('Emulation.setPageScaleFactor', { pageScaleFactor: 1.5 })
  const field = page.locator('[id^=select_tyrecondition] .field')
  const cell = (await field.boundingBox())!
  const inSight = await page.evaluate(() => visualViewport!.height)
  // A precondition for the last check: there is more room above the field than below it, so a list
  // that went to the roomier side would open above and fail.
  expect(cell.y).toBeGreaterThan(inSight - cell.y - cell.height)
  await field.click()
  const list = (await page.locator('.options').boundingBox())!
  expect(Math.abs(list.y - cell.y - cell.height)).toBeLessThan(2)
})
