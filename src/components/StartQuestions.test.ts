// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp, defineComponent, h, type App } from 'vue'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { page } from '@/device/page'
import { ScreenLeft } from './actions'
import { useScreen } from './screen'
import { useStartQuestions } from './startQuestions'
import StartQuestions from './StartQuestions.vue'

const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

let app: App
let questions: ReturnType<typeof useStartQuestions>

beforeEach(async () => {
  vi.stubGlobal('scrollTo', () => {})
  await rows(`insert into cache_fleetdata (id, isOnStop) values (1, 'true'), (2, 'false')`)
  app = createApp(defineComponent({
    setup() {
      questions = useStartQuestions(useScreen('newjob', async () => {}))
      return () => h(StartQuestions, { questions })
    },
  }))
  app.use(Quasar).mount(document.body.appendChild(document.createElement('div')))
})
afterEach(() => {
  app.unmount()
  document.body.innerHTML = ''
})

const press = (id: string) => vi.waitFor(() => {
  const button = document.querySelector<HTMLButtonElement>(`#${id}`)
  if (!button || button.inert || button.closest('.resting')) throw new Error(id)
  button.click()
})

test('only a fleet on stop is asked about; the device does not hold every fleet', async () => {
  expect([await questions.ask(2, 1), await questions.ask(3, 1)]).toEqual([[], []])
  const refused = questions.ask(1, 1)
  await press('button_onstop_no')
  expect(await refused).toBeNull()
  const wanted = questions.ask(1, 1)
  await press('button_onstop_yes')
  expect(await wanted).toEqual([])
})

test('back gives up the start with the screen', async () => {
  const asked = questions.ask(1, 1)
  const ended = expect(asked).rejects.toThrow(ScreenLeft)
  await vi.waitFor(() => expect(questions.onStop.asked).toBe(true))
  back.now()
  await vi.waitFor(() => expect(page.value.screen).toBe('home'))
  app.unmount()
  await ended
})
