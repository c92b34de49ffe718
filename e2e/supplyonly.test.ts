/*
 * Runs supply-only jobs, in which tyres are handed over, from the first entry until the result has
 * been uploaded. The first test enters a job without a network, ends the page, pauses and resumes
 * the job, and sends it once the network is back. The second books stock of the van on a tablet
 * and finishes the same job on another device, so the two must learn of each other through the
 * server. `uploadAll` comes before the checks of what was sent.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  choose,
  closeMessage,
  comeBack,
  device,
  enterTyre,
  knownTyre,
  openApp,
  picture,
  press,
  sign,
  signIn,
  signInWithVan,
  sql,
  tablet,
  uploadAll,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

async function startJob(page: Page) {
  await page.click('#button_newjob')
  await page.click('#button_supplyonly')
  await page.fill('#all.shown #input_location', 'Road Two, Winsford Industrial Estate')
  // The letters are typed one at a time, so that the search gets its key events and offers a list
  // to choose from.
  await page.locator('#input_fleet').pressSequentially('ha')
  await page.locator('.options .q-item').first().click()
  await page.click('#button_startjob')
  await page.waitForSelector('#all.shown #button_addTyres')
}

test('tyres are handed over without a signal; a page that ends brings back what was entered', async () => {
  const context = await device()
  const page = await openApp(context)
  await signIn(page)
  // Signing in needs the server, so the signal goes after it. It stays away until the job is sent.
  await context.setOffline(true)
  await startJob(page)
  await press(page, 'button_send')
  await closeMessage(page, 'Not all mandatory fields')
  await picture(page, 'supplyonly-missing')

  await press(page, 'button_addTyres')
  await press(page, 'button_tyre_confirm')
  await picture(page, 'supplyonly-tyre-missing')
  await enterTyre(page, await knownTyre(page), 'tyre_')
  // Leaving the field completes the entry, so the picture shows what the screen makes of 1.5.
  await page.fill('#input_tyre_quantity', '1.5')
  await page.locator('#input_tyre_quantity').blur()
  await page.fill('#input_tyre_dotcode', '0326')
  await picture(page, 'supplyonly-tyre')
  // For some tyres this choice is locked, and then there is nothing to choose.
  if ((await page.locator('#div_tyre_neworremould.locked').count()) === 0)
    await choose(page, 'tyre_neworremould', 'New')
  await press(page, 'button_tyre_confirm')
  // The copy appears as `#tablerow_1`. The same row is looked for after the page has ended and
  // after the pause, as proof that both lines came back.
  await page.locator('.duplicatebutton').click()
  await page.locator('#tablerow_1').waitFor()

  await page.fill('#input_customersname', 'Helen Okafor')
  for (const pad of ['fitterssig', 'customerssig']) await sign(page, pad)
  // The customer's signature is the last entry, so its draft must be stored before the page is
  // ended.
  await expect.poll(() => sql(page, `select field from drafts where field = 'customerssig'`)).toHaveLength(1)
  await comeBack(page)
  await page.waitForSelector('#tablerow_1')
  expect(await page.inputValue('#input_customersname')).toBe('Helen Okafor')
  await picture(page, 'supplyonly')

  await press(page, 'button_pause', 'button_areyousure_pause_yes')
  await waitForHome(page)
  await sql(page, `update settings set value = 'german' where id = 'language'`)
  await press(page, 'button_jobsonhold')
  await page.locator('.button_resume:enabled').first().click()
  await page.waitForSelector('#all.shown #tablerow_1')
  await picture(page, 'supplyonly-german', { upright: true })
  await page.locator('.editbutton').first().click()
  await page.waitForSelector('#modal_tyres')
  await picture(page, 'supplyonly-tyre-german')
  await press(page, 'button_tyre_cancel')
  await context.setOffline(false)
  await press(page, 'button_send', 'button_areyousure_complete_yes')
  await waitForHome(page)
  await uploadAll(page)
  // The two conditions find the job that was started on this device. Exactly one row may match, so
  // a job stored twice fails as well.
  expect(await sql(page, `select status from jobs where tabletinitiated = 'true' and jobtypeid = 3`)).toEqual([
    { status: 12 },
  ])
})

test('with live stock each line takes a tyre of the van, one that the office has asked for and free ones, and has it on another device too', async () => {
  const jobId = '50009'
  const page = await openApp(await device(tablet))
  await signInWithVan(page)
  await page.evaluate(id => window.brenlow.openJob(id), jobId)
  await page.waitForSelector('#all.shown #button_addTyres')
  await page.fill('#input_customersname', 'Helen Okafor')
  for (const pad of ['fitterssig', 'customerssig']) await sign(page, pad)
  await press(page, 'button_send')
  await closeMessage(page, 'Not all work items have stock allocated')
  await picture(page, 'supplyonly-nostock')
  const deletions = page.locator('.deletebutton')
  // Each deletion has to show in the count before the next click, or that click could meet a line
  // that is just leaving. With two lines the count is awaited at 1 and then at 0.
  for (let lines = await deletions.count(); lines; lines--) {
    await deletions.first().click()
    await expect.poll(() => deletions.count()).toBe(lines - 1)
  }

  // The word completes the button's id: `btn_fitrequestedstock`, then `btn_fitfreestock`.
  for (const list of ['requested', 'free']) {
    await press(page, 'button_addTyres', `btn_fit${list}stock`)
    await page.locator('#modal_tyres tbody .button').first().click()
    await page.locator('#modal_tyres tbody .go').waitFor()
    await picture(page, 'supplyonly-stock')
    if ((await page.locator('#div_tyre_neworremould.locked').count()) === 0)
      await choose(page, 'tyre_neworremould', 'New')
    await press(page, 'button_tyre_confirm')
    await page.locator('#modal_tyres').waitFor({ state: 'detached' })
  }
  // The barcode is taken from a tyre that is tied to no job, so scanning it can add a third line.
  const [free] = (await sql(
    page,
    `select barcode from cache_vehiclestock where stockType = 'T' and jobId is null order by id desc limit 1`,
  )) as { barcode: string }[]
  await press(page, 'button_addTyres', 'button_scanstock')
  await page.fill('#input_code', free!.barcode)
  await press(page, 'button_use_code', 'button_tyre_confirm')
  await page.locator('#table_addedstock tbody tr').nth(2).waitFor()
  await picture(page, 'supplyonly-livestock')
  await press(page, 'button_pause', 'button_areyousure_pause_yes')
  await waitForHome(page)
  await uploadAll(page)
  const told = (page: Page) =>
    sql(page, `select transactionType as type, sent from livestock_transactions where jobId = ? order by id`, [jobId])
  // One move for each line: the requested tyre, the free one and the scanned one. All three have
  // been sent.
  expect(await told(page)).toEqual(Array(3).fill({ type: 'MoveItem_Job', sent: 'true' }))

  // A new device has its own database, so the three lines can reach it through the server alone.
  // At this size they are list items, where the tablet shows table rows.
  const other = await openApp(await device())
  await signInWithVan(other, 'VN12ABC', 'lee.marlow')
  await other.evaluate(id => window.brenlow.openJob(id), jobId)
  await other.locator('#table_addedstock li').nth(2).waitFor()
  await picture(other, 'supplyonly-booked')
  await press(other, 'button_send', 'button_areyousure_complete_yes')
  await waitForHome(other)
  await uploadAll(other)
  // The moves are recorded on the first device, so this one has the completion and nothing else.
  expect(await told(other)).toEqual([{ type: 'CompleteInvoice', sent: 'true' }])

  // Later the clean-up has deleted the job, and the office opens it again.
  for (const table of ['cache_vehiclestock', 'workitems'])
    await sql(other, `delete from ${table} where jobid = ?`, [jobId])
  // The rows of livestock_transactions stay, while the job, its work items and its stock are gone
  // from this device. Sending must now ask about the hand-over instead of completing the job
  // again.
  await sql(other, 'delete from jobs where id = ?', [jobId])
  await other.evaluate(id => window.brenlow.openJob(id), jobId)
  await press(other, 'button_send')
  await other.waitForSelector('#modal_areyousure_handedover')
  await picture(other, 'supplyonly-handedover')
})
