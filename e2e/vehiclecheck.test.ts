/*
 * Plays one working day in a real browser: the vehicle questions after sign-in, and the other set
 * that logging out brings up. Each question is a group that is found by its text, so the helpers
 * take a pattern such as `/lights/` and work inside that row. What the app sends is read back from
 * the server's record of requests and compared with what was filled in. The steps depend on one
 * another, because the evening's answers are expected as the second request of the same run.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { closeMessage, control, device, openApp, picture, useBrowser, waitForHome, withCamera } from './browser'

useBrowser(...withCamera)

/**
 * Waits for no screen after the click, because the questions come up next and not the home screen.
 * The caller waits for them.
 */
async function signIn(page: Page) {
  await page.waitForSelector('#all.shown')
  await page.fill('#input_username', 'kim.ashby')
  await page.fill('#input_password', 'tyres')
  await page.click('#button_signin')
}

const row = (page: Page, question: string | RegExp) => page.getByRole('group', { name: question })

/**
 * The first button belongs to the question and opens the camera, the second takes the picture.
 * This needs the browser that was started with a camera.
 */
async function photograph(page: Page, question: string | RegExp) {
  await row(page, question).getByRole('button', { name: 'Take Photo' }).click()
  await page.click('#button_take_photo')
}

/**
 * Gives one list of answers for each check sent, in the order of the requests: the morning's is at
 * 0, the evening's at 1.
 */
const sent = async () =>
  ((await control('requests')) as { path: string; body: { answers: object[] } }[])
    .filter(({ path }) => path === '/TabletAPI/CreateKorvelAnswer')
    .map(({ body }) => body.answers)

test('the day begins and ends with the questions; what is filled in outlives the page', async () => {
  const page = await openApp(await device())
  await signIn(page)
  await page.waitForSelector('#modal_vehiclecheck_startofday')
  await picture(page, 'vehiclecheck')
  await row(page, /Mileage/)
    .getByLabel('Answer Text')
    .fill('184302')
  await row(page, /lights/)
    .getByRole('button', { name: 'No' })
    .click()
  // Both kinds of quotes are here on purpose: the request below must carry them as %22 and %27.
  await row(page, /lights/)
    .getByLabel('Comment')
    .fill(`Rear nearside "beacon" out, it's ordered from the depot`)
  await row(page, /compressor/)
    .getByRole('button', { name: 'Yes' })
    .click()
  await photograph(page, /compressor/)
  await row(page, /fit/).getByRole('button', { name: 'Yes' }).click()
  // The questions on chocks, damage and the driver are still open, so this save must be refused.
  await page.click('#button_save')
  await closeMessage(page, 'Please provide an answer for the highlighted row.')
  await picture(page, 'vehiclecheck-missing')

  // Only the open questions are filled in after the reload. Mileage, lights, compressor with its
  // photo, and fit must come back from what the device kept, or the request below would lack them.
  await page.reload()
  await page.waitForSelector('#modal_vehiclecheck_startofday')
  await row(page, /chocks/)
    .getByLabel('Answer Text')
    .fill('2')
  await row(page, /damaged/)
    .getByLabel('Answer Text')
    .fill('Nothing')
  await row(page, /drove/).getByLabel('Answer Text').fill('Sam')
  await picture(page, 'vehiclecheck-done')
  await page.click('#button_save')
  await waitForHome(page)
  // The request may come in after the home screen shows, so it is polled. The outer list has one
  // element, so the refused save must not have sent anything.
  await expect
    .poll(sent)
    .toMatchObject([
      [
        { Answer_Number: 184302 },
        { Answer_Bool: false, Comment: 'Rear nearside %22beacon%22 out, it%27s ordered from the depot' },
        { Answer_Bool: true, Answer_Image: expect.stringMatching(/^\/9j/) as string },
        { Answer_Text: '2' },
        { Answer_Bool: null, Answer_Text: 'Nothing' },
        { Answer_Text: 'Sam' },
        { Answer_Bool: true },
      ],
    ])

  await page.click('#button_logout')
  await page.click('#button_logout_yes')
  await page.waitForSelector('#modal_vehiclecheck_endofday')
  // Back must leave the questions standing: the same rows are filled in straight after it.
  await page.goBack()
  await row(page, /Mileage/)
    .getByLabel('Answer Text')
    .fill('184377')
  await row(page, /damaged/)
    .getByRole('button', { name: 'No' })
    .click()
  await row(page, /cleaned/)
    .getByRole('button', { name: 'Yes' })
    .click()
  await row(page, /lack/).getByLabel('Answer Text').fill('Nothing')
  // The answer on cleaning is Yes but has no photo yet, which is refused with a message of its
  // own.
  await page.click('#button_save')
  await closeMessage(page, 'Please provide an image for the highlighted answer.')
  await picture(page, 'vehiclecheck-end')
  await photograph(page, /cleaned/)
  await page.click('#button_save')
  await page.waitForSelector('#all.shown #button_signin')
  expect((await sent())[1]).toMatchObject([
    { Answer_Number: 184377 },
    { Answer_Bool: false },
    { Answer_Bool: true },
    { Answer_Text: 'Nothing' },
  ])
})
