/*
 * Moves three casings off the van while the simulated warehouse accepts one and refuses the next.
 */
import { expect, test } from 'vitest'
import { control, useBackOffice } from '~test/backOffice'
import { rows } from '~test/database'
import { prompts } from '@/device/prompts'
import { device } from '@/device/stores'
import { MoveCasings } from './unload'

test('the first refusal ends it: that casing and those after it stay on the van', async () => {
  useBackOffice()
  device.set('currentWmsVehicleId', '301')
  await rows('insert into cache_casings (itemId) values (10015), (10016), (10017)')
  await control('answers', {
    path: '/LiveStockAPI/UnloadItem',
    status: 400,
    body: { Message: 'No', ExceptionMessage: 'room' },
  })
  // This reply holds for one call only, so 10015 is accepted and 10016 meets the refusal set
  // above.
  await control('answers', { path: '/LiveStockAPI/UnloadItem', body: true, times: 1 })
  const done = MoveCasings(
    [10015, 10016, 10017].map(itemId => ({ itemId })),
    'R1',
    '12',
  )
  await expect.poll(() => prompts).toMatchObject([{ text: 'No room' }])
  // The move waits for the fitter to answer the message, so done would never resolve without this.
  prompts[0]!.answer(undefined as never)
  await done
  expect(await rows('select itemId from cache_casings')).toEqual([[10016], [10017]])
  // Two requests, not three: 10017 was never offered to the warehouse.
  expect(await control('requests')).toSatisfy(
    (asked: { path: string }[]) => asked.filter(({ path }) => path.endsWith('/UnloadItem')).length === 2,
  )
})
