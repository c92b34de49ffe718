// @vitest-environment jsdom
import { defineComponent, h, nextTick } from 'vue'
import { expect, test, vi } from 'vitest'
import { found, press, show } from '~test/page'
import { prompts } from '@/device/prompts'
import { ScreenLeft } from './actions'
import AppButton from './AppButton.vue'
import AppDialog from './AppDialog.vue'
import { useDialog } from './dialog'
import { useScreen } from './screen'

test('the buttons of a dialog work while the action that opened it waits', async () => {
  const pressed = vi.fn()
  show(
    defineComponent(() => {
      const screen = useScreen('index', async () => {})
      const dialog = useDialog<string, string>()
      const open = async () => void pressed(await dialog.ask('Which?'))
      const answer = async () => {
        await screen.alert('Read this')
        dialog.answer('This')
      }
      return () =>
        h('div', [
          h(AppButton, { id: 'open', action: open }),
          dialog.asked &&
            h(AppDialog, { title: dialog.asked }, { bar: () => h(AppButton, { id: 'answer', action: answer }) }),
        ])
    }),
  )
  await press('#open')
  await press('#answer')
  await vi.waitFor(() => expect(prompts).toHaveLength(1))
  prompts[0]!.answer(undefined as never)
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledWith('This'))
  await nextTick()
  expect(document.querySelector('#answer')).toBeNull()
})

test('who asks first is told that somebody else has asked', async () => {
  let dialog!: ReturnType<typeof useDialog<string, string>>
  show(
    defineComponent(() => {
      dialog = useDialog<string, string>()
      return () => h('div')
    }),
  )
  const first = dialog.ask('One?')
  const second = dialog.ask('Two?')
  await expect(first).rejects.toThrow(ScreenLeft)
  expect(dialog.asked).toBe('Two?')
  dialog.answer('Yes')
  expect(await second).toBe('Yes')
})

test('a closed dialog gives the focus back to the button that opened it, once that can be pressed again', async () => {
  let dialog!: ReturnType<typeof useDialog<string, string>>
  show(
    defineComponent(() => {
      useScreen('index', async () => {})
      dialog = useDialog<string, string>()
      return () =>
        h('div', [
          h(AppButton, { id: 'open', action: () => dialog.ask('Which?') }),
          dialog.asked &&
            h(
              AppDialog,
              { title: dialog.asked },
              { bar: () => h(AppButton, { id: 'answer', action: async () => dialog.answer('This') }) },
            ),
        ])
    }),
  )
  await press('#open')
  const answer = await found('#answer')
  answer.focus()
  answer.click()
  await vi.waitFor(() => expect(document.activeElement?.id).toBe('open'))
})
