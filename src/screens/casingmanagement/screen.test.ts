// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp } from 'vue'
import { expect, test, vi } from 'vitest'
import { useBackOffice } from '~test/backOffice'
import { StartBackgroundUploadTimer } from '@/upload/timer'
import CasingManagement from './CasingManagement.vue'

vi.mock('@/device/backButton', () => ({ onBackButton: () => {} }))
vi.mock('@/upload/timer', async original => ({ ...(await original<object>()), StartBackgroundUploadTimer: vi.fn() }))

test('nothing is uploaded under the list of casings', async () => {
  vi.stubGlobal('scrollTo', () => {})
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }))
  useBackOffice()
  const app = createApp(CasingManagement).use(Quasar)
  app.mount(document.body.appendChild(document.createElement('div')))
  await vi.waitFor(() => expect(document.querySelector('#all.shown')).not.toBeNull(), 10_000)
  app.unmount()
  expect(StartBackgroundUploadTimer).not.toHaveBeenCalled()
})
