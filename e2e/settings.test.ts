/*
 * Follows one fitter through the settings, first online on a phone, then offline on a tablet.
 * Online, a download fails halfway, the van's stock refuses to refresh while work is queued, and
 * the queue is released and sent. Offline, language and options are changed and read back from the
 * settings table. Once the connection returns, data in the new language must arrive.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  comeBack,
  device,
  hold,
  openApp,
  picture,
  signInWithVan,
  sql,
  tablet,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/**
 * Turns the rows into one object, such as { language: 'german' }, so a test can compare just the
 * settings it cares about.
 */
const settings = async (page: Page) =>
  Object.fromEntries(
    ((await sql(page, 'select id, value from settings')) as { id: string; value: string }[]).map(({ id, value }) => [
      id,
      value,
    ]),
  )
const isOpen = (page: Page, title: string) => page.waitForSelector(`#all.shown >> text=${title}`)

test('the fitter brings his data up to date on a phone, and changes his settings on a tablet without a signal', async () => {
  const context = await device()
  const page = await openApp(context)
  await signInWithVan(page)
  // A held entry stays in the queue. It blocks the stock refresh further down and is what the
  // release then has to free.
  await sql(page, `insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('fitterStatus', '7', 1, 'true')`)
  await page.click('#button_settings')
  await isOpen(page, 'Language:')
  await picture(page, 'settings')

  await page.click('#button_updatecacheddata')
  await page.getByRole('dialog').waitFor()
  await picture(page, 'cacheddata')
  for (const name of ['Tyre Brand Data', 'Work Item Types']) await page.getByRole('checkbox', { name }).click()
  // Set before the click, so that the download waits and its progress text stays long enough for
  // the picture.
  const answer = await hold('/TabletAPI/GetBulkTyreBrands')
  await page.click('#button_cacheddata_update')
  await page.getByText('Caching tire brand data...').waitFor()
  await picture(page, 'cacheddata-running')
  // A failed download does not end the run: after its message is closed, the update still reports
  // that it is complete.
  await answer({ status: 500 })
  await page.getByText('Failed to download Tyre Brand data - please try again later.').waitFor()
  await page.click('#button_ok')
  await page.getByText('Update complete!').waitFor()
  await page.click('#button_cacheddata_close')

  await page.click('#button_refreshvehiclestock')
  await picture(page, 'settings-refresh')
  await page.click('#button_areyousure_refreshvehiclestock_yes')
  await page.getByText('Until the Upload Queue has Processed').waitFor()
  await page.click('#button_ok')
  await page.click('#button_releasehelditems')
  // Waits until no entry is held any more, since the upload that follows has to empty the queue.
  await page.waitForFunction(() => document.querySelector<HTMLInputElement>('#input_numberofhelditems')!.value === '0')
  await page.click('#button_uploadcachedjobs')
  await expect.poll(() => sql(page, 'select id from uploadqueue')).toEqual([])

  await page.setViewportSize(tablet)
  await context.setOffline(true)
  for (let tap = 0; tap < 7; tap++) await page.click('#label_lang_italian')
  await page.fill('#input_transactioncount', '1287')
  // Chosen after the taps on the Italian label, so German is the language that gets saved.
  await page.click('#radiobutton_lang_german')
  await page.click('#checkbox_wheelorder_clock')
  await page.click('#checkbox_sendphotosonpause')
  await page.click('#button_applychanges')
  await isOpen(page, 'Sprache:')
  await picture(page, 'settings-german')
  // Compares the four named settings and ignores others. One click turned sendphotosonpause to
  // 'false', while backgroundupload was not touched.
  expect(await settings(page)).toMatchObject({
    language: 'german',
    wheelpositionorder: 'clock',
    sendphotosonpause: 'false',
    backgroundupload: 'true',
  })
  expect(await page.inputValue('#input_transactioncount')).toBe('1287')
  await page.click('#button_back')
  await waitForHome(page)

  const casingsGoTo = () => sql(page, 'select group_concat(description) places from cache_casingdestinations')
  // Read while still offline: the screens are German by now, but these descriptions are the ones
  // downloaded in English. The poll below waits until they differ.
  const english = await casingsGoTo()
  await context.setOffline(false)
  await comeBack(page)
  await expect.poll(casingsGoTo).not.toEqual(english)
})
