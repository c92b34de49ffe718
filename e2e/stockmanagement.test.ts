/*
 * Moves stock from a van to a depot and back, and after each saved move checks that the app's own
 * list of van stock equals the warehouse's. `onVan` reads the local table, `inWarehouse` reads a
 * container through `itemsIn`, and `agree` compares the two. The single test unloads on a tablet,
 * then shrinks the same page to a phone and loads free and requested stock, so every part starts
 * from the van as the last one left it.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  choose,
  closeMessage,
  device,
  itemsIn,
  openApp,
  phone,
  picture,
  scan,
  signInWithVan,
  sql,
  tablet,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/**
 * Casings are left out, as the van's list is compared without them. Both lists are sorted, because
 * `toEqual` compares arrays place by place.
 */
const inWarehouse = async (page: Page, containerName: string) =>
  (await itemsIn(page, containerName))
    .filter(({ IsCasing }) => !IsCasing)
    .map(({ ItemId }) => ItemId)
    .sort()

const onVan = async (page: Page) =>
  (await sql(page, 'select itemId from cache_vehiclestock order by itemId')).flatMap(row => Object.values(row))
/**
 * The warehouse is read once and the local list again and again until it matches. So call this
 * after the move has been saved, or it waits for an outdated list.
 */
const agree = async (page: Page) => expect.poll(() => onVan(page)).toEqual(await inWarehouse(page, 'VAN301'))

test('stock goes from van to depot on a tablet, and back on a phone', async () => {
  const page = await openApp(await device(tablet))
  await signInWithVan(page)
  await page.click('#button_stockmanagement')
  await page.waitForSelector('#all.shown #table_vehiclestock')
  await page.waitForSelector('#table_requests')
  await picture(page, 'stockmanagement')

  await page.click('#button_unloadvehicle')
  await scan(page, '#btn_unloadstock_scandepot', 'DEP:12')
  // A stock barcode is no container and must be refused here.
  await scan(page, '#btn_unloadstock_scancontainer', 'STK:1:2')
  await closeMessage(page, 'Invalid Barcode STK:1:2')
  await page.fill('#input_unloadstock_container', 'nowhere')
  await page.click('#btn_unloadstock_getcontainer')
  await closeMessage(page, 'Container NOWHERE Does Not Exist')
  // A leading space, the BIN: prefix and small letters must still lead to RETURNS.
  await page.fill('#input_unloadstock_container', ' BIN:returns')
  await picture(page, 'stockmanagement-container')
  await page.click('#btn_unloadstock_getcontainer')
  await page.locator('.unload').first().click()
  await page.locator('.unload').nth(2).click()
  await picture(page, 'stockmanagement-unload')
  await page.click('#button_unload_move')
  await page.locator('#dimmer_stock').waitFor({ state: 'detached' })
  // Two lines were moved and two items are there, so the container held nothing but casings
  // before.
  expect(await inWarehouse(page, 'RETURNS')).toHaveLength(2)
  await agree(page)

  await page.setViewportSize(phone)
  await page.click('#button_loadvehicle')
  await page.getByRole('dialog').waitFor()
  await picture(page, 'stockmanagement-load')
  await page.click('#btn_loadstock_loadfreestock')
  await page.fill('#input_loadstock_depotid', '12')
  await page.fill('#input_loadstock_container', 'bay1')
  await page.click('#btn_loadstock_getcontainer')
  await page.click('#btn_loadstock_addstock')
  await closeMessage(page, 'Stock Code Must be Provided.')
  await page.fill('#input_loadstock_stockcode', 'steel')
  await page.locator('.options .q-item').click()
  await choose(page, 'loadstock_quantity', '2')
  await page.click('#btn_loadstock_addstock')
  const flap = 'STK:40011:790407'
  await scan(page, '#btn_loadstock_scanstock', flap)
  await page.locator('#table_loadstock_stock').getByText('FL20').waitFor()
  // The same barcode a second time must be refused, as that item is already in the load.
  await scan(page, '#btn_loadstock_scanstock', flap)
  await closeMessage(page, `Unable to find stock matching barcode ${flap}`)
  await picture(page, 'stockmanagement-free')
  const before = await onVan(page)
  await page.click('#button_loadstock_save')
  await page.locator('#dimmer_stock').waitFor({ state: 'detached' })
  // Two pieces of steel and one scanned flap make three.
  await expect.poll(() => onVan(page)).toHaveLength(before.length + 3)
  await agree(page)

  // Puts one of the two items of request 9003 into the load. It runs twice, because after the
  // refused mismatch the count has to stand at 1 / 2 again.
  const collect = async () => {
    await page.click('#btn_loadstock_loadrequestedstock')
    await page.fill('#input_loadstock_requestedstockdepotid', '12')
    await page.click('#btn_loadstock_confirmrequeststockdepot')
    await page.click('#button_loadstock_loadrequeststock_9003')
    await page.locator('#table_loadstock_requests').getByText('1 / 2').waitFor()
  }
  await page.click('#button_loadvehicle')
  await collect()
  await picture(page, 'stockmanagement-requested')
  // Saving with 1 of 2 items asks about the difference, and the no leads back to loading without a
  // save.
  await page.click('#button_loadstock_save')
  await picture(page, 'stockmanagement-mismatch')
  await page.click('#button_mismatch_no')
  await collect()
  await scan(page, '#btn_loadstock_scanrequestedstock', 'T6345')
  await page.locator('#table_loadstock_requests').getByText('2 / 2').waitFor()
  await page.click('#button_loadstock_save')
  await page.locator('#dimmer_stock').waitFor({ state: 'detached' })
  await page.locator('#table_requests').getByText('R3').waitFor({ state: 'detached' })
  // The three free items from before and the two requested ones make five.
  await expect.poll(() => onVan(page)).toHaveLength(before.length + 5)
  await agree(page)
  await page.click('#button_back')
  await waitForHome(page)
})
