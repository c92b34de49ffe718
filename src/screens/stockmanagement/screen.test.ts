// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { found, show, soon } from '~test/page'
import { RefreshRequests } from './collections'
import StockManagement from './StockManagement.vue'

vi.mock('@/device/backButton', () => ({ onBackButton: () => {} }))
vi.mock('./collections')

test('that nothing waits at a depot is said once the warehouse has been asked', async () => {
  useBackOffice()
  let answer = (_: null) => {}
  vi.mocked(RefreshRequests).mockReturnValue(new Promise(answered => (answer = answered)))
  show(StockManagement)
  await found('#all.shown')
  const said = () => ['Loading Requests...', 'No Requests to Display...'].filter(text => document.body.textContent.includes(text))
  expect(said()).toEqual(['Loading Requests...'])
  answer(null)
  await soon(() => expect(said()).toEqual(['No Requests to Display...']))
})
