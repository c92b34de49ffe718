/*
 * Covers the ways a sign-in can go: first download, interruption, new data, refusal, van, ended
 * session and another fitter's pending work. The shared signIn taps the button twice while the
 * answer is held, so each test that uses it also meets a double tap. Short-lived texts are caught
 * by an observer inside the page. Results are read from the device's database and from the list of
 * requests that the server received.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  control,
  device,
  hold,
  openApp,
  picture,
  restart,
  signOut,
  sql,
  tablet,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/** Signs in with a double tap on the button, as it happens with gloves. */
async function signIn(page: Page, user = 'sam.hartley', password = 'tyres') {
  await page.fill('#input_username', user)
  await page.fill('#input_password', password)
  // Measured before the first tap, because the button may change once the sign-in runs.
  const { x, y } = (await page.locator('#button_signin').boundingBox())!
  // Holding the answer makes sure that the second tap falls while the first is still being dealt
  // with.
  const answer = await hold('/TabletAPI/KorvelTabletLogin_WithLocking')
  await page.click('#button_signin')
  // A click at bare coordinates, 9 px in from the corner, does not wait for the button to be
  // enabled as page.click does.
  await page.mouse.click(x + 9, y + 9)
  await answer()
}

async function waitForHomeOf(page: Page, fitter: string) {
  await waitForHome(page)
  expect(await page.textContent('#text_username')).toContain(fitter)
}

/**
 * Waits until the sign-in shows the text, and can end the page at that moment. The page itself watches for it, since
 * some texts show only for an instant.
 */
const reaches = (page: Page, text: RegExp, endsPage = false) =>
  page.evaluate(
    ([source, endsPage]) =>
      new Promise<void>(reached => {
        // Watches the whole body, since the status element may not exist yet or may be replaced
        // while the sign-in runs.
        const watch = new MutationObserver(() => {
          const status = document.querySelector('#text_loginstatusupdate')?.textContent ?? ''
          if (!new RegExp(source).test(status)) return
          watch.disconnect()
          if (!endsPage) return reached()
          // Ends the page as if it had been closed. The promise is never resolved in this case;
          // the reload makes the evaluate call fail, and the caller expects that failure.
          sessionStorage.clear()
          location.reload()
        })
        watch.observe(document.body, { childList: true, subtree: true, characterData: true })
      }),
    [text.source, endsPage] as const,
  )

/**
 * Keeps the last part of each path: /TabletAPI/GetBulkTyreBrands becomes GetBulkTyreBrands.
 */
const asked = async () => ((await control('requests')) as { path: string }[]).map(({ path }) => path.split('/').at(-1))
const count = async (page: Page, table: string) => (await sql(page, `select count(*) rows from ${table}`))[0]!.rows

test('a new device is filled; the next morning asks only about the vehicles', async () => {
  const page = await openApp(await device())
  // The watcher starts together with the sign-in; if it started afterwards, the progress text
  // could already be gone.
  await Promise.all([reaches(page, /Vehicle Data\.\.\.\d+\/5000/), signIn(page)])
  await picture(page, 'signin-running')
  await waitForHomeOf(page, 'Sam Hartley')
  // One request in spite of two taps: the second must not start another sign-in.
  expect((await asked()).filter(path => path === 'KorvelTabletLogin_WithLocking')).toHaveLength(1)
  expect([await count(page, 'cache_vehicledata'), await count(page, 'jobs')]).toEqual([5000, 4])
  await signOut(page)
  await signIn(page)
  await page.getByText('Do you wish to refresh vehicle data?').waitFor()
  await picture(page, 'signin-vehicles')
  // Escape must not answer the question, as the No button is still needed in the next step.
  await page.keyboard.press('Escape')
  await page.click('#button_no')
  await waitForHomeOf(page, 'Sam Hartley')
  // The count covers both sign-ins. The two requests belong to the first download, and declining
  // the refresh added none.
  expect((await asked()).filter(path => path === 'CacheVehicleData_Chunk')).toHaveLength(2)
})

test('a page that is closed in the middle of the first download goes on at the next sign-in', async () => {
  const page = await openApp(await device())
  // The first round breaks off among the vehicles, the second among the OTC links, so the second
  // has to get past the point where the first ended.
  for (const text of [/Vehicle Data\.\.\.\d+\/5000/, /OTC Links\.\.\.\d+\/12320/]) {
    // The expectation is attached before the sign-in begins and awaited after it, as the reload
    // may come while signIn is still running.
    const ended = expect(reaches(page, text, true)).rejects.toThrow('navigation')
    await signIn(page)
    await ended
    await page.waitForSelector('#all.shown')
  }
  await signIn(page)
  await waitForHomeOf(page, 'Sam Hartley')
  // Exact totals show that going on neither left out rows nor stored some twice.
  expect([await count(page, 'cache_vehicledata'), await count(page, 'cache_otclinks')]).toEqual([5000, 12_320])
  // Looks for vehicles whose axles were lost in the break. The value 'NULL' is compared as text
  // here, not as an SQL null.
  expect(
    await sql(
      page,
      `select count(*) bare from cache_vehicledata v where osvaxleconfig <> 'NULL' and not exists (select 1 from cache_vehicleaxledata where vehicleid = v.id)`,
    ),
  ).toEqual([{ bare: 0 }])
})

test('new data is declined or downloaded', async () => {
  const page = await openApp(await device(tablet))
  await signIn(page, 'zoe.bozek')
  await waitForHomeOf(page, 'Zoë')
  for (const answer of ['Decline', 'Download']) {
    await signOut(page)
    await signIn(page, 'zoe.bozek')
    // The question about the vehicles comes first and is declined; the offer of new data follows.
    await page.click('#button_no')
    await page.getByRole('heading', { name: 'New data available' }).waitFor()
    if (answer === 'Decline') await picture(page, 'signin-newdata', { upright: true })
    await page.getByRole('button', { name: answer }).click()
    await waitForHomeOf(page, 'Zoë')
  }
  // In order: the first filling of the device, the declined offer, and the accepted one.
  expect((await asked()).filter(path => path?.startsWith('NotifyDataDownload'))).toEqual([
    'NotifyDataDownloadComplete',
    'NotifyDataDownloadDeclined',
    'NotifyDataDownloadComplete',
  ])
})

test('a fitter who is refused reads why, and another can sign in', async () => {
  const page = await openApp(await device())
  for (const [user, told, pictured] of [
    ['max.orrin', 'This account is not active.'],
    ['eva.lund', 'This account is currently locked to another device (Serial: KT-4410-77).', 'signin-refused'],
    ['ned.garrow', /unsupported/i],
    ['joy.marsh', 'Your account is locked to another device.', 'signin-locked'],
    ['rob.tully', 'Internal Server Error. Code 500'],
  ] as const) {
    await signIn(page, user)
    await page.getByText(told).waitFor()
    if (pictured) await picture(page, pictured)
    const ok = page.getByRole('button', { name: 'OK' })
    // Not each refusal comes with an OK button, so it is clicked only where there is one.
    if (await ok.count()) await ok.click()
    expect(await page.inputValue('#input_username')).toBe(user)
    // The name stays in its field and the button works again, which the next round relies on.
    await page.waitForSelector('#button_signin:enabled')
  }
})

test('the van is asked for until one is accepted, and known from then on', async () => {
  const page = await openApp(await device())
  await signIn(page, 'ida.brook')
  await page.click('#button_accept_vehicle')
  await page.getByText('Must be Provided').waitFor()
  await picture(page, 'setvehicle-missing')
  await page.fill('#input_vehicle', 'no van')
  await page.keyboard.press('Enter')
  await page.getByText(/^Error: /).waitFor()
  // The refused van leads back to the sign-in, so the fitter has to begin again.
  await signIn(page, 'ida.brook')
  await page.click('#button_scanvehicle')
  // The scanned code carries the prefix VEH:, which is cut off before the registration is stored
  // as VN12ABC.
  await page.fill('#input_code', 'VEH:VN12ABC')
  await page.click('#button_use_code')
  await waitForHomeOf(page, 'Ida')
  expect(await count(page, 'cache_vehiclestock')).toBeGreaterThan(5)
  expect(
    await page.evaluate(() => [
      localStorage.getItem('currentVehicleReg'),
      Number(localStorage.getItem('wmsCurrentTransactionCount')) > 0,
    ]),
  ).toEqual(['VN12ABC', true])
  // The van must outlast a restart: the footer shows it before anyone signs in, and the next
  // sign-in goes home without asking for it.
  await restart(page)
  expect(await page.locator('footer').innerText()).toContain('WMS Vehicle Reg: VN12ABC')
  await signIn(page, 'ida.brook')
  await page.click('#button_no')
  await waitForHomeOf(page, 'Ida')
})

test('a session that the server ends in the middle begins anew', async () => {
  const page = await openApp(await device())
  // One refusal with 401 in the middle of the download; with times at 1, the second sign-in gets
  // through.
  await control('answers', { path: '/KorvelAPI/GetExtensionTypes', status: 401, times: 1 })
  await signIn(page)
  await page.getByText('Invalid Session Token - logging out...').waitFor()
  await page.click('#button_ok')
  await page.waitForSelector('#all.shown')
  await signIn(page)
  await waitForHomeOf(page, 'Sam Hartley')
})

test('work that waits for upload keeps another fitter out', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await waitForHomeOf(page, 'Sam Hartley')
  // The entry is held back from upload and still counts as pending work.
  await sql(page, `insert into uploadqueue (holdinqueue) values ('true')`)
  await restart(page)
  await page.fill('#input_username', 'una.pell')
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await page.getByText(`User 'sam.hartley' has data pending upload on this device.`).waitFor()
  await picture(page, 'signin-pendingupload')
  await page.click('#button_ok')
  // The same name in other capitals is taken for the same fitter, so the sign-in goes on to its
  // next question.
  await signIn(page, 'SAM.Hartley')
  await page.getByText('Do you wish to refresh vehicle data?').waitFor()
})
