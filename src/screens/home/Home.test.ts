// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp, type App } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import { itemTypes } from '@/upload/itemTypes'
import { keep, remove } from '@/upload/outcome'
import { duringUpload } from '@/upload/run'
import Home from './Home.vue'

const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

let app: App

beforeEach(() => {
  vi.restoreAllMocks()
  vi.stubGlobal('scrollTo', () => {})
  useBackOffice()
})
afterEach(() => {
  app.unmount()
  document.body.innerHTML = ''
})

const found = (selector: string) => vi.waitFor(() => {
  const element = document.querySelector<HTMLElement>(selector)
  if (!element) throw new Error(selector)
  return element
}, 3000)
const press = async (id: string) => (await found(`#${id}:not([disabled])`)).click()

async function open() {
  app = createApp(Home).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
  await found('#all.shown')
}

const queue = () => rows(`insert into uploadqueue (type, jobid, itemid, holdinqueue) values ('fitterStatus', '7', 1, 'false')`)
const loggedOut = async () => (await asked()).some(({ path }) => path.endsWith('KorvelTabletUserLogout'))

test.each([
  ...['settings', 'tabletdetails', 'jobs', 'uploadqueue', 'cache_casings', 'log'].map(table => [table, () => rows(`drop table ${table}`)] as const),
  ['the server', () => vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))],
] as const)('without %s the screen opens and works', async (_, lose) => {
  await lose()
  session.set('job_current_type', '3')
  await open()
  expect([session.get('job_current_type'), device.get('signInDate')]).toEqual([null, expect.any(String)])
  await press('button_newjob')
  await found('#modal_tabletjobtype')
})

test('a refresh of a badge waits for the last one', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  await control('answers', { path: '/TabletAPI/GetCountOfAvailableJobs', delay: 300 })
  await open()
  await vi.advanceTimersByTimeAsync(20_000)
  vi.useRealTimers()
  const calls = (await asked()).map(({ path }) => path.split('/').at(-1))
  expect(calls.filter(call => call === 'GetCountOfAvailableJobs')).toHaveLength(1)
})

test('the sign-out goes on under a closed dialog and tells what is left; it ends with the screen', async () => {
  let answer = () => {}
  const handle = vi.spyOn(itemTypes.fitterStatus, 'handle')
    .mockImplementation(() => new Promise(done => (answer = () => done(handle.mock.calls.length === 1 ? keep : remove()))))
  await queue()
  await open()
  await press('button_logout')
  await press('button_logout_yes')
  await vi.waitFor(() => expect(handle).toHaveBeenCalledTimes(1))
  back.now()
  await vi.waitFor(() => expect(document.querySelector('#modal_logout')).toBeNull())
  answer()
  await vi.waitFor(() => expect(prompts).toMatchObject([{ text: 'Not all data could be uploaded. Please try again later.' }]))
  prompts[0]!.answer(undefined as never)

  await press('button_logout')
  await press('button_logout_yes')
  await vi.waitFor(() => expect(handle).toHaveBeenCalledTimes(2))
  app.unmount()
  answer()
  await duringUpload(async () => {})
  await new Promise(passed => setTimeout(passed, 50))
  expect([await loggedOut(), session.get('sessiontoken') === null]).toEqual([false, false])
})

test('a warehouse that refuses keeps the fitter on the screen, which can be used', async () => {
  session.set('KorvelCompanySettings', JSON.stringify({ CompanyHasLiveStock: true, LocationHasLiveStock: true }))
  await open()
  const { visit } = page.value
  await press('button_logout')
  await press('button_logout_yes')
  await vi.waitFor(() => expect(prompts).toMatchObject([{ text: expect.stringMatching(/^Error 400: /) as string }]))
  prompts[0]!.answer(undefined as never)
  device.set('currentVehicleReg', 'VN12ABC')
  await found('#button_logout_no:not([disabled])')
  await press('button_logout_yes')
  await vi.waitFor(() => expect(page.value).toEqual({ screen: 'index', visit: visit + 1 }), 3000)
  expect([await loggedOut(), prompts.length]).toEqual([true, 0])
})
