/*
 * Tests how an installed app moves to a newer version. It serves a temporary copy of the built app
 * from a preview server of its own, so that publish can overwrite the files while a page is open.
 * One test gets the new version through a refused sign-in, the other through the waiting service
 * worker and then without a connection.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { preview, type PreviewServer } from 'vite'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import { comeBack, device, openJob, signIn, sql, useBrowser, waitForHome } from './browser'
import { buildApp, outDir } from './build'

useBrowser()

/** What the server has of the app: first the version of the other journeys, then the next one. */
const folder = mkdtempSync(join(tmpdir(), 'brenlow-'))
let server: PreviewServer
beforeAll(async () => {
  cpSync(outDir, folder, { recursive: true })
  server = await preview({ mode: 'test', logLevel: 'warn', build: { outDir: folder } })
})
afterAll(async () => {
  // The server reads from the folder, so it closes before the folder is deleted.
  await server.close()
  rmSync(folder, { recursive: true })
})

/**
 * A function, because the server exists only once beforeAll has run.
 */
const address = () => server.resolvedUrls!.local[0]!
beforeEach(() => fetch(`${address()}control/reset`, { method: 'POST' }))

const publish = (version: string) =>
  buildApp(folder, {
    name: 'next-version',
    transform: (code, id) => (id.endsWith('/device/build.ts') ? code.replace('3.5.13.0', version) : null),
  })

test('a server that refuses the version brings the next one at once, and the fitter can sign in', async () => {
  const page = await (await device()).newPage()
  await page.goto(address())
  // The old version must be under the control of its service worker before the next one is
  // published, or there would be no takeover to test.
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  await publish('3.5.14.0')
  await page.fill('#input_username', 'ned.garrow')
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await page.waitForSelector('#all.shown :text("Version: 3.5.14.0")')
  expect(await page.inputValue('#input_username')).toBe('ned.garrow')
  await page.fill('#input_username', 'sam.hartley')
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await waitForHome(page)
})

test('a fitter whose app was ended comes back to his job in the next version, without a signal', async () => {
  const context = await device()
  const page = await context.newPage()
  await page.goto(address())
  await page.waitForSelector('#all.shown')
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  await signIn(page)
  await openJob(page, '50054')
  await sql(page, 'alter table photos drop column workitemid')
  // The folder is not put back between tests, so each one needs a version number of its own.
  await publish('3.5.15.0')
  // The next version starts as it does once the system has ended the app.
  await page.evaluate(async () => {
    const registration = await navigator.serviceWorker.ready
    await registration.update()
    // The listener is set before the message is posted; otherwise the change of controller could
    // pass unnoticed.
    const hasStarted = new Promise(started => (navigator.serviceWorker.oncontrollerchange = started))
    while (!registration.waiting) await new Promise(again => setTimeout(again, 100))
    registration.waiting.postMessage({ type: 'SKIP_WAITING' })
    await hasStarted
  })
  await context.setOffline(true)
  await comeBack(page)
  await page.waitForSelector('#all.shown .vehicle')
  expect(await page.evaluate(() => localStorage.getItem('app_version'))).toBe('3.5.15.0')
  // A count gives one row even for an empty table. The query fails if the column dropped above is
  // absent, so this proves that the next version added it again.
  expect(await sql(page, 'select count(workitemid) as kept from photos')).toHaveLength(1)
})
