import { device, deviceKeys, watchDevice, type DeviceKey } from '@/device/stores'
import { database } from './connection'
import { message } from './log'
import { all, run } from './query'

/** A key that was removed is kept without a value. */
const write = (rows: { id: DeviceKey; value: string | null }[]) =>
  void run(database.insertInto('tabletdetails').orReplace().values(rows), {
    location: 'KeepDeviceStore', description: 'Failed to keep the device store', code: 202, details: message,
  }).catch(() => {})

function follow(key: DeviceKey, value: string | null) {
  if (key === 'changes') return
  const changes = String(Number(device.get('changes')) + 1)
  device.set('changes', changes)
  write([{ id: key, value }, { id: 'changes', value: changes }])
}

/**
 * The browser writes its own store up to a minute late, so the database keeps it too, from the start of the app on. Both count
 * the changes: at the next start the one that has more of them holds.
 */
export async function KeepDeviceStore() {
  const rows = await all(database.selectFrom('tabletdetails').selectAll().where('id', 'in', deviceKeys), {
    location: 'KeepDeviceStore', description: 'Failed to read the device store', code: 203,
  })
  const kept = new Map(rows.map(({ id, value }) => [id, value === null ? null : String(value)]))
  const counted = kept.get('changes')
  const holds = counted !== undefined && Number(counted) >= Number(device.get('changes'))
  const values = deviceKeys.map(id => {
    const own = holds ? null : device.get(id)
    return { id, value: own ?? (holds || counted === undefined ? kept.get(id) : null) ?? null }
  })
  for (const { id, value } of values) {
    if (value === device.get(id)) continue
    if (value === null) device.remove(id)
    else device.set(id, value)
  }
  if (!holds) write([...values, { id: 'changes', value: device.get('changes') ?? '0' }])
  watchDevice(follow)
}
