// @vitest-environment jsdom
import { Quasar } from 'quasar'
import { createApp, defineComponent, h, nextTick, type App } from 'vue'
import { afterEach, expect, test, vi } from 'vitest'
import { prompts } from '@/device/prompts'
import { ScreenLeft } from './actions'
import AppButton from './AppButton.vue'
import AppDialog from './AppDialog.vue'
import { useDialog } from './dialog'
import { useScreen } from './screen'

let app: App
afterEach(() => {
  app.unmount()
  document.body.innerHTML = ''
})

function mount(setup: () => () => unknown) {
  app = createApp(defineComponent({ setup }))
  app.use(Quasar).mount(document.body.appendChild(document.createElement('div')))
}

const press = (id: string) => document.querySelector<HTMLButtonElement>(`#${id}`)!.click()

test('the buttons of a dialog work while the action that opened it waits', async () => {
  const pressed = vi.fn()
  mount(() => {
    const screen = useScreen('index', async () => {})
    const dialog = useDialog<string, string>()
    const open = async () => void pressed(await dialog.ask('Which?'))
    const answer = async () => {
      await screen.alert('Read this')
      dialog.answer('This')
    }
    return () => h('div', [
      h(AppButton, { id: 'open', action: open }),
      dialog.asked && h(AppDialog, { title: dialog.asked }, { bar: () => h(AppButton, { id: 'answer', action: answer }) }),
    ])
  })
  await vi.waitFor(() => press('open'))
  await vi.waitFor(() => press('answer'))
  await vi.waitFor(() => expect(prompts).toHaveLength(1))
  prompts[0]!.answer(undefined as never)
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledWith('This'))
  await nextTick()
  expect(document.querySelector('#answer')).toBeNull()
})

test('who asks first is told that somebody else has asked', async () => {
  let dialog!: ReturnType<typeof useDialog<string, string>>
  mount(() => {
    dialog = useDialog<string, string>()
    return () => h('div')
  })
  const first = dialog.ask('One?')
  const second = dialog.ask('Two?')
  await expect(first).rejects.toThrow(ScreenLeft)
  expect(dialog.asked).toBe('Two?')
  dialog.answer('Yes')
  expect(await second).toBe('Yes')
})
