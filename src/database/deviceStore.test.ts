/*
 * Plays through restarts in which the browser's storage and the database copy disagree, and checks
 * which of them `KeepDeviceStore` restores from. A plain object stands for the browser's disk, so
 * a crash can bring back older values while the database keeps its own.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { rows } from '~test/database'
import { device } from '@/device/stores'
import { KeepDeviceStore } from './deviceStore'

const van = () => [device.get('currentVehicleReg'), device.get('wmsCurrentTransactionCount')]
/**
 * The copy is written as a whole, so an equal count shows that the other values have arrived too.
 */
const kept = () =>
  vi.waitFor(async () =>
    expect(await rows(`select value from tabletdetails where id = 'changes'`)).toEqual([[device.get('changes')]]),
  )

/** What the browser has on disk when the device dies. */
let disk: Record<string, string>
const flush = () => (disk = Object.fromEntries(localStorage as unknown as Map<string, string>))
const die = () => {
  for (const key of [...(localStorage as unknown as Map<string, string>).keys()]) localStorage.removeItem(key)
  for (const [key, value] of Object.entries(disk)) localStorage.setItem(key, value)
}

// At this first start the database has no count, so 'VN1' stays and the missing 'D1' is filled in
// from the table.
beforeEach(async () => {
  localStorage.setItem('currentVehicleReg', 'VN1')
  await rows(`insert into tabletdetails values ('deviceidentifier', 'D1')`)
  await KeepDeviceStore()
  await kept()
  flush()
})

test('what neither has lost stays, from the time before they were kept together', () => {
  expect([...van(), device.get('deviceidentifier')]).toEqual(['VN1', null, 'D1'])
})

// After the crash the browser is back at the lower count. The copy wins with its nulls as well,
// which is how the removal of 'VN1' survives.
test('a change that the browser had not written yet is there after a crash, and so is a removal', async () => {
  device.set('wmsCurrentTransactionCount', '13')
  device.remove('currentVehicleReg')
  await kept()
  die()
  expect(van()).toEqual(['VN1', null])
  await KeepDeviceStore()
  expect(van()).toEqual([null, '13'])
})

test('a change that the database missed is taken from the browser', async () => {
  await rows(`create trigger refuse before insert on tabletdetails begin select raise(abort, 'no'); end`)
  device.set('currentVehicleReg', 'VN2')
  // The log entry shows that the write has failed. Without this wait the trigger could be dropped
  // too early and the write succeed.
  await vi.waitFor(async () => expect(await rows('select location from log')).toEqual([['KeepDeviceStore']]))
  await rows('drop trigger refuse')
  await KeepDeviceStore()
  expect(van()).toEqual(['VN2', null])
  await kept()
})

test('a change that the database missed is in its next write', async () => {
  await rows(`create trigger refuse before insert on tabletdetails begin select raise(abort, 'no'); end`)
  device.set('currentVehicleReg', 'VN2')
  await vi.waitFor(async () => expect(await rows('select location from log')).toEqual([['KeepDeviceStore']]))
  await rows('drop trigger refuse')
  device.set('userid', '7')
  await kept()
  // The counts are equal now, so the start takes the copy; 'VN2' proves that the write for
  // `userid` carried it.
  await KeepDeviceStore()
  expect(van()).toEqual(['VN2', null])
  await kept()
})
