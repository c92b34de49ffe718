// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { close, found, show } from '~test/page'
import { StartBackgroundUploadTimer } from '@/upload/timer'
import CasingManagement from './CasingManagement.vue'

vi.mock('@/device/backButton', () => ({ onBackButton: () => {} }))
// The rest of the timer module stays real. Only the start is replaced, so that it can be observed.
vi.mock('@/upload/timer', async original => ({ ...(await original<object>()), StartBackgroundUploadTimer: vi.fn() }))

test('nothing is uploaded under the list of casings', async () => {
  useBackOffice()
  show(CasingManagement)
  // Waiting until the page is shown gives it the chance to start the timer, without which the
  // check below would prove nothing.
  await found('#all.shown')
  close()
  expect(StartBackgroundUploadTimer).not.toHaveBeenCalled()
})
