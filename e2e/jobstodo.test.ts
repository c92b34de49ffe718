/*
 * Works through the list of jobs to do: accepting a single job, reporting each stage of the visit
 * and starting it, and then accepting and rejecting several jobs at once with live stock. The
 * helpers find a row, lengthen the list and fill in a date and time. Each stage of the status
 * dialog opens the next, so its steps cannot be reordered. Prepared server answers stand for an
 * order changed by the office and for a refusal by the warehouse.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  askServer,
  choose,
  control,
  device,
  openApp,
  passRiskAssessment,
  picture,
  press,
  signIn,
  signInWithVan,
  sql,
  takePhoto,
  uploadAll,
  useBrowser,
  waitForHome,
  withCamera,
} from './browser'

useBrowser(...withCamera)

/**
 * Finds the row by the id of its start button. Text would be less exact, because a job number
 * could also appear elsewhere in a row.
 */
const row = (page: Page, jobId: string) =>
  page.locator('#table_jobstodo > li').filter({ has: page.locator(`#button_startjob_${jobId}`) })

async function showAll(page: Page) {
  // The list starts with fewer entries, so a job further down might have no row to click until the
  // length is raised.
  await press(page, 'button_length')
  await page.getByText('Show 25 entries').click()
}

async function openList(page: Page) {
  await press(page, 'button_jobstodo')
  await page.waitForSelector('#table_jobstodo')
  await picture(page, 'jobstodo', { upright: true })
  await showAll(page)
}

/** Enters half past two tomorrow. */
async function fillTime(page: Page, field: string) {
  // Adds the 86,400,000 milliseconds of a day and keeps the first ten characters of the ISO text,
  // such as 2030-05-17, which is the form a date field takes. The date is that of UTC.
  const tomorrow = new Date(Date.now() + 86_400_000).toISOString().slice(0, 10)
  await page.fill(`#${field}_date`, tomorrow)
  await page.fill(`#${field}`, '14:30')
}

test('a job is accepted, reported on and started', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openList(page)

  await row(page, '50001').locator('.button_details').click()
  await page.waitForSelector('#modal_details')
  await picture(page, 'jobdetails')
  await press(page, 'button_details_acceptjob')
  await page.waitForSelector('#modal_fitterstatus')
  // The first send has no time entered, and the dialog stays where it is; after the time is filled
  // in the same button is pressed again.
  await press(page, 'button_etastatus_send')
  await picture(page, 'userstatus')
  await fillTime(page, 'input_eta')
  await press(page, 'button_etastatus_send')
  await press(page, 'button_update_eta')
  await fillTime(page, 'input_update_eta')
  await press(page, 'button_etaupdate_send')
  await picture(page, 'userstatus-late')
  await page.fill('#input_arrivedonsite', 'Bay 41, driver in the canteen')
  await press(page, 'button_arrivedonsite_send')
  // The photos come one after another: the field for the exclusion zone appears only once the
  // sign-in photo is taken.
  await takePhoto(page, '#btn_signin_image')
  await page.waitForSelector('#btn_exclusionzone_image')
  await picture(page, 'userstatus-exclusion')
  await takePhoto(page, '#btn_exclusionzone_image')
  await takePhoto(page, '#btn_ppe_image')
  await fillTime(page, 'input_estimatedcompletion')
  // Sent with a time but without a site condition, which does not finish the stage. The condition
  // is chosen next and the same button pressed once more.
  await press(page, 'button_estimatedcompletion_send')
  await picture(page, 'userstatus-completion')
  await press(page, 'input_sitecondition')
  await page.locator('.options .q-item').first().click()
  await press(page, 'button_estimatedcompletion_send')
  await takePhoto(page, '#button_takephoto_vehicle')
  await page.waitForSelector('#userstatus_preworkvehicleimage.done')
  await picture(page, 'userstatus-ready')
  await press(page, 'button_fitterstatus_close')

  await row(page, '50001').locator('.button_details').click()
  await press(page, 'button_changevehicle')
  await press(page, 'button_cancel_vehiclechange')
  await page.waitForSelector('#table_jobstodo')
  // The list is back at its short length after the vehicle change was cancelled, so it has to be
  // lengthened again.
  await showAll(page)
  // The office changes the order after the job was accepted.
  const path = '/TabletAPI/GetJobDetails_ForJobId'
  // Takes the real answer and changes only the order number, so starting the job works as usual
  // and the new number can be traced.
  const order = await askServer<object>(page, path, { jobId: '50001' })
  await control('answers', { path, body: { ...order, orderNumber: 'PO-NEW' } })
  await press(page, 'button_startjob_50001')
  await passRiskAssessment(page)
  await page.waitForSelector('.vehicle')
  // Exactly one job may be marked as begun, and it must carry the number the office set after the
  // acceptance, so starting fetches the job anew.
  expect(await sql(page, `select id, ordernumber from jobs where begun = 'true'`)).toEqual([
    { id: '50001', ordernumber: 'PO-NEW' },
  ])
})

test('with live stock jobs are accepted in bulk and rejected, one with a reason and some without', async () => {
  const page = await openApp(await device())
  await signInWithVan(page)
  // At the server the job has no vehicle yet.
  await askServer(page, '/TabletAPI/ChangeJobVehicle', { jobId: '50006', vehicleId: '0' })
  await openList(page)
  await press(page, 'button_requests_50007')
  await page.waitForSelector('#table_stockrequests')
  await picture(page, 'stocklocations')
  await page.goBack()
  await row(page, '50003').locator('.button_details').click()
  await page.waitForSelector('#modal_supplyonly_details')
  await picture(page, 'jobdetails-supplyonly')
  await page.goBack()
  await row(page, '50002').locator('.button_details').click()
  await press(page, 'button_details_rejectjob')
  // The first rejection is sent without a reason and is held back; the row goes only after one is
  // chosen.
  await press(page, 'button_areyousure_rejectjob_reject')
  await picture(page, 'rejectjob-missing')
  await choose(page, 'rejection_reason')
  await press(page, 'button_areyousure_rejectjob_reject')
  await row(page, '50002').waitFor({ state: 'detached' })

  // The warehouse hears of the acceptance with the next upload, which can start at any moment.
  await control('answers', { path: '/LiveStockAPI/AcceptInvoice', status: 410, times: 2 })
  // Each click toggles one row, and the selection gathers over several picks.
  const pick = (jobId: string) => row(page, jobId).locator('.selectjobcheckbox').click()
  await pick('50001')
  await pick('50006')
  await press(page, 'button_acceptselected')
  // The status button of a job becomes usable once the job is accepted, so this waits for the bulk
  // acceptance to arrive at the row.
  await page.locator('#button_fitter_status_50006:not([disabled])').waitFor()
  await pick('50020')
  await pick('50007')
  await picture(page, 'jobstodo-selected')
  // With these two selected, accepting is switched off while rejecting stays possible. The
  // rejection below asks for no reason, unlike the one in the details dialog.
  expect(await page.locator('#button_acceptselected').isDisabled()).toBe(true)
  await press(page, 'button_rejectselected')
  await row(page, '50007').waitFor({ state: 'detached' })
  expect(await control('requests')).toContainEqual(
    expect.objectContaining({ path: '/TabletAPI/PushStatusUpdate_JSON' }),
  )

  // If the warehouse refuses an accepted job, the fitter can accept it again as long as the server lists it.
  await uploadAll(page)
  // Leaving and reopening the list loads it again, and the refused job then has its status button
  // disabled as before the acceptance.
  await press(page, 'button_back')
  await waitForHome(page)
  await press(page, 'button_jobstodo')
  await page.waitForSelector('#button_fitter_status_50006[disabled]')
  await showAll(page)
  // Accepting the job a second time must work just like the first, which the enabled status button
  // confirms.
  await pick('50006')
  await press(page, 'button_acceptselected')
  await page.locator('#button_fitter_status_50006:not([disabled])').waitFor()
})
