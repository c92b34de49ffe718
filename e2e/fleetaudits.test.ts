import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { choose, control, device, openApp, picture, sign, signIn, sql, useBrowser } from './browser'

useBrowser()

const shown = (page: Page, inside: string) => page.waitForSelector(`#all.shown ${inside}`)
const vehicles = (page: Page) => page.locator('#table_fleetvehicles > li')

async function chooseFleet(page: Page) {
  await page.click('#button_select_fleet')
  await page.fill('#input_newsearch_fleet', 'aggregates')
  await page.locator('.company').first().click()
  await page.locator('.fleet').first().waitFor()
  await picture(page, 'fleetauditmain-fleets')
  await page.locator('.fleet').first().click()
  if (!(await page.inputValue('#input_location'))) await choose(page, 'location')
}

async function passRiskAssessment(page: Page) {
  await page.waitForSelector('#modal_riskassessment')
  for (const yes of await page.locator('[id^="btnStart_yes"]').all()) await yes.click()
  await page.click('#button_riskassessment_save')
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
  await chooseFleet(page)
  await picture(page, 'fleetauditmain-chosen')
  await context.setOffline(true)
  await page.click('#button_startInspection')
  await page.click('#button_areyousure_start_yes')
  await passRiskAssessment(page)
  await vehicles(page).first().waitFor()
  await picture(page, 'fleetauditmain')
  await page.locator('.button_quickinspect').first().click()
  await shown(page, '#button_audit_save')
  await picture(page, 'quickinspect-audit')
  await page.click('#button_pause')
  await page.click('#button_areyousure_pause_yes')
  await shown(page, '.button_resume_inspection')
  await sql(page, `update jobs set quickinspectcomplete = 'true' where jobtypeid = 5`)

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
  expect(await sql(page, 'select status from jobs where jobtypeid in (4, 5) and status = 11')).toHaveLength(2)

  await context.setOffline(false)
  await expect.poll(() => sql(page, 'select type from uploadqueue'), { timeout: 60_000 }).toEqual([])
  const pushed = await control('requests') as { path: string }[]
  expect(pushed.filter(({ path }) => path === '/KorvelAPI/SetParentJobId').length).toBeGreaterThan(0)
})
