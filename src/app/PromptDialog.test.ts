// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { found, show } from '~test/page'
import { useScreen, type Screen } from '@/components/screen'
import { prompts } from '@/device/prompts'
import PromptDialog from './PromptDialog.vue'

/**
 * `vi.mock` is moved above the imports, so what its factory uses must be hoisted too. The mock
 * keeps the handler that the dialog registers, and `back.now()` then presses Back.
 */
const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

test('Back says No to any question, and leaves a text to be read', async () => {
  let screen!: Screen
  show(
    defineComponent(() => {
      screen = useScreen('index', () => {}, { uploads: false })
      // The key makes a new dialog for each prompt, so nothing carries over from the one before.
      return () => prompts[0] && h(PromptDialog, { key: prompts[0].id, prompt: prompts[0] })
    }),
  )
  const answer = screen.confirm('Sure?', { name: 'pause' })
  await found('#button_areyousure_pause_yes')
  back.now()
  expect(await answer).toBe(false)
  void screen.alert('Read this')
  await found('#button_ok')
  back.now()
  // That nothing happens cannot be awaited, so the test gives Back time to act first.
  await new Promise(passed => setTimeout(passed, 50))
  expect(prompts).toHaveLength(1)
})
