import { device, deviceKeys, watchDevice, type DeviceKey } from '@/device/stores'
import { database } from './connection'
import { message } from './log'
import { all, run } from './query'

const write = (key: DeviceKey, value: string | null) =>
  void run(value === null
    ? database.deleteFrom('tabletdetails').where('id', '=', key)
    : database.insertInto('tabletdetails').orReplace().values({ id: key, value }), {
    location: 'KeepDeviceStore', description: `Failed to keep ${key}`, code: 202, details: message,
  }).catch(() => {})

let following = false

/**
 * The browser writes its own store up to a minute late, so the database keeps it too: what the database has when the app
 * starts holds, and from then on it follows each change.
 */
export async function KeepDeviceStore() {
  if (following) return
  const kept = await all(database.selectFrom('tabletdetails').selectAll().where('id', 'in', deviceKeys), {
    location: 'KeepDeviceStore', description: 'Failed to read the device store', code: 203,
  })
  for (const { id, value } of kept) device.set(id as DeviceKey, String(value))
  watchDevice(write)
  following = true
  const known = new Set(kept.map(({ id }) => id))
  for (const key of deviceKeys) if (!known.has(key) && device.get(key) !== null) write(key, device.get(key))
}
