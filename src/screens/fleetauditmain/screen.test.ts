// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { close, found, press, show, type } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { openAudit, openIndividualInspection, returnToAudit } from '@/jobs/currentJob'
import FleetAuditMain from './FleetAuditMain.vue'

const scrollTo = vi.fn()
const find = <Found extends HTMLElement>(selector: string) => document.querySelector<Found>(selector)
const plates = () => [...document.querySelectorAll('.plate')].map(({ textContent }) => textContent)

/**
 * Starts a new page with an empty record of scrolling, then waits for both the page and its first
 * plate. querySelector gives null for what is not there yet, so the wait lasts until neither is
 * null.
 */
async function open() {
  close()
  scrollTo.mockClear()
  show(FleetAuditMain)
  await vi.waitFor(() => expect([find('#all.shown'), find('.plate')]).not.toContain(null))
}

// Audits 7 and 8 share one fleet and location, so both list the same 30 vehicles: B10 to B14, then
// MK15 to MK39. What differs between them in a test is therefore remembered state, not data.
beforeEach(async () => {
  vi.stubGlobal('scrollTo', scrollTo)
  // jsdom has no matchMedia, so a plain event target that never matches takes its place.
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: false }))
  await rows(
    `insert into jobs (id, jobtypeid, fleetid, locationid, parentjobid) values ('7', 4, 100, '12', '7'), ('8', 4, 100, '12', '8')`,
  )
  for (let id = 10; id < 40; id++)
    await rows(
      'insert into cache_vehicledata (id, vrm, fleetid, locationid) values (?, ?, 100, 12)',
      String(id),
      `${id < 15 ? 'B' : 'MK'}${id}`,
    )
})

test('back from an inspection the list is as it was left; that of another audit is not', async () => {
  openAudit('7')
  await open()
  await press('#button_search')
  type(await found<HTMLInputElement>('#input_search'), 'mk')
  await vi.waitFor(() => expect(plates()[0]).toBe('MK15'))
  // The search leaves MK15 to MK39. A page holds ten, so the next one starts at MK25.
  await press('#button_next')
  await vi.waitFor(() => expect(plates()[0]).toBe('MK25'))
  // jsdom does no layout and never scrolls by itself, so the position that the page should
  // remember is set by hand before it is left.
  vi.stubGlobal('scrollY', 640)
  await press('.button_quickinspect')
  await vi.waitFor(() => expect(page.value.screen).toBe('quickinspect'), 3000)

  returnToAudit()
  await open()
  expect([plates()[0], find<HTMLInputElement>('#input_search')!.value]).toEqual(['MK25', 'mk'])
  expect(scrollTo).toHaveBeenCalledWith(0, 640)

  await press('.button_quickinspect')
  await vi.waitFor(() => expect(page.value.screen).toBe('quickinspect'), 3000)
  // Opening another audit must start from nothing: first page, no search field and no scrolling,
  // although audit 7 was left with all three.
  openAudit('8')
  await open()
  expect([plates()[0], find('#input_search'), scrollTo.mock.calls]).toEqual(['B10', null, []])
})

test('a vehicle that is added stands first, whatever page or search was open', async () => {
  await rows(`insert into cache_companydata (id, name) values (3, 'Ours')`)
  await rows('insert into cache_fleetdata (id, companyid) values (100, 3)')
  // The vehicle is at location 13, not at the audit's 12, so it is not in the list until the
  // search adds it.
  await rows(
    `insert into cache_vehicledata (id, vrm, fleetid, companyid, locationid) values ('99', 'ZZ99', 100, 3, 13)`,
  )
  openAudit('7')
  await open()
  await press('#button_next')
  // Without a search the first page is B10 to MK19, so the second starts at MK20. Adding ZZ99 has
  // to lead back to the first page, where it precedes B10 in spite of its plate.
  await vi.waitFor(() => expect(plates()[0]).toBe('MK20'))
  await press('#btn_new_search_vehicle')
  type(await found<HTMLInputElement>('#input_newsearch_reg'), 'zz99')
  await press('#button_newsearch_reg')
  await vi.waitFor(() => expect(plates().slice(0, 2)).toEqual(['ZZ99', 'B10']))
})

test('an audit that the office has taken back is told as a vehicle is chosen', async () => {
  openAudit('7')
  await open()
  // The audit goes while its page is open, so the page still shows the list and can find out only
  // when a vehicle is pressed.
  await rows(`delete from jobs where id = '7'`)
  await press('.button_quickinspect')
  await vi.waitFor(() =>
    expect(prompts).toMatchObject([{ text: 'This audit (VantroID: 7) is no longer allocated to you.' }]),
  )
  prompts[0]!.answer(undefined as never)
  await vi.waitFor(() => expect(page.value.screen).toBe('fleetaudithome'))
})

test('a page that ends keeps the fleet and place chosen; where the server refuses the inspection of a vehicle, it need not be searched again', async () => {
  useBackOffice()
  // The refusal holds for one call only, so the second press on the same vehicle gets through.
  await control('answers', { path: '/TabletAPI/InitiateTabletJob', status: 400, times: 1 })
  await rows(`insert into cache_companydata (id, name) values (3, 'Ours')`)
  await rows(`insert into cache_fleetdata (id, fullname, companyid) values (100, 'Corley', 3)`)
  await rows(`insert into cache_locations (id, fleetid, locationname) values (12, 100, 'Yard')`)
  await rows(`update cache_vehicledata set companyid = 3`)
  openIndividualInspection()
  close()
  show(FleetAuditMain)
  // Waits for the page alone, not for a plate as open() does, because no fleet has been chosen
  // yet.
  await found('#all.shown')
  await press('#button_select_fleet')
  type(await found<HTMLInputElement>('#input_newsearch_fleet'), 'corley')
  await press('.company')
  await press('.fleet')
  // Drafts are written after the press, so the page may end only once both are stored. Just the
  // fleet and the location are kept, not the text typed in the search.
  await vi.waitFor(async () =>
    expect(await rows('select field from drafts order by field')).toEqual([['fleet'], ['location']]),
  )
  // The page ends, and comes back.
  close()
  show(FleetAuditMain)
  await vi.waitFor(() => expect(find<HTMLTextAreaElement>('#input_display_fleet')?.value).toBe('Corley'))
  await press('#btn_new_search_vehicle')
  type(await found<HTMLInputElement>('#input_newsearch_reg'), 'b10')
  await press('#button_newsearch_reg')
  await press('.holder')
  await vi.waitFor(() =>
    expect(prompts).toMatchObject([{ text: 'Failed to initialise new job - please try again later' }]),
  )
  prompts[0]!.answer(undefined as never)
  // Presses the result that is still shown. If the refusal had cleared it, there would be nothing
  // to press without another search.
  await press('.holder')
  await vi.waitFor(() => expect(page.value.screen).toBe('job-main'))
})
