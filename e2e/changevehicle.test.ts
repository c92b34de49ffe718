/*
 * One job changes its vehicle four times: to one that is found, then to three that are newly
 * entered, while the server answers, stays silent or refuses. The job's row in the local database
 * shows after a change which registration it has and which it had at first. The steps build on
 * each other, as each starts with the vehicle that the one before left on the job. At the end the
 * job is completed and uploaded while the server still refuses to create the vehicle.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  closeMessage,
  control,
  device,
  makeJobComplete,
  openApp,
  picture,
  press,
  signIn,
  sql,
  uploadAll,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

async function openChange(page: Page) {
  await page.click('#btn_changevehicle')
  await page.waitForSelector('#button_accept_vehiclechange')
  await page.waitForSelector('#all.shown')
}

/**
 * Enters a vehicle by its fleet number alone. The change screen must be open already, and the new
 * vehicle is only proposed until the change is accepted.
 */
async function enterVehicle(page: Page, fleetNumber: string) {
  await press(page, 'btn_new_search_vehicle')
  await press(page, 'button_actions_addvehicle')
  await page.fill('#input_newvehicle_fleetnumber', fleetNumber)
  await page.keyboard.press('Enter')
  await page.waitForSelector('#label_fleetnumber_new')
}

test('a vehicle is found, or newly entered, and the job goes over to it, whether or not the server answers', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await page.evaluate(() => window.brenlow.openJob('50054'))
  await openChange(page)
  await picture(page, 'changevehicle')
  // Kept as the reference for originalVehicleVrm, which must still hold it after the job has
  // changed its vehicle twice.
  const registration = await page.locator('#label_currentvehicle_regnumber').innerText()
  // Two more vehicles have the same registration. One belongs to another company.
  await sql(
    page,
    `insert into cache_vehicledata (id, vrm, fleetid, companyid, osvaxleconfig)
    select value, vrm, fleetid, iif(value = '1', 4, 3), '2S;4D;' from cache_vehicledata, json_each('["1", "2"]') where vrm = ?`,
    [registration],
  )

  await press(page, 'btn_new_search_vehicle')
  await press(page, 'button_newsearch_reg')
  await page.getByText('A regstration or fleet number').waitFor()
  await page.fill('#input_newsearch_reg', 'nothing')
  await page.keyboard.press('Enter')
  await page.getByText('Unable to find vehicles').waitFor()
  await picture(page, 'findvehicle-notfound')
  // Typed in small letters, so the search has to find the vehicle regardless of case.
  await page.fill('#input_newsearch_reg', registration.toLowerCase())
  await page.keyboard.press('Enter')
  await page.locator('.holder').first().waitFor()
  await picture(page, 'findvehicle')
  await page.locator('.holder').last().click()
  await page.waitForSelector('#table_selected_layout')
  await page.waitForSelector('#btn_new_search_vehicle:enabled')
  await picture(page, 'changevehicle-chosen')

  await press(page, 'btn_new_search_vehicle')
  await press(page, 'button_noneoftheabove')
  // Both fields are still empty, so adding must give the message that one of them is needed.
  await press(page, 'button_newvehicle_add')
  await page.getByText('Either a registration').waitFor()
  await picture(page, 'newvehicle-missing')
  await page.fill('#input_newvehicle_regnumber', 'new 1')
  await page.keyboard.press('Enter')
  await page.waitForSelector('#label_regnumber_new')
  await page.waitForSelector('#btn_new_search_vehicle:enabled')
  await picture(page, 'changevehicle-new')
  await press(page, 'button_accept_vehiclechange')
  await page.waitForSelector('#button_yes')
  // Back must answer the question with no. The change is then accepted a second time to show that
  // the screen still works.
  await page.goBack()
  await page.waitForSelector('#button_yes', { state: 'detached' })
  await press(page, 'button_accept_vehiclechange')
  await press(page, 'button_yes')
  await page.locator('#label_regnumber', { hasText: 'NEW 1' }).waitFor()
  // A function, so that each call reads the row anew and expect.poll can repeat it.
  const job = () => sql(page, `select vehiclevrm, originalVehicleVrm, hasVehicleChanged from jobs where id = '50054'`)
  // With a server that answers, hasVehicleChanged stays 'false'. With the silent one below it
  // becomes 'true'. The original registration is the same in both cases.
  expect(await job()).toEqual([{ vehiclevrm: 'NEW 1', originalVehicleVrm: registration, hasVehicleChanged: 'false' }])

  // The change stays if the fitter leaves the screen while the server is silent.
  await openChange(page)
  await enterVehicle(page, 'f-7')
  await page.waitForSelector('#button_accept_vehiclechange:enabled')
  // The heartbeat is held back for a minute, so the change is accepted while the device still
  // waits for an answer.
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', delay: 60_000 })
  await press(page, 'button_accept_vehiclechange')
  await press(page, 'button_yes')
  // The new vehicle must be in the job's row before the fitter leaves. Otherwise, leaving would
  // lose it.
  await expect.poll(job).toEqual([{ vehiclevrm: 'F-7', originalVehicleVrm: registration, hasVehicleChanged: 'true' }])
  await press(page, 'button_cancel_vehiclechange')
  await page.locator('#label_regnumber', { hasText: 'F-7' }).waitFor()

  // He can also leave right after he has entered a new vehicle. The job then keeps the one that it has.
  await openChange(page)
  await enterVehicle(page, 'f-8')
  await press(page, 'button_cancel_vehiclechange')
  await page.locator('#label_regnumber', { hasText: 'F-7' }).waitFor()

  // The server refuses to make a new vehicle. When the job is completed, it finds one for it.
  await control('answers', { path: '/TabletAPI/SignalHeartbeat' })
  await control('answers', { path: '/TabletAPI/CreateVehicle', status: 503 })
  await openChange(page)
  await enterVehicle(page, 'f-9')
  await press(page, 'button_accept_vehiclechange', 'button_yes')
  await page.locator('#label_regnumber', { hasText: 'F-9' }).waitFor()
  // The axles are entered by hand: one steer axle with two tyres. The remove button shows that the
  // axle was added before the schema is saved.
  await press(page, 'button_addschema', 'button_addaxle', 'axletype_steer', 'numberoftyres_2', 'button_axle_add')
  await page.locator('.removebutton').waitFor()
  await press(page, 'button_save')
  await page.waitForSelector('#all.shown #button_send')
  // The work is filled in directly in the table, which spares the test the screens for each tyre
  // before the job can be completed.
  await sql(
    page,
    `update workitems set completeddate = 1000, wheelposition = 'A1', isparent = 'true', serialnumber = 'S1', isnew = 'true', treaddepthmiddle = 9
    where jobid = '50054'`,
  )
  await makeJobComplete(page, '50054')
  await page.evaluate(() => window.brenlow.openPage('job-main'))
  await press(page, 'button_send', 'button_areyousure_complete_yes')
  await waitForHome(page)
  // The creation is tried again during the upload and gets a refusal of another kind, 400 in place
  // of 503.
  await control('answers', { path: '/TabletAPI/CreateVehicle', status: 400 })
  await uploadAll(page)
  await closeMessage(page, 'Unable to create new vehicle')
  // The refusal costs no more than a message: the job reaches status 12 and keeps the registration
  // F-9.
  expect(await sql(page, `select status, vehiclevrm from jobs where id = '50054'`)).toEqual([
    { status: 12, vehiclevrm: 'F-9' },
  ])
})
