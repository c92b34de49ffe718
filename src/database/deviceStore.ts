import { device, deviceKeys, watchDevice, type DeviceKey } from '@/device/stores'
import { database } from './connection'
import { failure, message } from './log'
import { all, run } from './query'

/** All of it each time: a write that failed is made up for by the next. A key that was removed is kept without a value. */
const write = () =>
  void run(
    database
      .insertInto('tabletdetails')
      .orReplace()
      .values(deviceKeys.map(id => ({ id, value: device.get(id) }))),
    {
      location: 'KeepDeviceStore',
      description: 'Failed to keep the device store',
      code: 202,
      details: message,
    },
  ).catch(() => {})

function follow(key: DeviceKey) {
  if (key === 'changes') return
  device.set('changes', String(Number(device.get('changes')) + 1))
  write()
}

/**
 * The browser writes its own store up to a minute late, so the database keeps it too, from the start of the app on. Both count
 * the changes: at the next start the one that has more of them holds.
 */
export async function KeepDeviceStore() {
  const rows = await all(
    database.selectFrom('tabletdetails').selectAll().where('id', 'in', deviceKeys),
    failure('KeepDeviceStore', 'Failed to read the device store', 203),
  )
  const kept = new Map(rows.map(({ id, value }) => [id, value === null ? null : String(value)]))
  // A database of an earlier version has no count, and keeps only what the browser may have lost.
  const isCounted = kept.has('changes')
  const holds = isCounted && Number(kept.get('changes')) >= Number(device.get('changes'))
  for (const key of deviceKeys) {
    const own = device.get(key)
    const value = (holds || (!isCounted && own === null) ? kept.get(key) : own) ?? null
    if (value === own) continue
    if (value === null) device.remove(key)
    else device.set(key, value)
  }
  if (!holds) write()
  watchDevice(follow)
}
