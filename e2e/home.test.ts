/*
 * Drives the home screen through its counters, its sign-out dialog and its upload notice, in
 * portrait, sideways and on a tablet. Each test seeds the local tables with SQL, steers the
 * server's answers through control and hold, and then reads what the page shows. The order matters
 * wherever an answer is set up: it has to be in place before the click or upload that asks for it.
 */
import { expect, test } from 'vitest'
import {
  control,
  device,
  hold,
  openApp,
  phone,
  picture,
  signIn,
  signInWithVan,
  sql,
  tablet,
  useBrowser,
  waitForHome,
} from './browser'

useBrowser()

/** Gives the names and signs of the tiles that a count covers. */
function coveredByCounts() {
  // The function is handed to page.evaluate and runs inside the page, so it can use the document
  // and its own locals but nothing else from this module.
  const counts = [...document.querySelectorAll('.count')].map(count => count.getBoundingClientRect())
  return [...document.querySelectorAll('.name, .disc > .q-icon')]
    .filter(part => {
      const { left, right, top, bottom } = part.getBoundingClientRect()
      // Two boxes overlap when each begins before the other ends, on both axes. The comparisons
      // are strict, so touching edges do not count: a count ending at 120 does not cover a name
      // starting at 120.
      return counts.some(count => count.left < right && count.right > left && count.top < bottom && count.bottom > top)
    })
    .map(part => part.closest('.button')!.id)
}

test('the home screen counts what there is, and lets nobody go before all is sent', async () => {
  const context = await device(phone)
  const page = await openApp(context)
  await signIn(page)
  await page.locator('#label_jobstodocounter:not(.offline)').waitFor()
  await picture(page, 'home')
  await page.click('#button_newjob')
  await picture(page, 'home-newjob')
  // Going back closes the job type dialog, and the wait makes sure it is gone before the next tile
  // is clicked.
  await page.goBack()
  await page.waitForSelector('#modal_tabletjobtype', { state: 'detached' })

  await page.click('#button_completedjobs')
  await page.getByText('There are no jobs available...').waitFor()
  await page.click('#button_back')
  await waitForHome(page)

  // Rows with different statuses give the counters something to show before the signal goes.
  await sql(
    page,
    `insert into jobs (id, status, jobtypeid) values ('1', 9, 1), ('2', 11, 1), ('3', 12, 1), ('4', 4, 1)`,
  )
  await context.setOffline(true)
  await page.locator('#label_jobsonholdcounter.offline').waitFor()
  await page.waitForSelector('#label_completedunprocessedjobscounter')
  await picture(page, 'home-offline')
  // Width and height are swapped to hold the phone sideways, where space is tightest; no count may
  // then lie over a name or an icon.
  await page.setViewportSize({ width: phone.height, height: phone.width })
  await page.screenshot({ path: 'e2e/pictures/home-offline-sideways.png' })
  expect(await page.evaluate(coveredByCounts)).toEqual([])
  await page.setViewportSize(phone)
  await page.click('#button_logout')
  await page.getByText('no available signal').waitFor()
  await picture(page, 'signout-offline')
  await page.click('#button_ok')
  await context.setOffline(false)

  // The seeded jobs must go, because the dialog below is expected to count exactly two things to
  // upload.
  await sql(page, 'delete from jobs')
  // An upload may have queued the completed job in the meantime.
  await sql(page, 'delete from uploadqueue')
  // One failure is enough for the first attempt to sign out; the second attempt gets past it.
  await control('answers', { path: '/TabletAPI/PushStatusUpdate_JSON', status: 500, times: 1 })
  await sql(page, `insert into queue_statusupdates (id, jobid, statusid) values (1, '50001', 8)`)
  await sql(page, `insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('status', '50001', 1, 'true')`)
  // One queue entry and one pending vehicle make the total in "0 of 2", so both tables count
  // towards it. The queue entry is on hold, and is counted and sent all the same.
  await sql(
    page,
    `insert into pending_newvehicles (id, vrm, fleetid, holdinqueue) values ('T1', 'NEW 1', 100, 'false')`,
  )
  await page.goBack()
  await page.getByText('0 of 2').waitFor()
  await picture(page, 'signout')
  await page.click('#button_logout_yes')
  await page.getByText('Not all data could be uploaded. Please try again later.').waitFor()
  await picture(page, 'signout-notall')
  // Holding the answer keeps the upload running long enough to see its progress text. It must be
  // set before the click, and the sign-in page can come only after it is released.
  const answer = await hold('/TabletAPI/PushStatusUpdate_JSON')
  await page.click('#button_logout_yes')
  await page.locator('#modal_logout').getByText('Upload in progress...').waitFor()
  await picture(page, 'signout-uploading')
  await answer()
  await page.waitForSelector('#all.shown #button_signin')
  // The union yields an empty list only if both tables are empty, so signing out has left nothing
  // unsent.
  expect(await sql(page, 'select id from uploadqueue union select id from pending_newvehicles')).toEqual([])
})

test('a van with live stock has its plate and its tiles, and is logged out with the fitter', async () => {
  const page = await openApp(await device(tablet))
  await signInWithVan(page)
  expect(await page.innerText('#label_regnumber')).toBe('VN12ABC')
  await picture(page, 'home-livestock', { upright: true })
  // On the smallest phone held sideways all tiles are in sight.
  await page.setViewportSize({ width: 568, height: 320 })
  await page.screenshot({ path: 'e2e/pictures/home-livestock-sideways.png' })
  // A scroll height equal to the viewport height of 320 means that nothing reaches below the
  // screen.
  expect(await page.evaluate(() => document.documentElement.scrollHeight)).toBe(320)
  await page.setViewportSize(tablet)
  await page.click('#button_logout')
  await page.click('#button_logout_yes')
  await page.waitForSelector('#all.shown #button_signin')
  expect(await page.locator('footer').innerText()).not.toContain('VN12ABC')
})

test('an upload is told above the state of the data, and moves nothing', async () => {
  const page = await openApp(await device({ width: 320, height: 640 }))
  await signIn(page)
  // Opens the home page afresh, waits for the given status text and returns the boxes of the bar
  // and the sync line, so that two states can be compared by position.
  const openHome = async (status: string) => {
    await page.evaluate(() => window.brenlow.openPage('home'))
    await page.locator('#all.shown #div_syncedstatus', { hasText: status }).waitFor()
    return Promise.all(['.bar', '#div_lastsynced'].map(part => page.locator(part).boundingBox()))
  }
  for (const [language, synced, notSynced] of [
    ['german', 'Alle Daten hochgeladen', 'Daten noch nicht hochgeladen'],
    ['french', 'Toutes les données sont envoyées', 'Données pas encore envoyées'],
  ] as const) {
    await sql(page, `update settings set value = ? where id = 'language'`, [language])
    const before = await openHome(synced)
    const answer = await hold('/TabletAPI/PushStatusUpdate_JSON')
    await sql(page, `insert into queue_statusupdates (id, jobid, statusid) values (1, '50001', 8)`)
    await sql(page, `insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('status', '50001', 1, 'false')`)
    // The void drops the promise, so evaluate returns at once. Awaiting the upload here would
    // block for good, since its answer is released only further down.
    await page.evaluate(() => void window.brenlow.upload())
    await page.locator('#div_uploadinprogress').waitFor()
    // Equal boxes show that neither the notice nor the other status text shifts the layout, even
    // at a width of 320 and with long German and French wording.
    expect(await openHome(notSynced)).toEqual(before)
    expect(await page.locator('#div_lastsynced').isVisible()).toBe(true)
    await answer()
    // The upload must be over before the next language starts, which expects the synced text first
    // and inserts a status row with the same id 1 again.
    await page.locator('#div_uploadinprogress').waitFor({ state: 'detached' })
  }
})
