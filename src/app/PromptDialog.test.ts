// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp, defineComponent, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { useScreen, type Screen } from '@/components/screen'
import { prompts } from '@/device/prompts'
import PromptDialog from './PromptDialog.vue'

const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

test('Back says No to any question, and leaves a text to be read', async () => {
  let screen!: Screen
  const app = createApp(defineComponent(() => {
    screen = useScreen('index', () => {}, { uploads: false })
    return () => prompts[0] && h(PromptDialog, { key: prompts[0].id, prompt: prompts[0] })
  }))
  app.use(Quasar).mount(document.body.appendChild(document.createElement('div')))
  const answer = screen.confirm('Sure?', { name: 'pause' })
  await vi.waitFor(() => expect(document.querySelector('#button_areyousure_pause_yes')).not.toBeNull())
  back.now()
  expect(await answer).toBe(false)
  void screen.alert('Read this')
  await vi.waitFor(() => expect(document.querySelector('#button_ok')).not.toBeNull())
  back.now()
  await new Promise(passed => setTimeout(passed, 50))
  expect(prompts).toHaveLength(1)
  app.unmount()
})
