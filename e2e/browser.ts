import { chromium as playwright, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { preview, type PreviewServer } from 'vite'
import { afterAll, afterEach, beforeAll, beforeEach, expect } from 'vitest'
import { outDir } from './build'
import { chromium } from './chromium.js'

export const phone = { width: 390, height: 844 }
export const tablet = { width: 1024, height: 768 }
const upright = { width: 768, height: 1024 }

/** The limit is only there to end a wait for something that never comes, so it is long enough for a busy machine. */
export const patience = 120_000

let browser: Browser
let contexts: BrowserContext[] = []
let server: PreviewServer

/** The app's address. Each file of journeys has the app and its stand-in server to itself. */
export const address = () => server.resolvedUrls!.local[0]!

/** Give these to `useBrowser` for journeys that need a camera. The browser then plays one. */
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

/** Makes a new device, with nothing stored on it. */
export async function device(size = phone): Promise<BrowserContext> {
  const context = await browser.newContext({ viewport: size, screen: size, hasTouch: true })
  context.setDefaultTimeout(patience)
  contexts.push(context)
  return context
}

/** Opens the app and waits for its first screen, or for the message that it can't start. */
export async function openApp(context: BrowserContext): Promise<Page> {
  const page = await context.newPage()
  await page.goto(address())
  await page.waitForSelector('#all.shown, .failure')
  return page
}

/** Reloads the page, as when the system has closed it and the fitter comes back. */
export async function comeBack(page: Page) {
  // What was typed last may still wait behind two writes at most. When these queries have run, it is stored.
  for (let write = 0; write < 2; write++) await sql(page, 'select 1')
  await page.reload()
  await page.waitForSelector('#all.shown')
}

/** Closes the app without signing out, and starts it anew. */
export async function restart(page: Page) {
  await page.evaluate(() => sessionStorage.clear())
  await comeBack(page)
}

/** Signs in as a fitter without live stock. On a new device this downloads all data. */
export async function signIn(page: Page) {
  await page.fill('#input_username', 'sam.hartley')
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await waitForHome(page)
}

/** Signs in as a fitter with live stock, who names his van. */
export async function signInWithVan(page: Page, registration = 'VN12ABC', user = 'ida.brook') {
  await page.fill('#input_username', user)
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
  await page.fill('#input_vehicle', registration)
  await page.click('#button_accept_vehicle')
  await waitForHome(page)
}

/** Waits until the home screen is open. */
export const waitForHome = (page: Page) => page.waitForSelector('#all.shown #button_logout')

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

/** Opens the form of a wheel from the job's vehicle. */
export async function openWheel(page: Page, position: string) {
  await page.click(`.tyre:has(img[alt="${position}"])`)
  await page.waitForSelector('#all.shown #button_save')
}

/** Presses the elements with these ids, one after the other. */
export async function press(page: Page, ...ids: string[]) {
  for (const id of ids) await page.click(`#${id}`)
}

/** Stores the signature and all else that a job needs beside its work, so that it can be completed. */
export async function makeJobComplete(page: Page, jobId: string) {
  await sql(
    page,
    `update jobs set signaturestimestamp = 1000, fittersignatureimage = 'data:', mileage = '450001' where id = ?`,
    [jobId],
  )
  await sql(page, `insert into photos (jobid, type, image, synced) values (?, 'VehicleReg', 'data:', 'true')`, [jobId])
}

/** Chooses the entry of a select that has this text, or its first entry. */
export async function choose(page: Page, name: string, text?: string) {
  await page.click(`#div_${name} .label`)
  await page
    .locator('.options .q-item', text ? { hasText: text } : undefined)
    .first()
    .click()
  await page.locator('.options').waitFor({ state: 'detached' })
}

/** Types into a select that searches, and chooses what it finds. */
async function search(page: Page, name: string, typed: string) {
  await page.fill(`#input_${name}`, typed)
  await page.locator('.options .q-item', { hasText: typed }).first().click()
  await page.locator('.options').waitFor({ state: 'detached' })
}

type Tyre = Record<'brand' | 'size' | 'pattern' | 'loadindex' | 'speedrating', string>

/** Gives a tyre of the catalogue, in the texts that the fields show. */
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

/** Enters a tyre. `form` is what the names of its fields begin with. */
export async function enterTyre(page: Page, tyre: Tyre, form = '') {
  for (const field of ['brand', 'size', 'pattern'] as const) await search(page, `${form}${field}`, tyre[field])
  for (const field of ['loadindex', 'speedrating'] as const) await choose(page, `${form}${field}`, tyre[field])
}

/** Chooses the reasons for the removal of a tyre. Their list stays open until something else is tapped. */
export async function chooseReasons(page: Page, ...reasons: string[]) {
  await page.click('#div_removedtyredetails_tyreremovalreason .label')
  for (const reason of reasons) await page.click(`.options .q-item:has-text("${reason}")`)
  await page.click('#div_heading_removedtyredetails')
}

/** Types the code into the scanner, as a fitter does without a camera. */
export async function scan(page: Page, button: string, code: string) {
  await page.click(button)
  await page.fill('#input_code', code)
  await page.click('#button_use_code')
  await page.locator('#input_code').waitFor({ state: 'detached' })
}

/** Takes a photo with the camera of `withCamera`. */
export async function takePhoto(page: Page, button: string) {
  await page.click(button)
  await page.click('#button_take_photo')
  await page.locator('#button_take_photo').waitFor({ state: 'detached' })
}

/** Waits for a message with this text, and closes it. */
export async function closeMessage(page: Page, text: string | RegExp) {
  await page.getByText(text).waitFor()
  await page.click('#button_ok')
  await page.locator('#button_ok').waitFor({ state: 'detached' })
}

/** Answers all questions with "Yes". */
export async function passRiskAssessment(page: Page) {
  await page.waitForSelector('#modal_riskassessment')
  for (const yes of await page.locator('[id^="btnStart_yes"]').all()) await yes.click()
  await page.click('#button_riskassessment_save')
}

/** Changes settings of the fitter's company until the next sign-in. */
export const changeCompany = (page: Page, changes: Record<string, boolean>) =>
  page.evaluate(changes => {
    const settings = JSON.parse(sessionStorage.getItem('KorvelCompanySettings')!) as object
    sessionStorage.setItem('KorvelCompanySettings', JSON.stringify({ ...settings, ...changes }))
  }, changes)

/** Calls the server as the fitter who is signed in, and gives the answer. */
export const askServer = <Answer>(page: Page, path: string, fields: Record<string, string> = {}): Promise<Answer> =>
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

/** Gives the items in a container of the warehouse. */
export const itemsIn = (page: Page, containerName: string) =>
  askServer<Item[]>(page, '/LiveStockAPI/GetAllItemsByContainer', { containerName, depotId: '12' })

/** Calls one of the doors that only the stand-in has. */
export async function control(door: 'requests' | 'answers' | 'reset', body?: unknown): Promise<unknown> {
  const answer = await fetch(`${address()}control/${door}`, {
    method: door === 'requests' ? 'GET' : 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: door === 'requests' ? undefined : JSON.stringify(body ?? null),
  })
  return answer.json()
}

/** Keeps the server's next answer for this path back until the test calls the function that this gives. */
export async function hold(path: string) {
  await control('answers', { path, held: true, times: 1 })
  return (answer?: { status: number }) => control('answers', { path, times: answer ? 1 : 0, ...answer })
}

/** Reads or writes the database on the device. */
export const sql = (page: Page, statement: string, values: unknown[] = []) =>
  page.evaluate(([statement, values]) => window.brenlow.sql(statement, values), [statement, values] as const)

/** Uploads at once, until nothing waits any more. */
export const uploadAll = (page: Page) =>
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
 * Takes a picture of the whole page or form, at the size of a phone and of a tablet: `pictures/NAME-phone.png` and so
 * on. Transitions that still run are finished first.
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
    // Bars that stick to the edges of the window would cover the middle of a long page, so the window gets its length.
    if (length > size.height) await page.setViewportSize({ ...size, height: length })
    await page.screenshot({ path: `e2e/pictures/${name}-${device}.png` })
  }
  await page.setViewportSize(before)
}

/** Signs with a line from left to right, at three quarters of the pad's height. */
export async function sign(page: Page, pad: string) {
  const canvas = page.locator(`#canvas_${pad}`)
  await canvas.scrollIntoViewIfNeeded()
  const { x, y, width, height } = (await canvas.boundingBox())!
  await page.mouse.move(x + width * 0.1, y + height * 0.75)
  await page.mouse.down()
  await page.mouse.move(x + width * 0.9, y + height * 0.75, { steps: 60 })
  await page.mouse.up()
}
