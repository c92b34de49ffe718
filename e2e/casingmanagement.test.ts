import type { Locator, Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, isHome, openApp, picture, signInWithVan, sql, tablet, useBrowser } from './browser'

useBrowser()

/** What its camera sees is the other device's screen. */
async function pointAt(page: Page, code: Locator) {
  await code.scrollIntoViewIfNeeded()
  const seen = `data:image/png;base64,${(await code.screenshot()).toString('base64')}`
  await page.evaluate(async seen => {
    const image = new Image()
    image.src = seen
    await image.decode()
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width: image.width + 80, height: image.height + 80 })
    const light = canvas.getContext('2d')!
    const draw = () => {
      light.fillStyle = 'white'
      light.fillRect(0, 0, canvas.width, canvas.height)
      light.drawImage(image, 40, 40)
    }
    navigator.mediaDevices.getUserMedia = async () => {
      const film = canvas.captureStream()
      setInterval(draw, 50)
      return film
    }
  }, seen)
}

async function scan(page: Page, button: string, code: Locator) {
  await pointAt(page, code)
  await page.click(button)
  await page.locator('dialog.sheet').waitFor({ state: 'detached' })
}

async function openCasings(page: Page) {
  await page.click('#button_casingmanagement')
  await page.waitForSelector('#all.shown #table_casings')
}

const casingsOf = async (page: Page) => (await sql(page, 'select itemId from cache_casings order by itemId')).map(({ itemId }) => itemId)

const inWarehouse = (page: Page, containerName: string) => page.evaluate(async containerName => {
  const query = new URLSearchParams({ containerName, depotId: '12', token: sessionStorage.getItem('sessiontoken')! })
  const items = await (await fetch(`/api/LiveStockAPI/GetAllItemsByContainer?${query}`)).json() as { ItemId: number; IsCasing: boolean }[]
  return items.filter(({ IsCasing }) => IsCasing).map(({ ItemId }) => ItemId)
}, containerName)

test('without a signal casings go from one van to another by codes; the warehouse hears of it from both', async () => {
  const [sending, receiving] = [await device(), await device(tablet)]
  const [sender, receiver] = [await openApp(sending), await openApp(receiving)]
  await signInWithVan(sender)
  await signInWithVan(receiver, 'BR71KLE', 'lee.marlow')
  for (const page of [sender, receiver]) await openCasings(page)
  const [[first, second, third], [own]] = [await casingsOf(sender), await casingsOf(receiver)]
  await picture(sender, 'casingmanagement')
  for (const context of [sending, receiving]) await context.setOffline(true)

  await receiver.click('#button_transfercasing')
  await picture(receiver, 'casingmanagement-ways')
  await receiver.click('#btn_transfer_receive')
  await picture(receiver, 'casingmanagement-receive')
  await sender.click('#button_transfercasing')
  await sender.click('#btn_transfer_send')
  await scan(sender, '#btn_transfer_scanrecipient', receiver.locator('.qr'))

  const [casing] = await sql(sender, `select casingStockCode, casingSerialNumber, fullname from cache_casings c
    join cache_fleetdata f on f.id = c.fleetId where itemId = ?`, [first]) as Record<string, string>[]
  await sender.fill('#input_transfer_input_stockcode', casing!.casingStockCode!.toLowerCase())
  await sender.fill('#input_transfer_input_serialnum', casing!.casingSerialNumber!)
  await sender.fill('#input_transfer_input_fleet', casing!.fullname!.slice(0, 6))
  await sender.click('#btn_transfer_add')
  await sender.locator('#table_transfer', { hasText: String(first) }).waitFor()
  const [label] = await sql(sender, 'select casingBarcode from cache_casings where itemId = ?', [second])
  await sender.evaluate(() => void (navigator.mediaDevices.getUserMedia = () => Promise.reject(new Error('Broken'))))
  await sender.click('#btn_transfer_scan')
  await sender.fill('#input_code', String(label!.casingBarcode))
  await sender.click('#button_use_code')
  await sender.locator('#table_transfer', { hasText: String(second) }).waitFor()
  await picture(sender, 'casingmanagement-send')
  await sender.click('#btn_transfer_share')
  await picture(sender, 'casingmanagement-codes')

  await scan(receiver, '#btn_transfer_scan', sender.locator('.qr'))
  await receiver.locator('#table_transfer', { hasText: String(second) }).waitFor()
  await picture(receiver, 'casingmanagement-received')
  // What is read or shown is not given up by Back.
  for (const page of [sender, receiver]) {
    await page.goBack()
    await page.click('#btn_transfer_confirm')
    await page.locator('#modal_transfer').waitFor({ state: 'detached' })
  }
  expect(await casingsOf(sender)).toEqual([third])
  expect(await casingsOf(receiver)).toEqual([first, second, own])

  for (const [context, page] of [[receiving, receiver], [sending, sender]] as const) {
    await context.setOffline(false)
    await page.click('#button_back')
    await isHome(page)
    await expect.poll(() => sql(page, 'select type from uploadqueue'), { timeout: 60_000 }).toEqual([])
  }
  expect(await inWarehouse(sender, 'VAN301')).toEqual([third])
  expect((await inWarehouse(sender, 'VAN302')).sort()).toEqual([first, second, own])
})

test('casings are unloaded to a container of a depot', async () => {
  const page = await openApp(await device())
  await signInWithVan(page)
  await openCasings(page)
  const [first, ...others] = await casingsOf(page)
  await page.click('#button_unloadcasing')
  await page.fill('#input_unloadcasing_depotid', '12')
  await page.fill('#input_unloadcasing_container', ' bin:none')
  await page.click('#btn_unloadcasing_getcontainer')
  await page.getByText('Container BIN:NONE Does Not Exist').waitFor()
  await page.click('#button_ok')
  await page.fill('#input_unloadcasing_container', 'BIN:r1')
  await page.click('#btn_unloadcasing_getcontainer')
  await page.locator('#table_unloadcasing > *', { hasText: String(first) }).locator('.unload').click()
  await picture(page, 'casingmanagement-unload')
  await page.click('#button_unload_move')
  await expect.poll(() => casingsOf(page)).toEqual(others)
  expect(await inWarehouse(page, 'R1')).toEqual([first])
  expect(await inWarehouse(page, 'VAN301')).toEqual(others)
})
