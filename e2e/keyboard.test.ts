import { expect, test } from 'vitest'
import { device, openApp, openJob, openWheel, signIn, tablet, useBrowser } from './browser'

useBrowser()

test('the Tab key leads through a form, and what has the focus is marked and clear of the head and the bar', async () => {
  const page = await openApp(await device(tablet))
  await signIn(page)
  await openJob(page, '50054')
  await openWheel(page, 'A1')
  const lost: string[] = []
  let stops = 0
  for (; ; stops++) {
    await page.keyboard.press('Tab')
    const place = await page.evaluate(() => {
      const focused = document.activeElement!
      if (focused === document.body) return null
      const marked = focused.closest('.field') ?? focused
      const { left, width, top, bottom } = marked.getBoundingClientRect()
      const isInSight = [top + 4, bottom - 4].every(y =>
        marked.contains(document.elementFromPoint(left + width / 2, y)),
      )
      return { id: focused.id, isFound: isInSight && getComputedStyle(marked).outlineStyle === 'solid' }
    })
    if (!place) break
    if (!place.isFound) lost.push(place.id)
  }
  expect(stops).toBeGreaterThan(30)
  expect(lost).toEqual([])
})
