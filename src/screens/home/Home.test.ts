// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { close, found, press, show, soon } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { itemTypes } from '@/upload/itemTypes'
import { keep, remove } from '@/upload/outcome'
import { duringUpload } from '@/upload/run'
import Home from './Home.vue'

/**
 * vi.mock is moved above ordinary constants, so what its factory uses has to be hoisted as well.
 * The mock keeps the handler registered last, and calling back.now() acts as a press of the back
 * button.
 */
const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

beforeEach(() => {
  // Puts back the real upload handler and fetch spies before each test; a handler left over would
  // hold up the next upload.
  vi.restoreAllMocks()
  useBackOffice()
})

async function open() {
  show(Home)
  await found('#all.shown')
}

const queue = () =>
  rows(`insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('fitterStatus', '7', 1, 'false')`)
const loggedOut = async () => (await asked()).some(({ path }) => path.endsWith('KorvelTabletUserLogout'))

// Each case takes away one table, or the server, before the screen opens. The rejected TypeError
// is what fetch gives when there is no network.
test.each([
  ...['settings', 'tabletdetails', 'jobs', 'uploadqueue', 'cache_casings', 'log'].map(
    table => [table, () => rows(`drop table ${table}`)] as const,
  ),
  ['the server', () => vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))],
] as const)('without %s the screen opens and works', async (_, lose) => {
  await lose()
  // A job type left from earlier work has to be cleared on opening, and the date of sign-in set,
  // even if the reading of other data fails.
  session.set('job_current_type', '3')
  await open()
  expect([session.get('job_current_type'), device.get('signInDate')]).toEqual([null, expect.any(String)])
  await press('#button_newjob')
  await found('#modal_tabletjobtype')
})

// After one refusal the vehicle still counts as waiting to be sent; after the second it no longer
// holds back the synced message.
test.each([
  [1, 'Data on tablet not yet synced'],
  [2, 'All data synced'],
])('a new vehicle that the server has refused %i times: %s', async (refusals, told) => {
  await rows(`insert into pending_newvehicles (id, refusals) values ('T1', ?)`, refusals)
  await open()
  expect((await found('#div_syncedstatus')).textContent.trim()).toBe(told)
})

test('a refresh of a badge waits for the last one', async () => {
  // Only intervals are faked, so waits based on setTimeout still run. The first answer takes 60
  // seconds, so 20 seconds of intervals pass while it is open, and no second request may be sent.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const path = '/TabletAPI/GetCountOfAvailableJobs'
  const calls = async () => (await control<{ path: string }[]>('requests')).filter(call => call.path === path).length
  await control('answers', { path, delay: 60_000 })
  await open()
  await soon(async () => expect(await calls()).toBe(1))
  await vi.advanceTimersByTimeAsync(20_000)
  vi.useRealTimers()
  // A request sent by mistake needs a moment to reach the record of calls, so the count is not
  // read at once.
  await new Promise(passed => setTimeout(passed, 50))
  expect(await calls()).toBe(1)
})

test('the sign-out goes on under a closed dialog and tells what is left; it ends with the screen', async () => {
  let answer = () => {}
  // Each call hangs until the test calls answer. The first ends with keep, so the item stays
  // queued and the sign-out can't finish; later ones remove it.
  const handle = vi
    .spyOn(itemTypes.fitterStatus, 'handle')
    .mockImplementation(
      () => new Promise(done => (answer = () => done(handle.mock.calls.length === 1 ? keep : remove()))),
    )
  await queue()
  await open()
  await press('#button_logout')
  await press('#button_logout_yes')
  await soon(() => expect(handle).toHaveBeenCalledTimes(1))
  // Closes the dialog while the upload still hangs. The sign-out runs on regardless, and its
  // outcome has to come as a prompt.
  back.now()
  await soon(() => expect(document.querySelector('#modal_logout')).toBeNull())
  answer()
  await soon(() => expect(prompts).toMatchObject([{ text: 'Not all data could be uploaded. Please try again later.' }]))
  prompts[0]!.answer(undefined as never)

  await press('#button_logout')
  await press('#button_logout_yes')
  await soon(() => expect(handle).toHaveBeenCalledTimes(2))
  // This time everything is uploaded, but the screen ended before that, so the fitter must stay
  // signed in: no logout call, and the session token still there.
  close()
  answer()
  await duringUpload(async () => {})
  await new Promise(passed => setTimeout(passed, 50))
  expect([await loggedOut(), session.get('sessiontoken') === null]).toEqual([false, false])
})

test('"No" ends the sign-out at once, and the upload goes on; another sign-out waits for it', async () => {
  let answer = () => {}
  const handle = vi
    .spyOn(itemTypes.fitterStatus, 'handle')
    .mockImplementation(() => new Promise(done => (answer = () => done(remove()))))
  // Waits for the spinner, so that what follows meets a sign-out that has really begun.
  const beginSignOut = async () => {
    await press('#button_logout')
    await press('#button_logout_yes')
    await found('#modal_logout .q-spinner')
  }
  await queue()
  await open()
  await beginSignOut()
  await soon(() => expect(handle).toHaveBeenCalledTimes(1))
  await press('#button_logout_no')
  await soon(() => expect(document.querySelector('#modal_logout')).toBeNull())
  // The upload outlives the cancelled sign-out: the item is sent and the status changes, but no
  // logout and no prompt may follow.
  answer()
  await soon(() => expect(document.querySelector('#div_syncedstatus')!.textContent).toContain('All data synced'))
  await duringUpload(async () => {})
  expect([await loggedOut(), prompts.length]).toEqual([false, 0])

  await queue()
  const { visit } = page.value
  await beginSignOut()
  await soon(() => expect(handle).toHaveBeenCalledTimes(2))
  await press('#button_logout_no')
  await beginSignOut()
  // One answer has to be enough. The renewed sign-out waits for the upload already running, so the
  // handler has still been called only twice in all, once for each queued item.
  answer()
  await soon(() => expect(page.value).toEqual({ screen: 'index', visit: visit + 1 }))
  expect(handle).toHaveBeenCalledTimes(2)
})

test('a warehouse that refuses keeps the fitter on the screen, which can be used', async () => {
  setCompany(liveStock)
  await open()
  const { visit } = page.value
  await press('#button_logout')
  await press('#button_logout_yes')
  await soon(() => expect(prompts).toMatchObject([{ text: expect.stringMatching(/^Error 400: /) as string }]))
  prompts[0]!.answer(undefined as never)
  // The first attempt was refused with no vehicle registration set on the device. With one set,
  // the same dialog leads to the sign-out.
  device.set('currentVehicleReg', 'VN12ABC')
  // The button is disabled during an attempt, so its return shows that the dialog can be used
  // again without being reopened.
  await found('#button_logout_no:not([disabled])')
  await press('#button_logout_yes')
  await soon(() => expect(page.value).toEqual({ screen: 'index', visit: visit + 1 }))
  expect([await loggedOut(), prompts.length]).toEqual([true, 0])
})
