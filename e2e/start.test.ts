/*
 * Checks what the app does from being opened until someone can sign in: first starts, reopening,
 * starts without a network, a second window, failed upgrades and creations, and storage that is
 * refused or lost. Most tests take a fresh `device()`, open the app, and either prepare the
 * browser beforehand or change the database through `sql` and reload, so that the next start meets
 * the change. `#all.shown` is the sign that a screen has opened. Where a start fails, the cause is
 * removed before "Try again" is pressed, because the retry has to succeed in the same page.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dependencies } from '../package.json'
import { address, control, device, openApp, phone, picture, sql, tablet, useBrowser } from './browser'

useBrowser()

/** Makes the next start upgrade the database, and fail at it. */
async function breakUpgrade(page: Page) {
  // The older version number makes the next start upgrade. It has to be written before the trigger
  // exists, since the trigger refuses each later update of this table, this one included.
  await sql(page, `update tabletdetails set value = '2.9.9.0' where id = 'databaseversion'`)
  await sql(page, `create trigger refuse before update on tabletdetails begin select raise(abort, 'no'); end`)
}

test.each([
  ['phone', phone],
  ['tablet', tablet],
])('the first start on a %s', async (mode, size) => {
  const page = await openApp(await device(size))
  expect(await page.locator('footer').innerText()).toMatch(/^Version: 3\.5\.13\.0\s+UUID: [0-9a-f-]{36}$/)
  // `toMatchObject` allows further keys in the storage and checks just the ones named here.
  expect(await page.evaluate(() => ({ ...localStorage }))).toMatchObject({
    displayMode: mode,
    connectionstring: `${address()}api`,
    app_version: '3.5.13.0',
    QAVersion: 'false',
  })
  expect(await sql(page, `select value from tabletdetails where id = 'databaseversion'`)).toEqual([
    { value: '3.5.13.0' },
  ])
  // Both runs would use the same picture name, so one of them takes it.
  if (size === phone) await picture(page, 'signin')
})

test('every opening forgets the session, shows the van and speaks the chosen language', async () => {
  const page = await openApp(await device())
  await sql(page, `update settings set value = 'french' where id = 'language'`)
  // Session storage outlives a reload in the same tab, so these values are still there when the
  // app starts again and have to be cleared by the app itself.
  await page.evaluate(() => {
    sessionStorage.setItem('sessiontoken', 'old')
    sessionStorage.setItem('developermode', 'true')
  })
  await sql(page, `insert or replace into tabletdetails values ('currentVehicleReg', 'VN 12 ABC')`)
  await page.reload()
  await page.getByRole('button', { name: 'Se connecter' }).waitFor()
  // The `s` flag lets the dots run across the line breaks of the footer.
  expect(await page.locator('footer').innerText()).toMatch(/Version: 3.*UUID: .*WMS Vehicle Reg: VN 12 ABC$/s)
  // `toEqual` allows no further keys, so a session token left behind would fail here.
  expect(await page.evaluate(() => ({ ...sessionStorage }))).toEqual({
    currentPage: 'index.html',
    currenttimerinterval: '15000',
    developermode: 'false',
  })
})

test('it opens again without a network, in its own typeface', async () => {
  const context = await device()
  const page = await openApp(context)
  // The reload without a network can be answered by the service worker alone, and the worker does
  // so once it controls the page.
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  await context.setOffline(true)
  await page.reload()
  await page.waitForSelector('#all.shown')
  // Exactly one font face is expected. One that could not be fetched would read 'error', and one
  // that no text uses 'unloaded'.
  expect(await page.evaluate(() => [...document.fonts].map(font => font.status))).toEqual(['loaded'])
  await page.fill('#input_username', 'sam')
  await page.fill('#input_password', 'x')
  await page.keyboard.press('Enter')
  await page.getByText('Unable to connect to server!').waitFor()
})

test('a second window waits for the first to end, then says in the chosen language that it is open', async () => {
  const context = await device()
  const first = await openApp(context)
  await sql(first, `update settings set value = 'german' where id = 'language'`)
  await first.reload()
  await first.getByRole('button', { name: 'Anmelden' }).waitFor()
  // Both pages belong to one context and so share their storage. The second has to find the chosen
  // language although the first still has the app open.
  const second = await openApp(context)
  await second.getByText('Brenlow ist schon in einem anderen Fenster geöffnet').waitFor()
  await picture(second, 'notopened-elsewhere')
  await second.click('#button_tryagain')
  // The retry is pressed while the first window is still open. The pause gives it time to be
  // waiting, so closing the first window has to let it through without another tap.
  await second.waitForTimeout(1000)
  await first.close()
  await second.waitForSelector('#all.shown')
})

test('a start that fails tells it once and can be tried again', async () => {
  const page = await openApp(await device())
  await breakUpgrade(page)
  await page.reload()
  // A locator that matches two elements makes `waitFor` throw, so this also checks that the
  // message is shown once.
  await page.getByText('An error has occured when trying to update the database').waitFor()
  await picture(page, 'alert')
  await page.getByRole('button', { name: 'OK' }).click()
  // The trigger has to go before the retry, which would otherwise fail at the same update.
  await sql(page, 'drop trigger refuse')
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.waitForSelector('#all.shown')
  expect(await sql(page, `select value from tabletdetails where id = 'databaseversion'`)).toEqual([
    { value: '3.5.13.0' },
  ])
})

test('a name and password are checked by the server, once whatever is tapped', async () => {
  const page = await openApp(await device())
  const signIn = async (password: string) => {
    await page.fill('#input_username', 'sam.hartley')
    await page.fill('#input_password', password)
    await page.locator('#button_signin').dblclick()
  }
  await signIn('wrong')
  await page.getByText('Invalid username or password.').waitFor()
  expect(await page.inputValue('#input_username')).toBe('sam.hartley')
  expect(await page.inputValue('#input_password')).toBe('')
  // The double click pressed the button twice, yet one request has arrived. The count is read
  // before the second sign-in adds its own.
  expect(await control('requests')).toHaveLength(1)
  await signIn('tyres')
  await page.getByText('Sam Hartley').waitFor()
})

test('a page that is left in the middle of a write loses only that write', async () => {
  const page = await openApp(await device())
  await sql(page, `insert into jobs (id) values ('kept')`)
  for (let again = 0; again < 3; again++) {
    // With a small cache SQLite writes rows to the file before the transaction ends.
    await sql(page, 'pragma cache_size = 10')
    await sql(page, 'begin')
    await sql(page, `update jobs set fitternotes = 'half'`)
    // 300 rows of 2000 random bytes, written as 4000 hex digits each, come to about 1.2 MB. That
    // is far more than ten pages hold, so part of it is in the file when the page is left.
    await sql(
      page,
      `insert into photos (image) with recursive n(i) as (select 1 union all select i + 1 from n where i < 300) select hex(randomblob(2000)) from n`,
    )
    await page.reload()
    await page.waitForSelector('#all.shown')
    expect(await sql(page, 'pragma integrity_check')).toEqual([{ integrity_check: 'ok' }])
    // The transaction was never committed, so the note and the photos must be gone in each round,
    // while the row inserted before it stays.
    expect(await sql(page, 'select id, fitternotes, (select count(*) from photos) photos from jobs')).toEqual([
      { id: 'kept', fitternotes: null, photos: 0 },
    ])
  }
})

test('a database that could not be started can be tried again', async () => {
  const context = await device()
  // The route is set before the app opens, so that the first load of the database engine fails. It
  // is taken away again before the retry.
  await context.route('**/*.wasm', route => route.abort())
  const page = await openApp(context)
  await page.getByText('This screen could not be opened.').waitFor()
  await picture(page, 'notopened')
  await context.unroute('**/*.wasm')
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.waitForSelector('#all.shown')
})

test('the licence of each library comes with the app', async () => {
  const licences = await (await fetch(`${address()}licences.txt`)).text()
  for (const library of Object.keys(dependencies)) expect(licences).toContain(library)
})

test('a browser without storage for the app says so', async () => {
  const context = await device()
  // An init script runs before the scripts of the page, so the app finds `navigator.storage`
  // undefined from its first line on.
  await context.addInitScript(() => Object.defineProperty(Navigator.prototype, 'storage', { value: undefined }))
  const page = await openApp(context)
  await page.getByText("This browser can not keep the app's data.").waitFor()
})

test('a creation that failed can be tried again', async () => {
  const page = await openApp(await device())
  for (const table of ['settings', 'tabletdetails', 'photos']) await sql(page, `drop table ${table}`)
  // The view takes the name of the dropped table, so the start can not create photos until the
  // view is dropped.
  await sql(page, 'create view photos as select 1 one')
  await page.reload()
  await page.getByText('This screen could not be opened.').waitFor()
  await page.getByRole('button', { name: 'OK' }).click()
  await sql(page, 'drop view photos')
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.waitForSelector('#all.shown')
})

test('the second of two quick taps does not answer the next question', async () => {
  const page = await openApp(await device())
  await breakUpgrade(page)
  // The refused upgrade and the missing log table together give the start a second alert after the
  // first, which this test needs.
  await sql(page, 'drop table log')
  await page.reload()
  await page.waitForSelector('#button_ok')
  // The promise is wrapped in an object because `evaluateHandle` would wait for a bare one. This
  // way the observer is in place before the first alert is closed.
  const next = await page.evaluateHandle(() => {
    const first = document.querySelector('#button_ok')
    const takesTaps = new Promise<boolean>(tell => {
      const watch = new MutationObserver(() => {
        const next = [...document.querySelectorAll('#button_ok')].find(button => button !== first)
        if (!next) return
        watch.disconnect()
        // The style is read at the moment the next button appears. At that point `pointer-events`
        // must be none, so that a quick second tap falls through.
        tell(getComputedStyle(next).pointerEvents !== 'none')
      })
      watch.observe(document.body, { childList: true, subtree: true })
    })
    return { takesTaps }
  })
  await page.click('#button_ok')
  expect(await next.evaluate(({ takesTaps }) => takesTaps)).toBe(false)
  // Playwright waits until the button receives pointer events, so this click also shows that the
  // second alert can be answered after a moment.
  await page.click('#button_ok')
})

test('a private window that lost its data says so, and starts anew', async () => {
  const context = await device()
  const page = await openApp(context)
  const deletion = await context.newCDPSession(page)
  await deletion.send('Storage.clearDataForOrigin', { origin: new URL(address()).origin, storageTypes: 'file_systems' })
  // The write makes the app touch its deleted storage. Whether the statement itself fails does not
  // matter, as the message that follows is what counts.
  await sql(page, `insert into jobs (id) values ('lost')`).catch(() => {})
  await page.getByText('The browser has deleted what this window had stored').waitFor()
  await picture(page, 'storagelost')
  await page.click('#button_startanew')
  await page.waitForSelector('#all.shown #button_signin')
  // The new database has no jobs, the one just inserted included.
  expect(await sql(page, 'select id from jobs')).toEqual([])
})

test('a window that may not store anything says so at the start', async () => {
  const context = await device()
  await context.addInitScript(() => {
    // Here the storage interface exists but refuses its directory, and the app answers with other
    // words than when the interface is absent.
    StorageManager.prototype.getDirectory = () => Promise.reject(new DOMException('Not here', 'SecurityError'))
  })
  const page = await openApp(context)
  await page.getByText('Please open Brenlow in a window that is not private.').waitFor()
  await picture(page, 'notopened-private')
})
