// @vitest-environment jsdom
import { defineComponent, h, nextTick, ref, type Ref } from 'vue'
import { beforeEach, expect, test, vi } from 'vitest'
import { show } from '~test/page'
import AppTable from './AppTable.vue'
import { useList, type Column } from './list'
import ListSearch from './ListSearch.vue'
import { restOfRows } from './rest'
import { useScreen } from './screen'

interface Job {
  id: string
  fleet: string
}

const columns: Column<Job>[] = [
  { name: 'id', heading: 'Job ID', label: 'Job Id', text: job => job.id },
  { name: 'fleet', heading: 'Fleet', text: job => job.fleet, look: 'title' },
  { name: 'deed', heading: '' },
]

let width: EventTarget & { matches: boolean }
let orientation: EventTarget & { type: string }
let read: () => Promise<Job[]>
const left = vi.fn(async () => {})

beforeEach(() => {
  width = Object.assign(new EventTarget(), { matches: true })
  orientation = Object.assign(new EventTarget(), { type: 'portrait-primary' })
  vi.stubGlobal('matchMedia', () => width)
  vi.stubGlobal('screen', { orientation })
})

async function open(picked?: Ref<readonly string[]>) {
  show(
    defineComponent(() => {
      const screen = useScreen('index', async () => void list.load())
      screen.back.value = left
      const list = useList(screen, () => read())
      const find = ref('')
      return () =>
        h('div', [
          h(ListSearch, { modelValue: find.value, 'onUpdate:modelValue': (typed: string) => (find.value = typed) }),
          h('button', { id: 'back', onClick: () => void screen.back.value!() }),
          h(
            AppTable<Job>,
            {
              id: 'jobs',
              list,
              columns,
              rowKey: (job: Job) => job.id,
              order: { by: 'id', down: true },
              find: find.value,
              icon: '',
              ...(picked && {
                picked: picked.value,
                'onUpdate:picked': (keys?: readonly string[]) => (picked.value = keys!),
              }),
            },
            {
              deed: ({ row }: { row: Job }) => `Open ${row.id}`,
            },
          ),
        ])
    }),
  )
  await vi.waitFor(() => expect(document.querySelector('.loading')).toBeNull())
}

const shown = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].map(element => element.textContent.trim())
const press = (selector: string) => document.querySelector<HTMLElement>(selector)!.click()
const ids = () => shown('#jobs td:first-child')

async function turnTo(wide: boolean, type: string) {
  Object.assign(width, { matches: wide }).dispatchEvent(new Event('change'))
  Object.assign(orientation, { type }).dispatchEvent(new Event('change'))
  await nextTick()
}

async function type(text: string) {
  const input = document.querySelector<HTMLInputElement>('#input_search')!
  input.value = text
  input.dispatchEvent(new Event('input'))
  await nextTick()
}

const jobs = (count: number) =>
  Array.from({ length: count }, (_, place): Job => ({
    id: String(place + 1),
    fleet: place % 2 ? 'Corley' : `Dunmere's`,
  }))

test('sorted by numbers and text, by any column that says something, and equal rows keep their order', async () => {
  read = async () => jobs(10)
  await open()
  expect(ids()).toEqual(['10', '9', '8', '7', '6', '5', '4', '3', '2', '1'])
  press('#table_heading_fleet button')
  await nextTick()
  expect(ids()).toEqual(['2', '4', '6', '8', '10', '1', '3', '5', '7', '9'])
  press('#table_heading_fleet button')
  await nextTick()
  expect(ids()).toEqual(['1', '3', '5', '7', '9', '2', '4', '6', '8', '10'])
  expect(shown('th button')).toEqual(['Job ID', 'Fleet'])
})

test('a search goes through all pages and begins with the first', async () => {
  read = async () => jobs(24)
  await open()
  expect(shown('#button_length')).toEqual(['1 to 10 of 24'])
  press('#button_next')
  await vi.waitFor(() => expect(shown('#button_length')).toEqual(['11 to 20 of 24']))
  await type('cor 2')
  expect(ids()).toEqual(['24', '22', '20', '12', '2'])
  expect(document.querySelector('#button_length')).toBeNull()
  await type('cor 9')
  expect(shown('.instead')).toEqual(['No matching records found'])
})

test('what is picked is in sight: another page, a search or the box above all change it', async () => {
  read = async () => jobs(12)
  const picked = ref<readonly string[]>([])
  await open(picked)
  const all = async () => {
    press('#checkbox_table_selectall')
    await nextTick()
    return picked.value.join(' ')
  }
  expect([await all(), await all()]).toEqual(['12 11 10 9 8 7 6 5 4 3', ''])
  press('.selectjobcheckbox')
  await nextTick()
  expect([picked.value, await all()]).toEqual([['12'], '12 11 10 9 8 7 6 5 4 3'])
  await type('cor')
  expect(picked.value).toEqual(['12', '10', '8', '6', '4'])
  await type('')
  press('#button_next')
  await vi.waitFor(() => expect(picked.value).toEqual([]))
})

test('on a phone each row is a card with labels, and Back closes the search first', async () => {
  width.matches = false
  read = async () => jobs(2)
  await open()
  expect([shown('#jobs h2'), shown('#jobs dl > div'), shown('#jobs .buttons')]).toEqual([
    ['Fleet: Corley', `Fleet: Dunmere's`],
    ['Job Id: 2', 'Job Id: 1'],
    ['Open 2', 'Open 1'],
  ])
  await vi.waitFor(() => press('#button_search'))
  await vi.waitFor(() => type('corley'))
  expect(shown('#jobs > li')).toHaveLength(1)
  press('#back')
  await nextTick()
  expect([shown('#jobs > li').length, document.querySelector('#input_search')]).toEqual([2, null])
  expect(left).not.toHaveBeenCalled()
  press('#back')
  expect(left).toHaveBeenCalledOnce()
})

test('a small phone that is turned on its side shows the table until another page is opened', async () => {
  width.matches = false
  read = async () => jobs(11)
  await open()
  const isTable = () => document.querySelector('table') !== null
  expect(isTable()).toBe(false)
  await turnTo(false, 'landscape-primary')
  expect(isTable()).toBe(true)
  press('#button_next')
  await vi.waitFor(() => expect(isTable()).toBe(false))
  await turnTo(false, 'portrait-secondary')
  expect(isTable()).toBe(false)
  await turnTo(true, 'portrait-primary')
  expect(isTable()).toBe(true)
})

test('the first rows take taps at once, and those that have moved only after a moment', async () => {
  const haveRested = () => vi.waitFor(() => expect(restOfRows.resting.value).toBe(false))
  await haveRested()
  read = async () => jobs(3)
  await open()
  expect(shown('.resting')).toEqual([])
  await type('corley')
  expect(shown('.resting')).toHaveLength(1)
  await haveRested()
})

test('a slow answer does not take the place of a later one', async () => {
  const answers: ((jobs: Job[]) => void)[] = []
  const list = useList({ name: 'index' }, () => new Promise<Job[]>(resolve => answers.push(resolve)))
  const loads = [list.load(), list.load()]
  answers[1]!(jobs(2))
  answers[0]!(jobs(1))
  await Promise.all(loads)
  expect(list.rows).toHaveLength(2)
})

test('what can not be read is no empty list, and is tried again', async () => {
  read = () => Promise.reject(new Error('no'))
  await open()
  expect(shown('[role=alert]')).toEqual([expect.stringContaining('That did not work.')])
  let answer = (_: Job[]) => {}
  read = () => new Promise(resolve => (answer = resolve))
  press('#button_tryagain')
  await vi.waitFor(() => expect(shown('.loading')).toEqual(['Loading Jobs...']))
  answer([])
  await vi.waitFor(() => expect(shown('.instead')).toEqual(['There are no jobs available...']))
})
