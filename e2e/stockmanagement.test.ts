import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, isHome, itemsIn, openApp, phone, picture, refuse, scan, signInWithVan, sql, tablet, useBrowser } from './browser'

useBrowser()

const inWarehouse = async (page: Page, containerName: string) =>
  (await itemsIn(page, containerName)).filter(({ IsCasing }) => !IsCasing).map(({ ItemId }) => ItemId).sort()

const onVan = async (page: Page) => (await sql(page, 'select itemId from cache_vehiclestock order by itemId')).flatMap(row => Object.values(row))
const agree = async (page: Page) => expect.poll(() => onVan(page), { timeout: 60_000 }).toEqual(await inWarehouse(page, 'VAN301'))

test.each([['phone', phone], ['tablet', tablet]])('on a %s stock goes from depot to van and back', async (_, size) => {
  const page = await openApp(await device(size))
  await signInWithVan(page)
  await page.click('#button_stockmanagement')
  await page.waitForSelector('#all.shown #table_vehiclestock')
  await page.waitForSelector('#table_requests')
  await picture(page, 'stockmanagement')

  await page.click('#button_unloadvehicle')
  await scan(page, '#btn_unloadstock_scandepot', 'DEP:12')
  await scan(page, '#btn_unloadstock_scancontainer', 'STK:1:2')
  await refuse(page, 'Invalid Barcode STK:1:2')
  await page.fill('#input_unloadstock_container', 'nowhere')
  await page.click('#btn_unloadstock_getcontainer')
  await refuse(page, 'Container NOWHERE Does Not Exist')
  await page.fill('#input_unloadstock_container', ' BIN:returns')
  await picture(page, 'stockmanagement-container')
  await page.click('#btn_unloadstock_getcontainer')
  await page.locator('.unload').first().click()
  await page.locator('.unload').nth(2).click()
  await picture(page, 'stockmanagement-unload')
  await page.click('#button_unload_move')
  await page.locator('#dimmer_stock').waitFor({ state: 'detached' })
  expect(await inWarehouse(page, 'RETURNS')).toHaveLength(2)
  await agree(page)
  await page.click('#button_back')
  await isHome(page)
})
