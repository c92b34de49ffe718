/*
 * Creates jobs through the screens and checks the rows they leave in the device's database. The
 * breakdown test chooses a known vehicle, replaces it with a new one, meets a fleet that is on
 * stop, leaves with Back, and then starts a second job to the end. The supply-only test needs just
 * a location and a fleet. Both reach the form through openNew.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  closeMessage,
  device,
  openApp,
  passRiskAssessment,
  picture,
  press,
  signIn,
  sql,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/**
 * Returns once the start button of the new form is shown, so callers can fill in fields right
 * away.
 */
async function openNew(page: Page, type: string) {
  await press(page, 'button_newjob')
  await press(page, `button_${type}`)
  await page.waitForSelector('#all.shown #button_startjob')
}

test('a breakdown is made for a vehicle that the device holds, or for a new one', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openNew(page, 'breakdown')
  await page.fill('#input_location', 'M6 northbound, marker post 312/4, hard shoulder')
  await picture(page, 'newjob')

  // Takes the registration from the device's own data instead of fixing one here; empty ones are
  // left out because they could not be searched for.
  const [known] = (await sql(page, `select vrm from cache_vehicledata where vrm != '' and id != '0' limit 1`)) as [
    { vrm: string },
  ]
  await press(page, 'btn_new_search_vehicle')
  // Typed in lower case, so the search has to find the vehicle regardless of case.
  await page.fill('#input_newsearch_reg', known.vrm.toLowerCase())
  await page.keyboard.press('Enter')
  await page.locator('.holder').first().click()
  await page.locator('#label_regnumber', { hasText: known.vrm }).waitFor()
  await picture(page, 'newjob-chosen')

  // Searching again replaces the vehicle chosen before. This time the search finds nothing, and
  // the way leads on to adding a vehicle.
  await press(page, 'btn_new_search_vehicle')
  await page.fill('#input_newsearch_reg', 'nothing')
  await page.keyboard.press('Enter')
  await press(page, 'button_actions_addvehicle')
  // Pressed with the form still empty, to see that a missing fleet is reported before anything is
  // added.
  await press(page, 'button_newvehicle_add')
  await page.getByText('Fleet must be selected').waitFor()
  await picture(page, 'newjob-newvehicle-missing')
  // Sends a key press for each letter, as the list of fleets follows the typing.
  await page.locator('#input_newvehicle_fleet').pressSequentially('ha')
  await page.locator('.options .q-item').first().click()
  await page.fill('#input_newvehicle_regnumber', 'new 1')
  await press(page, 'button_newvehicle_add')
  await page.waitForSelector('#label_regnumber_new')
  await page.waitForSelector('#button_startjob:enabled')
  await picture(page, 'newjob-newvehicle')

  // Puts all fleets on stop, so it does not matter which one was chosen above. This stays in force
  // for the second job, which therefore has to answer the same question again.
  await sql(page, `update cache_fleetdata set isOnStop = 'true'`)
  await press(page, 'button_startjob')
  await page.waitForSelector('#modal_areyousure_fleet_onstop')
  await picture(page, 'newjob-onstop')
  await press(page, 'button_areyousure_fleet_onstop_yes')
  await page.waitForSelector('#modal_riskassessment')
  // A job that the fitter leaves with Back before its start is deleted.
  await page.goBack()
  await waitForHome(page)
  // The test does not know the job's id, so it looks for rows whose batchnumber equals their id;
  // none may be left after Back.
  expect(await sql(page, 'select id from jobs where batchnumber = id')).toEqual([])

  await openNew(page, 'breakdown')
  await page.fill('#input_location', 'Gate 4')
  await press(page, 'btn_new_search_vehicle')
  await page.fill('#input_newsearch_reg', known.vrm)
  await page.keyboard.press('Enter')
  await page.locator('.holder').first().click()
  await press(page, 'button_startjob')
  await press(page, 'button_areyousure_fleet_onstop_yes')
  await passRiskAssessment(page)
  await page.waitForSelector('.vehicle')
  // Exactly one row may come back. Had the abandoned job with the M6 location survived, it would
  // appear here beside Gate 4.
  expect(
    await sql(page, `select location, vehiclevrm from jobs where tabletinitiated = 'true' and jobtypeid <> 4`),
  ).toEqual([{ location: 'Gate 4', vehiclevrm: known.vrm }])
})

test('a supply-only job is made for a fleet', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await openNew(page, 'supplyonly')
  // Started with nothing filled in: the message must come and be closed before the fields are
  // used.
  await press(page, 'button_startjob')
  await closeMessage(page, 'Not all mandatory fields')
  await picture(page, 'newsupplyonly-missing')
  await page.fill('#input_location', 'Road Two, Winsford Industrial Estate')
  await page.locator('#input_fleet').pressSequentially('ha')
  await page.locator('.options .q-item').first().waitFor()
  await picture(page, 'newsupplyonly-fleet')
  await page.locator('.options .q-item').first().click()
  await press(page, 'button_startjob')
  await page.waitForSelector('#all.shown #button_addTyres')
  // A job for a fleet has no vehicle, which is stored as the id '-1' with an empty registration,
  // not as null.
  expect(
    await sql(
      page,
      `select jobtypeid, vehicleid, vehiclevrm from jobs where tabletinitiated = 'true' and jobtypeid <> 4`,
    ),
  ).toEqual([{ jobtypeid: 3, vehicleid: '-1', vehiclevrm: '' }])
})
