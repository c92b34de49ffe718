/*
 * Follows one job through a change of its axles, from the schema editor to the reassignment of
 * what lost its wheel. The page is driven by taps, while `sql` prepares the job, provokes a
 * failure and checks what was stored. The steps share one page and database, so each relies on the
 * state that the one before it left.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { closeMessage, device, openApp, openJob, picture, signIn, sql, useBrowser } from './browser'

useBrowser()

async function shown(page: Page, control: string) {
  await page.waitForSelector(control)
  await page.waitForSelector('#all.shown')
}

test('a fitter changes the axles, and work that loses its wheel gets another', async () => {
  const page = await openApp(await device())
  await signIn(page)
  // Otherwise the queue could already be empty when the last check reads it.
  await sql(page, `update settings set value = 'false' where id = 'backgroundupload'`)
  await openJob(page, '50054')
  await sql(page, `insert into photos (jobid, position, image) values ('50054', 'B2', 'x')`)
  await page.click('#button_editschema')
  await shown(page, '#button_addaxle')
  await picture(page, 'schema')

  await page.click('#button_addaxle')
  await page.click('#axletype_spare')
  await page.click('#numberoftyres_1')
  await page.click('#button_axle_add')
  await page.locator('.removebutton').first().click()
  await page.waitForSelector('#modal_workitemcheck')
  await picture(page, 'schema-blocked')
  await page.goBack()
  // However the second tap falls, four axles must remain.
  await page.locator('.removebutton').nth(3).dblclick()
  await page.locator('.removebutton').nth(4).waitFor({ state: 'detached' })
  expect(await page.locator('.removebutton').count()).toBe(4)
  // The second axle keeps one tyre, so B2 is gone and the photo stored there needs a new wheel.
  await page.locator('.editbutton').nth(1).click()
  await page.click('#numberoftyres_1')
  await picture(page, 'schema-edit')
  await page.click('#button_axle_update')
  // Makes the save fail inside the database. After the trigger is dropped, the same button must
  // work with the edits still in place.
  await sql(page, `create trigger refuse before update on jobs begin select raise(abort, 'no'); end`)
  await page.click('#button_save')
  await closeMessage(page, 'Failed to update the axle configuration for this vehicle.')
  await sql(page, 'drop trigger refuse')
  await page.click('#button_save')

  await shown(page, '#table_workitems')
  const choices = page.locator('.wheelpositiondropdown')
  const choose = async (place: number, position: string) => {
    await choices.nth(place).click()
    await page.getByRole('dialog').getByRole('button', { name: position }).click()
  }
  expect((await choices.allInnerTexts()).map(text => text.split('\n').at(-1))).toEqual(['UNASSIGNED', 'A1', 'A2', 'C1'])
  await picture(page, 'reassignpositions')
  await choices.first().click()
  await page.waitForSelector('#modal_wheelposition')
  await picture(page, 'reassignpositions-open')
  await page.mouse.click(5, 100)
  await choose(0, 'C4')
  // The third row already has A2, so this makes a duplicate that the save must refuse.
  await choose(1, 'A2')
  await page.click('#button_save')
  await closeMessage(page, 'Each wheel position may only have one item')
  await picture(page, 'reassignpositions-twice')
  await choose(1, 'DELETE')
  await page.click('#button_save')

  await shown(page, '#button_editschema')
  await picture(page, 'jobmain-axles')
  expect(await sql(page, `select position from photos where image = 'x'`)).toEqual([{ position: 'C4' }])
  expect(
    await sql(page, `select type, (select osvaxleconfig from jobs where id = '50054') axles from uploadqueue`),
  ).toEqual([{ type: 'axleconfig', axles: '2S;1S;4D;1X;' }])
})
