/*
 * Checks what a job's main screen shows of its vehicle: the registration, the state of the work at
 * each tyre, the key to the pictures and the screen without axles. The test changes the device's
 * database directly through `sql` and then opens the job again, since that is how the screen comes
 * to show the change. It ends at the two inspection screens, which must not let anything be saved
 * without axles.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, openApp, openJob, picture, signIn, sql, useBrowser } from './browser'

useBrowser()

/** Gives the position and the picture of each tyre, in the order in which they are drawn. */
const tyres = (page: Page) =>
  page
    .locator('.tyre img')
    .evaluateAll(pictures =>
      pictures.map(
        picture => `${picture.getAttribute('alt')} ${picture.getAttribute('src')!.match(/tyre-(.*)\.svg/)![1]}`,
      ),
    )

test('a job shows its vehicle with the state of the work at every tyre', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, '50054')
  expect(await page.locator('#label_regnumber').innerText()).toBe('CL74 OGB')
  // Each text joins the position with the part of the picture's file name between `tyre-` and
  // `.svg`, so `tyre-hd.svg` at B1 gives `B1 hd`. Only the first six are compared.
  expect((await tyres(page)).slice(0, 6)).toEqual([
    'A1 ticked-inspection',
    'A2 work-quickinspection',
    'B1 hd',
    'B2 ticked-work',
    'C1 ticked-work',
    'C2 hd',
  ])
  expect(await page.getByRole('button', { name: 'B2' }).innerText()).toMatch(/6.5\/8\/7\s+110 psi/)
  await picture(page, 'jobmain')
  await page.click('#button_sidebar')
  await page.waitForSelector('#key_heading_warnings')
  await picture(page, 'jobmain-key')
  await page.click('#button_sidebar_close')
  await page.getByRole('button', { name: 'C2' }).click()
  // The click has done its work once the position is stored. Reading the log before that could
  // find it empty.
  await page.waitForFunction(() => sessionStorage.getItem('currentwheelpos') === 'C2')
  expect(await sql(page, `select description from log where location = 'img.tyre on click'`)).toEqual([
    { description: 'Editting details for wheel position C2' },
  ])

  await sql(page, `update settings set value = 'german' where id = 'language'`)
  await sql(page, `update jobs set osvaxleconfig = '2S;' where id = '50054'`)
  await openJob(page, '50054')
  expect(await page.locator('#label_unassignedworkitemscounter').innerText()).toBe('2')
  await picture(page, 'jobmain-german')
  // This is the text NULL and not an empty column, and it too must count as a vehicle without
  // axles.
  await sql(page, `update jobs set osvaxleconfig = 'NULL' where id = '50054'`)
  await openJob(page, '50054')
  await picture(page, 'jobmain-noaxles')
  await page.click('#button_addschema')
  await page.waitForFunction(() => sessionStorage.getItem('currentPage') === 'schema')

  for (const inspection of ['quickinspect', 'tyrereport'] as const) {
    await page.evaluate(screen => window.brenlow.openPage(screen), inspection)
    await page.waitForSelector('#all.shown #label_warning_noaxles')
    expect(await page.locator('#button_save').isDisabled()).toBe(true)
    await picture(page, `${inspection}-noaxles`)
  }
})
