import { device, deviceKeys, watchDevice, type DeviceKey } from '@/device/stores'
import { database } from './connection'
import { failure, message } from './log'
import { all, run } from './query'

/** Writes the whole store each time, so that the next write makes up for one that failed. */
const writeCopy = () =>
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

function copyChange(key: DeviceKey) {
  if (key === 'changes') return
  device.set('changes', String(Number(device.get('changes')) + 1))
  writeCopy()
}

/**
 * Keeps a copy of the device store in the database, since the browser writes its own up to a minute late and can lose
 * the last changes. Both count the changes: at the next start the copy with the higher count is taken.
 */
export async function KeepDeviceStore() {
  const rows = await all(
    database.selectFrom('tabletdetails').selectAll().where('id', 'in', deviceKeys),
    failure('KeepDeviceStore', 'Failed to read the device store', 203),
  )
  const copy = new Map(rows.map(({ id, value }) => [id, value === null ? null : String(value)]))
  // A database of an earlier version has no count: it only fills in what the browser has lost.
  const isCounted = copy.has('changes')
  const isCopyNewer = isCounted && Number(copy.get('changes')) >= Number(device.get('changes'))
  for (const key of deviceKeys) {
    const own = device.get(key)
    const isCopyTaken = isCopyNewer || (!isCounted && own === null)
    const value = (isCopyTaken ? copy.get(key) : own) ?? null
    if (value === own) continue
    if (value === null) device.remove(key)
    else device.set(key, value)
  }
  if (!isCopyNewer) writeCopy()
  watchDevice(copyChange)
}
