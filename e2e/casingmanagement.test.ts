/*
 * Two devices without a signal hand casings, and then stock, from one van to the other by showing
 * and reading codes. A screenshot of the code on one page becomes the camera picture of the other,
 * so the codes pass between the pages with no network. Each page's own tables are read with sql to
 * check what its van holds. After both devices have uploaded, itemsIn tells whether the warehouse
 * agrees. A second, independent test moves one casing from a van into a container of a depot.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  closeMessage,
  device,
  itemsIn,
  openApp,
  picture,
  scan,
  signInWithVan,
  sql,
  tablet,
  uploadAll,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/** Scans a code that another device shows. The page gets a camera that sees the picture of that code. */
async function readFrom(code: Locator, page: Page, button: string) {
  await code.scrollIntoViewIfNeeded()
  // As a data URL the picture travels into the page as plain text, so the page can load it while
  // it is offline.
  const seen = `data:image/png;base64,${(await code.screenshot()).toString('base64')}`
  await page.evaluate(async seen => {
    const image = new Image()
    image.src = seen
    await image.decode()
    const canvas = document.createElement('canvas')
    // The extra 80 pixels leave a white border of 40 on each side, since the image is drawn at 40,
    // 40. A code of 200 by 200 gives a canvas of 280 by 280. Readers of QR codes need such a quiet
    // zone around the pattern.
    Object.assign(canvas, { width: image.width + 80, height: image.height + 80 })
    const light = canvas.getContext('2d')!
    const draw = () => {
      light.fillStyle = 'white'
      light.fillRect(0, 0, canvas.width, canvas.height)
      light.drawImage(image, 40, 40)
    }
    // This replaces the camera of the page and stays in force for later scans, so it has to be in
    // place before the button below opens the camera. A further call puts its own picture in its
    // place.
    navigator.mediaDevices.getUserMedia = async () => {
      const film = canvas.captureStream()
      // A captured canvas gives a new frame only when something is painted. Drawing the same
      // picture every 50 milliseconds keeps frames coming for a reader that starts late.
      setInterval(draw, 50)
      return film
    }
  }, seen)
  await page.click(button)
  // The sheet goes away once the code is read, so a caller may look for the result as soon as this
  // returns.
  await page.locator('dialog.sheet').waitFor({ state: 'detached' })
}

async function open(page: Page, screen: 'casingmanagement' | 'stockmanagement') {
  await page.click(`#button_${screen}`)
  await page.waitForSelector('#all.shown #button_refresh')
}

async function goHome(page: Page) {
  await page.click('#button_back')
  await waitForHome(page)
}

/** Confirms the transfer. Back before that must not end it, as codes were already read or shown. */
async function confirm(page: Page) {
  // If this closed the dialog, the button of the next line would be gone and the click would time
  // out.
  await page.goBack()
  await page.click('#btn_transfer_confirm')
  await page.locator('#modal_transfer').waitFor({ state: 'detached' })
}

/**
 * The order by id makes the lists comparable with toEqual, and lets the tests name casings by
 * their place.
 */
const casingsOf = async (page: Page) =>
  (await sql(page, 'select itemId from cache_casings order by itemId')).map(({ itemId }) => itemId)

/**
 * The key is ItemId here but itemId in the local tables. Both helpers reduce their rows to bare
 * ids, so that their results can be compared.
 */
const inWarehouse = async (page: Page, containerName: string) =>
  (await itemsIn(page, containerName)).map(({ ItemId }) => ItemId)

test('without a signal casings and stock go from one van to another by codes; the warehouse hears of it from both', async () => {
  const [sending, receiving] = [await device(), await device(tablet)]
  const [sender, receiver] = [await openApp(sending), await openApp(receiving)]
  await signInWithVan(sender)
  await signInWithVan(receiver, 'BR71KLE', 'lee.marlow')
  // The casings are opened while there is still a signal, because the rest of the transfer has to
  // work from what the devices have stored.
  for (const page of [sender, receiver]) await open(page, 'casingmanagement')
  // The checks after the transfer need exactly three casings in the first van and one in the
  // second, whose id is higher than the two that are handed over.
  const [[first, second, third], [own]] = [await casingsOf(sender), await casingsOf(receiver)]
  await picture(sender, 'casingmanagement')
  for (const context of [sending, receiving]) await context.setOffline(true)

  await receiver.click('#button_transfercasing')
  await picture(receiver, 'casingmanagement-ways')
  await receiver.click('#btn_transfer_receive')
  await picture(receiver, 'casingmanagement-receive')
  await sender.click('#button_transfercasing')
  await sender.click('#btn_transfer_send')
  // The receiver shows a code first, and the sender reads from it who the recipient is. Only then
  // does the sender list what is handed over.
  await readFrom(receiver.locator('.qr'), sender, '#btn_transfer_scanrecipient')

  const [casing] = (await sql(
    sender,
    `select casingStockCode, casingSerialNumber, fullname from cache_casings c
    join cache_fleetdata f on f.id = c.fleetId where itemId = ?`,
    [first],
  )) as Record<string, string>[]
  // The stock code is typed in lower case and the fleet with just six characters of its name, so
  // the casing is found only if the form accepts both.
  await sender.fill('#input_transfer_input_stockcode', casing!.casingStockCode!.toLowerCase())
  await sender.fill('#input_transfer_input_serialnum', casing!.casingSerialNumber!)
  await sender.fill('#input_transfer_input_fleet', casing!.fullname!.slice(0, 6))
  await sender.click('#btn_transfer_add')
  await sender.locator('#table_transfer', { hasText: String(first) }).waitFor()
  const [label] = await sql(sender, 'select casingBarcode from cache_casings where itemId = ?', [second])
  // The camera still shows the recipient's code from the last reading. Now it fails, so the second
  // casing has to be added from the text of its barcode. The void keeps evaluate from trying to
  // return the assigned function.
  await sender.evaluate(() => void (navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('Broken'))))
  await scan(sender, '#btn_transfer_scan', String(label!.casingBarcode))
  await sender.locator('#table_transfer', { hasText: String(second) }).waitFor()
  await picture(sender, 'casingmanagement-send')
  await sender.click('#btn_transfer_share')
  await picture(sender, 'casingmanagement-codes')

  // This locator must match a single element, so both casings have to fit into one code.
  await readFrom(sender.locator('.qr'), receiver, '#btn_transfer_scan')
  await receiver.locator('#table_transfer', { hasText: String(second) }).waitFor()
  await picture(receiver, 'casingmanagement-received')
  for (const page of [sender, receiver]) await confirm(page)
  // Both devices are still offline, so these lists show that confirming alone changes the stored
  // casings on each side.
  expect(await casingsOf(sender)).toEqual([third])
  expect(await casingsOf(receiver)).toEqual([first, second, own])

  for (const page of [sender, receiver]) {
    await goHome(page)
    await open(page, 'stockmanagement')
    await page.click('#button_transferstock')
  }
  await receiver.click('#btn_transfer_receive')
  await sender.click('#btn_transfer_send')
  await readFrom(receiver.locator('.qr'), sender, '#btn_transfer_scanrecipient')
  // The first two codes are raised by one with More and the last stays single, which makes 2 + 2 +
  // 1 = 5 items.
  for (const code of ['nut32', 'fl20', 'wh2275']) {
    await sender.fill('#input_transfer_input_stockcode', code)
    await sender.click('#btn_transfer_add')
    const line = sender.locator('#table_transfer li', { hasText: code })
    await line.waitFor()
    if (code !== 'wh2275') await line.locator('[aria-label="More"]').click()
  }
  await picture(sender, 'stockmanagement-send')
  await sender.click('#btn_transfer_share')
  await picture(sender, 'stockmanagement-codes')
  // The codes may be read in any order, and one may be read twice.
  const receive = (place: number) => readFrom(sender.locator('.qr').nth(place), receiver, '#btn_transfer_scan')
  const lines = receiver.locator('#table_transfer tbody tr')
  // The second code is read first and brings two lines. Reading it again only gives a message, and
  // the first code then brings the other three, which makes five.
  await receive(1)
  await expect.poll(() => lines.count()).toBe(2)
  await receive(1)
  await closeMessage(receiver, 'Stock Already Received')
  await receive(0)
  await expect.poll(() => lines.count()).toBe(5)
  await picture(receiver, 'stockmanagement-received')
  for (const page of [sender, receiver]) await confirm(page)
  const handed = (
    await sql(receiver, 'select itemId from cache_vehiclestock where itemId < 20000 order by itemId')
  ).map(({ itemId }) => itemId)
  // Five separate items match the five lines that were received.
  expect(handed).toHaveLength(5)

  // The receiver uploads first, so the warehouse hears of the gain before it hears of the loss. It
  // has to cope with that order.
  for (const [context, page] of [
    [receiving, receiver],
    [sending, sender],
  ] as const) {
    await context.setOffline(false)
    await goHome(page)
    await uploadAll(page)
  }
  // The warehouse is asked about both vans only after both uploads, as one report alone would
  // leave the transfer half known.
  const [left, there] = [await inWarehouse(sender, 'VAN301'), await inWarehouse(sender, 'VAN302')]
  expect(left).toContain(third)
  // The vans may hold other stock as well, so this asks only that the handed items are among what
  // is there.
  expect(there).toEqual(expect.arrayContaining([...handed, first, second, own]))
  // No item may be in both vans at once, which would happen if the sender's report were lost.
  expect(left.filter(itemId => there.includes(itemId))).toEqual([])
})

test('casings are unloaded to a container of a depot', async () => {
  const page = await openApp(await device())
  await signInWithVan(page)
  await open(page, 'casingmanagement')
  const [first, ...others] = await casingsOf(page)
  await page.click('#button_unloadcasing')
  await page.fill('#input_unloadcasing_depotid', '12')
  // The leading space and the small letters are deliberate: the message below names the container
  // as BIN:NONE, so the input is trimmed and put in capitals.
  await page.fill('#input_unloadcasing_container', ' bin:none')
  await page.click('#btn_unloadcasing_getcontainer')
  await closeMessage(page, 'Container BIN:NONE Does Not Exist')
  // The prefix belongs to what is typed, while the warehouse knows the same container as R1 in the
  // check below.
  await page.fill('#input_unloadcasing_container', 'BIN:r1')
  await page.click('#btn_unloadcasing_getcontainer')
  await page
    .locator('#table_unloadcasing > *', { hasText: String(first) })
    .locator('.unload')
    .click()
  await picture(page, 'casingmanagement-unload')
  await page.click('#button_unload_move')
  // The move goes on after the click, so the local list is asked again until the casing has left
  // it.
  await expect.poll(() => casingsOf(page)).toEqual(others)
  expect(await inWarehouse(page, 'R1')).toContain(first)
  expect(await inWarehouse(page, 'VAN301')).toEqual(expect.arrayContaining(others))
})
