/*
 * Takes stock from a van through its whole course: found by scanning or picking, fitted at a
 * wheel, moved, taken off, sent and given back. Two views are compared throughout, the rows in the
 * device's own database and the items that the warehouse holds for the job, and they may only be
 * expected to agree after `uploadAll`. The first test works without a signal until its work is
 * saved and moved. The second fits a casing on a tablet and follows it until the job is refused by
 * the server and put on hold.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  choose,
  chooseReasons,
  closeMessage,
  comeBack,
  control,
  device,
  enterTyre,
  itemsIn,
  knownTyre,
  makeJobComplete,
  openApp,
  openJob,
  openWheel,
  picture,
  scan,
  signInWithVan,
  signOut,
  sql,
  tablet,
  uploadAll,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/** The tyre for this job is on the van. */
const jobId = '50008'

/** Fills in what a tyre fit needs beside the tyre. With a casing the serial number is locked, and stays. */
async function fillWheel(page: Page) {
  await page.click('#btn30MinRetorque_no')
  await page.click('#btnWheelRemoved_no')
  // Joined with commas the names make one selector, and `:enabled` leaves out a locked serial
  // number. The fields are taken as they stand at that moment, so any locking must be over before
  // this is called.
  const fields = ['treaddepthmiddle', 'pressure', 'wheelnuttorque', 'torquetag', 'serialnumber'].map(
    name => `#input_${name}:enabled`,
  )
  for (const field of await page.locator(fields.join()).all()) await field.fill('12')
}

/**
 * The vehicle belongs to the job's screen, so waiting for it proves that the save was accepted and
 * the wheel closed. A save that should be refused must click the button itself.
 */
async function save(page: Page) {
  await page.click('#button_save')
  await page.waitForSelector('#all.shown .vehicle')
}

/** Gives the stock of the van that the job uses, with the wheel positions. */
const onJob = async (page: Page) =>
  (
    await sql(page, `select itemId, wheelPosition from cache_vehiclestock where jobId = ? order by itemId`, [jobId])
  ).map(row => Object.values(row))

/** Gives the job's items in the van's container, as the warehouse knows them. */
const inWarehouse = async (page: Page) =>
  (await itemsIn(page, 'VAN301'))
    .filter(({ VantroID }) => VantroID === Number(jobId))
    .map(({ ItemId, WheelPosition }) => [ItemId, WheelPosition])

test('stock is scanned and picked at a wheel without a signal, found again, moved with its work and taken off', async () => {
  const context = await device()
  const page = await openApp(context)
  await signInWithVan(page)
  await openJob(page, jobId)
  await sql(page, `delete from workitems where jobid = ?`, [jobId])
  // From here until the signal returns, each search, choice and save must do with what the device
  // holds.
  await context.setOffline(true)

  await openWheel(page, 'A1')
  await choose(page, 'worktype', 'Tyre Fit')
  await fillWheel(page)
  await page.click('#checkbox_notyreremoved')
  // The form is otherwise filled in, so the missing tyre is the reason for this refusal.
  await page.click('#button_save')
  await closeMessage(page, 'A Tyre Stock Item Must be Allocated.')
  await scan(page, '#btn_scan_stock_tyre', 'nothing')
  await closeMessage(page, 'Unable to find stock matching barcode nothing')
  await scan(page, '#btn_scan_stock_tyre', 'S10001')
  await page.locator('#table_stockadded').getByText('Stock Type: T').waitFor()

  await page.click('#btn_add_stock_tyre')
  await picture(page, 'fitstock-ways')
  // The casings are opened only for their picture and closed without a choice. The list of ways to
  // fit must then open again.
  await page.click('#btn_fitcasing')
  await picture(page, 'fitstock-casings')
  await page.click('#button_picker_close')
  await page.click('#btn_add_stock_tyre')
  await page.click('#btn_fitfreestock')
  await page.click('#button_search')
  await page.fill('#input_search', 'no such tyre')
  await page.getByText('No stock to display...').waitFor()
  await page.goBack()
  await page.locator('.choose').first().click()
  await picture(page, 'fitstock')
  // A tyre was already scanned for this wheel. The picker lets a second one be chosen and the
  // refusal comes on accepting it.
  await page.click('#button_picker_accept')
  await closeMessage(page, 'Please delete the current tyre stock set')

  await page.click('#chk_goods_23')
  await page.click('#btn_add_stock_wheel')
  // No wheel was requested for this job, so the search must say so and leave the free stock to
  // choose from.
  await page.click('#requested_wheel')
  await closeMessage(page, 'No Wheel Stock Could be Found')
  await page.click('#free_wheel')
  await page.locator('.choose').first().click()
  await page.click('#button_picker_accept')
  await page.click('#btn_add_stock')
  await page.click('#free_additional')
  await page.locator('.choose').first().click()
  await page.locator('.choose').nth(2).click()
  await picture(page, 'fitstock-additional')
  await page.click('#button_picker_accept')
  // Ticking this brings up the ancillary stock. It is closed with nothing chosen, so the next save
  // must fail until an item is added.
  await page.click('#chk_goods_17')
  await picture(page, 'fitancillary')
  await page.click('#button_selectancillarystock_close')
  await page.click('#button_save')
  await closeMessage(page, 'Failed to find ancillary')
  await picture(page, 'wheelstock-missing')
  await page.click('#button_ancillarystock')
  await page.locator('#table_ancillarystock .button').first().click()
  await page.locator('#modal_add_ancillarystock').waitFor({ state: 'detached' })
  await picture(page, 'wheelstock')
  await save(page)
  // Pairs of item and wheel in order of item id, the order in which `onJob` reads them.
  const fitted = [
    [0, 'A1'],
    [10001, 'A1'],
    [10007, 'A1'],
    [10009, 'A1'],
    [10011, 'A1'],
  ]
  expect(await onJob(page)).toEqual(fitted)

  await openWheel(page, 'A1')
  expect(await page.locator('#table_stockadded li').count()).toBe(5)
  // NUT32 is item 10011, the last pair above, which is why the later comparison leaves off the
  // last one.
  await page.locator('#table_stockadded li', { hasText: 'NUT32' }).locator('.button').click()
  await picture(page, 'wheelstock-delete')
  await page.click('#button_areyousure_deletestock_yes')
  await page.locator('#table_stockadded li', { hasText: 'NUT32' }).waitFor({ state: 'detached' })
  for (const question of ['btn30MinRetorque', 'btnWheelRemoved']) await page.click(`#${question}_no`)
  await page.click('#checkbox_changewheelposition')
  await choose(page, 'wheelpositionoverride', 'B1')
  await save(page)
  // Moving the work must take its stock along: the four items that are left stand at B1, with none
  // remaining at A1.
  expect(await onJob(page)).toEqual(fitted.slice(0, -1).map(([itemId]) => [itemId, 'B1']))

  await context.setOffline(false)
  await uploadAll(page)
  const held = await onJob(page)
  // The number is checked first, since two empty lists would also agree in the next line.
  expect(held).toHaveLength(4)
  expect(await inWarehouse(page)).toEqual(held)

  await page.click('#button_reject')
  await choose(page, 'rejection_reason')
  await page.click('#button_areyousure_rejectjob_reject')
  await waitForHome(page)
  await uploadAll(page)
  // Rejecting the job must free its stock on both sides. The upload comes first because the
  // warehouse learns of it only then.
  expect([await onJob(page), await inWarehouse(page)]).toEqual([[], []])
  await signOut(page)
})

test('a casing is fitted again on a tablet, also after the app has ended; of the tyre that came off the warehouse makes another', async () => {
  const page = await openApp(await device(tablet))
  await signInWithVan(page)
  await openJob(page, jobId)
  await sql(page, `delete from workitems where jobid = ?`, [jobId])
  await openWheel(page, 'A1')
  await choose(page, 'worktype', 'Tyre Fit')
  await page.click('#btn_add_stock_tyre')
  await page.click('#btn_fitcasing')
  await page.locator('.choose').first().click()
  await page.click('#button_picker_accept')
  // Choosing a casing fills in and locks the serial number. Without this wait `fillWheel` could
  // still find the field enabled and write 12 into it.
  await page.locator('#input_serialnumber:disabled').waitFor()
  await fillWheel(page)
  await comeBack(page)

  const serial = await page.inputValue('#input_serialnumber')
  // The lock must come back with the value after the app has ended. A tablet shows the stock as
  // rows of a table, where the first test counts items of a list.
  expect([
    serial,
    await page.isDisabled('#input_serialnumber'),
    await page.locator('#table_stockadded tbody tr').count(),
  ]).toEqual(['CS 841', true, 1])
  await page.click('#button_removedtyredetails_show')
  await chooseReasons(page, 'Worn')
  await choose(page, 'removedtyredetails_casingdestination', 'Retread')
  // The 3 as serial number is what identifies the new casing at the end of this test.
  for (const field of ['damagesize', 'serialnumber', 'treaddepthmiddle'])
    await page.fill(`#input_removedtyredetails_${field}`, '3')
  // The last argument is put before the names of the fields, so the same helper fills the tyre
  // that came off and not the one fitted.
  await enterTyre(page, await knownTyre(page), 'removedtyredetails_')
  for (const field of ['removalreason', 'casingstockid']) await choose(page, `removedtyredetails_${field}`)
  // With this ticked the barcode is not typed in but read from the field. It is kept to look up
  // the new casing later.
  await page.click('#checkbox_removedtyredetails_nocasingbarcode')
  const barcode = await page.inputValue('#input_removedtyredetails_casingbarcode')
  await picture(page, 'wheelstock-removed')
  await page.click('#button_removedtyredetails_done')
  await save(page)
  expect(
    await sql(page, 'select casingSerialNumber, wheelPosition from cache_casings where jobId = ?', [jobId]),
  ).toEqual([{ casingSerialNumber: serial, wheelPosition: 'A1' }])
  await uploadAll(page)
  // The job may also hold items that stand at no wheel, such as the tyre reserved for it. Only the
  // fitted casing has a position.
  expect((await inWarehouse(page)).filter(([, position]) => position)).toHaveLength(1)

  await makeJobComplete(page, jobId)
  await page.evaluate(() => window.brenlow.openPage('wheelposition'))
  await page.click('#all.shown #button_cancel')
  // Completing is refused up to four times, so the job returns as on hold. Without this it would
  // be completed, and the message awaited below would not come.
  await control('answers', { path: '/TabletAPI/CompleteOrPauseJob', status: 400, times: 4 })
  await page.click('#all.shown #button_send')
  await page.click('#button_areyousure_complete_yes')
  // The tyre that was taken for the job but not fitted goes back to the van.
  await page.getByText('There is stock allocated for this job that has not been fitted.').waitFor()
  await page.getByRole('button', { name: 'Yes' }).click()
  await waitForHome(page)
  await closeMessage(page, 'This job has been placed on hold.')
  await uploadAll(page)
  // The warehouse holds nothing more for the job, and the tyre that came off has become a casing
  // on the device, under the barcode read earlier.
  expect([
    await inWarehouse(page),
    await sql(page, 'select casingSerialNumber from cache_casings where casingBarcode = ?', [barcode]),
  ]).toEqual([[], [{ casingSerialNumber: '3' }]])

  // The device still lists the casing at the wheel although the warehouse has sold it with the
  // job. Taking it off must say so and still leave the list empty.
  await openJob(page, jobId)
  await openWheel(page, 'A1')
  await page.locator('#table_stockadded tbody .button').click()
  await page.click('#button_areyousure_deletestock_yes')
  await page.getByText('already sold this with the job').waitFor()
  await picture(page, 'wheelstock-sold')
  await closeMessage(page, 'already sold this with the job')
  await page.getByText('No stock to display...').waitFor()
})
