import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { preview, type PreviewServer } from 'vite'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { device, useBrowser, waitForHome } from './browser'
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
  await server.close()
  rmSync(folder, { recursive: true })
})

const publish = (version: string) =>
  buildApp(folder, {
    name: 'next-version',
    transform: (code, id) => (id.endsWith('/device/build.ts') ? code.replace('3.5.13.0', version) : null),
  })

test('a server that refuses the version brings the next one at once, and the fitter can sign in', async () => {
  const page = await (await device()).newPage()
  await page.goto(server.resolvedUrls!.local[0]!)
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
