// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { control, hold, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { found, press, show, soon, type } from '~test/page'
import { page } from '@/device/page'
import { prompts } from '@/device/prompts'
import { RefreshRequests } from './collections'
import StockManagement from './StockManagement.vue'

// The handler that the screen registers is dropped, so in these tests the screen is left by its
// own button.
vi.mock('@/device/backButton', () => ({ onBackButton: () => {} }))
// Without a factory the module's functions become mocks that give undefined, unless a test sets a
// value as the first one does.
vi.mock('./collections')

beforeEach(() => useBackOffice())

test('that nothing waits at a depot is said once the warehouse has been asked', async () => {
  let answer = (_: null) => {}
  // The promise stays open until `answer(null)`, so the test decides when the warehouse has
  // replied.
  vi.mocked(RefreshRequests).mockReturnValue(new Promise(answered => (answer = answered)))
  show(StockManagement)
  await found('#all.shown')
  const said = () =>
    ['Loading Requests...', 'No Requests to Display...'].filter(text => document.body.textContent.includes(text))
  // Comparing the filtered list proves that one text is there and the other is not.
  expect(said()).toEqual(['Loading Requests...'])
  answer(null)
  await soon(() => expect(said()).toEqual(['No Requests to Display...']))
})

test('the fitter can leave the screen while the server is silent', async () => {
  await control('answers', { path: '/TabletAPI/SignalHeartbeat', delay: 60_000 })
  show(StockManagement)
  await press('#all.shown #button_loadvehicle')
  await found('#button_unloadvehicle[disabled]')
  await press('#button_back')
  await soon(() => expect(page.value.screen).toBe('home'))
})

test('the fitter can close the dialog while a container is fetched, and hears no more of it', async () => {
  const warehouse = await hold('/LiveStockAPI/GetItemsByContainer')
  show(StockManagement)
  await press('#all.shown #button_loadvehicle')
  await press('#btn_loadstock_loadfreestock')
  type(await found('#input_loadstock_depotid'), '12')
  type(await found('#input_loadstock_container'), 'R1')
  await press('#btn_loadstock_getcontainer')
  // The disabled button shows that the fetch is under way. Without this wait the dialog might
  // close before there is anything to abandon.
  await found('#btn_loadstock_scancontainer[disabled]')
  await press('#button_loadstock_close')
  await soon(() => expect(document.querySelector('#modal_loadstock')).toBeNull())
  await warehouse.answer({ status: 500, body: { Message: 'No' } })
  // The log row shows that the late failure has been dealt with. An empty `prompts` checked sooner
  // would prove nothing.
  await soon(async () => expect(await rows('select location from log where errorcode = 500')).toHaveLength(1))
  expect(prompts).toEqual([])
})
