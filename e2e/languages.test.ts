/*
 * Checks that narrow screens hold their text in six languages. The helpers measure inside the
 * page: words split over two lines, the widest scrollable content, and whether the upload text is
 * uncovered. The first test holds back a server answer so that an upload stays visible while it
 * walks through the screens at two widths. The second gives all fleets a name with a very long
 * word and expects the page to stay as wide as the phone.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, hold, openApp, openJob, phone, press, signIn, sql, useBrowser } from './browser'

useBrowser()

/** Gives the words that are broken at the end of a line without a hyphen. */
const cutWords = (page: Page) =>
  page.evaluate(() => {
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT)
    const range = document.createRange()
    const cut: string[] = []
    for (let text = texts.nextNode(); text; text = texts.nextNode()) {
      // A word is a run of letters and digits, so a hyphen ends it: NORTH-WEST counts as two words
      // and may break after the hyphen.
      for (const { 0: word, index } of text.textContent!.matchAll(/[\p{L}\p{N}]+/gu)) {
        range.setStart(text, index + 1)
        range.setEnd(text, index + word.length)
        // A range yields a rectangle for each line it touches, so two different tops mean that the
        // word goes on in the next line.
        if (new Set([...range.getClientRects()].map(({ top }) => top)).size > 1) cut.push(word)
      }
    }
    return cut
  })

/** Gives the width of the page or of a dialog over it, including what can only be seen by scrolling sideways. */
const contentWidth = (page: Page) =>
  page.evaluate(() =>
    Math.max(
      ...[document.documentElement, ...document.querySelectorAll('.panel, .options')].map(
        ({ scrollWidth }) => scrollWidth,
      ),
    ),
  )

/** Tells whether the text of an upload is in sight from its beginning to its end, beside its spinner. */
const isUploadTold = (page: Page) =>
  page.locator('#div_uploadinprogress').evaluate(text => {
    const { left, right, top, height } = text.getBoundingClientRect()
    const spinner = text.closest('.upload, .line')!.querySelector('.q-spinner')!
    // The topmost element 1 px inside each end must be the text itself. Text that is covered or
    // clipped there yields another element, and a spinner squeezed below 16 px fails too.
    return (
      spinner.clientWidth >= 16 &&
      [left + 1, right - 1].every(x => document.elementFromPoint(x, top + height / 2) === text)
    )
  })

test('a small phone cuts no word, in any language, also beside a long fleet number and during an upload', async () => {
  const page = await openApp(await device({ width: 320, height: 640 }))
  await signIn(page)
  await openJob(page, '50054')
  await sql(page, `update cache_vehicledata set fleetnumber = 'NORTH-WEST 0123456789 0123456789 0123456789 ABCDEF'`)
  // A vehicle kept under this key dates from before the update and would still show the short
  // fleet number.
  await page.evaluate(() => sessionStorage.removeItem('vehicledata'))
  for (const language of ['english', 'french', 'german', 'italian', 'spanish', 'swedish']) {
    await sql(page, `update settings set value = ? where id = 'language'`, [language])
    // An upload goes on until the server answers.
    const answer = await hold('/TabletAPI/PushStatusUpdate_JSON')
    // The queue entry below refers to this row by itemid 1, so the row goes in first.
    await sql(page, `insert into queue_statusupdates (id, jobid, statusid) values (1, '50001', 8)`)
    await sql(page, `insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('status', '50001', 1, 'false')`)
    // The promise is dropped with void on purpose: the upload ends only after answer() further
    // down, and waiting for it here would block the test.
    await page.evaluate(() => void window.brenlow.upload())
    // The job's screen comes first, since it reads the vehicle that the tyre report needs.
    for (const [screen, shown, dialog] of [
      ['job-main', '.vehicle', '#button_ratesandcharges'],
      ['home', '.tiles'],
      ['fleetaudithome', '.cards'],
      ['tyrereport', '.names'],
      ['jobsonhold', '.cards'],
      ['settings', '.section', '#button_updatecacheddata'],
    ] as const) {
      await page.evaluate(name => window.brenlow.openPage(name), screen)
      await page.waitForSelector(`#all.shown ${shown}`)
      // The upload text is checked before a dialog opens, as a dialog could lie over it.
      for (const width of [phone.width, 320]) {
        await page.setViewportSize({ width, height: 640 })
        expect(await isUploadTold(page), `${screen} in ${language}`).toBe(true)
      }
      if (dialog) {
        await page.click(dialog)
        await page.waitForSelector('.panel')
      }
      for (const width of [phone.width, 320]) {
        await page.setViewportSize({ width, height: 640 })
        expect(await cutWords(page), `${screen} in ${language}`).toEqual([])
        // The scroll width of the document is at least that of the window, so equality means that
        // neither the page nor a dialog sticks out.
        expect(await contentWidth(page), `${screen} in ${language}`).toBe(width)
      }
    }
    // Lets the upload finish and waits for an empty queue, so that the next language starts with
    // just its own entry.
    await answer()
    await expect.poll(() => sql(page, 'select id from uploadqueue')).toEqual([])
  }
})

test('a long word in the name of a fleet breaks', async () => {
  const page = await openApp(await device({ width: 320, height: 640 }))
  await signIn(page)
  const name = 'Schwerlastspeditionsgesellschaft Ardenham'
  // There is no where clause: every fleet gets the name, whichever comes first on the screen. Its
  // first word has 32 letters and no place to break.
  await sql(page, 'update cache_fleetdata set name = ?, fullname = ?', [name, name])
  await press(page, 'button_fleetaudithome')
  await page.locator('h2', { hasText: name }).first().waitFor()
  expect(await contentWidth(page)).toBe(320)

  await page.evaluate(() => window.brenlow.openPage('newsupplyonly'))
  await page.locator('#all.shown #input_fleet').pressSequentially('ha')
  await page.locator('.options .q-item', { hasText: name }).first().waitFor()
  // The open list of options counts here as well, since contentWidth also measures .options.
  expect(await contentWidth(page)).toBe(320)
})
