import { expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { KeepDeviceStore } from './deviceStore'

test('what the database kept holds over what the browser has, and each change follows', async () => {
  await rows(`insert into tabletdetails values ('currentVehicleReg', 'VN1'), ('wmsCurrentTransactionCount', 12)`)
  device.set('wmsCurrentTransactionCount', '9')
  device.set('userid', '7')
  await KeepDeviceStore()
  expect([device.get('currentVehicleReg'), device.get('wmsCurrentTransactionCount')]).toEqual(['VN1', '12'])
  device.set('wmsCurrentTransactionCount', '13')
  device.remove('currentVehicleReg')
  await vi.waitFor(async () => expect(await rows(`select id, value from tabletdetails where id in ('userid', 'currentVehicleReg', 'wmsCurrentTransactionCount') order by id`))
    .toEqual([['userid', '7'], ['wmsCurrentTransactionCount', '13']]))
})
