/*
 * Runs the app in a browser whose storage quota is cut to almost nothing, and checks that the
 * failure is told once and that uploading does not repeat work at the server. The test seeds a
 * queued stock movement, takes the space away, uploads several times, gives the space back and
 * then counts the requests.
 */
import { expect, test } from 'vitest'
import {
  address,
  closeMessage,
  control,
  device,
  openApp,
  openJob,
  picture,
  signInWithVan,
  sql,
  uploadAll,
  useBrowser,
} from './browser'

useBrowser()

const jobId = '50008'

test('on a full device the fitter reads why nothing is saved, and the warehouse makes an item once', async () => {
  const context = await device()
  const page = await openApp(context)
  await signInWithVan(page)
  await openJob(page, jobId)
  // Three rows form a chain: the queue entry names transaction 900, which names stock row 900,
  // whose itemId of 0 is replaced later.
  await sql(
    page,
    `insert into cache_vehiclestock (id, itemId, uniqueId, stockId, jobId, isAncillaryStock) values (900, 0, 0, 50170, ?, 'true')`,
    [jobId],
  )
  await sql(
    page,
    `insert into livestock_transactions (id, transactionType, jobId, itemId, uniqueId, vehicleStockId) values (900, 'MoveItem_Job_NonStock', ?, 0, 0, 900)`,
    [jobId],
  )
  await sql(
    page,
    `insert into uploadqueue (type, jobid, itemid, holdinqueue, createddate) values ('LiveStockTransaction', ?, 900, 'false', 1)`,
    [jobId],
  )

  const browser = await context.newCDPSession(page)
  const origin = new URL(address()).origin
  // The quota is in bytes, so a note of a million characters cannot fit.
  await browser.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 })
  const enterNote = () => sql(page, 'update jobs set fitternotes = ?', ['x'.repeat(1e6)])
  await expect(enterNote()).rejects.toThrow('disk I/O error')
  await page.getByText('The storage of this device is full').waitFor()
  await picture(page, 'fullstorage')
  await closeMessage(page, 'The storage of this device is full')
  // Neither these uploads nor another failed write may bring the closed message back.
  for (let uploads = 0; uploads < 3; uploads++) await page.evaluate(() => window.brenlow.upload())
  await expect(enterNote()).rejects.toThrow('disk I/O error')
  expect(await page.locator('#button_ok').count()).toBe(0)

  // Leaving out quotaSize ends the override.
  await browser.send('Storage.overrideQuotaForOrigin', { origin })
  await uploadAll(page)
  const requests = (await control('requests')) as { path: string }[]
  // Uploads from before and after the space returned count together here.
  expect(requests.filter(({ path }) => path.endsWith('/MoveAddOnItem'))).toHaveLength(1)
  const [item] = await sql(page, 'select itemId from cache_vehiclestock where id = 900')
  expect(item!.itemId).toBeGreaterThan(0)

  // The app must also start on a full device.
  await browser.send('Storage.overrideQuotaForOrigin', { origin, quotaSize: 1 })
  await page.reload()
  await page.waitForSelector('#all.shown')
})
