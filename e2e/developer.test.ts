/*
 * Checks the tools for developers: the log, with its sorting, filters and clearing, and the editor
 * that builds and runs queries. Both are hidden until a word or the logo has been tapped seven
 * times. The first test comes to them from the settings, the second from the sign-in screen, and
 * Back must lead to the screen that each came from. The log gets made-up entries whose ids tell
 * their order and which filters they pass.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { device, openApp, phone, picture, press, signIn, signOut, sql, tablet, useBrowser } from './browser'

useBrowser()

/** Opens the settings, and shows those for developers with seven taps on a word. */
async function openSettings(page: Page) {
  await press(page, 'button_settings')
  await page.waitForSelector('#all.shown #label_lang_italian')
  for (let tap = 0; tap < 7; tap++) await press(page, 'label_lang_italian')
}

test('a developer sorts the log on a tablet, and reads and clears it on a phone', async () => {
  const page = await openApp(await device(tablet))
  await signIn(page)
  // All entries are counted back from this moment, so their order does not depend on when the test
  // runs.
  const time = new Date(2026, 11, 23, 9, 5).getTime()
  await sql(page, `delete from log`)
  // Entry 1 is one day old and entry 12 twelve days, so a higher id means an older entry.
  for (let id = 1; id <= 12; id++) {
    // The first flag is true for odd ids, the second for 1, 4, 7 and 10. Only 1 and 7 have both,
    // which gives the count of two once both filters are on. The details are stored with %22 and
    // %27 for the quotes.
    await sql(
      page,
      `insert into log values (?, ?, 'uploadqueue', 'SendQueueItem', ?, ?, 'Failed to send queue item: the server answered 500', ?, ?)`,
      [
        id,
        time - id * 24 * 60 * 60_000,
        String(id % 2 === 1),
        String(id % 3 === 1),
        '{%22status%22:500,%22response%22:%22Violation of %27PK_JobPhotos%27%22}',
        id % 2 ? 500 : null,
      ],
    )
  }
  await openSettings(page)
  await press(page, 'button_viewlogs')
  // The table already has rows, but the screen shows none until it is refreshed.
  await page.getByText('No logs available').waitFor()
  await picture(page, 'viewlogs-opened')
  await press(page, 'button_refreshtable')
  await page.waitForSelector('#table_logs')
  await picture(page, 'viewlogs', { upright: true })
  // The entries are sorted by their time, though its text begins with the name of the day.
  for (const way of ['ascending', 'descending']) {
    // The first press sorts upwards and the second downwards, so the test goes on with the newest
    // entry on top.
    await press(page, 'table_heading_datetime button')
    await page.waitForSelector(`#table_heading_datetime[aria-sort=${way}]`)
  }
  // With the newest first the ids run from 1 upwards, and the page ends after ten of the twelve.
  expect((await page.locator('#table_logs td:first-child').allTextContents()).map(text => text.trim())).toEqual([
    '1',
    '2',
    '3',
    '4',
    '5',
    '6',
    '7',
    '8',
    '9',
    '10',
  ])
  // The page becomes as narrow as a phone without being reopened, and its entries then offer a
  // button for their details.
  await page.setViewportSize(phone)
  await page.getByRole('button', { name: 'Details' }).first().click()
  // The first entry is number 1. Its stored %22 and %27 must appear as quotes.
  expect(await page.textContent('#textarea_details')).toBe(`{"status":500,"response":"Violation of 'PK_JobPhotos'"}`)
  await picture(page, 'viewlogs-details')
  await press(page, 'button_details_done')

  await press(page, 'checkbox_showerrorsonly')
  await press(page, 'checkbox_showapicallsonly')
  await press(page, 'button_refreshtable')
  await expect.poll(() => page.getByRole('button', { name: 'Details' }).count()).toBe(2)
  await press(page, 'button_clearlogs')
  await picture(page, 'viewlogs-clear')
  await press(page, 'button_areyousure_clearlogs_yes')
  await page.getByText('No logs available').waitFor()
  // Only the entries of the test are asked for, so anything else that is logged meanwhile does not
  // matter.
  expect(await sql(page, `select * from log where file = 'uploadqueue'`)).toEqual([])
  await press(page, 'button_back')
  await press(page, 'button_databaseeditor')
  await page.waitForSelector('#all.shown #button_runquery')
  await press(page, 'button_back')
  await page.waitForSelector('#all.shown #button_viewlogs')
})

test('a developer builds a query, runs it and saves what it gives', async () => {
  const page = await openApp(await device())
  const unlock = async () => {
    for (let tap = 0; tap < 7; tap++) await page.click('.logo')
    await page.getByText('Developer Mode Enabled!').waitFor()
  }
  await unlock()
  // Before the first sign-in the database can be read and has no jobs, but the button for the
  // editor is absent even after the seven taps. It appears below, after a fitter has signed in and
  // out.
  expect([
    await sql(page, `select count(*) as jobs from jobs`),
    await page.locator('#btn_databaseeditor').count(),
  ]).toEqual([[{ jobs: 0 }], 0])
  await signIn(page)
  await signOut(page)
  await unlock()
  await picture(page, 'signin-developer')
  await press(page, 'btn_databaseeditor')
  await page.waitForSelector('#all.shown #button_runquery')
  await press(page, 'button_buildquery')
  await page.getByRole('button', { name: 'SELECT' }).click()
  await page.getByRole('button', { name: 'ALL' }).click()
  // Part of the name narrows the options. The exact match below then picks the table itself and
  // not one whose name merely contains the word.
  await page.fill('#input_dropdown_table', 'setti')
  await page.locator('.options .q-item').getByText('SETTINGS', { exact: true }).click()
  // Several buttons are called ADD and places count from zero: this is the second, for the table,
  // and the one below is the fourth, for the condition.
  await page.getByRole('button', { name: 'ADD' }).nth(1).click()
  await page.fill('#input_where', 'id')
  await page.fill('#input_equals', 'language')
  await page.getByRole('button', { name: 'ADD' }).nth(3).click()
  await picture(page, 'databaseeditor-builder', { upright: true })
  await page.getByRole('button', { name: 'Finish' }).click()
  // The builder leaves a space at the end, and the comparison includes it.
  expect(await page.inputValue('#input_querytorun')).toBe(`SELECT * FROM settings WHERE id='language' `)
  await press(page, 'button_runquery')
  await page.getByText('Success...').waitFor()
  await picture(page, 'databaseeditor', { upright: true })

  // The wait starts before the press and is not awaited yet. Otherwise, a quick download could be
  // over before anyone listens.
  const download = page.waitForEvent('download')
  await press(page, 'button_savequeryresults')
  expect((await download).suggestedFilename()).toMatch(/^QY\d{13}\.txt$/)
  await press(page, 'button_ok')

  // FORM is misspelt on purpose, so that the database rejects the query and the failure is shown.
  await page.fill('#input_querytorun', 'SELECT * FORM settings')
  await press(page, 'button_runquery')
  await page.getByText('Failed...').waitFor()
  await picture(page, 'databaseeditor-failed')
  await press(page, 'button_back')
  await page.waitForSelector('#all.shown #button_signin')
})
