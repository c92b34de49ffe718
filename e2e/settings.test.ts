import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, isHome, openApp, phone, picture, signIn, sql, tablet, useBrowser } from './browser'

useBrowser()

const stored = async (page: Page, id: string) => ((await sql(page, `select value from settings where id = ?`, [id])) as { value: string }[])[0]!.value

async function openSettings(page: Page) {
  await page.click('#button_settings')
  await page.waitForSelector('#all.shown #button_applychanges')
}

test.each([['phone', phone], ['tablet', tablet]])('on a %s the fitter changes his settings without a signal', async (_, size) => {
  const context = await device(size)
  const page = await openApp(context)
  await signIn(page)
  await openSettings(page)
  await picture(page, 'settings')
  await context.setOffline(true)
  await page.click('#radiobutton_lang_german')
  await page.click('#checkbox_wheelorder_clock')
  await page.click('#checkbox_sendphotosonpause')
  await page.click('#button_applychanges')
  await page.waitForSelector('#all.shown >> text=Reihenfolge')
  await picture(page, 'settings-german')
  expect([await stored(page, 'language'), await stored(page, 'wheelpositionorder'), await stored(page, 'sendphotosonpause')]).toEqual(['german', 'clock', 'false'])
  await page.click('#button_back')
  await isHome(page)
})
