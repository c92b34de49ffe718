import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium as playwright, type BrowserContext, type Worker } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { address, patience, phone, useBrowser } from './browser'
import { chromium } from './chromium.js'

useBrowser()

/**
 * Only an extension can press the browser's own Back. Unlike the Back of the test driver, that skips entries of the
 * history that were made without a touch.
 */
const extension = mkdtempSync(join(tmpdir(), 'brenlow-'))
writeFileSync(
  join(extension, 'manifest.json'),
  '{ "manifest_version": 3, "name": "Back", "version": "1", "background": { "service_worker": "back.js" } }',
)
writeFileSync(join(extension, 'back.js'), '')
afterAll(() => rmSync(extension, { recursive: true }))

let context: BrowserContext
let worker: Worker

beforeAll(async () => {
  context = await playwright.launchPersistentContext('', {
    executablePath: chromium()!,
    viewport: phone,
    ignoreDefaultArgs: ['--disable-extensions'],
    args: [`--load-extension=${extension}`],
  })
  context.setDefaultTimeout(patience)
  worker = context.serviceWorkers()[0] ?? (await context.waitForEvent('serviceworker'))
})
afterAll(() => context.close())

/** Waits for a fixed time, since each look at the page would count as a touch. */
async function pressBack() {
  await worker.evaluate('chrome.tabs.goBack()')
  await new Promise(passed => setTimeout(passed, 300))
}

test('Back closes what is open, and several in a row stay in the app', async () => {
  const page = context.pages()[0]!
  await page.goto(address())
  await page.waitForSelector('#all.shown')
  const photo = page.evaluate(() => window.brenlow.TakePhoto('Gallery'))
  for (let touch = 0; touch < 4; touch++) await page.mouse.click(190, 300)
  await pressBack()
  expect(await photo).toBeNull()
  for (let again = 0; again < 3; again++) await pressBack()
  expect(page.url()).toBe(address())
})
