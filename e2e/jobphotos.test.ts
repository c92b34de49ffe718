/*
 * Takes, deletes, cancels and saves photos of one job, and compares the photo page with the rows
 * of the photos table after each decision. Photos are written as they are taken, so the table
 * changes before anything is saved. The helpers open the page, add a photo and list the stored
 * ids, and the test relies on those ids rising in the order of taking.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { comeBack, device, openApp, openJob, picture, signIn, sql, takePhoto, useBrowser, withCamera } from './browser'

useBrowser(...withCamera)

async function openPhotos(page: Page) {
  await page.evaluate(() => window.brenlow.openPage('job-photos'))
  await page.waitForSelector('#all.shown #button_takephoto')
}

async function take(page: Page) {
  const before = await page.locator('.photo').count()
  await takePhoto(page, '#button_takephoto')
  // Since nth counts from zero, the count from before is the index of the new photo: with two
  // there, nth(2) waits for the third.
  await page.locator('.photo').nth(before).waitFor()
}

const kept = async (page: Page) =>
  (await sql(page, `select id from photos where jobid = '50054' order by id`)).map(({ id }) => id)

test('photos of a job outlive the end of the page, and go only where the fitter says so', async () => {
  const context = await device()
  const page = await openApp(context)
  await signIn(page)
  await openJob(page, '50054')
  await openPhotos(page)
  await picture(page, 'jobphotos-empty')
  await take(page)
  await take(page)
  await page.locator('.thumbnail').first().click()
  await page.waitForSelector('#image_fullsizephoto')
  await picture(page, 'jobphotos-full')
  await page.click('#image_fullsizephoto')
  await page.waitForSelector('#image_fullsizephoto', { state: 'detached' })

  await comeBack(page)
  // Skips the first id; only the second photo will outlast the deletions and the cancel.
  const [, second] = await kept(page)
  for (let more = 0; more < 2; more++) await take(page)
  await picture(page, 'jobphotos')
  // A double click on delete must remove one photo and not two: four become three.
  await page.locator('.button_delete').last().dblclick()
  await page.locator('.photo').nth(3).waitFor({ state: 'detached' })
  expect(await kept(page)).toHaveLength(3)
  await page.locator('.button_delete').first().click()
  await page.locator('.photo').nth(2).waitFor({ state: 'detached' })
  await page.click('#button_cancel')
  await page.waitForSelector('#all.shown .vehicle')
  // Of four photos the last and the first were deleted, and cancelling dropped the third, taken
  // since the page came back. The second remains.
  expect(await kept(page)).toEqual([second])

  await openPhotos(page)
  // The trigger makes each insert into photos fail, so the new photo is on the page but not in the
  // table, and saving brings up a message.
  await sql(page, `create trigger refuse before insert on photos begin select raise(abort, 'no'); end`)
  await take(page)
  await page.click('#button_save')
  await page.click('#button_ok')
  await sql(page, 'drop trigger refuse')
  await page.goBack()
  await page.waitForSelector('#all.shown .vehicle')
  // Leaving the page once inserts work again stores the photo after all: the second one from
  // before and this one make two.
  expect(await kept(page)).toHaveLength(2)
})
