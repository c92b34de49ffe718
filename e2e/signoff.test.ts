/*
 * Takes one job, 50054, through the sign-off screen: a first save that is refused, a page that
 * ends halfway, a complete save, and a later visit in German on a narrow screen. The job's rows
 * are shaped with `sql`, the page is then worked as a user would, and the saved row is read back
 * through `stored`. Both signature images go through `inkOf`, which measures them inside the page.
 * One page and one job row serve the whole run, so each step relies on what the steps before it
 * have left.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  changeCompany,
  closeMessage,
  comeBack,
  device,
  openApp,
  openJob,
  picture,
  sign,
  signIn,
  sql,
  takePhoto,
  useBrowser,
  withCamera,
} from './browser'

useBrowser(...withCamera)

/**
 * The column list is pasted into the SQL text as it stands, so pass fixed names here. The job must
 * exist: without a row the `!` hides an undefined result.
 */
const stored = async (page: Page, columns: string) =>
  (await sql(page, `select ${columns} from jobs where id = '50054'`))[0]!

async function openSignOff(page: Page) {
  await page.click('#button_signatures')
  await page.waitForSelector('#all.shown #table_summary')
}

/** Gives the size of an image, and where its ink begins and ends, in its own pixels. */
const inkOf = (page: Page, image: unknown) =>
  page.evaluate(async source => {
    const picture = new Image()
    picture.src = source
    // The width and height are 0 until the image has been decoded, and the canvas takes its size
    // from them.
    await picture.decode()
    const canvas = Object.assign(document.createElement('canvas'), { width: picture.width, height: picture.height })
    const context = canvas.getContext('2d')!
    context.drawImage(picture, 0, 0)
    const { data } = context.getImageData(0, 0, picture.width, picture.height)
    const dark = [...data.keys()].filter(place => place % 4 === 0 && data[place]! < 100).map(place => place / 4)
    const across = dark.map(place => place % picture.width)
    // `line` comes from the first dark pixel, which lies in the topmost row with ink. Without any
    // ink the results are Infinity, -Infinity and NaN, and these fail the comparisons made below.
    return {
      size: [picture.width, picture.height],
      from: Math.min(...across),
      to: Math.max(...across),
      line: Math.round(dark[0]! / picture.width),
    }
  }, image as string)

async function signInWithPhotos(page: Page) {
  await signIn(page)
  await changeCompany(page, { AdditionalPhotosMandatory: true })
  await openJob(page, '50054')
}

test('fitter and driver sign off a job; what is missing is marked, and all of it is there the next time', async () => {
  const page = await openApp(await device())
  await signInWithPhotos(page)
  await sql(page, `delete from workitems where jobid = '50054'`)
  // 901 at A1 and 905 at B1 are parents, and 902 to 904 are children of 901 at the same wheel.
  // Each of the five gets the present time as its ReTorqueTime, which the tick further down runs
  // into.
  await sql(
    page,
    `insert into workitems (id, jobid, wheelposition, workitemtypeid, parentworkitemid, isparent, tyresizeid, tyrebrandid, tyrepatternid, ReTorqueTime)
    select value, '50054', iif(value < 905, 'A1', 'B1'), case value when 902 then 2 when 903 then (select min(id) from cache_workitemtypes where classificationid = 3)
      when 904 then (select min(id) from cache_workitemtypes where classificationid = 2) else 1 end, iif(value in (901, 905), null, 901), iif(value in (901, 905), 'true', 'false'),
      (select min(id) from cache_tyresizedata), (select min(id) from cache_tyrebranddata), (select min(id) from cache_tyrepatterndata), ?
    from json_each('[901,902,903,904,905]')`,
    [new Date().toISOString()],
  )
  // The start lies 48 minutes before the completion, in agreement with the 48 minutes worked. The
  // emptied fields give the first save something to refuse.
  await sql(
    page,
    `update jobs set starteddate = ?, completeddate = ?, totalminutesworked = 48, location = '', drivername = null, goodscertified = 'false',
    fittersignatureimage = '', driversignatureimage = '' where id = '50054'`,
    [Date.now() - 48 * 60_000, Date.now()],
  )

  await openSignOff(page)
  expect(await page.inputValue('#input_totalminutesworked')).toBe('48')
  await page.fill('#input_additional_email', 'transport.harcourt.example')
  await page.click('#button_save')
  await closeMessage(page, 'Not all mandatory fields have been entered')
  await picture(page, 'signoff-missing')

  await page.click('#checkbox_accepted')
  // The message may name either wheel, as both have a ReTorqueTime. Once that is cleared, the same
  // tap sets the tick.
  await closeMessage(page, /exceeded for wheel position [AB]1/)
  await sql(page, 'update workitems set ReTorqueTime = null')
  await page.click('#checkbox_accepted')
  await page.locator('#checkbox_accepted[aria-checked=true]').waitFor()

  await page.fill('#input_location', `Lymm Truckstop, Cliff Lane (A50), Lymm`)
  await page.fill('#input_additional_email', 'transport@harcourt.example')
  await page.click('#checkbox_drivernotavailable')
  await page.fill('#input_driversname', `Helen O'Kafor`)
  await page.fill('#input_authrole', 'Transport manager')
  await sign(page, 'fitterssig')
  // The driver signs with the screen turned on its side and the fitter with it upright, yet both
  // images have to pass the same measurements below.
  await page.setViewportSize({ width: 844, height: 390 })
  await sign(page, 'driverssig')
  await page.setViewportSize({ width: 390, height: 844 })
  await takePhoto(page, '#button_takephoto_vehicleafter')
  await takePhoto(page, '#button_photo_driverid')
  // The last photo must have reached the drafts before the page is ended, or it could be lost with
  // the page.
  await expect.poll(() => sql(page, `select id from drafts where field = 'driverId'`)).toHaveLength(1)

  // All that was entered is still there after the page has ended.
  await comeBack(page)
  // The ticks are listed in the order of the document, not in the order in which they were tapped.
  expect(await page.locator('.tick[aria-checked=true]').evaluateAll(ticks => ticks.map(({ id }) => id))).toEqual([
    'checkbox_drivernotavailable',
    'checkbox_accepted',
  ])
  expect(await page.locator('.photo img, #div_imagepreviews img').count()).toBe(2)
  expect(await page.inputValue('#input_location')).toBe('Lymm Truckstop, Cliff Lane (A50), Lymm')
  await takePhoto(page, '#button_takephoto_signout')
  // 193 minutes do not fit the 48 between start and completion, so the save asks whether the time
  // is right. A no leaves the screen open with its entries, and the next save asks again.
  await page.click('#checkbox_totaltime_override')
  await page.fill('#input_totalminutesworked', '193')
  await page.click('#button_save')
  await page.waitForSelector('#modal_areyousure_timecorrect')
  await picture(page, 'signoff-hours')
  await page.click('#button_areyousure_timecorrect_no')
  await page.locator('#modal_areyousure_timecorrect').waitFor({ state: 'detached' })
  await picture(page, 'signoff')

  // Everything that the first save has marked is entered now.
  await page.click('#button_save')
  await page.click('#button_areyousure_timecorrect_yes')
  await page.waitForSelector('#all.shown .vehicle')
  const { fittersignatureimage, driversignatureimage, ...row } = await stored(
    page,
    'totalminutesworked, drivername, authbyrole, goodscertified, fittersignatureimage, driversignatureimage',
  )
  // The apostrophe of the name is stored as %27. The row began with goodscertified 'false', so
  // 'true' shows that the screen's answer was saved.
  expect(row).toEqual({
    totalminutesworked: 193,
    drivername: 'Helen O%27Kafor',
    authbyrole: 'Transport manager',
    goodscertified: 'true',
  })
  for (const image of [fittersignatureimage, driversignatureimage]) {
    const { size, from, to, line } = await inkOf(page, image)
    expect(size).toEqual([240, 180])
    expect(
      [Math.abs(from - 24) < 5, to > 180 && to < 221, Math.abs(line - 135) < 5],
      `${from} to ${to} at ${line}`,
    ).toEqual([true, true, true])
  }
  expect(
    await sql(
      page,
      `select type from photos where jobid = '50054' and type in ('VehicleAfter', 'DriverId', 'SignOut') order by type`,
    ),
  ).toHaveLength(3)

  // An untouched canvas gives a valid image without a stroke. Stored as the driver's signature it
  // must still be marked as missing, while the fitter's real one is not marked.
  const blank = await page.evaluate(() =>
    Object.assign(document.createElement('canvas'), { width: 480, height: 360 }).toDataURL(),
  )
  await sql(page, `update jobs set driversignatureimage = ?, totalminutesworked = 48 where id = '50054'`, [blank])
  await sql(page, `update settings set value = 'german' where id = 'language'`)
  await openSignOff(page)
  await page.setViewportSize({ width: 320, height: 640 })
  await page.click('#button_save')
  await page.click('#button_ok')
  await page.waitForSelector('#label_warning_driverssig')
  expect(await page.locator('#label_warning_fitterssig').count()).toBe(0)
  // A scroll width equal to the window's 320 means that no German text pushes the page wider than
  // the screen.
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(320)
  await page.screenshot({ path: 'e2e/pictures/signoff-german-narrow.png', fullPage: true })
  await picture(page, 'signoff-german')
  await page.goBack()
  await page.waitForSelector('#all.shown .vehicle')
})
