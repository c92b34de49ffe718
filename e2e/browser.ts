import { chromium as playwright, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { preview, type PreviewServer } from 'vite'
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest'
import { outDir } from './build'
import { chromium } from './chromium.js'

export const phone = { width: 390, height: 844 }
export const tablet = { width: 1024, height: 768 }
const upright = { width: 768, height: 1024 }

/** It only ends what hangs. */
export const patience = 120_000

let browser: Browser
let contexts: BrowserContext[] = []
let server: PreviewServer

/** Each file of journeys has the app and its stand-in server to itself. */
export const address = () => server.resolvedUrls!.local[0]!

/** For a file of journeys. The machine has no camera, but the browser can play one. */
export const withCamera = ['--use-fake-ui-for-media-stream', '--use-fake-device-for-media-stream']

export function useBrowser(...args: string[]) {
  beforeAll(async () => {
    const port = 4300 + Number(process.env.VITEST_POOL_ID)
    server = await preview({ mode: 'test', logLevel: 'warn', build: { outDir }, preview: { port } })
    browser = await playwright.launch({ executablePath: chromium()!, args })
  })
  beforeEach(() => control('reset'))
  afterEach(async () => {
    await Promise.all(contexts.map(context => context.close()))
    contexts = []
  })
  afterAll(async () => {
    await browser.close()
    await server.close()
  })
}

/** A new device, with nothing on it yet. */
export async function device(size = phone): Promise<BrowserContext> {
  const context = await browser.newContext({ viewport: size, screen: size, hasTouch: true })
  context.setDefaultTimeout(patience)
  contexts.push(context)
  return context
}

/** Opens the app and waits for its first screen, or for what it says instead. */
export async function openApp(context: BrowserContext): Promise<Page> {
  const page = await context.newPage()
  await page.goto(address())
  await page.waitForSelector('#all.shown, .failure')
  return page
}

/** The page ends, and comes back. */
export async function comeBack(page: Page) {
  // What was typed last is stored by then: at most two writes are before these questions.
  for (let write = 0; write < 2; write++) await sql(page, 'select 1')
  await page.reload()
  await page.waitForSelector('#all.shown')
}

/** The app is closed and started anew, without signing out. */
export async function restart(page: Page) {
  await page.evaluate(() => sessionStorage.clear())
  await comeBack(page)
}

/** On a new device this downloads all its data. */
export async function signIn(page: Page) {
  await page.fill('#input_username', 'sam.hartley')
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await isHome(page)
}

/** With live stock. */
export async function signInWithVan(page: Page, registration = 'VN12ABC', user = 'ida.brook') {
  await page.fill('#input_username', user)
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await page.fill('#input_vehicle', registration)
  await page.click('#button_accept_vehicle')
  await isHome(page)
}

export const isHome = (page: Page) => page.waitForSelector('#all.shown #button_logout')

export async function signOut(page: Page) {
  await page.click('#button_logout')
  await page.click('#button_logout_yes')
  await page.waitForSelector('#all.shown #button_signin')
}

export async function openJob(page: Page, jobId: string) {
  await page.evaluate(id => window.brenlow.openJob(id), jobId)
  await page.waitForSelector('.vehicle')
  await page.waitForSelector('#all.shown')
}

/** From the job's vehicle. */
export async function openWheel(page: Page, position: string) {
  await page.click(`.tyre:has(img[alt="${position}"])`)
  await page.waitForSelector('#all.shown #button_save')
}

/** One after the other. */
export async function press(page: Page, ...ids: string[]) {
  for (const id of ids) await page.click(`#${id}`)
}

/** Signed off, with all that has to be entered beside the work. */
export async function finishJob(page: Page, jobId: string) {
  await sql(
    page,
    `update jobs set signaturestimestamp = 1000, fittersignatureimage = 'data:', mileage = '450001' where id = ?`,
    [jobId],
  )
  await sql(page, `insert into photos (jobid, type, image, synced) values (?, 'VehicleReg', 'data:', 'true')`, [jobId])
}

/** What a select offers; the first where no text is given. */
export async function choose(page: Page, name: string, text?: string) {
  await page.click(`#div_${name} .label`)
  await page
    .locator('.options .q-item', text ? { hasText: text } : undefined)
    .first()
    .click()
  await page.locator('.options').waitFor({ state: 'detached' })
}

/** In a select that searches. */
async function search(page: Page, name: string, typed: string) {
  await page.fill(`#input_${name}`, typed)
  await page.locator('.options .q-item', { hasText: typed }).first().click()
  await page.locator('.options').waitFor({ state: 'detached' })
}

type Tyre = Record<'brand' | 'size' | 'pattern' | 'loadindex' | 'speedrating', string>

/** One of the catalogue, as the fields show it. */
export async function knownTyre(page: Page) {
  const [tyre] = await sql(
    page,
    `select brands.name as brand, size, pattern_combined as pattern, loadIndex as loadindex, speedRating as speedrating
    from cache_otclinks as links join cache_tyrebranddata as brands on brands.id = links.brandid join cache_tyresizedata as sizes on sizes.id = sizeid
    join cache_tyrepatterndata as patterns on patterns.id = patternid
    where links.brandid = 1 and loadIndex <> '' and speedRating <> '' and isRemould = 'false' limit 1`,
  )
  return tyre as Tyre
}

/** In a form whose fields have names that begin with `form`. */
export async function enterTyre(page: Page, tyre: Tyre, form = '') {
  for (const field of ['brand', 'size', 'pattern'] as const) await search(page, `${form}${field}`, tyre[field])
  for (const field of ['loadindex', 'speedrating'] as const) await choose(page, `${form}${field}`, tyre[field])
}

/** Of the removed tyre. The list stays open for more until something else is tapped. */
export async function chooseReasons(page: Page, ...reasons: string[]) {
  await page.click('#div_removedtyredetails_tyreremovalreason .label')
  for (const reason of reasons) await page.click(`.options .q-item:has-text("${reason}")`)
  await page.click('#div_heading_removedtyredetails')
}

/** Types the code, as where there is no camera. */
export async function scan(page: Page, button: string, code: string) {
  await page.click(button)
  await page.fill('#input_code', code)
  await page.click('#button_use_code')
  await page.locator('#input_code').waitFor({ state: 'detached' })
}

/** With the browser's own camera. */
export async function takePhoto(page: Page, button: string) {
  await page.click(button)
  await page.click('#button_take_photo')
  await page.locator('#button_take_photo').waitFor({ state: 'detached' })
}

/** The fitter is told, and closes it. */
export async function refuse(page: Page, text: string | RegExp) {
  await page.getByText(text).waitFor()
  await page.click('#button_ok')
  await page.locator('#button_ok').waitFor({ state: 'detached' })
}

/** All questions are answered with Yes. */
export async function passRiskAssessment(page: Page) {
  await page.waitForSelector('#modal_riskassessment')
  for (const yes of await page.locator('[id^="btnStart_yes"]').all()) await yes.click()
  await page.click('#button_riskassessment_save')
}

/** Until the next sign-in. */
export const changeCompany = (page: Page, changes: Record<string, boolean>) =>
  page.evaluate(changes => {
    const settings = JSON.parse(sessionStorage.getItem('KorvelCompanySettings')!) as object
    sessionStorage.setItem('KorvelCompanySettings', JSON.stringify({ ...settings, ...changes }))
  }, changes)

/** What the server answers the fitter who is signed in. */
export const ask = <Answer>(page: Page, path: string, fields: Record<string, string> = {}): Promise<Answer> =>
  page.evaluate(
    async ([path, fields]) => {
      const query = new URLSearchParams({ ...fields, token: sessionStorage.getItem('sessiontoken')! })
      return (await (await fetch(`/api${path}?${query}`)).json()) as Answer
    },
    [path, fields] as const,
  )

interface Item {
  ItemId: number
  VantroID: number
  WheelPosition: string | null
  IsCasing: boolean
}

/** What a container of the warehouse holds. */
export const itemsIn = (page: Page, containerName: string) =>
  ask<Item[]>(page, '/LiveStockAPI/GetAllItemsByContainer', { containerName, depotId: '12' })

/** One of the stand-in's doors. */
export async function control(door: 'requests' | 'answers' | 'reset', body?: unknown): Promise<unknown> {
  const answer = await fetch(`${address()}control/${door}`, {
    method: door === 'requests' ? 'GET' : 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: door === 'requests' ? undefined : JSON.stringify(body ?? null),
  })
  return answer.json()
}

/** The server's next answer for this path waits until the test lets it come: what shows meanwhile stays. */
export async function hold(path: string) {
  await control('answers', { path, held: true, times: 1 })
  return (answer?: { status: number }) => control('answers', { path, times: answer ? 1 : 0, ...answer })
}

/** Reads or writes the database on the device. */
export const sql = (page: Page, statement: string, values: unknown[] = []) =>
  page.evaluate(([statement, values]) => window.brenlow.sql(statement, values), [statement, values] as const)

/** Sends what waits without waiting for the next run: the server has all of it. */
export const isUploaded = (page: Page) =>
  expect
    .poll(
      async () => {
        await page.evaluate(() => window.brenlow.upload())
        return sql(page, 'select type from uploadqueue')
      },
      { interval: 500 },
    )
    .toEqual([])

/**
 * A picture of what is open now, the whole page or form, as a phone and as a tablet show it: `pictures/NAME-phone.png` and so on.
 * Running transitions are taken at their end.
 */
export async function picture(page: Page, name: string, also: { upright?: true } = {}) {
  const before = page.viewportSize()!
  for (const [device, size] of Object.entries({ phone, tablet, ...(also.upright && { upright }) })) {
    await page.setViewportSize(size)
    const length = await page.evaluate(async () => {
      await new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(drawn)))
      for (const running of document.getAnimations())
        if (running.effect?.getComputedTiming().endTime !== Infinity) running.finish()
      return Math.max(
        ...[document.documentElement, ...document.querySelectorAll('.panel')].map(({ scrollHeight }) => scrollHeight),
      )
    })
    // What sticks to the edges of a long page stands at its ends.
    if (length > size.height) await page.setViewportSize({ ...size, height: length })
    await page.screenshot({ path: `e2e/pictures/${name}-${device}.png` })
  }
  await page.setViewportSize(before)
}

/** A line from the left to the right, at three quarters of the height. */
export async function sign(page: Page, pad: string) {
  const canvas = page.locator(`#canvas_${pad}`)
  await canvas.scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await canvas.boundingBox())!
  await page.mouse.move(x + width * 0.1, y + height * 0.75)
  await page.mouse.down()
  await page.mouse.move(x + width * 0.9, y + height * 0.75, { steps: 60 })
  await page.mouse.up()
}
