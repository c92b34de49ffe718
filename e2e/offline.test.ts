/*
 * Works a whole job on a tablet with the connection cut, from the wheels to the signatures and the
 * final sending. The database is prepared first, while online: German, no work items, a started
 * job without signatures or mileage. At the end the completed job has to be waiting in the upload
 * queue.
 */
import { expect, test } from 'vitest'
import { device, openApp, openJob, picture, sign, signIn, sql, tablet, useBrowser } from './browser'

useBrowser()

const jobId = '50054'

test('a job is worked wheel by wheel, signed off and completed without a connection, in German', async () => {
  const context = await device(tablet)
  const page = await openApp(context)
  await signIn(page)
  await sql(page, `update settings set value = 'german' where id = 'language'`)
  await openJob(page, jobId)
  await sql(page, `delete from workitems where jobid = ?`, [jobId])
  // Start time in milliseconds: 40 * 60,000 is 2,400,000, so the job began 40 minutes ago.
  await sql(
    page,
    `update jobs set starteddate = ?, signaturestimestamp = null, fittersignatureimage = '', driversignatureimage = '', mileage = '' where id = ?`,
    [Date.now() - 40 * 60_000, jobId],
  )
  await context.setOffline(true)

  await page.click('.tyre:has(img[alt="A1"])')
  // One whole number and one with a decimal comma, as it is typed in German.
  for (const depth of ['8', '7,5']) {
    await page.waitForSelector('#all.shown #button_save')
    await page.click('#div_worktype .label')
    await page.locator('.options .q-item').last().click()
    await page.fill('#input_treaddepthmiddle', depth)
    await picture(page, 'wheelposition-german')
    // The next wheel uses the same screen, so its buttons are no sign of the change. The test
    // remembers the wheel's name and waits until another one stands there; otherwise it could type
    // into the old wheel.
    const wheel = await page.textContent('.place')
    await page.click('#button_nextwheelposition')
    await page.waitForSelector(`.place:not(:has-text("${wheel}"))`)
  }
  // The second step forward has opened a third wheel. Cancel leaves it without work, which is why
  // the summary has two rows.
  await page.click('#all.shown #button_cancel')
  await page.click('#all.shown #button_signatures')
  await page.waitForSelector('#all.shown #table_summary')
  expect(await page.locator('#table_summary tbody tr').count()).toBe(2)
  await page.fill('#input_location', 'Hof 2')
  await sign(page, 'fitterssig')
  await page.fill('#input_driversname', 'Bo')
  await sign(page, 'driverssig')
  await page.click('#button_save')
  await page.fill('#all.shown #input_details_mileage', '450002')
  await page.click('#button_send')
  await page.click('#button_areyousure_complete_yes')
  await page.waitForSelector('#text_username')
  // The join yields a row only if the job is in both tables: its data and the entry that sends it.
  expect(
    await sql(page, `select status, jobid from queue_jobs join uploadqueue using (jobid) where jobid = ?`, [jobId]),
  ).toHaveLength(1)
})
