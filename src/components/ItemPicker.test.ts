// @vitest-environment jsdom
import { defineComponent, h } from 'vue'
import { expect, test, vi } from 'vitest'
import { press, show, soon } from '~test/page'
import ItemPicker from './ItemPicker.vue'
import { useScreen } from './screen'

test('a full van is leafed through, and what was chosen on another page stays chosen', async () => {
  const accept = vi.fn(async () => {})
  // Sixty items make pages of 25, 25 and 10.
  const items = Array.from({ length: 60 }, (_, place) => `T${place + 1}`)
  show(
    defineComponent(() => {
      useScreen('index', () => {})
      return () =>
        h(ItemPicker<string>, {
          title: '',
          lists: [{ id: 'stock', name: '', items }],
          columns: [{ name: 'code', heading: '', text: (item: string) => item }],
          itemKey: (item: string) => item,
          several: true,
          empty: '',
          accept,
          close: () => {},
        })
    }),
  )
  const shown = () => document.querySelectorAll('.choose').length
  await soon(() => expect(shown()).toBe(25))
  // Each round chooses the first item of the page and then turns it: T1 before the length reads
  // 'to 50', T26 before it reads 'to 60'. Waiting for that text keeps the next press from landing
  // on the old page.
  for (const page of [50, 60]) {
    await press('.choose')
    await press('#button_next')
    await soon(() => expect(document.querySelector('#button_length')!.textContent).toContain(`to ${page} of 60`))
  }
  expect(shown()).toBe(10)
  await press('#button_picker_accept')
  // Both choices were made on pages that are no longer drawn, so the list handed over cannot come
  // from what is on the last page.
  await soon(() => expect(accept).toHaveBeenCalledWith(['T1', 'T26']))
})
