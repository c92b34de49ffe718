// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp, type App } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import NewSupplyOnly from './NewSupplyOnly.vue'
import { StartSupplyOnly } from './start'

let app: App | null = null

beforeEach(() => {
  vi.stubGlobal('scrollTo', () => {})
  device.set('deviceidentifier', 'D1')
  device.set('userid', '77')
})
afterEach(() => {
  app?.unmount()
  app = null
  document.body.innerHTML = ''
})

const found = (selector: string) => vi.waitFor(() => {
  const element = document.querySelector<HTMLElement>(selector)
  if (!element) throw new Error(selector)
  return element
})

test('the job has no vehicle; with live stock the warehouse hears of it before the answers', async () => {
  session.set('KorvelCompanySettings', '{"CompanyHasLiveStock":true,"LocationHasLiveStock":true}')
  device.set('wmsCurrentTransactionCount', '12')
  await StartSupplyOnly(100, "O'Dell's yard", [{ questionId: 1, questionType: 1, questionIsParent: true, isYesSelected: true }])
  const id = session.get('currentjobid')
  expect(await rows('select id, batchnumber, companyjobid, jobtypeid, fleetid, vehicleid, vehiclevrm, location, tabletinitiated, status from jobs'))
    .toEqual([[id, id, null, 3, 100, '-1', '', 'O%27Dell%27s yard', 'true', null]])
  expect(await rows('select type, jobid from uploadqueue order by id'))
    .toEqual(['PendingNewJob', 'LiveStockTransaction', 'riskAssessmentAnswers'].map(type => [type, id]))
  expect(await rows('select vehicleid, vehiclevrm, holdinqueue from pending_newjobs')).toEqual([['-1', 'null', 'false']])
})

test('what is entered outlives the page', async () => {
  const open = () => {
    app = createApp(NewSupplyOnly).use(Quasar)
    app.mount(document.body.appendChild(document.createElement('div')))
    return found('#all.shown #input_location') as Promise<HTMLTextAreaElement>
  }
  const location = await open()
  location.value = 'Gate B'
  location.dispatchEvent(new Event('input'))
  await vi.waitFor(async () => expect(await rows('select field, value from drafts')).toEqual([['location', '"Gate B"']]))
  app!.unmount()
  document.body.innerHTML = ''
  expect((await open()).value).toBe('Gate B')
})

test('what is missing is marked until it is given, and the session goes on naming the screen before', async () => {
  session.set('currentPage', 'home')
  app = createApp(NewSupplyOnly).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
  await found('#all.shown')
  const start = await found('#button_startjob')
  start.click()
  await vi.waitFor(() => expect(prompts).toHaveLength(1))
  const marked = () => [...document.querySelectorAll('.missing')].map(({ id }) => id)
  expect(marked()).toEqual(['div_location', 'div_fleet'])
  const location = await found('#input_location') as HTMLTextAreaElement
  location.value = ' '
  location.dispatchEvent(new Event('input'))
  await vi.waitFor(() => expect(marked()).toEqual(['div_fleet']))
  expect([session.get('currentPage'), await rows('select id from jobs')]).toEqual(['home', []])
})
