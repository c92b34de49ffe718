// @vitest-environment jsdom
import { defineComponent, h, nextTick, ref } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { show } from '~test/page'
import { prompts } from '@/device/prompts'
import { alertFailure } from '@/database/log'
import type { Choice } from '@/database/query'
import AppSelect from './AppSelect.vue'
import { useScreen } from './screen'

const back = vi.hoisted(() => ({ now: () => {} }))
vi.mock('@/device/backButton', () => ({ onBackButton: (pressed: () => void) => (back.now = pressed) }))

const left = vi.fn(async () => {})
const search = vi.fn(async (typed: string): Promise<Choice[]> => [{ value: typed, text: `Found ${typed}` }])
const within = ref(1)
const required = ref(false)
const chosen = ref<Choice | null>(null)

beforeEach(() => {
  search.mockClear()
  show(
    defineComponent({
      setup() {
        useScreen('index', async () => {}).back.value = left
        return () =>
          h(AppSelect, {
            name: 'fleet',
            label: 'Fleet',
            search,
            within: within.value,
            required: required.value,
            modelValue: chosen.value,
            'onUpdate:modelValue': (choice?: Choice | null) => (chosen.value = choice ?? null),
          })
      },
    }),
  )
})

async function type(...texts: string[]) {
  const input = document.querySelector<HTMLInputElement>('#input_fleet')!
  input.focus()
  for (const text of texts) {
    input.value = text
    input.dispatchEvent(new Event('input'))
    await new Promise(passed => setTimeout(passed, 20))
  }
  await new Promise(passed => setTimeout(passed, 450))
}
const lists = (...texts: string[]) =>
  vi.waitFor(() =>
    expect([...document.querySelectorAll('.options .q-item')].map(item => item.textContent)).toEqual(texts),
  )
const searched = () => search.mock.calls.flat()

test('what stands there after a pause is searched, from the second letter on and not twice', async () => {
  await type('a')
  expect(searched()).toEqual([])
  await type('a', 'ab', 'abc')
  await type('ABC')
  await lists('Found abc')
  expect(searched()).toEqual(['abc'])
  within.value++
  await nextTick()
  await type('abc')
  await lists('Found abc')
  expect(searched()).toEqual(['abc', 'abc'])
  document.querySelector<HTMLElement>('.options .q-item')!.click()
  expect(chosen.value).toEqual({ value: 'abc', text: 'Found abc' })
})

test('only the latest answer counts; after a failure the list stays, and the same can be searched again', async () => {
  let answerLate = (_: Choice[]) => {}
  search.mockImplementationOnce(() => new Promise(answer => (answerLate = answer)))
  await type('slow')
  await type('fast')
  answerLate([{ value: 1, text: 'Late' }])
  await new Promise(passed => setTimeout(passed, 50))
  await lists('Found fast')
  search.mockRejectedValueOnce(new Error('No'))
  await type('fail')
  expect(prompts).toHaveLength(1)
  prompts[0]!.answer(undefined as never)
  await type('fail')
  await lists('Found fail')
  search.mockResolvedValueOnce([])
  await type('none')
  await lists('No matching records found')
})

test('a failure that the fitter was told of is not told again', async () => {
  search.mockImplementationOnce(async () => {
    throw alertFailure('Failed to search')
  })
  await type('fail')
  expect(prompts).toEqual([expect.objectContaining({ text: 'Failed to search' })])
  prompts[0]!.answer(undefined as never)
})

test('Back closes the open list, and only then leaves the screen', async () => {
  await type('abc')
  await lists('Found abc')
  back.now()
  await lists()
  expect(left).not.toHaveBeenCalled()
  back.now()
  await vi.waitFor(() => expect(left).toHaveBeenCalledOnce())
})

test('what is chosen goes with its text, unless it must be given', async () => {
  for (const [isRequired, remains] of [
    [true, { value: 1, text: 'Corley' }],
    [false, null],
  ] as const) {
    chosen.value = { value: 1, text: 'Corley' }
    required.value = isRequired
    await type('')
    document.querySelector<HTMLInputElement>('#input_fleet')!.blur()
    await new Promise(passed => setTimeout(passed, 20))
    expect(chosen.value).toEqual(remains)
  }
})
