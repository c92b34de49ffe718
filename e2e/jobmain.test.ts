/*
 * Follows the main page of a job from entering details to completing it, and then pauses a second
 * job that has live stock. The first test job is refused completion several times, and after each
 * refusal the test supplies just what was asked for, so the order of the steps is the order of the
 * checks. Input goes through the page where the page is under test and through SQL where only the
 * state matters. The results are read back from the jobs and photos tables.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  changeCompany,
  choose,
  closeMessage,
  comeBack,
  device,
  openApp,
  openJob,
  phone,
  picture,
  signIn,
  sql,
  tablet,
  takePhoto,
  useBrowser,
  withCamera,
} from './browser'

useBrowser(...withCamera)

/**
 * Returns the first matching row, or undefined if the job is not there. The columns go into the
 * SQL text as they stand, so expressions with an alias work too; the id is bound as a parameter.
 */
const job = async (page: Page, id: string, columns: string) =>
  (await sql(page, `select ${columns} from jobs where id = ?`, [id]))[0]

test('a fitter enters what belongs to the job, is told what is missing, completes one job and pauses another', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openJob(page, '50054')
  // Marks the work as done straight in the table, so that completing the job is held up by the
  // fields of the job and not by open work.
  await sql(
    page,
    `update workitems set completeddate = 1000, wheelposition = 'A1', isparent = 'true' where jobid = '50054'`,
  )
  await picture(page, 'jobmain')
  await page.setViewportSize(tablet)
  const [reject, pause] = await Promise.all(
    ['reject', 'pause'].map(name => page.locator(`#button_${name}`).boundingBox()),
  )
  // The distance is from the right edge of reject to the left edge of pause. With reject at x 20
  // and 100 wide, pause would have to start beyond 150.
  expect(pause!.x - reject!.x - reject!.width).toBeGreaterThan(30)
  await page.setViewportSize(phone)

  // Letters are dropped on entry: "12ab" leaves "12".
  await page.fill('#input_details_mileage', '12ab')
  expect(await page.inputValue('#input_details_mileage')).toBe('12')
  await page.click('#button_ratesandcharges')
  // The two rates exclude each other. Day is ticked first and night second, and the row read below
  // has dayrate false and nightrate true.
  await page.click('#checkbox_ratesandcharges_dayrate')
  await page.click('#checkbox_ratesandcharges_nightrate')
  await picture(page, 'jobmain-rates')
  await page.click('#button_ratesandcharges_done')
  await page.click('#button_details')
  // Both kinds of quote are entered because they are stored escaped: ' becomes %27 and " becomes
  // %22, while the space stays.
  await page.fill('#input_details_ordernumber', `O'Neil "9"`)
  await picture(page, 'jobmain-details')
  await page.click('#button_details_save')
  await page.click('#button_fitternotes')
  await page.fill('#input_fitternotes', 'Gate 4')
  // The screen opens anew without being left, so the notes that were not saved are still there.
  await page.evaluate(() => window.brenlow.openPage('job-main'))
  await page.locator('#dimmer_modal_fitternotes').waitFor({ state: 'detached' })
  await page.click('#all.shown #button_fitternotes')
  // Polled, because the field may be filled a moment after the dialog opens.
  await expect.poll(() => page.inputValue('#input_fitternotes')).toBe('Gate 4')
  await picture(page, 'jobmain-notes')
  await page.click('#button_fitternotes_save')
  await page.locator('#dimmer_modal_fitternotes').waitFor({ state: 'detached' })
  expect(await job(page, '50054', 'mileage, dayrate, nightrate, ordernumber, fitternotes')).toEqual({
    mileage: '12',
    dayrate: 'false',
    nightrate: 'true',
    ordernumber: 'O%27Neil %229%22',
    fitternotes: 'Gate 4',
  })
  // Ticking and unticking the box must leave the mileage entered before, 12, untouched.
  await page.click('#checkbox_details_mileagerequired')
  await page.locator('.tick[aria-checked=true]').waitFor()
  await page.click('#checkbox_details_mileagerequired')
  await page.locator('.tick[aria-checked=true]').waitFor({ state: 'detached' })
  expect(await page.inputValue('#input_details_mileage')).toBe('12')

  await page.click('#button_reject')
  await page.click('#button_areyousure_rejectjob_reject')
  await page.getByText('A reason must be given').waitFor()
  await choose(page, 'rejection_reason')
  await picture(page, 'jobmain-reject')
  // Back closes the dialog, and the page keeps its place.
  await page.goBack()
  await page.locator('#modal_rejectjob').waitFor({ state: 'detached' })
  // A scroll position above zero shows that closing the dialog did not throw the page back to its
  // top.
  expect(await page.evaluate(() => scrollY)).toBeGreaterThan(0)
  // Without the timestamp the signatures count as missing, which is the first refusal.
  await sql(page, `update jobs set signaturestimestamp = null where id = '50054'`)
  await page.click('#button_send')
  await picture(page, 'jobmain-complete')
  await page.click('#button_areyousure_complete_yes')
  await closeMessage(page, 'Signatures must be completed!')
  // The signatures are now there but the mileage is emptied, so the next attempt gets past the
  // first check and stops at the mileage.
  await sql(
    page,
    `update jobs set signaturestimestamp = 1000, fittersignatureimage = 'data:', mileage = '' where id = '50054'`,
  )
  await page.click('#button_send')
  await page.click('#button_areyousure_complete_yes')
  await page.locator('#div_details_mileage.missing').waitFor()
  await picture(page, 'jobmain-missing')
  await page.fill('#input_details_mileage', '450001')
  await takePhoto(page, '#button_takephoto_reg')
  await page.locator('#div_regphoto img').waitFor()
  // The photo is written to the table in its own time, so the row is polled for and not read once.
  await expect
    .poll(() => sql(page, `select type from photos where jobid = '50054' and type <> ''`))
    .toEqual([{ type: 'VehicleReg' }])
  await picture(page, 'jobmain-photo')
  // Mileage and photo are given now, and what still stops the job are fields of its work items,
  // listed in a dialog.
  await page.click('#button_send')
  await page.click('#button_areyousure_complete_yes')
  await page.waitForSelector('#modal_missingfields_content')
  await picture(page, 'jobmain-missingfields')
  await page.click('#button_missingfields_close')
  // Fills the fields of the work items, after which the same two clicks complete the job.
  await sql(
    page,
    `update workitems set serialnumber = 'S1', isnew = 'true', treaddepthmiddle = 9 where jobid = '50054'`,
  )
  await page.click('#button_send')
  await page.click('#button_areyousure_complete_yes')
  await page.waitForSelector('#text_username')
  // The job may already be sent.
  expect(await job(page, '50054', 'status in (11, 12) as isCompleted, mileage')).toEqual({
    isCompleted: 1,
    mileage: '450001',
  })

  // The stock item has to be in the local cache before its code is entered. The code is typed as
  // "fl20" and finds "FL20", so case does not matter.
  await sql(
    page,
    `insert into cache_vehiclestock (itemId, stockCode, stockLongDescription, stockType) values (503, 'FL20', 'Flap 20"', 'M')`,
  )
  await changeCompany(page, { CompanyHasLiveStock: true, LocationHasLiveStock: true })
  await openJob(page, '50014')
  await page.click('#div_stockmanagement_viewstock')
  await page.fill('#input_addstock_input_stockcode', 'fl20')
  await page.click('#btn_addstock')
  await page.waitForSelector('#table_jobstock li')
  // The added stock must still be listed after the page has come back, which shows that it is not
  // held by the open dialog alone.
  await comeBack(page)
  await page.click('#div_stockmanagement_viewstock')
  await page.waitForSelector('#table_jobstock li')
  await picture(page, 'jobmain-jobstock')
  await page.click('#button_jobstock_close')
  await page.click('#button_showpolicydetails')
  await picture(page, 'jobmain-policies')
  await page.click('#button_policydetails_close')
  await page.click('#button_pause')
  await page.click('#button_areyousure_pause_yes')
  await page.waitForSelector('#text_username')
  expect(await job(page, '50014', 'status')).toEqual({ status: 9 })
  // The photo of the completed job must survive the work on the second one. Other photos may be
  // there too, hence arrayContaining.
  expect(await sql(page, `select type from photos where jobid = '50054'`)).toEqual(
    expect.arrayContaining([{ type: 'VehicleReg' }]),
  )
})
