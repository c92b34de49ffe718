// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { liveStock, setCompany } from '~test/fitter'
import { found, press, show, type } from '~test/page'
import { prompts } from '@/device/prompts'
import { device, session } from '@/device/stores'
import NewSupplyOnly from './NewSupplyOnly.vue'
import { StartSupplyOnly } from './start'

beforeEach(() => {
  device.set('deviceidentifier', 'D1')
  device.set('userid', '77')
})

test('the job has no vehicle; with live stock the warehouse hears of it before the answers', async () => {
  setCompany(liveStock)
  device.set('wmsCurrentTransactionCount', '12')
  // The apostrophes check the escaping of entered text: the job's row must hold "O%27Dell%27s
  // yard".
  await StartSupplyOnly(100, "O'Dell's yard", [
    { questionId: 1, questionType: 1, questionIsParent: true, isYesSelected: true },
  ])
  const id = session.get('currentjobid')
  expect(
    await rows(
      'select id, batchnumber, companyjobid, jobtypeid, fleetid, vehicleid, vehiclevrm, location, tabletinitiated, status from jobs',
    ),
  ).toEqual([[id, id, null, 3, 100, '-1', '', 'O%27Dell%27s yard', 'true', null]])
  // Ordering by id gives the order in which the entries were queued. The live stock transaction
  // has to stand between the job and its answers.
  expect(await rows('select type, jobid from uploadqueue order by id')).toEqual(
    ['PendingNewJob', 'LiveStockTransaction', 'riskAssessmentAnswers'].map(type => [type, id]),
  )
  // The absent registration is the text 'null' in this table, while the job's own row above has an
  // empty text for it.
  expect(await rows('select vehicleid, vehiclevrm, holdinqueue from pending_newjobs')).toEqual([
    ['-1', 'null', 'false'],
  ])
})

test('what is entered outlives the page', async () => {
  const open = () => {
    show(NewSupplyOnly)
    return found<HTMLTextAreaElement>('#all.shown #input_location')
  }
  type(await open(), 'Gate B')
  // The draft is written some time after the typing, so its row must be there before the page is
  // shown again. Values are kept as JSON, hence the quotes inside the text.
  await vi.waitFor(async () =>
    expect(await rows('select field, value from drafts')).toEqual([['location', '"Gate B"']]),
  )
  expect((await open()).value).toBe('Gate B')
})

test('what is missing is marked until it is given, and the session goes on naming the screen before', async () => {
  session.set('currentPage', 'home')
  show(NewSupplyOnly)
  await found('#all.shown')
  await press('#button_startjob')
  await vi.waitFor(() => expect(prompts).toHaveLength(1))
  const marked = () => [...document.querySelectorAll('.missing')].map(({ id }) => id)
  expect(marked()).toEqual(['div_location', 'div_fleet'])
  // A single space is enough for the location to count as given, which leaves the fleet as the
  // only marked field.
  type(await found<HTMLTextAreaElement>('#input_location'), ' ')
  await vi.waitFor(() => expect(marked()).toEqual(['div_fleet']))
  // The refused start must leave no trace: no job row is made, and the session still names 'home'.
  expect([session.get('currentPage'), await rows('select id from jobs')]).toEqual(['home', []])
})
