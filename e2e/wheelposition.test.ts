/*
 * Follows one tyre fit at wheel A1 from an empty form to its deletion. On the way the form is
 * refused twice, the page is ended and brought back, and the work is saved by going on to the next
 * wheel. The work is then opened again to see that it was kept, and the database is asked at the
 * end whether it is gone. The steps share one page and one job, so they only work in this order.
 */
import { expect, test } from 'vitest'
import {
  choose,
  chooseReasons,
  closeMessage,
  comeBack,
  device,
  enterTyre,
  knownTyre,
  openApp,
  openJob,
  openWheel,
  picture,
  signIn,
  sql,
  useBrowser,
  withCamera,
} from './browser'

useBrowser(...withCamera)

const jobId = '50054'

test('a fitter records a fitted tyre at a wheel, finds it again, and clears it', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, jobId)
  // Work already on the job would fill the form at A1 and would spoil the check at the end that
  // nothing is left.
  await sql(page, `delete from workitems where jobid = ?`, [jobId])
  const tyre = await knownTyre(page)

  // The job is scrolled a little so that the return to it further down can be told from a fresh
  // start at 0.
  await page.evaluate(() => scrollTo(0, 20))
  await openWheel(page, 'A1')
  await picture(page, 'wheelposition-new')
  await page.click('#button_save')
  await closeMessage(page, 'Not all mandatory fields')
  await choose(page, 'worktype', 'Tyre Fit')
  await enterTyre(page, tyre)
  await page.click('#btn30MinRetorque_yes')
  // A comma is taken as the decimal sign and the depth is rounded to one place: 15,25 is read back
  // below as 15.3.
  await page.fill('#input_treaddepthmiddle', '15,25')
  await page.click('#chk_goods_17')
  await page.click('#button_removedtyredetails_show')
  await page.waitForSelector('#input_removedtyredetails_brand')
  await chooseReasons(page, 'Worn', 'Irregular wear')
  await picture(page, 'wheelposition-removed')
  await page.click('#button_removedtyredetails_done')
  await page.click('#button_save')
  await closeMessage(page, 'Not all mandatory fields')
  await picture(page, 'wheelposition-missing')
  // What was entered is still there after the page has ended.
  await comeBack(page)
  expect(await page.inputValue('#input_treaddepthmiddle')).toBe('15.3')

  // The quotes must survive being written to the database and read again, which is checked when
  // the wheel is opened anew.
  await page.fill('#input_serialnumber', `DOT 'X'`)
  // The keys are pressed one by one, as a person would, and the letters must be dropped: of 3a41b8
  // there remains 3418.
  await page.locator('#input_dotcode').pressSequentially('3a41b8')
  expect(await page.inputValue('#input_dotcode')).toBe('3418')
  // Not all of these fields need be on the form, and filling a hidden one would wait until the
  // test fails.
  for (const key of ['pressure', 'torquetag', 'wheelnuttorque'])
    if (await page.isVisible(`#input_${key}`)) await page.fill(`#input_${key}`, '3418')
  await page.getByRole('group', { name: 'Wheel Removed?' }).getByRole('button', { name: 'No' }).click()
  await page.click('#checkbox_notyreremoved')
  // Going on to the next wheel is the only save here. Cancel then leaves that next wheel, so what
  // A1 shows later was stored by this button.
  await page.click('#button_nextwheelposition')
  await page.waitForSelector('.place:not(:has-text("A1"))')
  await page.waitForSelector('#all.shown')
  await page.click('#button_cancel')
  await page.waitForSelector('#all.shown .vehicle')
  expect(await page.evaluate(() => scrollY), 'the job stands where it was left').toBe(20)

  await openWheel(page, 'A1')
  expect([await page.inputValue('#input_serialnumber'), await page.inputValue('#input_pattern')]).toEqual([
    `DOT 'X'`,
    tyre.pattern,
  ])
  await picture(page, 'wheelposition')
  await page.click('#button_delete')
  await picture(page, 'wheelposition-delete')
  await page.click('#button_areyousure_delete_delete')
  await page.waitForSelector('#all.shown .vehicle')
  expect(await sql(page, `select id from workitems where jobid = ?`, [jobId])).toEqual([])
})
