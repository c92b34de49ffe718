/*
 * Fills the local database with completed jobs and their work, then checks the list of completed
 * jobs: its pages, its search, its two kinds of details and the way Back leaves it. The list is
 * opened twice, once with nothing in it and once after the jobs are stored. The jobs and work
 * items are written straight into the tables, so the test decides which fields are empty, encoded
 * or repeated.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, openApp, picture, press, signIn, sql, useBrowser, waitForHome } from './browser'

useBrowser()

/** Stores completed jobs of all types, sent and waiting, with and without a fleet. */
async function completeJobs(page: Page) {
  // Months count from zero, so 6 is July, and the hour is 8 in local time. For example, at(23, 5)
  // is five past eight on the 23rd.
  const at = (day: number, minute: number) => new Date(2026, 6, day, 8, minute).getTime()
  // The id of a job that has no number yet. It is also stored below as the batchnumber of job
  // 948213, which ties the two together.
  const temporary = 'a489c851-3c13-41f2-8978-721c5d04523d_12_2026-07-22T08:31:00.000Z_4'
  // Six jobs are written out and six more come from the days 10 to 15, for example day 10 with id
  // 948010 and fleet 104. Together they are the twelve that the list must show. The thirteenth has
  // status 9, and the total of 12 proves that it is left out.
  const jobs = [
    ['948213', 'BR-20417', 1, 100, 'PN68 KXR', at(23, 5), null, 11, 'false'],
    [temporary, null, 3, null, '', at(22, 31), null, 11, 'false'],
    ['948190', 'SW-88120', 2, 101, 'O%27N 21', at(22, 48), at(22, 52), 12, 'false'],
    ['948154', 'FA-5102', 2, 102, 'TRL 40117', at(21, 10), at(21, 11), 12, 'true'],
    ['948150', 'FA-5101', 4, 102, null, at(20, 55), at(20, 59), 12, 'false'],
    ['948102', 'SW-88102', 2, 103, 'MX19 GRT', at(19, 20), at(18, 2), 11, 'false'],
    ...[10, 11, 12, 13, 14, 15].map(day => [
      String(948000 + day),
      null,
      6,
      94 + day,
      `VN${day} ABC`,
      at(day, 1),
      at(day, 2),
      12,
      'false',
    ]),
    ['900001', null, 2, 100, 'ON HOLD', at(1, 1), null, 9, 'false'],
  ]
  for (const job of jobs) {
    await sql(
      page,
      `insert into jobs (id, companyjobid, jobtypeid, fleetid, vehiclevrm, lastmodifieddate, sentdate, status, isIndividualAudit)
      values (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      job,
    )
  }
  // Text is stored with %27 for an apostrophe, and char(13, 10) puts a line break into the
  // location, so the details have to show both properly.
  await sql(
    page,
    `update jobs set drivername = 'Siân O%27Neill', drivertelephone = '+44 1248 714400', authbyrole = 'Transport manager',
    mileage = 412886, ordernumber = 'PO-2026-118834', location = 'Unit 4, Quarry Lane' || char(13, 10) || 'Brackley', dayrate = 'true',
    sitecharge = 'true', batchnumber = ? where id = '948213'`,
    [temporary],
  )
  await sql(page, `update jobs set drivername = 'Goods in', location = 'Workshop' where id = ?`, [temporary])
  // Takes the lowest type id of each classification. Types 1 and 2 are left out, as the work below
  // names them directly.
  const types = await sql(
    page,
    `select min(id) as id, classificationid as kind from cache_workitemtypes where id not in (1, 2) group by kind`,
  )
  // Turns a classification into a type id, and throws if the device has no type of that kind.
  const typeOf = (wanted: number) => types.find(({ kind }) => kind === wanted)!.id
  // The fifth value is the parent: 9002 to 9005 belong to 9001. 9003 and 9004 differ only in their
  // id, 9007 has no wheel, and the last two belong to the job with the temporary id and have no
  // position at all.
  const work = [
    [9001, '948213', 'A1', 1, null, '8K2M 40117', '3826'],
    [9002, '948213', 'A1', typeOf(2), 9001, null, null],
    [9003, '948213', 'A1', typeOf(3), 9001, null, null],
    [9004, '948213', 'A1', typeOf(3), 9001, null, null],
    [9005, '948213', 'A1', 2, 9001, '9K4T 2219', '2219'],
    [9006, '948213', 'B2', typeOf(1), null, '', null],
    [9007, '948213', 'UNASSIGNED', 2, null, '77H2 0031', '1021'],
    [9008, temporary, null, 24, null, '', '3925'],
    [9009, temporary, null, 24, null, 'S-1', null],
  ]
  for (const item of work) {
    // The select has aggregates and no group by, so it gives exactly one row. The seven values
    // come from the item, the quantity is 2, and size, brand and pattern are ids that the device
    // knows.
    await sql(
      page,
      `insert into workitems
      (id, jobid, wheelposition, workitemtypeid, parentworkitemid, serialnumber, dotCode, quantity, tyresizeid, tyrebrandid, tyrepatternid)
      select ?, ?, ?, ?, ?, ?, ?, 2, min(sizeid), min(brandid), min(patternid) from cache_otclinks`,
      item,
    )
  }
}

async function openCompletedJobs(page: Page) {
  await page.click('#button_completedjobs')
  await page.waitForSelector('.list #all.shown')
}

test('completed jobs are found, and show what was done', async () => {
  const page = await openApp(await device())
  await signIn(page)
  // Without uploads the jobs that wait stay as they are.
  await sql(page, `update settings set value = 'false' where id = 'backgroundupload'`)
  await openCompletedJobs(page)
  await page.getByText('There are no jobs available...').waitFor()
  await picture(page, 'completedjobs-empty')

  await page.goBack()
  await waitForHome(page)
  // The jobs are stored while the home screen is open, so the list finds them when it is opened
  // next.
  await completeJobs(page)
  await openCompletedJobs(page)
  const jobs = page.locator('#table_completedjobs > li')
  await jobs.first().waitFor()
  // A page holds ten entries, so two of the twelve are left for the next one.
  expect(await jobs.count()).toBe(10)
  await picture(page, 'completedjobs', { upright: true })
  await press(page, 'button_next')
  await page.getByText('11 to 12 of 12').click()
  await page.getByText('Show 25 entries').click()
  await page.getByText('1 to 12 of 12').waitFor()

  await press(page, 'button_search')
  // The keyboard types into whatever has the focus, so the letters would be lost if this did not
  // wait for the field.
  await page.waitForSelector('#input_search:focus')
  await page.evaluate(() => scrollTo(0, 200))
  // The first letter is typed alone, as the list must not jump when the search begins. The rest
  // follows after the check.
  await page.keyboard.type('b')
  expect(await page.evaluate(() => scrollY), 'the list stays where it is').toBe(200)
  await page.keyboard.type('r-2')
  await picture(page, 'completedjobs-find')
  // The click allows a single match, so it also proves that br-2 leaves only the job BR-20417,
  // found in spite of the small letters.
  await jobs.getByRole('button').click()
  await page.waitForSelector('#modal_details')
  await picture(page, 'completedjobs-details')
  await press(page, 'button_close')

  // Back closes the search, then the dialog, then the screen.
  await page.goBack()
  await page.waitForSelector('#button_search')
  await jobs.getByRole('button').first().click()
  await page.waitForSelector('#modal_supplyonlydetails')
  await picture(page, 'completedjobs-supplyonly')
  await page.goBack()
  await page.waitForSelector('#modal_supplyonlydetails', { state: 'detached' })
  await page.goBack()
  await waitForHome(page)
})
