/*
 * Takes fleet audits through their whole life on a device: made offline, paused, signed, sent,
 * refused and sent again, or accepted from the server, or deleted. Local rows show what the device
 * believes, while askServer and the recorded requests show what the server was told. The helpers
 * for choosing a fleet work as a pair, because one leaves a dialog open that the other finishes.
 * The last test holds back an answer to check that a button that moves under the finger cannot be
 * tapped by mistake.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  askServer,
  choose,
  closeMessage,
  control,
  device,
  openApp,
  passRiskAssessment,
  picture,
  sign,
  signIn,
  sql,
  tablet,
  uploadAll,
  useBrowser,
} from './browser'

useBrowser()

const shown = (page: Page, inside: string) => page.waitForSelector(`#all.shown ${inside}`)
const vehicles = (page: Page) => page.locator('#table_fleetvehicles > li')

/**
 * Leaves the dialog open with the fleets of the first company listed, so that a test can take a
 * picture or close it before it chooses.
 */
async function findFleet(page: Page, typed: string) {
  await page.click('#button_select_fleet')
  await page.fill('#input_newsearch_fleet', typed)
  await page.locator('.company').first().click()
  await page.locator('.fleet').first().waitFor()
}

/**
 * Needs the dialog with its fleets open. A location is chosen only if the fleet did not bring one.
 */
async function chooseFleet(page: Page) {
  await page.locator('.fleet').first().click()
  await page.waitForSelector('#input_display_fleet')
  if (!(await page.inputValue('#input_location'))) await choose(page, 'location')
}

test('an audit is made without a signal, worked on, signed and completed, and the server gets all of it', async () => {
  const context = await device()
  const page = await openApp(context)
  await signIn(page)
  await page.click('#button_fleetaudithome')
  await page.waitForSelector('#table_audit_jobsonhold')
  await picture(page, 'fleetaudithome')
  await page.click('#button_fleetauditmain')
  await shown(page, '#button_startInspection')
  await picture(page, 'fleetauditmain-new')
  await findFleet(page, 'aggregates')
  await picture(page, 'fleetauditmain-fleets')
  await page.click('#button_close')
  await page.click('#button_select_fleet')
  // The dialog must keep the search after it was closed, as the next step picks a fleet without
  // searching again.
  expect(await page.inputValue('#input_newsearch_fleet')).toBe('aggregates')
  await chooseFleet(page)
  await picture(page, 'fleetauditmain-chosen')
  // From here until the signal returns, the audit has to work from what the device has stored.
  await context.setOffline(true)
  await page.click('#button_startInspection')
  await page.click('#button_areyousure_start_yes')
  await passRiskAssessment(page)
  await vehicles(page).first().waitFor()
  // The name is kept to find this audit again in the list after the server has refused it.
  const fleet = await page.innerText('#input_display_fleet')
  await picture(page, 'fleetauditmain')
  await page.locator('.button_quickinspect').first().click()
  await shown(page, '#button_audit_save')
  await picture(page, 'quickinspect-audit')
  await page.click('#button_pause')
  await page.click('#button_areyousure_pause_yes')
  await shown(page, '.button_resume_inspection')
  await page.click('.button_resume_inspection')
  await shown(page, '#button_audit_save')
  // The fields are listed once and then filled one by one, so the inspection has to be shown in
  // full before this.
  for (const reading of await page.locator('[id^="input_treaddepthouter_"]').all()) await reading.fill('7.5')
  await page.click('#button_audit_save')
  await page.click('#button_areyousure_complete_yes')
  await shown(page, '.button_completed_details')

  await page.click('#button_signature')
  await shown(page, '#canvas_fitterssig')
  await sign(page, 'fitterssig')
  await picture(page, 'fleetauditsignatures')
  await page.click('#button_save')
  await shown(page, '.button_completed_details')
  await page.click('.button_completed_details')
  await picture(page, 'fleetauditmain-details')
  await page.click('#button_close')
  await picture(page, 'fleetauditmain-inspected')
  await page.click('#button_send')
  await page.click('#button_areyousure_complete_yes')
  await shown(page, '#button_fleetauditmain')
  // Two jobs wait with status 11: the audit and the inspection of its one vehicle.
  expect(await sql(page, 'select status from jobs where jobtypeid in (4, 5) and status = 11')).toHaveLength(2)

  // The server refuses the inspection at each of the device's four attempts.
  await control('answers', { path: '/TabletAPI/CompleteOrPauseJob', status: 400, times: 4 })
  await context.setOffline(false)
  // The void keeps evaluate from waiting for the upload to end, so the test can close the message
  // that appears on the way.
  await page.evaluate(() => void window.brenlow.upload())
  await closeMessage(page, /Failed to send Audit/)
  await page.click('#button_refresh')
  // Other audits may be of the same fleet, so the last one with this name is taken.
  await page.locator('#table_audit_jobsonhold > li', { hasText: fleet }).last().locator('.button_start').click()
  await shown(page, '.button_completed_details')
  await picture(page, 'fleetauditmain-refused')
  // After the refusal the inspection is open again. Its readings are kept, so it can be saved and
  // completed without typing anything.
  await page.click('.button_resume_inspection')
  await shown(page, '#button_audit_save')
  await page.click('#button_audit_save')
  await page.click('#button_areyousure_complete_yes')
  await shown(page, '.button_completed_details')
  // With no inspection left to resume, the audit can be sent.
  expect(await page.locator('.button_resume_inspection').count()).toBe(0)
  await page.click('#button_send')
  await page.click('#button_areyousure_complete_yes')
  await shown(page, '#button_fleetauditmain')
  await uploadAll(page)
  // The same two jobs have moved on from status 11 to 12, so neither stayed behind.
  expect(await sql(page, 'select status from jobs where jobtypeid in (4, 5) and status = 12')).toHaveLength(2)
  // The link between the inspection and its audit was made without a signal, so the server has to
  // be told of it in a request of its own.
  const pushed = (await control('requests')) as { path: string }[]
  expect(pushed.filter(({ path }) => path === '/KorvelAPI/SetParentJobId').length).toBeGreaterThan(0)
})

test('an audit of the server is accepted, left and resumed; one made on a device is deleted; a single vehicle is inspected without one', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await page.click('#button_fleetaudithome')
  // Only an audit made on a device has a button to cancel it. The locator is looked up at each
  // use, so it finds the audit again when it returns to the list.
  const madeHere = page.locator('#table_audit_jobsonhold > li', { has: page.locator('.button_cancel') })
  const deleteAudit = async () => {
    await madeHere.locator('.button_cancel').click()
    await page.click('#button_areyousure_cancel_yes')
    await madeHere.waitFor({ state: 'detached' })
  }
  // The server refuses the first attempt to cancel the inspection of this audit.
  await control('answers', { path: '/KorvelAPI/CancelJob', status: 400, times: 1 })
  // The audit goes from the list at once, but the server refuses. After the message and a refresh
  // it is back, and the second deletion succeeds.
  await deleteAudit()
  await page.evaluate(() => void window.brenlow.upload())
  await closeMessage(page, 'Please try again later')
  await page.click('#button_refresh')
  await deleteAudit()
  await page.locator('#table_audit_jobsonhold > li').first().waitFor()
  expect(await madeHere.count()).toBe(0)
  const onServer = () =>
    askServer<{ jobId: number; jobStatus_Display: string }[]>(page, '/TabletAPI/GetAllFleetAuditJobs_ForFitter')
  // The server hears of the deletion in the background, so it is asked until the inspection has
  // the new state.
  await expect
    .poll(async () => (await onServer()).find(({ jobId }) => jobId === 50_052)?.jobStatus_Display)
    .toBe('Cancelled')

  await page.locator('.button_todo_accept').first().click()
  await page.click('#button_areyousure_accept_yes')
  await vehicles(page).first().waitFor()
  // The fleet name shows that the audit opened from the list is the one just accepted. It also
  // serves as the search text below.
  const fleet = await page.innerText('#input_display_fleet')
  await page.click('#button_back')
  await page.locator('#table_audit_jobsonhold > li', { hasText: fleet }).locator('.button_start').click()
  await vehicles(page).first().waitFor()
  expect(await page.innerText('#input_display_fleet')).toBe(fleet)
  // A plate from this fleet is kept, so the search for a single vehicle is sure to have something
  // to find.
  const plate = await vehicles(page).first().locator('.plate').innerText()
  await page.click('#button_back')

  await page.click('#button_vehicleinspection')
  await shown(page, '#btn_new_search_vehicle')
  await findFleet(page, fleet)
  await chooseFleet(page)
  await picture(page, 'fleetauditmain-individual')
  await page.click('#btn_new_search_vehicle')
  await page.fill('#input_newsearch_reg', plate)
  await page.click('#button_newsearch_reg')
  await page.locator('.holder').first().click()
  await shown(page, '.vehicle')
  // The app keeps the id of the open job in sessionStorage. The flag tells this inspection from
  // one that belongs to an audit.
  expect(
    await sql(
      page,
      `select isIndividualAudit from jobs where id = '${await page.evaluate(() => sessionStorage.getItem('currentjobid'))}'`,
    ),
  ).toEqual([{ isIndividualAudit: 'true' }])
})

test('an audit that appears where another one could be resumed takes no tap at first', async () => {
  const page = await openApp(await device(tablet))
  await signIn(page)
  const audits = '/TabletAPI/GetAllFleetAuditJobs_ForFitter'
  // The server's audits are held back, so the list first shows only what the device has, with a
  // button to resume.
  await control('answers', { path: audits, held: true })
  await page.click('#button_fleetaudithome')
  await shown(page, '.button_start')
  // The middle of the resume button is the point that a finger would be aiming at when the list
  // changes.
  const { x, y, width, height } = (await page.locator('.button_start').first().boundingBox())!
  // The result holds a promise and a function, which evaluate could not return. The handle leaves
  // them in the page for the checks below.
  const under = await page.evaluateHandle(
    at => {
      // Gives the text of the button that would take a tap at this point, or undefined if none
      // would.
      const buttonThere = () => document.elementFromPoint(...at)?.closest('.button')?.textContent
      // The observer runs right after the change to the page, so it sees the state before a finger
      // could react. It may fire again later, but a promise keeps its first value.
      const atFirst = new Promise(tell =>
        new MutationObserver(() => {
          if (document.querySelector('.button_todo_accept')) tell(buttonThere())
        }).observe(document.body, { childList: true, subtree: true }),
      )
      return { atFirst, buttonThere }
    },
    [x + width / 2, y + height / 2] as [number, number],
  )
  // Ends the holding back, so the audits of the server arrive now, while the observer is already
  // watching.
  await control('answers', { path: audits, times: 0 })
  // At the moment the new button appears, no button at that point may take a tap.
  expect(await under.evaluate(({ atFirst }) => atFirst)).toBeUndefined()
  // A little later the same point belongs to the button that accepts. This shows that the new
  // audit did take the place of the old one, and that the check above was not met by an empty
  // spot.
  await expect.poll(() => under.evaluate(({ buttonThere }) => buttonThere())).toContain('Accept')
})
