/*
 * Tests photos and code scanning, once with a camera that the browser plays from a film and once
 * without any. The film is drawn here, pixel by pixel, from the same `code` that the scan must
 * return. Photos and scans are started without awaiting them, because their promises settle only
 * after the test has operated the dialog.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { encode } from 'uqr'
import { afterAll, describe, expect, test } from 'vitest'
import { device, openApp, picture, useBrowser, withCamera } from './browser'

const code = 'VEH:VN12ABC'

/**
 * Made at once and not in a hook, since `filmOfCode` already writes into it while the tests are
 * being collected.
 */
const folder = mkdtempSync(join(tmpdir(), 'brenlow-'))
afterAll(() => rmSync(folder, { recursive: true }))

/** Makes a film for the browser's camera that shows only the code, in black on white. */
function filmOfCode(): string {
  // Each dot of the code is 12 pixels wide, so at most 40 dots fit the height. A code of 29 dots
  // with its border takes 348 pixels and starts at left 146, top 66.
  const [width, height, dot] = [640, 480, 12]
  const { data, size } = encode(code, { border: 4 })
  const [left, top] = [(width - size * dot) / 2, (height - size * dot) / 2]
  const light = Buffer.alloc(width * height, 235)
  data.forEach((line, row) =>
    line.forEach((dark, column) => {
      // Each pass blackens one pixel row of a dark dot; for a light dot the loop ends at once.
      // Brightness runs from 16 for black to 235 for white.
      for (let y = 0; dark && y < dot; y++)
        light.fill(
          16,
          (top + row * dot + y) * width + left + column * dot,
          (top + row * dot + y) * width + left + (column + 1) * dot,
        )
    }),
  )
  // The two colour planes have a quarter of the pixels each, hence half a byte per pixel. The
  // value 128 means no colour.
  const frame = Buffer.concat([Buffer.from('FRAME\n'), light, Buffer.alloc((width * height) / 2, 128)])
  const file = join(folder, 'code.y4m')
  writeFileSync(
    file,
    Buffer.concat([Buffer.from(`YUV4MPEG2 W${width} H${height} F10:1 Ip A1:1 C420jpeg\n`), frame, frame]),
  )
  return file
}

describe('with a camera', () => {
  useBrowser(...withCamera, `--use-file-for-fake-video-capture=${filmOfCode()}`)

  test('a photo is a small JPEG', async () => {
    const page = await openApp(await device())
    const photo = page.evaluate(() => window.brenlow.TakePhoto('Camera'))
    await page.locator('#button_take_photo:enabled').waitFor()
    await picture(page, 'camera')
    await page.getByRole('button', { name: 'Take the photo' }).click()
    expect(await photo).toMatch(/^data:image\/jpeg;base64,/)
    await page.locator('video').waitFor({ state: 'detached' })
  })

  test('a code is read from the picture, by a reader that is loaded once', async () => {
    const page = await openApp(await device())
    const asked: string[] = []
    page.on('request', request => asked.push(request.url()))
    const scan = () => page.evaluate(() => window.brenlow.scanCode())
    // The second scan starts after the first has ended, so it can use the reader already loaded.
    expect([await scan(), await scan()]).toEqual([code, code])
    expect(asked.filter(address => /zxing.*wasm$/.test(address))).toHaveLength(1)
  })
})

describe('without a camera', () => {
  useBrowser()

  test('a photo comes from the camera app, scaled down, and a picture from the gallery', async () => {
    const page = await openApp(await device())
    const tyre = Buffer.from(await page.screenshot({ clip: { x: 0, y: 0, width: 390, height: 840 } }))
    const photo = page.evaluate(() => window.brenlow.TakePhoto('Camera'))
    const open = page.getByRole('button', { name: 'Open the camera app' })
    await open.waitFor()
    await picture(page, 'camera-none')
    // Awaited only after the click, but requested before it, or the event could be missed.
    const chooser = page.waitForEvent('filechooser')
    await open.click()
    expect(await (await chooser).element().getAttribute('capture')).toBe('environment')
    await (await chooser).setFiles({ name: 'tyre.png', mimeType: 'image/png', buffer: tyre })
    const size = await page.evaluate(
      async source => {
        const image = new Image()
        image.src = source!
        await image.decode()
        return [image.width, image.height]
      },
      await photo,
    )
    // The height of 840 shrinks to 720, and 390 × 720 / 840 = 334.3 rounds to 334.
    expect(size).toEqual([334, 720])

    // `void` keeps `evaluate` from waiting for a photo that this test never delivers.
    await page.evaluate(() => void window.brenlow.TakePhoto('Gallery'))
    const gallery = page.waitForEvent('filechooser')
    await page.getByRole('button', { name: 'Choose a picture' }).click()
    expect(await (await gallery).element().getAttribute('capture')).toBeNull()
  })

  test('a code can be typed, and cancelling gives nothing', async () => {
    const page = await openApp(await device())
    const scanned = page.evaluate(() => window.brenlow.scanCode())
    // The spaces around the code must be gone from the result.
    await page.getByLabel('Or type the code').fill(' BIN:7 ')
    await page.getByText('The camera can not be used here.').waitFor()
    await picture(page, 'scanner-none')
    await page.keyboard.press('Enter')
    expect(await scanned).toBe('BIN:7')
    const cancelled = page.evaluate(() => window.brenlow.TakePhoto('Gallery'))
    await page.getByRole('button', { name: 'Cancel' }).click()
    expect(await cancelled).toBeNull()
  })
})
