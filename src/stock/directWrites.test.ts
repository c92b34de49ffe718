import { beforeEach, expect, test, vi } from 'vitest'
import { answers, asked, control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { Reported } from '@/database/log'
import { UnloadItem } from '@/server/stockWrites'
import { askAboutContainer } from './containers'
import { sendEach, type DirectWrite } from './directWrites'

const unload = '/LiveStockAPI/UnloadItem'
let moved: number[]

beforeEach(async () => {
  useBackOffice()
  device.set('currentWmsVehicleId', '301')
  await answers('/LiveStockAPI/GetVehicleTransactionCount', 41)
  moved = []
})

const write = (ItemId: number): DirectWrite => ({
  location: 'UnloadStock',
  send: UnloadItem,
  fields: { ContainerName: 'A1', ItemId },
  follows: async () => {
    moved.push(ItemId)
    if (ItemId === 1) throw new Reported('Not deleted')
  },
})

/** Reads what the fitter is told, and closes it. */
async function told() {
  await vi.waitFor(() => expect(prompts).toHaveLength(1))
  const [prompt] = prompts
  prompt!.answer(undefined as never)
  return prompt!.kind === 'alert' && prompt!.text
}

const sent = async () =>
  (await asked()).filter(({ path }) => path === unload).map(({ body }) => Number((body as { ItemId: string }).ItemId))

test.each([
  [false, [1, 2, 3], [1, 3]],
  [true, [1, 2], [1]],
])('a refusal ends the run: %s', async (stopsAtRefusal, all, done) => {
  await answers(unload, true)
  await control('answers', {
    path: unload,
    status: 500,
    body: { Message: 'No room', ExceptionMessage: 'in A1' },
    times: 1,
  })
  await control('answers', { path: unload, body: true, times: 1 })
  const run = sendEach('stockmanagement', [1, 2, 3].map(write), { stopsAtRefusal })
  expect(await told()).toBe('No room in A1')
  await run
  expect([await sent(), moved]).toEqual([all, done])
  const [[details]] = (await rows(
    `select replace(details, '%22', '"') from log where description = 'Transaction Count Increment'`,
  )) as [[string]]
  expect(JSON.parse(details)).toBe('Before: 41 After: 42 | {"ContainerName":"A1","ItemId":1,"TransactionCount":41}')
})

test('a silent warehouse is not asked a third time', async () => {
  await control('answers', { path: unload, status: 0 })
  const run = sendEach('stockmanagement', [1, 2, 3, 4].map(write))
  for (let silence = 0; silence < 2; silence++) expect(await told()).toBe('Unable to connect to server!')
  await run
  expect([await sent(), moved]).toEqual([[1, 2], []])
})

test.each([
  ['', '', 'Depot ID Must be Provided'],
  ['12', ' ', 'Container Code Must be Provided'],
  ['12', ' BIN:a1 ', 'A1'],
  ['12', 'bin:a1', 'BIN:A1'],
  ['12', 'BIN:BIN:a', 'BIN:A'],
])('the container of depot "%s", "%s": %s', async (depot, container, outcome) => {
  const given = askAboutContainer({ depot, container }, async name => name).then(
    ({ answer }) => answer,
    (error: Error) => error.message,
  )
  expect(await given).toBe(outcome)
})
