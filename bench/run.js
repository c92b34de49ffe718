import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium as playwright } from 'playwright-core'
import { build, preview } from 'vite'
import { chromium } from '../e2e/chromium.js'

process.env.SAMPLE_VEHICLES = '100000'
const outDir = 'dist-test/bench'
await build({ mode: 'bench', logLevel: 'warn', build: { outDir, rolldownOptions: { input: 'bench/index.html' } } })
const server = await preview({ logLevel: 'warn', build: { outDir }, preview: { port: 4274 } })
// Without a profile of its own the browser would keep its files in memory, which is far slower than a device's disk.
const profile = mkdtempSync(join(tmpdir(), 'brenlow-bench-'))
const browser = await playwright.launchPersistentContext(profile, { executablePath: chromium() ?? undefined })
const page = await browser.newPage()
await page.goto(`${server.resolvedUrls?.local[0]}bench/`)
await page.waitForFunction(() => window.bench)
console.table(await page.evaluate(() => window.bench('sam.hartley', 'tyres')))
await browser.close()
await server.close()
rmSync(profile, { recursive: true })
